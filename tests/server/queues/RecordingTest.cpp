#include <gmock/gmock.h>

#include <numeric>

#include "QueueRig.h"
#include "utility/MediaServer.h"

namespace {

/// A recording queue with empty buffers in turn.
class RecordingRig : public QueueRig {
 public:
  explicit RecordingRig(const HvStreamBasicDescription& format) : QueueRig(format, true) {}

  UInt32 AddBuffer(UInt32 capacity, UInt32 descriptions = 0) {
    return Call([&](AudioQueueObject& object) {
      AQBuffer& buffer = object.AllocateBuffer(capacity, descriptions);
      object.EnqueueBuffer(buffer, {});
      return buffer.id;
    });
  }
  /// Each buffer says when its first sample came.
  void CheckTimes() {
    constexpr SInt64 kFirstCycle = 10000;
    SInt64 sampleTime = 0;
    for (const auto& recorded : keeper->RecordedBuffers()) {
      if (recorded.byteSize == 0) continue;
      const UInt8* data = Call([&](AudioQueueObject& object) { return object.FindBufferByID(recorded.buffer).data; });
      SInt16 first;
      std::memcpy(&first, data, sizeof first);
      const UInt64 expected = node->HostTimeOf(kFirstCycle + first / 2);
      EXPECT_NEAR(static_cast<SInt64>(recorded.start.hostTime - expected) * 44100 / HvHostTimeBase::GetFrequency(), 0,
                  1);
      EXPECT_EQ(recorded.start.sampleTime, sampleTime);
      sampleTime += recorded.packets;
    }
    EXPECT_GT(sampleTime, 0);
  }
  /// Everything recorded so far, in the order in which it came.
  std::vector<UInt8> Bytes() {
    std::vector<UInt8> bytes;
    for (const auto& recorded : keeper->RecordedBuffers()) {
      const UInt8* data = Call([&](AudioQueueObject& object) { return object.FindBufferByID(recorded.buffer).data; });
      bytes.insert(bytes.end(), data, data + recorded.byteSize);
    }
    return bytes;
  }
};

Samples Counted(size_t first, size_t count) {
  Samples samples(count);
  for (size_t i = 0; i < count; ++i) samples[i] = static_cast<SInt16>(first + i);
  return samples;
}

Samples AsSamples(const std::vector<UInt8>& bytes) {
  Samples samples(bytes.size() / 2);
  std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
  return samples;
}

TEST(QueueRecordingTest, GivesEachBufferBackAsSoonAsItIsFull) {
  constexpr UInt32 kFrames = 2000;
  RecordingRig rig(Int16());
  for (int i = 0; i < 40; ++i) rig.AddBuffer(4 * kFrames);
  rig.Start();
  for (UInt32 cycles = 1; cycles <= 150; ++cycles) {
    rig.node->Step();
    ASSERT_TRUE(Eventually([&] { return rig.keeper->RecordedBuffers().size() >= cycles * kCycle / kFrames; }))
        << cycles;
  }
}

TEST(QueueRecordingTest, RecordsEveryFrameToTheStop) {
  RecordingRig rig(Int16());
  for (int i = 0; i < 20; ++i) rig.AddBuffer(4 * 2000);
  rig.Start();
  for (int i = 0; i < 49; ++i) {
    rig.node->Step();
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
  rig.Call([](AudioQueueObject& queue) { queue.Stop(true); });
  const Samples samples = AsSamples(rig.Bytes());
  // The first cycle began before the start.
  EXPECT_GE(samples.size(), 2u * 49 * kCycle);
  EXPECT_EQ(samples, Counted(2 * 50 * kCycle - samples.size(), samples.size()));

  SInt64 time = 0;
  for (const auto& recorded : rig.keeper->RecordedBuffers()) {
    if (recorded.byteSize == 0) continue;
    EXPECT_EQ(recorded.start.sampleTime, time);
    EXPECT_TRUE(HasHostTime(recorded.start));
    EXPECT_EQ(recorded.packets, recorded.byteSize / 4);
    time += recorded.packets;
  }
  EXPECT_EQ(rig.keeper->RecordedBuffers().size(), 20u);
}

/// What had been heard before a pause is recorded, also when its buffer was not full.
TEST(QueueRecordingTest, GoesOnAfterAPauseInTheSameBuffer) {
  for (const bool isInterrupted : {false, true}) {
    RecordingRig rig(Int16());
    for (int i = 0; i < 8; ++i) rig.AddBuffer(4 * 1500);
    rig.Start();
    for (int i = 0; i < 5; ++i) rig.node->Step();
    rig.Call([&](AudioQueueObject& queue) { queue.BeginPause(isInterrupted); });
    const SInt32 paused = rig.node->nextRecorded;
    for (int i = 0; i < 10; ++i) rig.node->Step();
    const SInt32 resumed = rig.node->nextRecorded;
    rig.Start();
    for (int i = 0; i < 5; ++i) rig.node->Step();
    rig.Call([](AudioQueueObject& queue) { queue.Stop(true); });
    const Samples samples = AsSamples(rig.Bytes());
    const auto last = std::find(samples.begin(), samples.end(), paused - 1);
    ASSERT_LT(last + 1, samples.end());
    EXPECT_GE(last[1], resumed);
    EXPECT_EQ(samples.back(), rig.node->nextRecorded - 1);
    EXPECT_TRUE(std::is_sorted(samples.begin(), samples.end(), std::less_equal<>()));  // no silence between
    rig.CheckTimes();
  }
}

TEST(QueueRecordingTest, BeginsWithinACycle) {
  for (const bool byHostTime : {false, true}) {
    RecordingRig rig(Int16());
    rig.AddBuffer(4 * 1000);
    const SInt64 begin = rig.node->deviceTime + 3 * kCycle + 300;
    XAudioTimeStamp start = AtSampleTime(begin);
    if (byHostTime) start = {.hostTime = rig.node->HostTimeOf(begin), .flags = kAudioTimeStamp_HostTimeValid};
    rig.Start(start);
    for (int i = 0; i < 6; ++i) rig.node->Step();
    EXPECT_TRUE(Eventually([&] { return !rig.keeper->RecordedBuffers().empty(); }));
    const Samples samples = AsSamples(rig.Bytes());
    EXPECT_NEAR(samples[0], 2 * (3 * kCycle + 300), 2);
    EXPECT_EQ(samples, Counted(samples[0], samples.size()));
    rig.CheckTimes();
    bool hasGap = false;
    const XAudioTimeStamp now = rig.Call([&](AudioQueueObject& queue) { return queue.GetCurrentQueueTime(0, hasGap); });
    EXPECT_NEAR(now.sampleTime, (rig.node->nextRecorded - samples[0]) / 2 - kCycle, 1);
  }
}

TEST(QueueRecordingTest, EncodesInTheFormatThatItCompletes) {
  // Clients may leave out what follows from the rest.
  for (const HvStreamBasicDescription& format :
       {HvStreamBasicDescription(44100, kFormatID_MuLaw, 0, 0, 0, 2, 0, 0),
        HvStreamBasicDescription(44100, kFormatID_LinearPCM, 0, 0, 0, 2, 16,
                                 kStreamFormat_SignedInteger | kStreamFormat_Packed | kStreamFormat_BigEndian)}) {
    RecordingRig rig(format);
    const HvStreamBasicDescription completed = rig.queue->DataFormat();
    EXPECT_EQ(completed.framesPerPacket, 1u);
    EXPECT_EQ(completed.bytesPerPacket, format.IsPCM() ? 4u : 2u);

    rig.AddBuffer(completed.bytesPerPacket * 1000);
    rig.Start();
    EXPECT_TRUE(Eventually([&] {
      rig.node->Step();
      return !rig.keeper->RecordedBuffers().empty();
    }));
    const std::vector<UInt8> bytes = rig.Bytes();
    const Samples source = Counted(0, 2 * 2000);
    const HvStreamBasicDescription from = Int16();
    AudioConverterRef converter = nullptr;
    ASSERT_EQ(AudioConverterNew(&from, &completed, &converter), kNoError);
    std::vector<UInt8> expected(source.size() * completed.bytesPerPacket / 2);
    UInt32 size = expected.size();
    ASSERT_EQ(AudioConverterConvertBuffer(converter, source.size() * 2, source.data(), &size, expected.data()), 0);
    AudioConverterDispose(converter);
    EXPECT_NE(std::search(expected.begin(), expected.end(), bytes.begin(), bytes.end()), expected.end());
  }
}

TEST(QueueRecordingTest, TellsWhenTheApplicationIsTooSlow) {
  RecordingRig rig(Int16());
  rig.Start();
  for (int i = 0; i < 100; ++i) rig.node->Step();
  rig.AddBuffer(4 * 8000);
  EXPECT_TRUE(Eventually([&] {
    rig.node->Step();
    return !rig.keeper->RecordedBuffers().empty();
  }));
  EXPECT_THAT(rig.keeper->Changes(), testing::Contains(UInt32{kQueueProperty_ConverterError}));
}

/// The encoder for the device's new samples takes the hardware over, or cannot have it.
TEST(QueueRecordingTest, KeepsItsHardwareEncoderWhenTheDeviceChanges) {
  gMediaServerProcessID = getpid();  // which has the hardware
  HvStreamBasicDescription format = ToyCodec::Format(44100, 2);
  format.formatID = SONORIX_4CC("toyh");
  ToyCodec::Prepare();
  ToyCodec::RegisterAs(format.formatID, kComponentManufacturer_Hardware);
  for (const bool isBusy : {false, true}) {
    RecordingRig rig(format);
    rig.Start();
    ToyCodec::sIsBusy = isBusy;
    rig.queue->HardwareFormatChanged(0, kHardwareChange_InputFormat);
    rig.Call(rig.keeper->later.at(0));
    ToyCodec::sIsBusy = false;
    EXPECT_EQ(ToyCodec::sAcquired, isBusy ? 0 : 1);
    if (isBusy) {
      EXPECT_THAT(rig.keeper->Changes(), testing::Contains(UInt32{kQueueProperty_ConverterError}));
      rig.Call([](AudioQueueObject& queue) { queue.Stop(true); });
      rig.Start();
    }
    rig.AddBuffer(4 * 1000);
    EXPECT_TRUE(Eventually([&] {
      rig.node->Step();
      return !rig.Bytes().empty();
    }));
  }
  gMediaServerProcessID = -1;
}

TEST(QueueRecordingTest, RefusesWhatOnlyPlayersCan) {
  RecordingRig rig(Int16());
  const std::function<void(AudioQueueObject&)> calls[] = {
      [](AudioQueueObject& queue) { queue.Playback().Prime(0); },
      [](AudioQueueObject& queue) { queue.Playback().EnqueueSilence(0, 0); },
      [](AudioQueueObject& queue) { queue.Playback().SetOfflineRender(std::nullopt, nullptr); },
  };
  for (const auto& call : calls) {
    rig.Call([&](AudioQueueObject& queue) {
      EXPECT_EQ(CatchStatus(0, 0, [&] { return call(queue), kNoError; }), kQueueError_WrongDirection);
    });
  }
  const UInt32 id = rig.AddBuffer(1000);
  rig.Call([&](AudioQueueObject& queue) {
    EXPECT_THROW(queue.EnqueueBuffer(queue.FindBufferByID(id), {}), OSStatus);
    EXPECT_THROW(queue.AllocateBuffer(3, 0), OSStatus);  // less than a packet
  });
}

}  // namespace
