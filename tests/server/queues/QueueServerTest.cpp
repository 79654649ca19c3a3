#include <gmock/gmock.h>

#include <filesystem>

#include "QueueServerRig.h"
#include "Quillon/Quillon.h"
#include "Sonorix/AQOfflineMixer.h"
#include "Sonorix/MixerEngine.h"
#include "queue/protocol/QueueProtocol.h"
#include "support/ToyCodec.h"
#include "utility/ipc/XMachServer.h"

using testing::Each;

namespace {

/// With other processes and many threads.
class QueueServerThreads : public QueueServerRig {};

TEST_F(QueueServerRig, PlaysAQueueBitForBit) {
  PlayerQueue queue;
  const Samples samples = Noise(2 * 20000);
  std::vector<AudioQueueBufferRef> buffers;
  for (size_t at = 0; at < samples.size(); at += 4000) buffers.push_back(queue.Enqueue(Part(samples, at, 4000)));
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  for (int i = 0; i < 50; ++i) ASSERT_TRUE(device.Step());
  EXPECT_EQ(Part(Sound(device.Output<SInt16>()), 0, samples.size()), samples);
  EXPECT_TRUE(Eventually([&] { return queue.Returned() == buffers; }));
}

TEST_F(QueueServerRig, GoesOnAfterAPauseWithTheNextSample) {
  PlayerQueue queue;
  const Samples samples = Noise(2 * 40000);
  queue.Enqueue(samples);
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  device.Step(7);
  EXPECT_EQ(device.StepUntilReturned([&] { return AudioQueuePause(queue.ref); }), 0);
  AudioTimeStamp paused{}, later{};
  EXPECT_EQ(AudioQueueGetCurrentTime(queue.ref, 0, &paused, nullptr), 0);
  device.Step(20);
  EXPECT_EQ(AudioQueueGetCurrentTime(queue.ref, 0, &later, nullptr), 0);
  EXPECT_EQ(paused.sampleTime, later.sampleTime);

  device.ForgetOutput();
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  device.Step(40);
  const Samples heard = device.Output<SInt16>();
  constexpr size_t kGlide = 2 * 5000;
  const auto position = static_cast<size_t>(2 * paused.sampleTime);
  const Samples afterGlide = Part(samples, position + kGlide, 2000);
  const auto found = std::search(heard.begin(), heard.end(), afterGlide.begin(), afterGlide.end());
  ASSERT_NE(found, heard.end());
  const auto start = static_cast<size_t>(found - heard.begin()) - kGlide;
  EXPECT_THAT(Part(heard, 0, start), Each(0));
  EXPECT_THAT(Part(heard, start, 2 * 100), testing::Contains(testing::Ne(0)));
}

/// With what time-pitch holds when the last buffer is over, and without a click.
TEST_F(QueueServerRig, PlaysToItsVeryEndWithTimePitch) {
  constexpr UInt32 kFrames = 20000;
  const AudioStreamBasicDescription format = Int16();
  struct Case {
    bool isOffline;
    UInt32 algorithm;
    Float32 rate;
  };
  for (const auto& [isOffline, algorithm, rate] :
       {Case{false, kTimePitchAlgorithm_TimeDomain, 1}, Case{true, kTimePitchAlgorithm_TimeDomain, 1},
        Case{false, kTimePitchAlgorithm_LowQuality, 0.5}}) {
    SCOPED_TRACE(testing::Message() << isOffline << ", " << rate);
    PlayerQueue queue;
    if (isOffline) {
      ASSERT_EQ(AudioQueueSetOfflineRenderFormat(queue.ref, &format, nullptr), 0);
    }
    for (const auto& [property, value] :
         {std::pair{kQueueProperty_EnableTimePitch, 1u}, {kQueueProperty_TimePitchAlgorithm, algorithm}}) {
      ASSERT_EQ(AudioQueueSetProperty(queue.ref, property, &value, sizeof value), 0);
    }
    ASSERT_EQ(AudioQueueSetParameter(queue.ref, kQueueParameter_PlayRate, rate), 0);
    queue.Enqueue(Samples(2 * kFrames, 8000));
    device.ForgetOutput();
    ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
    ASSERT_EQ(AudioQueueStop(queue.ref, false), 0);
    Samples heard;
    if (isOffline) {
      AudioQueueBufferRef output = nullptr;
      ASSERT_EQ(AudioQueueAllocateBuffer(queue.ref, 4 * 512, &output), 0);
      do {
        AudioTimeStamp time{};
        time.sampleTime = static_cast<Float64>(heard.size() / 2);
        time.flags = kAudioTimeStamp_SampleTimeValid;
        ASSERT_EQ(AudioQueueOfflineRender(queue.ref, &time, output, 512), 0);
        const auto* rendered = static_cast<const SInt16*>(output->data);
        heard.insert(heard.end(), rendered, rendered + output->byteSize / 2);
      } while (output->byteSize == output->capacity);
    } else {
      EXPECT_TRUE(Eventually([&] {
        device.Step();
        return queue.Get<UInt32>(kQueueProperty_IsRunning) == 0;
      }));
      heard = device.Output<SInt16>();
    }
    EXPECT_GT(std::ranges::count_if(heard, [](SInt16 sample) { return sample > 4000; }), 2 * (kFrames / rate - 100));
  }
}

TEST_F(QueueServerRig, LetsGoOfItsDeviceWhenAPauseIsLong) {
  PlayerQueue queue;
  queue.Enqueue(Samples(2 * 40000, 1000));
  const UInt32 milliseconds = 1;
  EXPECT_EQ(AudioQueueSetProperty(queue.ref, kQueueProperty_PauseTimeout, &milliseconds, sizeof milliseconds), 0);
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  EXPECT_EQ(device.StepUntilReturned([&] { return AudioQueuePause(queue.ref); }), 0);
  EXPECT_TRUE(Eventually([&] {
    AQMEStopFreewheeling();  // of devices that nobody uses
    return !device.IsRunning();
  }));
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  device.Step(20);
  EXPECT_EQ(device.Output<SInt16>().back(), 1000);
}

/// Alone a queue is heard past the mixers, which take it over for a glide. Some cycles are shorter than one.
TEST_F(QueueServerRig, NothingCutsTheWave) {
  constexpr SInt16 kLevel = 10000;
  struct Case {
    const char* name;
    std::function<OSStatus(AudioQueueRef)> call;
    SInt16 level;  // afterwards
  };
  const Case cases[] = {
      {"pause", AudioQueuePause, 0},
      {"resume", [](AudioQueueRef queue) { return AudioQueueStart(queue, nullptr); }, kLevel},
      {"pause again", AudioQueuePause, 0},
      {"resume later",
       [&](AudioQueueRef queue) {
         AudioTimeStamp soon{};
         AudioQueueDeviceGetCurrentTime(queue, &soon);
         soon.sampleTime += 1000.0;
         soon.flags = kAudioTimeStamp_SampleTimeValid;
         return AudioQueueStart(queue, &soon);
       },
       kLevel},
      {"reset", AudioQueueReset, 0},
      {"new sound",
       [&](AudioQueueRef queue) {
         AudioQueueBufferRef buffer = nullptr;
         AudioQueueAllocateBuffer(queue, 4 * 200000, &buffer);
         auto* samples = static_cast<SInt16*>(buffer->data);
         for (int i = 0; i < 2 * 200000; ++i) samples[i] = static_cast<SInt16>(std::min<int>(i, kLevel));
         buffer->byteSize = buffer->capacity;
         return AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
       },
       kLevel},
      {"stop", [](AudioQueueRef queue) { return AudioQueueStop(queue, true); }, 0},
  };
  for (const UInt32 cycle : {512, 64}) {
    device.SetBufferFrames(cycle);
    for (const bool isAlone : {true, false}) {
      PlayerQueue queue, other;
      queue.Enqueue(Samples(2 * 200000, kLevel));
      other.Enqueue(Samples(2 * 200000, 0));
      for (AudioQueueRef each : {queue.ref, isAlone ? queue.ref : other.ref}) {
        ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(each, nullptr); }), 0);
      }
      for (const Case& one : cases) {
        SCOPED_TRACE(std::string(one.name) + (isAlone ? ", alone, " : ", ") + std::to_string(cycle));
        device.Step(10000 / cycle);
        device.ForgetOutput();
        ASSERT_EQ(device.StepUntilReturned([&] { return one.call(queue.ref); }), 0);
        device.Step(6000 / cycle);
        const Samples heard = device.Output<SInt16>();
        EXPECT_NEAR(heard.back(), one.level, 1);
        int highest = 0;
        for (size_t i = 2; i < heard.size(); ++i) highest = std::max(highest, std::abs(heard[i] - heard[i - 2]));
        EXPECT_LE(highest, kLevel / 100);
      }
      device.StepUntilReturned([&] { return AudioQueueStop(other.ref, true); });
    }
  }
}

TEST_F(QueueServerRig, FadesAnInterruptedProcessOutAndInAgain) {
  PlayerQueue playing, paused, pausedMeanwhile;
  const auto playForEver = [](PlayerQueue& queue, SInt16 level) {
    queue.then = [&queue](AudioQueueBufferRef buffer) { AudioQueueEnqueueBuffer(queue.ref, buffer, 0, nullptr); };
    for (int i = 0; i < 6; ++i) queue.Enqueue(Samples(2 * 4410, level));
  };
  playForEver(playing, 8000);
  playForEver(paused, 4000);
  playForEver(pausedMeanwhile, 2000);
  device.SetClock(TestDevice::Clock::kHost);
  ASSERT_EQ(AudioQueueStart(paused.ref, nullptr), 0);
  ASSERT_EQ(AudioQueuePause(paused.ref), 0);
  for (PlayerQueue* queue : {&playing, &pausedMeanwhile}) ASSERT_EQ(AudioQueueStart(queue->ref, nullptr), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(100));

  device.ForgetOutput();
  SonorixServerHandleInterruption(getpid(), kInterruption_Begin, nullptr);
  const Samples fading = device.Output<SInt16>();
  EXPECT_EQ(fading.front(), 10000);
  EXPECT_NEAR(fading[fading.size() / 2], 5000, 1250);
  SonorixServerHandleInterruption(getpid(), kInterruption_Begin, nullptr);  // one more call at the same time
  ASSERT_EQ(AudioQueueStart(pausedMeanwhile.ref, nullptr), 0);              // the program itself may go on
  EXPECT_TRUE(Eventually([&] { return device.Output<SInt16>().back() == 2000; }));
  ASSERT_EQ(AudioQueuePause(pausedMeanwhile.ref), 0);
  device.ForgetOutput();
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_THAT(device.Output<SInt16>(), Each(0));

  SonorixServerHandleInterruption(getpid(), kInterruption_End, nullptr);
  device.ForgetOutput();
  ASSERT_TRUE(Eventually([&] { return device.Output<SInt16>().size() > 2 * 4410; }));
  const Samples after = device.Output<SInt16>();
  EXPECT_THAT(after, Each(testing::AllOf(testing::Ge(7900), testing::Le(8000))));  // the others are still paused
  device.SetClock(TestDevice::Clock::kStepped);
}

TEST_F(QueueServerRig, PlaysDecodedChannelsFromTheirPlacesOnAnyDevice) {
  constexpr UInt32 kCentreFirst = 0x7C0006;  // C L R Ls Rs LFE
  constexpr UInt32 kLeftFirst = 0x790006;    // L R C LFE Ls Rs
  constexpr SInt16 kLevels[] = {1000, 2000, 3000, 4000, 5000, 6000};
  Samples samples;
  for (int i = 0; i < 8000; ++i) samples.insert(samples.end(), std::begin(kLevels), std::end(kLevels));
  ToyCodec::Prepare();
  ToyCodec::sWishes.channelCounts = {6};
  ToyCodec::sWishes.inputBufferSize = 1000;
  ToyCodec::sWishes.layoutTag = kCentreFirst;
  const Packets packets(ToyPackets(samples, 6));
  const auto count = static_cast<UInt32>(packets.descriptions.size());

  const auto useSurround = [&] {
    device.SetStreams({TestDevice::PCMFormat(48000, 6)}, {});
    device.SetChannelLabels({1, 2, 3, 4, 5, 6});
    device.SetSampleRate(44100);  // which is noticed
  };
  const auto hears = [&](const Samples& frame) {
    return Eventually([&] {
      device.ForgetOutput();
      device.Step();
      const Samples heard = device.Output<SInt16>();
      if (heard.size() < frame.size()) return false;
      return std::equal(frame.begin(), frame.end(), heard.end() - frame.size(),
                        [](int one, int other) { return std::abs(one - other) < 10; });  // dithered
    });
  };
  const Samples surround = {2000, 3000, 1000, 6000, 4000, 5000};
  const Samples stereo = {2000 + 707 + 2828, 3000 + 707 + 3536};

  for (const UInt32 fileLayout : {0u, kLeftFirst}) {
    useSurround();
    PlayerQueue queue(ToyCodec::Format(44100, 6));
    if (fileLayout != 0) {
      const UInt32 layout[] = {fileLayout, 0, 0};
      EXPECT_EQ(AudioQueueSetProperty(queue.ref, kQueueProperty_ChannelLayout, layout, sizeof layout), 0);
    }
    queue.then = [&](AudioQueueBufferRef buffer) {  // for ever
      AudioQueueEnqueueBuffer(queue.ref, buffer, count, packets.descriptions.data());
    };
    for (int i = 0; i < 4; ++i) {
      AudioQueueBufferRef buffer = nullptr;
      ASSERT_EQ(AudioQueueAllocateBuffer(queue.ref, packets.bytes.size(), &buffer), 0);
      std::copy(packets.bytes.begin(), packets.bytes.end(), static_cast<UInt8*>(buffer->data));
      buffer->byteSize = buffer->capacity;
      queue.then(buffer);
    }
    ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
    EXPECT_TRUE(hears(surround));
    device.SetStreams({TestDevice::PCMFormat(44100, 2)}, {});
    EXPECT_TRUE(hears(stereo));
    useSurround();
    EXPECT_TRUE(hears(surround));
    device.StepUntilReturned([&] { return AudioQueueDispose(queue.ref, true); });
  }
}

TEST_F(QueueServerRig, PlaysFromMemoryOfItsOwnProcess) {
  PlayerQueue queue;
  Samples samples = Noise(2 * 3000);
  AudioQueueBufferRef buffer = nullptr;
  ASSERT_EQ(AudioQueueAllocateBufferWithMemory(queue.ref, samples.data(), samples.size() * 2, &buffer), 0);
  EXPECT_EQ(buffer->data, samples.data());
  buffer->byteSize = buffer->capacity;
  ASSERT_EQ(AudioQueueEnqueueBuffer(queue.ref, buffer, 0, nullptr), 0);
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  device.Step(10);
  EXPECT_EQ(Part(Sound(device.Output<SInt16>()), 0, samples.size()), samples);
}

TEST_F(QueueServerRig, RecordsWhatTheDeviceHears) {
  struct Recording {
    std::mutex lock;
    Samples samples;
    size_t Size() {
      const std::lock_guard guard(lock);
      return samples.size();
    }
  } recording;
  const auto add = [](void* self, AudioQueueRef queue, AudioQueueBufferRef buffer, const AudioTimeStamp* time,
                      UInt32 packets, const AudioStreamPacketDescription*) {
    auto& heard = *static_cast<Recording*>(self);
    {
      const std::lock_guard guard(heard.lock);
      EXPECT_EQ(time->sampleTime, heard.samples.size() / 2);
      const auto* samples = static_cast<const SInt16*>(buffer->data);
      heard.samples.insert(heard.samples.end(), samples, samples + 2 * packets);
    }
    AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
  };
  device.SetInput([](SInt64 sampleTime, AudioBufferList& buffers) {
    auto* samples = static_cast<SInt16*>(buffers.buffers[0].data);
    for (UInt32 i = 0; i < buffers.buffers[0].dataByteSize / 2; ++i) {
      samples[i] = static_cast<SInt16>(2 * sampleTime + i);
    }
  });
  const AudioStreamBasicDescription format = Int16();
  AudioQueueRef queue = nullptr;
  ASSERT_EQ(AudioQueueNewInput(&format, add, &recording, nullptr, nullptr, 0, &queue), 0);
  for (int i = 0; i < 4; ++i) {
    AudioQueueBufferRef buffer = nullptr;
    ASSERT_EQ(AudioQueueAllocateBuffer(queue, 4 * 2000, &buffer), 0);
    ASSERT_EQ(AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr), 0);
  }
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue, nullptr); }), 0);
  EXPECT_TRUE(Eventually([&] {
    device.Step();
    return recording.Size() >= 2 * 20000;
  }));
  device.StepUntilReturned([&] { return AudioQueueDispose(queue, true); });
  const std::lock_guard guard(recording.lock);
  Samples expected(recording.samples.size());
  for (size_t i = 0; i < expected.size(); ++i) expected[i] = static_cast<SInt16>(recording.samples[0] + i);
  EXPECT_EQ(recording.samples, expected);
}

TEST_F(QueueServerRig, CanBeEndedAndStartedAgain) {
  for (int i = 0; i < 3; ++i) {
    PlayerQueue queue;
    queue.then = [&](AudioQueueBufferRef buffer) { AudioQueueEnqueueBuffer(queue.ref, buffer, 0, nullptr); };
    for (int buffers = 0; buffers < 3; ++buffers) queue.Enqueue(Noise(2 * 1000));
    ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
    device.Step(3);
    device.StepUntilReturned([] {
      AudioQueueServerTeardown();
      return 0;
    });
    EXPECT_EQ(AudioQueuePause(queue.ref), kQueueError_Gone);
    ASSERT_EQ(AudioQueueServerInit(nullptr, nullptr), 0);
  }
}

/// Also while it still fades a process out. What the last host was asked for is not asked of the next one.
TEST_F(QueueServerRig, IsStartedAgainByAnotherHostDuringAnInterruption) {
  static int session;
  const AudioSessionCallbacks callbacks = {.getSession = [](SInt32) -> void* { return &session; }};
  ASSERT_EQ(AudioQueueServerInit(nullptr, &callbacks), 0);
  EXPECT_NE(AudioSessionGetDVSessionForPID(getpid()), nullptr);
  PlayerQueue queue;
  queue.Enqueue(Noise(2 * 100000));
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  std::thread interruption([] { SonorixServerHandleInterruption(getpid(), kInterruption_Begin, nullptr); });
  EXPECT_TRUE(Eventually([&] {
    Float32 volume = 1;
    AudioQueueGetParameter(queue.ref, kQueueParameter_FadeVolume, &volume);
    return volume == 0;
  }));
  device.StepUntilReturned([] {
    AudioQueueServerTeardown();
    return 0;
  });
  EXPECT_EQ(AudioQueueServerInit(nullptr, nullptr), 0);
  EXPECT_EQ(AudioSessionGetDVSessionForPID(getpid()), nullptr);
  interruption.join();
  EXPECT_NE(XMachServer::FindOwn(kAudioQueueServerName), nullptr);  // though the last one has gone only now
}

TEST_F(QueueServerRig, MutesAProcess) {
  PlayerQueue queue;
  queue.Enqueue(Samples(2 * 20000, 5000));
  SonorixServerHandleInterruption(getpid(), kInterruption_Mute, nullptr);
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  device.Step(5);
  EXPECT_THAT(device.Output<SInt16>(), Each(0));
  SonorixServerHandleInterruption(getpid(), kInterruption_Unmute, nullptr);
  device.Step(5);
  EXPECT_EQ(device.Output<SInt16>().back(), 5000);
}

/// Plays three queues with few small buffers, each of which comes back once and in turn.
PEER(ManyBuffers) {
  constexpr int kBuffers = 10000;
  struct Turns {
    PlayerQueue queue;
    std::vector<AudioQueueBufferRef> buffers;
    std::atomic<int> returned = 0;
    std::atomic<bool> inOrder = true;
    int enqueued = 0;
  } turns[3];
  for (Turns& turn : turns) {
    for (int i = 0; i < 8; ++i) turn.buffers.push_back(turn.queue.Enqueue(Noise(2 * 128)));
    turn.enqueued = 8;
    turn.queue.then = [&turn](AudioQueueBufferRef buffer) {
      turn.inOrder = turn.inOrder && buffer == turn.buffers[turn.returned % turn.buffers.size()];
      if (turn.enqueued < kBuffers && AudioQueueEnqueueBuffer(turn.queue.ref, buffer, 0, nullptr) == 0) ++turn.enqueued;
      ++turn.returned;
    };
  }
  for (Turns& turn : turns) {
    if (AudioQueueStart(turn.queue.ref, nullptr) != 0) return 1;
  }
  for (Turns& turn : turns) {
    for (int i = 0; i < 60000 && turn.returned < kBuffers; ++i) usleep(1000);
    if (turn.returned != kBuffers || !turn.inOrder) return 2;
  }
  return 0;
}

TEST_F(QueueServerThreads, HandsEachBufferOfAnotherProcessBackOnce) {
  Peer application("ManyBuffers");
  EXPECT_EQ(device.StepUntilReturned([&] { return application.Wait(); }), 0);
}

PEER(Players) {
  std::vector<std::unique_ptr<PlayerQueue>> queues;
  for (int i = 0; i < std::stoi(argument); ++i) {
    auto& queue = *queues.emplace_back(std::make_unique<PlayerQueue>());
    queue.Enqueue(Samples(2 * 44100 * 20, 0));
    if (AudioQueueStart(queue.ref, nullptr) != 0) return 1;
  }
  puts("plays");
  fflush(stdout);
  pause();
  return 0;
}

size_t SharedBlocks() {
  size_t count = 0;
  const std::string prefix = "QuorvelAudioQueue." + std::to_string(getpid()) + ".";
  for (const auto& entry : std::filesystem::directory_iterator("/dev/shm")) {
    count += entry.path().filename().string().starts_with(prefix);
  }
  return count;
}

TEST_F(QueueServerThreads, OutlivesAClientThatIsKilled) {
  PlayerQueue own;
  const Samples samples = Noise(2 * 44100 * 2);
  own.Enqueue(samples);
  device.SetClock(TestDevice::Clock::kHost);
  Peer client("Players", "8");
  ASSERT_EQ(client.Hear(), "plays");
  EXPECT_EQ(SharedBlocks(), 9u);
  ASSERT_EQ(AudioQueueStart(own.ref, nullptr), 0);
  client.Kill();
  const auto killed = std::chrono::steady_clock::now();
  EXPECT_TRUE(Eventually([] { return SharedBlocks() == 1; }));
  EXPECT_LT(std::chrono::steady_clock::now() - killed, std::chrono::seconds(3));  // a second when nobody is busy
  EXPECT_TRUE(Eventually([&] { return !own.Returned().empty(); }));
  device.SetClock(TestDevice::Clock::kStepped);
  EXPECT_EQ(Part(Sound(device.Output<SInt16>()), 0, samples.size()), samples);
}

/// Asks for something whenever it is told to, and says when it has the answer.
PEER(Asker) {
  PlayerQueue queue;
  puts("ready");
  fflush(stdout);
  while (getchar() == '\n') {
    Float32 volume;
    if (AudioQueueGetParameter(queue.ref, kQueueParameter_Volume, &volume) != 0) return 1;
    puts("answered");
    fflush(stdout);
  }
  return 0;
}

/// Changes the volume of a queue that has its place at the device.
PEER(Setter) {
  PlayerQueue queue;
  queue.Enqueue(Samples(2 * 44100, 0));
  if (AudioQueuePrime(queue.ref, 0, nullptr) != 0) return 1;
  puts("ready");
  fflush(stdout);
  getchar();
  puts("sets");
  fflush(stdout);
  if (AudioQueueSetParameter(queue.ref, kQueueParameter_Volume, 0.5f) != 0) return 1;
  puts("has set");
  fflush(stdout);
  pause();
  return 0;
}

/// A start waits for a cycle, which does not come here before the others have been answered. Whoever needs the device
/// that starts waits, too, but alone.
TEST_F(QueueServerThreads, AnswersWhileSomebodyStarts) {
  Peer asker("Asker"), setter("Setter");
  ASSERT_EQ(asker.Hear(), "ready");
  ASSERT_EQ(setter.Hear(), "ready");
  Peer player("Players", "1");
  ASSERT_TRUE(Eventually([&] { return device.IsRunning(); }));
  setter.Tell("");
  ASSERT_EQ(setter.Hear(), "sets");
  for (int i = 0; i < 3; ++i) {
    asker.Tell("");
    EXPECT_EQ(asker.Hear(), "answered");
  }
  EXPECT_EQ(device.StepUntilReturned([&] { return player.Hear(); }), "plays");
  EXPECT_EQ(device.StepUntilReturned([&] { return setter.Hear(); }), "has set");
}

/// Pauses and goes on when it is told to.
PEER(Resumer) {
  PlayerQueue queue;
  const UInt32 milliseconds = std::stoi(argument);
  AudioQueueSetProperty(queue.ref, kQueueProperty_PauseTimeout, &milliseconds, sizeof milliseconds);
  queue.Enqueue(Samples(2 * 44100 * 20, 0));
  if (AudioQueueStart(queue.ref, nullptr) != 0 || AudioQueuePause(queue.ref) != 0) return 1;
  puts("paused");
  fflush(stdout);
  getchar();
  if (AudioQueueStart(queue.ref, nullptr) != 0) return 1;
  puts("plays");
  fflush(stdout);
  pause();
  return 0;
}

/// The time-out of the pause comes while the queue waits for a cycle to go on.
TEST_F(QueueServerThreads, AnswersWhileAPauseEnds) {
  constexpr std::chrono::milliseconds kTimeout(400);
  Peer asker("Asker");
  ASSERT_EQ(asker.Hear(), "ready");
  Peer resumer("Resumer", std::to_string(kTimeout.count()));
  ASSERT_EQ(device.StepUntilReturned([&] { return resumer.Hear(); }), "paused");
  const auto end = std::chrono::steady_clock::now() + kTimeout + kTimeout / 2;
  resumer.Tell("");
  while (std::chrono::steady_clock::now() < end) {
    asker.Tell("");
    EXPECT_EQ(asker.Hear(), "answered");
  }
  EXPECT_EQ(device.StepUntilReturned([&] { return resumer.Hear(); }), "plays");
}

/// Renders packets that must be decoded for it, alone or in a mixer.
PEER(OfflineRenderer) {
  constexpr UInt32 kFrames = 80'000;  // more than are decoded ahead
  const AudioStreamBasicDescription format = Int16();
  const bool isMixed = argument == "mixed";
  PlayerQueue queue(ToyCodec::Format(44100, 2));
  AQOfflineMixerRef mixer = nullptr;
  if (isMixed) {
    if (AQOfflineMixerNew(&format, nullptr, 0, &mixer) || AQOfflineMixerConnectAudioQueue(mixer, queue.ref)) return 1;
  } else {
    if (AudioQueueSetOfflineRenderFormat(queue.ref, &format, nullptr)) return 1;
  }
  const Packets packets(ToyPackets(Noise(2 * kFrames)));
  AudioQueueBufferRef buffer = nullptr, output = nullptr;
  if (AudioQueueAllocateBuffer(queue.ref, packets.bytes.size(), &buffer) ||
      AudioQueueAllocateBuffer(queue.ref, 4 * kFrames, &output)) {
    return 2;
  }
  std::ranges::copy(packets.bytes, static_cast<UInt8*>(buffer->data));
  buffer->byteSize = buffer->capacity;
  if (AudioQueueEnqueueBuffer(queue.ref, buffer, packets.descriptions.size(), packets.descriptions.data()) ||
      AudioQueueStart(queue.ref, nullptr)) {
    return 3;
  }
  puts("has started");
  fflush(stdout);
  getchar();
  UInt32 frames = 0;
  UInt8 isAtEnd = false;
  AudioBufferList list{1, {{2, 4 * kFrames, output->data}}};
  AudioTimeStamp time{};
  time.flags = kAudioTimeStamp_SampleTimeValid;
  if (isMixed ? AQOfflineMixerRender(mixer, kFrames, &frames, &list, nullptr, &isAtEnd)
              : AudioQueueOfflineRender(queue.ref, &time, output, kFrames)) {
    return 4;
  }
  puts("has rendered");
  fflush(stdout);
  return 0;
}

TEST_F(QueueServerRig, AnswersWhileSomebodyRendersOffline) {
  ToyCodec::Prepare();
  Peer asker("Asker");
  ASSERT_EQ(asker.Hear(), "ready");
  for (const char* way : {"alone", "mixed"}) {
    Peer renderer("OfflineRenderer", way);
    ASSERT_EQ(renderer.Hear(), "has started") << way;
    ToyCodec::sWishes.worksForLong = true;
    renderer.Tell("");
    EXPECT_TRUE(Eventually([] { return ToyCodec::sIsWorking.load(); })) << way;
    ToyCodec::sWishes.worksForLong = false;
    asker.Tell("");
    EXPECT_EQ(asker.Hear(), "answered");
    EXPECT_TRUE(ToyCodec::sIsWorking) << way;
    ToyCodec::sIsWorking = false;
    EXPECT_EQ(renderer.Hear(), "has rendered");
  }
}

TEST_F(QueueServerThreads, AnswersWhileTheQueuesOfTheDeadEnd) {
  constexpr size_t kQueues = 50;
  Peer asker("Asker");
  ASSERT_EQ(asker.Hear(), "ready");
  device.SetClock(TestDevice::Clock::kHost);
  Peer players("Players", std::to_string(kQueues));
  ASSERT_EQ(players.Hear(), "plays");
  players.Kill();
  bool hasAnsweredMeanwhile = false;
  for (size_t left = kQueues; left > 0; left = SharedBlocks()) {
    asker.Tell("");
    EXPECT_EQ(asker.Hear(), "answered");
    hasAnsweredMeanwhile |= left < kQueues && SharedBlocks() > 0;
  }
  EXPECT_TRUE(hasAnsweredMeanwhile);
  device.SetClock(TestDevice::Clock::kStepped);
}

}  // namespace
