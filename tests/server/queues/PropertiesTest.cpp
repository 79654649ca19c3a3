#include <gmock/gmock.h>

#include "QueueRig.h"
#include "Quillon/QLData.h"
#include "queue/protocol/QueuePropertyValues.h"
#include "server/queues/QueueProperties.h"
#include "support/ToyCodec.h"
#include "utility/HvQLCollections.h"

using testing::ElementsAre;
using testing::FloatEq;

namespace {

class QueuePropertiesTest : public testing::Test {
 protected:
  template <class Value>
  OSStatus Set(UInt32 id, const Value& value, bool isOwnProcess = false) {
    return CatchStatus(0, 0, [&] {
      const QLRef data = AQSerializeProperty(id, {reinterpret_cast<const UInt8*>(&value), sizeof value});
      return SetData(id, {QLDataGetBytePtr(data), QLDataGetLength(data)}, isOwnProcess);
    });
  }
  OSStatus SetData(UInt32 id, ByteSpan data, bool isOwnProcess = false) {
    return CatchStatus(0, 0, [&] {
      rig.Call([&](AudioQueueObject& queue) { QueueProperties(queue).Set(id, data, isOwnProcess); });
      return kNoError;
    });
  }
  template <class Value>
  Value Get(UInt32 id) {
    const QLRef data = rig.Call([&](AudioQueueObject& queue) { return QueueProperties(queue).Get(id); });
    Value value{};
    UInt32 size = sizeof value;
    AQDeserializeProperty(id, {QLDataGetBytePtr(data), QLDataGetLength(data)}, &value, size);
    return value;
  }
  OSStatus StatusOfGet(UInt32 id) {
    return CatchStatus(0, 0, [&] { return Get<UInt32>(id), kNoError; });
  }
  std::string GetText(UInt32 id) {
    const QLRef string = QLRef::Adopt(Get<QLTypeRef>(id));
    return HvQLString::GetText(string, kQLEncoding_UTF8);
  }

  QueueRig rig{Int16()};
};

TEST_F(QueuePropertiesTest, DerivesHowFarItDecodesAhead) {
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeBufferFrames), 66150u);
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeThreshold), 22050u);
  EXPECT_EQ(Set(kQueueProperty_DecodeBufferFrames, UInt32{30000}), kNoError);
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeThreshold), 10000u);
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeMaximumFrames), 10000u);
  EXPECT_EQ(Set(kQueueProperty_DecodeMaximumFrames, UInt32{29000}), kNoError);
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeMaximumFrames), 15000u);
  for (const UInt32 frames : {0u, 44100 * 61u, 0xFFFFFFFFu}) {
    EXPECT_EQ(Set(kQueueProperty_DecodeBufferFrames, frames), kParameterError);
  }
  rig.Start();
  EXPECT_EQ(Set(kQueueProperty_DecodeBufferFrames, UInt32{30000}), kQueueError_InvalidState);
}

/// It would be lost with the converter that decoded it.
TEST_F(QueuePropertiesTest, KeepsWhatIsDecodedAhead) {
  const Samples samples = Noise(2 * 3000);
  rig.Enqueue(samples);
  rig.Call([](AudioQueueObject& queue) { queue.AcquirePlayResources(); });  // it is decoded, but not primed
  EXPECT_TRUE(
      Eventually([&] { return Set(kQueueProperty_DecodeBufferFrames, UInt32{30000}) == kQueueError_InvalidState; }));
  const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8("some device"));
  EXPECT_EQ(Set(kQueueProperty_CurrentDevice, name.Get()), kQueueError_InvalidState);
  EXPECT_EQ(Set(kQueueProperty_CodecPolicy, UInt32{kQueueCodecPolicy_SoftwareOnly}), kQueueError_InvalidState);
  rig.Start();
  rig.Step(10);
  const auto first = std::find_if(rig.node->heard.begin(), rig.node->heard.end(), [](SInt16 one) { return one != 0; });
  ASSERT_GE(static_cast<size_t>(rig.node->heard.end() - first), samples.size());
  EXPECT_TRUE(std::equal(samples.begin(), samples.end(), first));
}

/// Whatever a client leaves with the server counts as his memory, until it is gone.
TEST_F(QueuePropertiesTest, HoldsNoMoreThanTheClientMay) {
  constexpr UInt64 kLeft = 1 << 20;
  const std::vector<UInt8> cookie(100'000);
  const std::vector<AudioQueueParameterEvent> events(10'000, {kQueueParameter_Volume, 1});
  const UInt32 id = rig.Enqueue(Noise(2 * 100));
  rig.Call([](AudioQueueObject& queue) { queue.GetCurrentDeviceTime(); });  // connected, but nobody decodes
  const std::pair<const char*, std::function<void(AudioQueueObject&)>> calls[] = {
      {"cookies",
       [&](AudioQueueObject& queue) { QueueProperties(queue).Set(kQueueProperty_MagicCookie, cookie, false); }},
      {"parameters",
       [&](AudioQueueObject& queue) {
         queue.EnqueueBuffer(queue.FindBufferByID(id), {.byteSize = 400, .parameterEvents = events});
       }},
      {"buffers", [&](AudioQueueObject& queue) { queue.EnqueueBuffer(queue.FindBufferByID(id), {.byteSize = 400}); }},
  };
  for (const auto& [name, call] : calls) {
    SCOPED_TRACE(name);
    {
      const ClientAllowance::Share rest(rig.keeper->ClientMemory(), rig.keeper->kMemory - 2 * kLeft);
      OSStatus status = kNoError;
      for (int i = 0; i < 100'000 && status == kNoError; ++i) {
        status = CatchStatus(0, 0, [&] { return rig.Call(call), kNoError; });
      }
      EXPECT_EQ(status, kMemoryFullError);
    }
    rig.Call([](AudioQueueObject& queue) { queue.Reset(); });
    rig.Enqueue(Noise(2 * 100));
    EXPECT_NO_THROW(ClientAllowance::Share(rig.keeper->ClientMemory(), rig.keeper->kMemory - kLeft));
  }
}

TEST_F(QueuePropertiesTest, NamesItsDevice) {
  EXPECT_EQ(GetText(kQueueProperty_CurrentDevice), "AQDefaultOutput");
  const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8("some device"));
  EXPECT_EQ(Set(kQueueProperty_CurrentDevice, name.Get()), kNoError);
  EXPECT_EQ(GetText(kQueueProperty_CurrentDevice), "stepped");
  const QLRef empty = QLRef::Adopt(QLStringCreateWithUTF8(""));
  EXPECT_EQ(Set(kQueueProperty_CurrentDevice, empty.Get()), kNoError);
  EXPECT_EQ(GetText(kQueueProperty_CurrentDevice), "AQDefaultOutput");
}

TEST_F(QueuePropertiesTest, MetersEachChannel) {
  using Level = AudioQueueLevelMeterState;
  EXPECT_EQ(StatusOfGet(kQueueProperty_LevelMeter), kQueueError_MeteringOff);
  for (const UInt32 id : {kQueueProperty_LevelMeter, kQueueProperty_LevelMeterDB}) {
    EXPECT_EQ(rig.Call([=](AudioQueueObject& queue) { return QueueProperties(queue).GetSize(id); }), 2 * sizeof(Level));
  }
  EXPECT_EQ(Set(kQueueProperty_EnableLevelMetering, UInt32{1}), kNoError);
  EXPECT_EQ(Set(kQueueProperty_InstantMetering, UInt32{1}), kNoError);
  EXPECT_EQ((Get<std::array<Level, 2>>(kQueueProperty_LevelMeterDB)[1].peak), -120);

  Samples samples(2 * 5000);
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = i % 2 ? 8192 : 16384;
  rig.Enqueue(samples);
  rig.Start();
  rig.Step(4);
  const auto levels = Get<std::array<Level, 2>>(kQueueProperty_LevelMeter);
  EXPECT_THAT(levels[0].peak, FloatEq(0.5f));
  EXPECT_THAT(levels[1].peak, FloatEq(0.25f));
  rig.Call([](AudioQueueObject& queue) { queue.BeginPause(false); });
  EXPECT_EQ((Get<std::array<Level, 2>>(kQueueProperty_LevelMeter)[0].peak), 0);
}

/// An object of one process means nothing in another one.
TEST_F(QueuePropertiesTest, TakesNoReferenceFromAnotherProcess) {
  std::vector<UInt8> reference(12, 1);
  const UInt32 code = SONORIX_4CC("cpec");
  std::memcpy(reference.data(), &code, sizeof code);
  for (const UInt32 id : {kQueueProperty_CodecPropertyData, kQueueProperty_MagicCookie}) {
    for (const size_t size : {4, 8, 12}) {
      EXPECT_EQ(SetData(id, ByteSpan(reference).first(size)), kParameterError);
    }
  }
  EXPECT_EQ(SetData(code, reference), kQueueError_UnknownProperty);
  EXPECT_EQ(SetData(kConverterProperty_Settings, reference), kQueueError_UnknownProperty);
}

TEST_F(QueuePropertiesTest, AnswersStatesAndErrorsOnce) {
  EXPECT_EQ(Get<UInt32>(kQueueProperty_IsRunning), 0u);
  rig.Start();
  EXPECT_EQ(Get<UInt32>(kQueueProperty_IsRunning), 1u);
  EXPECT_EQ(Get<SInt32>(kQueueProperty_ResponsibleProcess), getpid());
  EXPECT_EQ(Set(kQueueProperty_ResponsibleProcess, SInt32{1}), kParameterError);  // nobody permits it
  EXPECT_EQ(Get<SInt32>(kQueueProperty_ResponsibleProcess), getpid());
  EXPECT_EQ(StatusOfGet(SONORIX_4CC("none")), kQueueError_UnknownProperty);
}

TEST_F(QueuePropertiesTest, TellsEachTimelineOfGaps) {
  const auto hasGap = [&](UInt32 timeline) {
    bool discontinuity = false;
    rig.Call([&](AudioQueueObject& queue) { queue.GetCurrentQueueTime(timeline, discontinuity); });
    return discontinuity;
  };
  rig.Call([](AudioQueueObject& queue) {
    for (const UInt32 expected : {1, 2, 3}) EXPECT_EQ(queue.CreateTimeline(), expected);
    queue.DisposeTimeline(2);
    EXPECT_EQ(queue.CreateTimeline(), 2u);
    EXPECT_THROW(queue.DisposeTimeline(4), OSStatus);
  });
  rig.Enqueue(Noise(2 * 20000));
  rig.Start();
  rig.Step(5);
  EXPECT_FALSE(hasGap(1));
  rig.queue->nextNodeSampleTime += 100;
  rig.Step(1);
  EXPECT_TRUE(hasGap(1));
  EXPECT_FALSE(hasGap(1));
  EXPECT_TRUE(hasGap(3));
}

}  // namespace
