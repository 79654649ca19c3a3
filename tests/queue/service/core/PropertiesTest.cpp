/*
 * Reads and writes properties of one queue in their serialized form. Set serializes a value and
 * passes the bytes on to SetData, while Get fetches bytes and turns them back into a value. The
 * queue is touched inside rig.Call, and refusals arrive as thrown statuses, which CatchStatus
 * turns into results to compare. The order matters in several tests: some settings are taken only
 * before the start, and levels exist only once metering is on.
 */
#include <gmock/gmock.h>

#include "QueueRig.h"
#include "Quillon/QLData.h"
#include "queue/service/core/QueueProperties.h"
#include "queue/service/protocol/QueuePropertyValues.h"
#include "support/ToyCodec.h"
#include "utility/HvQLCollections.h"

using testing::ElementsAre;
using testing::FloatEq;

namespace {

class QueuePropertiesTest : public testing::Test {
 protected:
  template <class Value>
  OSStatus Set(UInt32 id, const Value& value, bool isOwnProcess = false) {
    // SetData catches what the queue throws, so this outer CatchStatus is for a failure while the
    // value is serialized. The reference must live until SetData has returned, because the span
    // points into its bytes.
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
    // The value is thrown away and only the status counts. It is read as a UInt32 whatever the
    // property holds, so this suits properties whose refusal is expected.
    return CatchStatus(0, 0, [&] { return Get<UInt32>(id), kNoError; });
  }
  std::string GetText(UInt32 id) {
    // Get hands over a reference that the caller owns; adopting it releases the string on return.
    const QLRef string = QLRef::Adopt(Get<QLTypeRef>(id));
    return HvQLString::GetText(string, kQLEncoding_UTF8);
  }

  QueueRig rig{Int16()};
};

// At 44100 frames per second the buffer begins with 66150 frames, which is 1.5 s. Threshold and
// maximum follow it as a third while nobody sets them: 30000 / 3 = 10000. A maximum that is set is
// capped at half the buffer, so 29000 reads back as 15000.
TEST_F(QueuePropertiesTest, DerivesHowFarItDecodesAhead) {
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeBufferFrames), 66150u);
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeThreshold), 22050u);
  EXPECT_EQ(Set(kQueueProperty_DecodeBufferFrames, UInt32{30000}), kNoError);
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeThreshold), 10000u);
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeMaximumFrames), 10000u);
  EXPECT_EQ(Set(kQueueProperty_DecodeMaximumFrames, UInt32{29000}), kNoError);
  EXPECT_EQ(Get<UInt32>(kQueueProperty_DecodeMaximumFrames), 15000u);
  // No frames at all, 61 seconds of them and the largest number are refused alike.
  for (const UInt32 frames : {0u, 44100 * 61u, 0xFFFFFFFFu}) {
    EXPECT_EQ(Set(kQueueProperty_DecodeBufferFrames, frames), kParameterError);
  }
  // Once the queue runs, even a size that was accepted before is refused.
  rig.Start();
  EXPECT_EQ(Set(kQueueProperty_DecodeBufferFrames, UInt32{30000}), kQueueError_InvalidState);
}

TEST_F(QueuePropertiesTest, NamesItsDevice) {
  EXPECT_EQ(GetText(kQueueProperty_CurrentDevice), "AQDefaultOutput");
  const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8("some device"));
  EXPECT_EQ(Set(kQueueProperty_CurrentDevice, name.Get()), kNoError);
  // The answer is the name of the device in use, not the text that was set.
  EXPECT_EQ(GetText(kQueueProperty_CurrentDevice), "stepped");
  const QLRef empty = QLRef::Adopt(QLStringCreateWithUTF8(""));
  EXPECT_EQ(Set(kQueueProperty_CurrentDevice, empty.Get()), kNoError);
  EXPECT_EQ(GetText(kQueueProperty_CurrentDevice), "AQDefaultOutput");
}

TEST_F(QueuePropertiesTest, MetersEachChannel) {
  using Level = AudioQueueLevelMeterState;
  // Asking for levels is an error, not a zero, until metering is enabled.
  EXPECT_EQ(StatusOfGet(kQueueProperty_LevelMeter), kQueueError_MeteringOff);
  EXPECT_EQ(Set(kQueueProperty_EnableLevelMetering, UInt32{1}), kNoError);
  EXPECT_EQ(Set(kQueueProperty_InstantMetering, UInt32{1}), kNoError);
  // Silence reads as -120 in decibels. The additional parentheses keep the macro from splitting
  // the template arguments at their comma.
  EXPECT_EQ((Get<std::array<Level, 2>>(kQueueProperty_LevelMeterDB)[1].peak), -120);

  Samples samples(2 * 5000);
  // Samples of the two channels alternate, so even places belong to channel 0: 16384 / 32768 =
  // 0.5, and 8192 / 32768 = 0.25 for channel 1.
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = i % 2 ? 8192 : 16384;
  rig.Enqueue(samples);
  rig.Start();
  rig.Step(4);
  const auto levels = Get<std::array<Level, 2>>(kQueueProperty_LevelMeter);
  EXPECT_THAT(levels[0].peak, FloatEq(0.5f));
  EXPECT_THAT(levels[1].peak, FloatEq(0.25f));
  // A pause must bring the level down to zero instead of leaving the last peak standing.
  rig.Call([](AudioQueueObject& queue) { queue.BeginPause(false); });
  EXPECT_EQ((Get<std::array<Level, 2>>(kQueueProperty_LevelMeter)[0].peak), 0);
}

/// An object of one process means nothing in another one.
TEST_F(QueuePropertiesTest, TakesNoReferenceFromAnotherProcess) {
  std::vector<UInt8> reference(12, 1);
  const UInt32 code = SONORIX_4CC("cpec");
  std::memcpy(reference.data(), &code, sizeof code);
  for (const UInt32 id : {kQueueProperty_CodecPropertyData, kQueueProperty_MagicCookie}) {
    // Sent are the bare code, then the code with four and with eight more bytes. All count as
    // foreign, since isOwnProcess is false unless a caller says otherwise.
    for (const size_t size : {4, 8, 12}) {
      EXPECT_EQ(SetData(id, ByteSpan(reference).first(size)), kParameterError);
    }
  }
  // Used as property numbers themselves, the code and the converter's settings are simply unknown,
  // which is another status than above.
  EXPECT_EQ(SetData(code, reference), kQueueError_UnknownProperty);
  EXPECT_EQ(SetData(kConverterProperty_Settings, reference), kQueueError_UnknownProperty);
}

TEST_F(QueuePropertiesTest, AnswersStatesAndErrorsOnce) {
  EXPECT_EQ(Get<UInt32>(kQueueProperty_IsRunning), 0u);
  rig.Start();
  EXPECT_EQ(Get<UInt32>(kQueueProperty_IsRunning), 1u);
  EXPECT_EQ(Get<SInt32>(kQueueProperty_ResponsibleProcess), getpid());
  EXPECT_EQ(Set(kQueueProperty_ResponsibleProcess, SInt32{1}), kParameterError);  // nobody permits it
  // The refused change has left the old process in place.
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
    // Numbers count up from 1, and one that was given back is used again: after 2 is disposed of,
    // the next timeline is 2 and not 4.
    for (const UInt32 expected : {1, 2, 3}) EXPECT_EQ(queue.CreateTimeline(), expected);
    queue.DisposeTimeline(2);
    EXPECT_EQ(queue.CreateTimeline(), 2u);
    EXPECT_THROW(queue.DisposeTimeline(4), OSStatus);
  });
  rig.Enqueue(Noise(2 * 20000));
  rig.Start();
  rig.Step(5);
  EXPECT_FALSE(hasGap(1));
  // Shifting the time expected of the next buffer by 100 frames makes the following step look like
  // a jump.
  rig.queue->nextNodeSampleTime += 100;
  rig.Step(1);
  EXPECT_TRUE(hasGap(1));
  // Reading the time clears the mark for that timeline alone, so timeline 3 still has its own to
  // report.
  EXPECT_FALSE(hasGap(1));
  EXPECT_TRUE(hasGap(3));
}

}  // namespace
