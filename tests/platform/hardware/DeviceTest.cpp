#include "platform/hardware/AudioHardware.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <optional>

#include "support/RealTime.h"
#include "support/TestDevice.h"

namespace {

using testing::ElementsAre;

AudioObjectPropertyAddress GlobalAddress(UInt32 selector) {
  return {selector, kHardwareScope_Global, kHardwareElement_Whole};
}

/// Calls a function of the test in every cycle of a device, and remembers the times.
class Player {
 public:
  using Cycle = std::function<void(const AudioBufferList& input, AudioBufferList& output)>;

  explicit Player(
      AudioDeviceID device, Cycle cycle = [](auto&, auto&) {})
      : mDevice(device), mCycle(std::move(cycle)) {
    EXPECT_EQ(AudioDeviceCreateIOProcID(device, Call, this, &mID), 0);
  }
  ~Player() { EXPECT_EQ(AudioDeviceDestroyIOProcID(mDevice, mID), 0); }

  OSStatus Start() { return AudioDeviceStart(mDevice, mID); }
  OSStatus Stop() { return AudioDeviceStop(mDevice, mID); }

  struct Times {
    AudioTimeStamp now, input, output;
  };
  std::vector<Times> times;

 private:
  static OSStatus Call(AudioDeviceID, const AudioTimeStamp* now, const AudioBufferList* input,
                       const AudioTimeStamp* inputTime, AudioBufferList* output, const AudioTimeStamp* outputTime,
                       void* clientData) {
    auto& self = *static_cast<Player*>(clientData);
    self.times.push_back({*now, *inputTime, *outputTime});
    self.mCycle(*input, *output);
    return 0;
  }

  const AudioDeviceID mDevice;
  const Cycle mCycle;
  DeviceProcedureID mID = 0;
};

void Fill(AudioBuffer& buffer, SInt16 value) {
  std::fill_n(static_cast<SInt16*>(buffer.data), buffer.dataByteSize / sizeof(SInt16), value);
}

TEST(DeviceCycleThreads, TimesGrowByExactlyACycle) {
  TestDevice device("Test");
  std::vector<SInt16> heard;
  Player player(device.ID(), [&](const AudioBufferList& input, AudioBufferList&) {
    const auto* samples = static_cast<const SInt16*>(input.buffers[0].data);
    heard.insert(heard.end(), samples, samples + input.buffers[0].dataByteSize / sizeof(SInt16));
  });
  ASSERT_EQ(player.Start(), 0);
  ASSERT_TRUE(device.Step(200));
  ASSERT_EQ(player.Stop(), 0);
  EXPECT_FALSE(device.Step()) << "a cycle after the stop";

  ASSERT_EQ(player.times.size(), 200u);
  const Player::Times& first = player.times[0];
  for (size_t i = 0; i < player.times.size(); ++i) {
    const Player::Times& times = player.times[i];
    const Float64 frames = 512.0 * static_cast<Float64>(i);
    for (const auto& [begin, time] : {std::pair(first.now, times.now), std::pair(first.input, times.input),
                                      std::pair(first.output, times.output)}) {
      ASSERT_EQ(time.flags, kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid);
      ASSERT_EQ(time.sampleTime, begin.sampleTime + frames);
      ASSERT_NEAR(static_cast<Float64>(time.hostTime - begin.hostTime), frames / 44100 * 1e9, 1);
    }
    ASSERT_LT(times.input.hostTime, times.now.hostTime);
    ASSERT_LT(times.now.hostTime, times.output.hostTime);
  }
  for (size_t i = 0; i < heard.size(); ++i) {
    const SInt64 sampleTime = static_cast<SInt64>(first.input.sampleTime) + static_cast<SInt64>(i / 2);
    ASSERT_EQ(heard[i], TestDevice::InputSignal(sampleTime, i % 2)) << i;
  }
}

/// Output goes on where it was, at the time when it will be heard.
TEST(DeviceCycleThreads, TimesAreRightFromTheFirstCycleOfAnotherLength) {
  TestDevice device("Test");
  Player player(device.ID());
  ASSERT_EQ(player.Start(), 0);
  ASSERT_TRUE(device.Step(3));
  SInt64 length = 512;  // of the last cycle
  for (const UInt32 frames : {4096u, 64u, 512u, 1024u}) {
    SCOPED_TRACE(frames);
    player.times.erase(player.times.begin(), player.times.end() - 1);
    device.SetBufferFrames(frames);
    ASSERT_TRUE(device.Step(3));
    for (size_t i = 1; i < player.times.size(); ++i) {
      const Player::Times &last = player.times[i - 1], &times = player.times[i];
      const auto nanoseconds = [](SInt64 count) { return static_cast<Float64>(count) / 44100 * 1e9; };
      const auto distance = [](const AudioTimeStamp& from, const AudioTimeStamp& to) {
        return static_cast<Float64>(static_cast<SInt64>(to.hostTime - from.hostTime));
      };
      EXPECT_EQ(times.output.sampleTime, last.output.sampleTime + static_cast<Float64>(length));
      EXPECT_NEAR(distance(last.input, times.input), nanoseconds(length), 2);
      EXPECT_NEAR(distance(times.input, times.output), nanoseconds(2 * SInt64{frames}), 2);
      EXPECT_EQ(times.output.sampleTime - times.input.sampleTime, 2 * frames);
      length = frames;
    }
    AudioTimeStamp now;
    ASSERT_EQ(AudioDeviceGetCurrentTime(device.ID(), &now), 0);
    EXPECT_EQ(now.sampleTime, player.times.back().now.sampleTime);
  }
}

TEST(DeviceCycle, BuffersOfAllStreamsFollowEachOther) {
  TestDevice device("Test");
  AudioStreamBasicDescription split = TestDevice::PCMFormat();
  split.formatFlags |= kStreamFormat_NonInterleaved;
  split.bytesPerFrame = split.bytesPerPacket = 2;
  device.SetStreams({TestDevice::PCMFormat(), split}, {split, TestDevice::PCMFormat(44100, 1)});

  std::vector<UInt32> sizes;
  Player player(device.ID(), [&](const AudioBufferList& input, AudioBufferList& output) {
    for (const AudioBufferList* list : {&input, &static_cast<const AudioBufferList&>(output)}) {
      for (UInt32 i = 0; i < list->numberBuffers; ++i) {
        sizes.push_back(list->buffers[i].numberChannels);
        sizes.push_back(list->buffers[i].dataByteSize);
      }
    }
    for (UInt32 i = 0; i < output.numberBuffers; ++i) Fill(output.buffers[i], static_cast<SInt16>(i + 1));
    output.buffers[1].dataByteSize = 0;
  });
  ASSERT_EQ(player.Start(), 0);
  ASSERT_TRUE(device.Step());
  EXPECT_THAT(sizes, ElementsAre(1, 1024, 1, 1024, 1, 1024, 2, 2048, 1, 1024, 1, 1024));
  EXPECT_EQ(device.Output<SInt16>(0, 0), std::vector<SInt16>(1024, 1));
  EXPECT_EQ(device.Output<SInt16>(1, 0), std::vector<SInt16>(512, 0)) << "an empty buffer was not silent";
  EXPECT_EQ(device.Output<SInt16>(1, 1), std::vector<SInt16>(512, 3));
}

TEST(DeviceCycleThreads, StopsFromInsideAndOutside) {
  TestDevice device("Test", TestDevice::Clock::kFree);
  std::atomic<int> cycles{0};
  std::atomic<bool> stopsItself{true};
  Player* self = nullptr;
  Player player(device.ID(), [&](auto&, auto&) {
    if (++cycles % 100 != 0 || !stopsItself) return;
    EXPECT_EQ(self->Stop(), 0);
  });
  self = &player;
  for (int round = 1; round <= 20; ++round) {
    ASSERT_EQ(player.Start(), 0);
    while (device.IsRunning()) std::this_thread::yield();
    ASSERT_EQ(player.Stop(), 0);
    ASSERT_EQ(cycles, 100 * round);
  }
  stopsItself = false;
  for (int round = 0; round < 200; ++round) {
    ASSERT_EQ(player.Start(), 0);
    const int before = cycles;
    while (cycles == before) std::this_thread::yield();
    ASSERT_EQ(player.Stop(), 0);
    const int after = cycles;
    std::this_thread::yield();
    ASSERT_EQ(cycles, after) << "a cycle after the stop";
  }
}

TEST(DeviceCycle, TakesNoLockAndNoMemory) {
  for (const TestDevice::Clock clock : {TestDevice::Clock::kFree, TestDevice::Clock::kHost}) {
    TestDevice device("Test", clock);
    std::optional<RealTime> watched;  // from the first cycle to the last
    std::atomic<int> cycles{0};
    Player player(device.ID(), [&](auto&, auto&) {
      if (cycles == 0) watched.emplace();
      if (cycles == 9) watched.reset();
      ++cycles;
    });
    player.times.reserve(100'000);
    ASSERT_EQ(player.Start(), 0);
    while (cycles < 10) std::this_thread::yield();
    ASSERT_EQ(player.Stop(), 0);
  }
}

TEST(DeviceCycle, CodedStreamIsRecordedAsItIs) {
  TestDevice device("Test");
  device.SetStreams({TestDevice::CodedFormat()}, {});
  device.SetBufferFrames(1536);
  Player player(device.ID(), [](const AudioBufferList& input, AudioBufferList& output) {
    EXPECT_EQ(input.numberBuffers, 0u);
    ASSERT_EQ(output.buffers[0].dataByteSize, 6144u);
    auto* bytes = static_cast<UInt8*>(output.buffers[0].data);
    std::iota(bytes, bytes + 6144, 0);
  });
  ASSERT_EQ(player.Start(), 0);
  ASSERT_TRUE(device.Step());
  std::vector<UInt8> expected(6144);
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_EQ(device.Output<UInt8>(), expected);
}

struct Heard {
  std::vector<SInt16> firstSamples;
  AudioDeviceID device;
  OutputTap tap;
  size_t most = 3;
};

OSStatus Tap(AudioDeviceID, const AudioTimeStamp*, const AudioBufferList* data, const AudioTimeStamp*, AudioBufferList*,
             const AudioTimeStamp*, void* clientData) {
  auto& heard = *static_cast<Heard*>(clientData);
  heard.firstSamples.push_back(*static_cast<const SInt16*>(data->buffers[0].data));
  if (heard.firstSamples.size() == heard.most) {
    const auto address = GlobalAddress(kDevice_RemoveOutputTap);
    EXPECT_EQ(AudioObjectSetPropertyData(heard.device, &address, 0, nullptr, sizeof heard.tap, &heard.tap), 0);
  }
  return 0;
}

TEST(DeviceCycle, TapHearsWhatIsPlayedAndSilenceUntilItRemovesItself) {
  TestDevice device("Test");
  SInt16 value = 0;
  Player player(device.ID(), [&](const AudioBufferList&, AudioBufferList& output) {
    Fill(output.buffers[0], ++value);
    if (value == 2) output.buffers[0].dataByteSize = 0;
  });
  Heard heard{{}, device.ID(), {Tap, &heard}};
  const auto address = GlobalAddress(kDevice_AddOutputTap);
  ASSERT_EQ(AudioObjectSetPropertyData(device.ID(), &address, 0, nullptr, sizeof heard.tap, &heard.tap), 0);
  ASSERT_EQ(player.Start(), 0);
  ASSERT_TRUE(device.Step(5));
  EXPECT_THAT(heard.firstSamples, ElementsAre(1, 0, 3));
}

TEST(DeviceCycle, SilencedOutputIsHeardAgainAfterACycle) {
  TestDevice device("Test");
  device.SetBufferFrames(32);
  Player player(device.ID(), [](const AudioBufferList&, AudioBufferList& output) { Fill(output.buffers[0], 7); });
  ASSERT_EQ(player.Start(), 0);
  ASSERT_TRUE(device.Step());
  const auto address = GlobalAddress(kDevice_SilenceOutput);
  const UInt32 flags = 0;
  const UInt64 nothing = 0;
  ASSERT_EQ(AudioObjectSetPropertyData(device.ID(), &address, sizeof flags, &flags, sizeof nothing, &nothing), 0);
  ASSERT_TRUE(device.Step(2));
  auto expected = std::vector<SInt16>(64, 7);
  expected.insert(expected.end(), 64, 0);
  expected.insert(expected.end(), 64, 7);
  EXPECT_EQ(device.Output<SInt16>(), expected);
}

TEST(DeviceTimeThreads, TranslationIsExactBothWays) {
  for (const Float64 rate : {44100.0, 48000.0, 8000.0, 11025.0}) {
    TestDevice device("Test");
    device.SetSampleRate(rate);
    AudioTimeStamp now;
    ASSERT_EQ(AudioDeviceGetCurrentTime(device.ID(), &now), 0);
    UInt64 random = 1;
    for (int i = 0; i < 2000; ++i) {
      random = random * 6364136223846793005 + 1442695040888963407;
      AudioTimeStamp sample = {};
      sample.sampleTime = static_cast<Float64>(random >> 32);  // up to a day
      sample.flags = kAudioTimeStamp_SampleTimeValid;
      AudioTimeStamp host = {};
      host.flags = kAudioTimeStamp_HostTimeValid;
      ASSERT_EQ(AudioDeviceTranslateTime(device.ID(), &sample, &host), 0);
      ASSERT_NEAR(static_cast<Float64>(host.hostTime - now.hostTime), (sample.sampleTime - now.sampleTime) / rate * 1e9,
                  2);
      AudioTimeStamp back = {};
      back.flags = kAudioTimeStamp_SampleTimeValid;
      ASSERT_EQ(AudioDeviceTranslateTime(device.ID(), &host, &back), 0);
      ASSERT_EQ(back.sampleTime, sample.sampleTime);

      host.hostTime = now.hostTime + (random >> 18);
      ASSERT_EQ(AudioDeviceTranslateTime(device.ID(), &host, &back), 0);
      AudioTimeStamp again = {};
      again.flags = kAudioTimeStamp_HostTimeValid | kAudioTimeStamp_RateScalarValid;
      ASSERT_EQ(AudioDeviceTranslateTime(device.ID(), &back, &again), 0);
      ASSERT_EQ(again.hostTime, host.hostTime);
      ASSERT_EQ(again.rateScalar, 1);
    }
  }
  AudioTimeStamp none = {};
  EXPECT_NE(AudioDeviceTranslateTime(TestDevice("Test").ID(), &none, &none), 0);
}

TEST(DeviceTime, NearestStartMovesOnlyWhatIsTooLate) {
  TestDevice device("Test");
  Player player(device.ID());
  ASSERT_EQ(player.Start(), 0);
  ASSERT_TRUE(device.Step(3));
  const Float64 next = player.times.back().output.sampleTime + 512;
  for (const auto& [wanted, expected] : {std::pair(0.0, next), {next - 1, next}, {next, next}, {next + 5, next + 5}}) {
    AudioTimeStamp time = {};
    time.sampleTime = wanted;
    time.flags = kAudioTimeStamp_SampleTimeValid;
    ASSERT_EQ(AudioDeviceGetNearestStartTime(device.ID(), &time, 0), 0);
    EXPECT_EQ(time.sampleTime, expected) << wanted;
  }
}

}  // namespace
