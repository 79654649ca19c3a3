#include <gmock/gmock.h>

#include "QueueRig.h"
#include "server/queues/QueueProperties.h"
#include "support/RealTime.h"
#include "support/ToyCodec.h"
#include "utility/HvFormatter.h"

using testing::Each;
using testing::ElementsAre;

namespace {

using Enqueueing = AudioQueueObject::Enqueueing;

/// What was heard from the first sound on, in stereo.
Samples Sound(const Samples& heard) {
  const auto first = std::find_if(heard.begin(), heard.end(), [](SInt16 sample) { return sample != 0; });
  return {first, heard.end()};
}

Samples Part(const Samples& samples, size_t start, size_t count) {
  EXPECT_LE(start + count, samples.size());
  return {samples.begin() + start, samples.begin() + start + count};
}

Samples Join(Samples first, const Samples& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

TEST(QueuePlaybackTest, PlaysBuffersWithoutAGap) {
  QueueRig rig(Int16());
  const Samples samples = Noise(2 * 10000);
  std::vector<UInt32> buffers;
  for (size_t at = 0; at < samples.size(); at += 2000) buffers.push_back(rig.Enqueue(Part(samples, at, 2000)));
  rig.Start();
  rig.Step(25);
  EXPECT_EQ(Part(Sound(rig.node->heard), 0, samples.size()), samples);
  EXPECT_TRUE(Eventually([&] { return rig.keeper->Played() == buffers; }));
}

TEST(QueuePlaybackTest, StartsAtAnExactTime) {
  struct Case {
    const char* name;
    XAudioTimeStamp (*time)(const SteppedNode& node, SInt64 deviceTime);
  };
  const Case cases[] = {
      {"sample time", [](const SteppedNode&, SInt64 deviceTime) { return AtSampleTime(deviceTime); }},
      {"host time",
       [](const SteppedNode& node, SInt64 deviceTime) {
         XAudioTimeStamp time;
         time.hostTime = node.HostTimeOf(deviceTime);
         time.flags = kAudioTimeStamp_HostTimeValid;
         return time;
       }},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    QueueRig rig(Int16());
    const Samples samples = Noise(2 * 3000);
    rig.Enqueue(samples);
    const SInt64 begin = rig.node->deviceTime;
    rig.Start(one.time(*rig.node, begin + 5 * kCycle + 100));
    rig.Step(15);
    EXPECT_THAT(Part(rig.node->heard, 0, 2 * (5 * kCycle + 100)), Each(0));
    EXPECT_EQ(Part(rig.node->heard, 2 * (5 * kCycle + 100), samples.size()), samples);
  }
}

TEST(QueuePlaybackTest, GoesOnAfterAPauseWithTheNextSample) {
  struct Case {
    bool mayFreewheel;
    SInt32 held;  // by time-pitch, in frames: not heard yet
  };
  for (const auto& [mayFreewheel, held] : {Case{true, 0}, Case{false, 0}, Case{true, 1000}}) {
    QueueRig rig(Int16());
    rig.node->mayFreewheel = mayFreewheel;
    const Samples samples = Noise(2 * 20000);
    rig.Enqueue(samples);
    rig.Start();
    rig.Step(7);
    rig.queue->wantsTimePitch = held != 0;
    rig.queue->timestampGenerator.frameOffset = held;
    rig.Call([](AudioQueueObject& queue) { queue.BeginPause(false); });
    const auto now = [&] {
      bool discontinuity;
      return rig.Call([&](AudioQueueObject& queue) { return queue.GetCurrentQueueTime(0, discontinuity); });
    };
    const XAudioTimeStamp paused = now();
    EXPECT_EQ(paused.flags, UInt32{kAudioTimeStamp_SampleTimeValid});
    const size_t position = Sound(rig.node->heard).size() - 2 * held;
    EXPECT_EQ(paused.sampleTime, static_cast<SInt64>(position / 2));

    rig.node->heard.clear();
    rig.Step(5);
    EXPECT_THAT(rig.node->heard, Each(0));
    rig.Start();
    rig.Call([](AudioQueueObject& queue) { queue.BeginPause(false); });  // at once
    EXPECT_EQ(now().sampleTime, paused.sampleTime);

    rig.Start();
    rig.node->heard.clear();  // the cycle before it goes on
    rig.Step(40);
    // It glides in first.
    constexpr size_t kGlide = 2 * 3000;
    const size_t start = 2 * kCycle, left = samples.size() - position - kGlide;
    EXPECT_EQ(Part(rig.node->heard, start + kGlide, left), Part(samples, position + kGlide, left));
    EXPECT_THAT(Part(rig.node->heard, 0, start), Each(0));
    for (size_t i = 0; i < kGlide; ++i) {
      ASSERT_LE(std::abs(rig.node->heard[start + i]), std::abs(samples[position + i])) << i;
    }
  }
}

/// However long the pause was.
TEST(QueuePlaybackTest, PlaysFromAnotherPlaceAsSoonAsAPauseEnds) {
  QueueRig rig(Int16());
  rig.Enqueue(Noise(2 * 20000));
  rig.Start();
  rig.Step(7);
  rig.Call([](AudioQueueObject& queue) { queue.BeginPause(false); });
  rig.Step(30);
  rig.Call([](AudioQueueObject& queue) { queue.Reset(); });
  const Samples next = Noise(2 * 8000, 7);
  rig.Enqueue(next);
  rig.Start();
  rig.node->heard.clear();
  rig.Step(20);
  constexpr size_t kStart = 2 * kCycle, kGlide = 2 * 3000;
  EXPECT_EQ(Part(rig.node->heard, kStart + kGlide, next.size() - kGlide), Part(next, kGlide, next.size() - kGlide));
}

/// Whole, and when it said it would.
TEST(QueuePlaybackTest, PlaysWhatComesAfterItHasRunDry) {
  ToyCodec::Prepare();
  for (const bool isCoded : {false, true}) {
    SCOPED_TRACE(isCoded);
    QueueRig rig(isCoded ? ToyCodec::Format(44100, 2) : Int16());
    Samples all;
    for (const UInt32 buffer : {1, 2, 3}) {
      const Samples samples = Noise(2 * 8 * 90, buffer);
      const Packets packets(ToyPackets(samples));
      const void* const data = isCoded ? static_cast<const void*>(packets.bytes.data()) : samples.data();
      const auto size = static_cast<UInt32>(isCoded ? packets.bytes.size() : 2 * samples.size());
      const XAudioTimeStamp start = rig.Call([&](AudioQueueObject& queue) {
        if (!isCoded && buffer == 2) queue.Playback().EnqueueSilence(kQueueSilence_Frames, 300);
        if (!isCoded && buffer == 3) queue.ScheduleFlush();
        AQBuffer& buffer = queue.AllocateBuffer(size, 0);
        std::memcpy(buffer.data, data, size);
        return queue.EnqueueBuffer(
            buffer, {.byteSize = size,
                     .descriptions = isCoded ? packets.descriptions : std::span<const AudioStreamPacketDescription>()});
      });
      if (buffer == 1) rig.Start();
      rig.Step(12);
      all = Join(all, samples);
      if (!isCoded) {
        EXPECT_EQ(Part(Sound(rig.node->heard), 2 * start.sampleTime, samples.size()), samples);
      }
    }
    Samples heard = rig.node->heard;
    std::erase(heard, 0);
    EXPECT_GE(heard.size(), all.size() - (isCoded ? 2 * 2 * ToyCodec::kPacketFrames : 0));  // which the codec still has
    EXPECT_EQ(heard, Part(all, 0, heard.size()));
  }
}

/// And tells when the rest will be heard.
TEST(QueuePlaybackTest, PlaysAtOnceWhatComesBeforeSilenceUpToATime) {
  ToyCodec::Prepare();
  const Samples samples = Noise(2 * 8 * 90);
  const Packets packets(ToyPackets(samples));
  struct Case {
    bool isRunning;
    SInt64 time;
  };
  for (const auto& [isRunning, time] : {Case{true, 9000}, Case{true, 100}, Case{false, 9000}, Case{false, 100}}) {
    SCOPED_TRACE(testing::Message() << isRunning << ' ' << time);
    QueueRig rig(ToyCodec::Format(44100, 2));
    const auto enqueue = [&] {
      return rig.Call([&](AudioQueueObject& queue) {
        AQBuffer& buffer = queue.AllocateBuffer(static_cast<UInt32>(packets.bytes.size()), 0);
        std::memcpy(buffer.data, packets.bytes.data(), packets.bytes.size());
        return queue.EnqueueBuffer(buffer, {.byteSize = buffer.capacity, .descriptions = packets.descriptions});
      });
    };
    rig.Start();
    if (!isRunning) {
      rig.Step(30);
      rig.Call([](AudioQueueObject& queue) { queue.Stop(true); });
      rig.node->heard.clear();
    }
    {
      const AudioQueueObject::ConverterHold hold(*rig.queue);  // all of it is there before the first is decoded
      enqueue();
      rig.Call([time](AudioQueueObject& queue) { queue.Playback().EnqueueSilence(0, time); });
    }
    if (!isRunning) rig.Start();
    rig.Step(1);
    const SInt64 start = enqueue().sampleTime;
    EXPECT_GE(start, time);
    rig.Call([](AudioQueueObject& queue) { queue.ScheduleFlush(); });
    rig.Step(25);
    const Samples& heard = rig.node->heard;
    const Samples sound = Sound(heard);
    EXPECT_EQ(Part(sound, 0, samples.size()), samples);
    EXPECT_LT(heard.size() - sound.size(), 2 * 5 * kCycle);
    EXPECT_EQ(Part(heard, 2 * (kCycle + start), samples.size()), samples);
  }
}

/// As queues do that play beside it.
TEST(QueuePlaybackTest, StaysInTimeWhenTheDeviceLeavesCyclesOut) {
  QueueRig rig(Int16());
  const Samples samples = Noise(2 * 10000);
  for (size_t at = 0; at < samples.size(); at += 1000) rig.Enqueue(Part(samples, at, 1000));
  rig.Start();
  rig.Step(5);
  const size_t before = Sound(rig.node->heard).size();
  rig.node->deviceTime += 3 * kCycle;
  rig.node->heard.clear();
  rig.Step(5);
  EXPECT_EQ(rig.node->heard, Part(samples, before + 2 * 3 * kCycle, rig.node->heard.size()));
}

TEST(QueuePlaybackTest, TrimsBuffers) {
  struct Case {
    SInt32 start, end;
    size_t firstFrame, frames;
  };
  const Case cases[] = {
      {100, 24, 100, 900}, {1000, 0, 1000, 24}, {600, 600, 0, 1024}, {-1, 0, 0, 1024}, {INT32_MAX, INT32_MAX, 0, 1024}};
  for (const Case& trim : cases) {
    SCOPED_TRACE(trim.start);
    QueueRig rig(Int16());
    const Samples first = Noise(2 * 1024, 1), second = Noise(2 * 1024, 2);
    rig.Enqueue(first, {.trimAtStart = trim.start, .trimAtEnd = trim.end});
    rig.Call([](AudioQueueObject& queue) { queue.Playback().EnqueueSilence(kQueueSilence_Frames, 300); });
    rig.Enqueue(second, {.trimAtStart = 24});
    rig.Start();
    rig.Step(7);
    const Samples expected =
        Join(Join(Part(first, 2 * trim.firstFrame, 2 * trim.frames), Samples(2 * 300)), Part(second, 48, 2000));
    EXPECT_EQ(Part(Sound(rig.node->heard), 0, expected.size()), expected);
  }
}

TEST(QueuePlaybackTest, PlaysABufferAsOftenAsItIsEnqueued) {
  QueueRig rig(Int16());
  const Samples samples = Noise(2 * 700);
  const UInt32 id = rig.Enqueue(samples);
  rig.Call([&](AudioQueueObject& queue) {
    queue.EnqueueBuffer(queue.FindBufferByID(id), {.byteSize = static_cast<UInt32>(samples.size() * 2)});
    EXPECT_THROW(queue.FreeBuffer(id), OSStatus);
  });
  rig.Start();
  rig.Step(5);
  EXPECT_EQ(Part(Sound(rig.node->heard), 0, 2 * samples.size()), Join(samples, samples));
  ASSERT_TRUE(Eventually([&] { return rig.keeper->Played().size() == 2; }));
  EXPECT_THAT(rig.keeper->Played(), ElementsAre(id, id));
  rig.Call([&](AudioQueueObject& queue) { queue.FreeBuffer(id); });
}

TEST(QueuePlaybackTest, GivesBuffersBackWhenItIsReset) {
  QueueRig rig(Int16());
  std::vector<UInt32> buffers;
  for (int i = 0; i < 5; ++i) buffers.push_back(rig.Enqueue(Noise(2 * 5000)));
  rig.Start();
  rig.Step(3);
  rig.Call([](AudioQueueObject& queue) { queue.Reset(); });
  EXPECT_EQ(rig.keeper->Played(), buffers);

  rig.node->heard.clear();
  const Samples next = Noise(2 * 2000, 7);
  rig.Enqueue(next);
  rig.Step(10);
  EXPECT_EQ(Part(Sound(rig.node->heard), 0, next.size()), next);
}

/// Also when the queue was paused before.
TEST(QueuePlaybackTest, PlaysAllOfABufferThatComesAfterTheStart) {
  for (const bool wasPaused : {false, true}) {
    SCOPED_TRACE(wasPaused);
    QueueRig rig(Int16());
    rig.Start();
    if (wasPaused) {
      rig.Step(5);
      rig.Call([](AudioQueueObject& queue) { queue.BeginPause(false); });
      rig.Start();
    }
    rig.Step(30);
    EXPECT_THAT(rig.node->heard, Each(0));
    const Samples samples = Noise(2 * 3000);
    rig.Enqueue(samples);
    rig.Step(12);
    EXPECT_EQ(Part(Sound(rig.node->heard), 0, samples.size()), samples);
  }
}

/// Whether the queue starts at a later time or goes on then after a pause.
TEST(QueuePlaybackTest, KeepsItsStartTimeForWhatComesBefore) {
  for (const bool wasPaused : {false, true}) {
    SCOPED_TRACE(wasPaused);
    QueueRig rig(Int16());
    if (wasPaused) {
      rig.Enqueue(Noise(2 * 20000));
      rig.Start();
      rig.Step(5);
      rig.Call([](AudioQueueObject& queue) { queue.BeginPause(false); });
      rig.Call([](AudioQueueObject& queue) { queue.Reset(); });
    }
    rig.node->heard.clear();
    const size_t silence = 10 * kCycle + 100, glide = wasPaused ? 3000 : 0;
    rig.Start(AtSampleTime(rig.node->deviceTime + static_cast<SInt64>(silence)));
    rig.Step(3);
    const Samples samples = Noise(2 * 5000, 7);
    rig.Enqueue(samples);
    rig.Step(25);
    const size_t left = samples.size() - 2 * glide;
    EXPECT_THAT(Part(rig.node->heard, 0, 2 * silence), Each(0));
    EXPECT_EQ(Part(rig.node->heard, 2 * (silence + glide), left), Part(samples, 2 * glide, left));
  }
}

/// Silence ends then, or a buffer comes then that is cut to nothing.
TEST(QueuePlaybackTest, PlaysAllOfWhatComesBehindATime) {
  constexpr SInt64 kTime = 5000;
  struct Case {
    const char* name;
    bool isSilence;
    UInt32 cyclesBefore, cyclesAfter;  // of a queue that runs
  };
  for (const Case& one : {Case{"before the start", true, 0, 0}, Case{"at once", true, 3, 0}, Case{"later", true, 3, 20},
                          Case{"when it has passed", true, 20, 0}, Case{"behind what was cut", false, 3, 20}}) {
    SCOPED_TRACE(one.name);
    QueueRig rig(Int16());
    if (one.cyclesBefore != 0) {
      rig.Start();
      rig.Step(one.cyclesBefore);
    }
    if (one.isSilence) {
      rig.Call([](AudioQueueObject& queue) { queue.Playback().EnqueueSilence(0, kTime); });
    } else {
      rig.Enqueue(Samples(2 * 500), {.trimAtStart = 500, .startTime = AtSampleTime(kTime)});
    }
    if (one.cyclesAfter != 0) rig.Step(one.cyclesAfter);
    const Samples samples = Noise(2 * 3000);
    rig.Enqueue(samples);
    rig.Start();
    EXPECT_TRUE(Eventually([&] { return rig.queue->Commands().IsEmpty(); }));
    rig.Step(20);
    const Samples sound = Sound(rig.node->heard);
    EXPECT_EQ(Part(sound, 0, samples.size()), samples);
    if (one.cyclesBefore + one.cyclesAfter < 10) {
      EXPECT_EQ(rig.node->heard.size() - sound.size(), 2 * (kCycle + kTime));
    }
  }
}

TEST(QueuePlaybackTest, StopsWhenEverythingHasBeenHeard) {
  QueueRig rig(Int16());
  // Nothing to wait for: no command stays behind for the next start.
  EXPECT_EQ(rig.Call([](AudioQueueObject& queue) { return queue.Stop(false); }), AudioQueueObject::kStoppedBefore);

  const Samples samples = Noise(2 * 3000);
  rig.Enqueue(samples);
  rig.Start();
  EXPECT_EQ(rig.Call([](AudioQueueObject& queue) { return queue.Stop(false); }), AudioQueueObject::kStopQueued);
  EXPECT_TRUE(Eventually([&] {
    rig.node->Step();
    return !rig.queue->IsStarted();
  }));
  EXPECT_EQ(Part(Sound(rig.node->heard), 0, samples.size()), samples);
  EXPECT_EQ(rig.keeper->Played().size(), 1u);
  EXPECT_TRUE(Eventually([&] { return rig.keeper->Changes().size() == 2; }));
  EXPECT_THAT(rig.keeper->Changes(), Each(UInt32{kQueueProperty_IsRunning}));
}

TEST(QueuePlaybackTest, EndsWhenItIsDisposedOf) {
  struct Case {
    const char* name;
    void (*prepare)(QueueRig&);
    bool atOnce;
  };
  const Case cases[] = {
      {"primed", [](QueueRig& rig) { rig.Call([](AudioQueueObject& queue) { queue.Playback().Prime(0); }); }, true},
      {"playing", [](QueueRig& rig) { rig.Start(); }, false},
      {"stopping",
       [](QueueRig& rig) {
         rig.Start();
         rig.Call([](AudioQueueObject& queue) { queue.Stop(false); });
       },
       false},
      {"paused",
       [](QueueRig& rig) {
         rig.Start();
         rig.Call([](AudioQueueObject& queue) { queue.BeginPause(false); });
       },
       true},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    QueueRig rig(Int16());
    const Samples samples = Noise(2 * 3000);
    rig.Enqueue(samples);
    one.prepare(rig);
    EXPECT_EQ(rig.Call([](AudioQueueObject& queue) { return queue.ScheduleDisposal(); }), one.atOnce);
    const std::weak_ptr<AudioQueueObject> ended = std::exchange(rig.queue, nullptr);
    EXPECT_TRUE(Eventually([&] {
      if (!ended.expired()) rig.node->Step();
      return rig.keeper->isDisposed && ended.expired();
    }));
    if (!one.atOnce) {
      EXPECT_EQ(Part(Sound(rig.node->heard), 0, samples.size()), samples);
    }
    EXPECT_TRUE(rig.keeper->Played().empty());
  }
}

TEST(QueuePlaybackTest, DecodesPacketsAndPassesOverDamagedOnes) {
  ToyCodec::Prepare();
  const Samples samples = Noise(2 * 8 * 400);
  for (const bool damages : {false, true}) {
    auto packets = ToyPackets(samples);
    if (damages) packets[101][0] = ToyCodec::kDamaged;
    QueueRig rig(ToyCodec::Format(44100, 2));
    for (int i = 0; i < 4; ++i) {
      const Packets part({packets.begin() + 100 * i, packets.begin() + 100 * (i + 1)});
      rig.Enqueue(part.bytes.data(), part.bytes.size(), {.descriptions = part.descriptions});
    }
    rig.Start();
    rig.Call([](AudioQueueObject& queue) { queue.Stop(false); });
    // The codec gives its last frames behind the start.
    EXPECT_TRUE(Eventually([&] { return rig.queue->Commands().GetHeadFacts().kind == AQCommand::kStop; }));
    EXPECT_TRUE(Eventually([&] {
      rig.node->Step();
      return !rig.queue->IsStarted();
    }));
    EXPECT_EQ(rig.keeper->Played().size(), 4u);
    const Samples sound = Sound(rig.node->heard);
    if (damages) {
      const Samples end = Part(samples, samples.size() - 2 * 8 * 290, 2 * 8 * 290);
      EXPECT_NE(std::search(sound.begin(), sound.end(), end.begin(), end.end()), sound.end());
    } else {
      EXPECT_EQ(Part(sound, 0, samples.size()), samples);
    }
  }
}

TEST(QueuePlaybackTest, IsResetWhileTheCodecIsAtWork) {
  ToyCodec::Prepare();
  ToyCodec::sWishes.worksForLong = true;
  QueueRig rig(ToyCodec::Format(44100, 2));
  const Packets packets(ToyPackets(Noise(2 * 8 * 100)));
  rig.Enqueue(packets.bytes.data(), packets.bytes.size(), {.descriptions = packets.descriptions});
  rig.Call([](AudioQueueObject& queue) { queue.AcquirePlayResources(); });
  ASSERT_TRUE(Eventually([] { return ToyCodec::sIsWorking.load(); }));
  const auto start = std::chrono::steady_clock::now();
  rig.Call([](AudioQueueObject& queue) { queue.Reset(); });
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
  EXPECT_EQ(rig.keeper->Played().size(), 1u);
}

TEST(QueuePlaybackTest, PlaysMuLawAsTheConverterDecodesIt) {
  const HvStreamBasicDescription format(44100, kFormatID_MuLaw, 2, 1, 2, 2, 8, 0);
  std::vector<UInt8> bytes(2 * 100000);
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<UInt8>(i * 7 + i / 256);
  AudioConverterRef converter = nullptr;
  const HvStreamBasicDescription to = Int16();
  ASSERT_EQ(AudioConverterNew(&format, &to, &converter), kNoError);
  Samples expected(bytes.size());
  UInt32 size = expected.size() * 2;
  ASSERT_EQ(AudioConverterConvertBuffer(converter, bytes.size(), bytes.data(), &size, expected.data()), kNoError);
  AudioConverterDispose(converter);

  QueueRig rig(format);
  for (size_t at = 0; at < bytes.size(); at += 20000) rig.Enqueue(&bytes[at], 20000);
  rig.Start();
  rig.Step(200);
  const auto first = std::find_if(expected.begin(), expected.end(), [](SInt16 sample) { return sample != 0; });
  const Samples sound = Sound(rig.node->heard);
  EXPECT_EQ(Part(sound, 0, expected.end() - first), Samples(first, expected.end()));
}

TEST(QueuePlaybackTest, ConvertsToTheNodesSamplesInTheCycle) {
  // 16 bits in the upper half of 32 look like the node's samples but for their size.
  const HvStreamBasicDescription inWords(44100, kFormatID_LinearPCM, 8, 1, 8, 2, 16,
                                         kStreamFormat_SignedInteger | kStreamFormat_HighAligned);
  const Samples samples = Noise(2 * 4000);
  std::vector<SInt32> words;
  for (const SInt16 sample : samples) words.push_back(sample * 65536);
  QueueRig rig(inWords);
  rig.Enqueue(words.data(), words.size() * 4);
  rig.Start();
  rig.Step(10);
  EXPECT_EQ(Part(Sound(rig.node->heard), 0, samples.size()), samples);
}

TEST(QueuePlaybackTest, IsSilentWhereSamplesAreNoNumbers) {
  constexpr Float32 kNaN = std::numeric_limits<Float32>::quiet_NaN(),
                    kInfinity = std::numeric_limits<Float32>::infinity();
  QueueRig rig(HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, 2, true));
  std::vector<Float32> samples(2 * 1000, 0.25f);
  for (size_t i = 10; i < samples.size(); i += 7) samples[i] = i % 3 == 0 ? kNaN : i % 3 == 1 ? kInfinity : -kInfinity;
  rig.Enqueue(samples.data(), static_cast<UInt32>(samples.size() * sizeof samples[0]));
  rig.Start();
  rig.Step(4);
  const Samples heard = Sound(rig.node->heard);
  for (size_t i = 0; i < samples.size(); ++i) {
    const bool isSound = std::isfinite(samples[i]) && std::isfinite(samples[i ^ 1]);  // the whole frame
    ASSERT_EQ(heard[i], isSound ? 8192 : 0) << i;
  }
}

TEST(QueuePlaybackTest, FollowsSystemSoundsToADeviceWithOtherSamples) {
  const HvStreamBasicDescription swapped(44100, kFormatID_LinearPCM, 4, 1, 4, 2, 16,
                                         kStreamFormat_SignedInteger | kStreamFormat_Packed | kStreamFormat_BigEndian);
  const auto next = std::make_shared<SteppedNode>(swapped);
  QueueRig rig(Int16());
  rig.Call([](AudioQueueObject& queue) { queue.Dispose(); });
  rig.queue = std::make_shared<PlaybackQueue>(rig.keeper, Int16(), kQueueFlag_SystemOutput);
  const Samples samples = Noise(2 * 5000);
  rig.Enqueue(samples);
  rig.Start();
  rig.Step(3);
  IONodeFinder::Use([&](const IONodeRequest&) { return next; });
  rig.queue->SystemDeviceChanged();
  ASSERT_EQ(rig.keeper->later.size(), 1u);
  rig.Call(rig.keeper->later[0]);
  for (int i = 0; i < 12; ++i) next->Step();
  Samples rest = Sound(next->heard);
  for (SInt16& sample : rest) sample = static_cast<SInt16>(__builtin_bswap16(sample));
  EXPECT_EQ(Part(Join(Sound(rig.node->heard), rest), 0, samples.size()), samples);
}

TEST(QueuePlaybackTest, WorksInACycleAsAnAudioThreadMust) {
  QueueRig rig(HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, 2, true));
  std::vector<Float32> samples(2 * 20000, 0.25f);
  const AudioQueueParameterEvent event = {kQueueParameter_Volume, 0.5f};
  rig.Enqueue(samples.data(), samples.size() * 4, {.parameterEvents = {&event, 1}});
  rig.Call([](AudioQueueObject& queue) { queue.EnableMetering(true); });
  rig.Start();
  rig.Step(2);
  Samples cycle(2 * kCycle);
  AudioBufferList list{1, {{2, static_cast<UInt32>(cycle.size() * 2), cycle.data()}}};
  {
    const RealTime realTime;
    SInt64 position;
    for (int i = 0; i < 20; ++i) {
      XAudioTimeStamp time = rig.queue->nodeTime;
      time.sampleTime += (i + 1) * kCycle;
      rig.queue->DequeueOutput(time, kCycle, list, false, position);
    }
  }
  EXPECT_THAT(cycle, Each(8192));
  EXPECT_EQ(rig.node->parameters[kQueueParameter_Volume], 0.5f);
}

TEST(QueuePlaybackTest, RefusesWhatCannotBe) {
  QueueRig rig(Int16());
  QueueRig toy([] {
    ToyCodec::Prepare();
    return ToyCodec::Format(44100, 2);
  }());
  const AudioStreamPacketDescription outside = {90, 0, 20}, before = {-1, 0, 5};
  const AudioQueueParameterEvent noNumber = {kQueueParameter_Volume, std::nanf("")};
  struct Case {
    const char* name;
    QueueRig& rig;
    Enqueueing what;
    OSStatus status;
  };
  const Case cases[] = {
      {"empty", rig, {.byteSize = 0}, kQueueError_EmptyBuffer},
      {"too long", rig, {.byteSize = 101}, kParameterError},
      {"descriptions", toy, {.byteSize = 100, .descriptionsInBuffer = 3}, kParameterError},
      {"packet outside", toy, {.byteSize = 100, .descriptions = {&outside, 1}}, kParameterError},
      {"packet before", toy, {.byteSize = 100, .descriptions = {&before, 1}}, kParameterError},
      {"no number", rig, {.byteSize = 100, .parameterEvents = {&noNumber, 1}}, kParameterError},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    one.rig.Call([&](AudioQueueObject& queue) {
      AQBuffer& buffer = queue.AllocateBuffer(100, 2);
      try {
        queue.EnqueueBuffer(buffer, one.what);
        ADD_FAILURE() << "accepted";
      } catch (OSStatus status) {
        EXPECT_EQ(status, one.status);
      }
      queue.FreeBuffer(buffer.id);
    });
  }
}

TEST(QueuePlaybackTest, RefusesFormatsThatNobodyCanPlay) {
  using Format = HvStreamBasicDescription;
  const auto changed = [](auto&& change) {
    Format format = Int16();
    change(format);
    return format;
  };
  const Format formats[] = {
      changed([](Format& format) { format.sampleRate = std::nan(""); }),
      changed([](Format& format) { format.sampleRate = 0.5; }),
      changed([](Format& format) { format.channelsPerFrame = 0; }),
      changed([](Format& format) { format.channelsPerFrame = 65; }),
      changed([](Format& format) { format.bytesPerPacket = 2; }),
      changed([](Format& format) { format.bytesPerPacket = format.bytesPerFrame = 1; }),
      Format(44100, Format::kInt16, 2, false),
      Format(44100, SONORIX_4CC("none"), 0, 1024, 0, 2, 0, 0),
  };
  for (const Format& format : formats) {
    const auto keeper = std::make_shared<TestKeeper>();
    EXPECT_THROW(PlaybackQueue(keeper, format, 0), OSStatus) << HvFormatter(format).get();
  }
}

/// An asynchronous stop is carried out by a thread that may not wait for the queue's lock.
TEST(QueuePlaybackThreads, StopsWhileAnotherThreadAsksForTheTime) {
  std::atomic<QueueRig*> current = nullptr;
  std::atomic<bool> ends = false;
  std::thread asker([&] {
    while (!ends) {
      if (QueueRig* rig = current) {
        CatchStatus(0, 0, [&] {
          bool discontinuity;
          rig->Call([&](AudioQueueObject& queue) { queue.GetCurrentQueueTime(0, discontinuity); });
          return kNoError;
        });
      }
    }
  });
  QueueRig rig(Int16());
  current = &rig;
  for (int i = 0; i < 200; ++i) {
    rig.Enqueue(Noise(2 * 600));
    rig.Start();
    rig.Call([](AudioQueueObject& queue) { queue.Stop(false); });
    ASSERT_TRUE(Eventually([&] {
      rig.node->Step();
      return !rig.queue->IsStarted();
    })) << i;
  }
  ends = true;
  asker.join();
}

}  // namespace
