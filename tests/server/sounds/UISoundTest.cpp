#include "Sonorix/UISound.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <thread>

#include "server/engine/HardwareValue.h"
#include "support/AudioFiles.h"
#include "support/RealTime.h"
#include "support/TestDevice.h"
#include "utility/HvStreamBasicDescription.h"
#include "utility/ipc/XMachPort.h"

namespace {

using Samples = std::vector<SInt16>;

struct EndMessage {
  MessageHeader header;
  UInt32 number;
};

/// A sound that never is silent, at the device's own rate.
Samples Noise(size_t frames) {
  const std::vector<UInt8> bytes = NoiseBytes(frames * 4);
  Samples samples(frames * 2);
  std::memcpy(samples.data(), bytes.data(), bytes.size());
  for (SInt16& sample : samples) sample |= 1;
  return samples;
}

/// A renderer on a device that moves step by step. Whatever takes memory or a lock in a cycle ends the program.
class UISound : public testing::Test {
 protected:
  UISound() {
    device.Reset();
    device.SetInput([this](SInt64, AudioBufferList&) { mRealTime.emplace(); });
    SetHardwareValue(device.ID(), kDevice_AddOutputTap, mEndOfCycle);
    EXPECT_EQ(port.CreateMachPort(), 0);
    message = {{kMessage_OneWay, sizeof message, port.GetMachPort(), kNoPort, 0, 77}, 5};
  }
  ~UISound() override {
    device.StepUntilReturned([this] { UISoundDisposeRenderer(renderer); });
    SetHardwareValue(device.ID(), kDevice_RemoveOutputTap, mEndOfCycle);
    device.SetInput(nullptr);
  }

  void Make(const Samples& sound) {
    samples = sound;  // as long as the renderer
    const HvStreamBasicDescription format(44100, HvStreamBasicDescription::kInt16, 2, true);
    renderer = UISoundNewRenderer(nullptr, &message, sizeof message, &format, samples.data(), samples.size() * 2, 0,
                                  nullptr, nullptr, 0);
    ASSERT_TRUE(renderer);
  }
  bool Start(bool loop = false) {
    UInt8 isBusy = false;
    device.StepUntilReturned([&] { UISoundStartPlaying(renderer, loop, 1, 0, &isBusy); });
    return isBusy;
  }
  /// How many end messages have come since the last time.
  int CountEnds() {
    struct {
      EndMessage message;
      MessageTrailer trailer;
    } received;
    int count = 0;
    while (
        mach_msg(&received, {.receiveFrom = port.GetMachPort(), .receiveSize = sizeof received, .receiveTimeout = 0}) ==
        kPort_OK) {
      count += received.message.header.identifier == 77 && received.message.number == 5;
    }
    return count;
  }
  /// What was played, from the first sound to the last.
  Samples Heard() const {
    const Samples output = device.Output<SInt16>();
    const auto isSound = [](SInt16 sample) { return sample != 0; };
    const auto first = std::ranges::find_if(output, isSound);
    return {first, std::find_if(output.rbegin(), std::make_reverse_iterator(first), isSound).base()};
  }

  TestDevice& device = TestDevice::Default();
  XMachReceivePort port;
  EndMessage message;
  UISoundRendererRef renderer = nullptr;

 private:
  Samples samples;
  std::optional<RealTime> mRealTime;
  const OutputTap mEndOfCycle{[](AudioDeviceID, const AudioTimeStamp*, const AudioBufferList*, const AudioTimeStamp*,
                                 AudioBufferList*, const AudioTimeStamp*, void* self) {
                                static_cast<UISound*>(self)->mRealTime.reset();
                                return OSStatus{0};
                              },
                              this};
};

TEST_F(UISound, IsHeardBitForBitAndSaysWhenItHasEnded) {
  const Samples samples = Noise(1000);
  Make(samples);
  for (int run = 0; run < 2; ++run) {
    device.ForgetOutput();
    EXPECT_FALSE(Start());
    device.Step(4);
    EXPECT_EQ(Heard(), samples);
    EXPECT_EQ(CountEnds(), 1);
    if (run == 0) UISoundPlayFinished(renderer);
  }
}

TEST_F(UISound, StartsAnewWhilePlaying) {
  const Samples samples = Noise(2000);
  Make(samples);
  EXPECT_FALSE(Start());
  device.Step(1);
  EXPECT_TRUE(Start());
  device.Step(6);
  const Samples heard = Heard();
  ASSERT_GT(heard.size(), samples.size());
  EXPECT_EQ(Samples(heard.end() - samples.size(), heard.end()), samples);
  EXPECT_EQ(CountEnds(), 1);
}

TEST_F(UISound, StopsNowOrAtTheEndOfThePass) {
  const Samples samples = Noise(700);
  Make(samples);
  for (const bool now : {false, true}) {
    device.ForgetOutput();
    Start(true);
    device.Step(5);
    EXPECT_EQ(CountEnds(), 0);
    UISoundStopPlaying(renderer, now);
    device.Step(5);
    EXPECT_EQ(CountEnds(), now ? 0 : 1);
    UISoundPlayFinished(renderer);
    const Samples heard = Heard();
    EXPECT_GT(heard.size(), 3 * samples.size());
    EXPECT_TRUE(now || heard.size() % samples.size() == 0);
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], samples[i % samples.size()]) << i;
  }
}

TEST_F(UISound, EndReachesAPortThatWasFull) {
  Make(Noise(100));
  EndMessage other = message;
  other.number = 6;
  while (mach_msg(&other, {.send = true, .sendTimeout = 0}) == kPort_OK) {
  }
  Start();
  device.Step(3);
  EXPECT_EQ(CountEnds(), 0);
  device.Step(3);
  EXPECT_EQ(CountEnds(), 1);
}

TEST_F(UISound, RefusesPacketsWithoutSizeOrNumber) {
  const Samples samples = Noise(100);
  AudioStreamBasicDescription format = {44100, kFormatID_IMA4, 0, 0, 64, 0, 2, 0, 0};
  EXPECT_FALSE(
      UISoundNewRenderer(nullptr, &message, sizeof message, &format, samples.data(), 400, 0, nullptr, nullptr, 0));
  EXPECT_FALSE(UISoundNewRenderer(nullptr, &message, 10, &format, samples.data(), 400, 1, nullptr, nullptr, 0));
}

TEST_F(UISound, SilentOneKeepsTheOutputRunning) {
  renderer = UISoundNewRenderer(nullptr, nullptr, 0, nullptr, nullptr, 0, 0, nullptr, nullptr, 0);
  ASSERT_TRUE(renderer);
  EXPECT_FALSE(Start());
  device.Step(3);
  EXPECT_TRUE(device.IsRunning());
  EXPECT_TRUE(Heard().empty());
}

/// A device for system sounds takes over what plays on the default one, which goes on running. The next one does so,
/// too.
TEST_F(UISound, MovesToAnotherDeviceWithoutACut) {
  constexpr SInt16 kLevel = 10000;
  const auto level = [](const TestDevice& device) {
    const Samples heard = device.Output<SInt16>();
    return heard.empty() ? -1 : heard.back();
  };
  Make(Samples(2 * 1000, kLevel));
  for (int i = 0; i < 2; ++i) {
    for (int wait = 0; wait < 2000 && level(device) != kLevel; ++wait) {
      Start(true);
      device.Step(5);
    }
    device.ForgetOutput();
    const TestDevice systemSounds(kSystemSoundsDeviceUID, TestDevice::Clock::kHost);
    for (int wait = 0; wait < 5000 && level(systemSounds) != kLevel; ++wait) {
      device.Step(1);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_LE(systemSounds.Output<SInt16>().front(), kLevel / 100);
    EXPECT_EQ(level(systemSounds), kLevel);
    EXPECT_EQ(level(device), 0);
    for (const TestDevice* each : std::initializer_list<const TestDevice*>{&device, &systemSounds}) {
      const Samples heard = each->Output<SInt16>();
      int highest = 0;
      for (size_t at = 2; at < heard.size(); ++at) highest = std::max(highest, std::abs(heard[at] - heard[at - 2]));
      EXPECT_LE(highest, kLevel / 100);
    }
  }
}

class UISoundThreads : public UISound {};

/// Several threads command a sound while its output moves from one device to another and back.
TEST_F(UISoundThreads, KeepASoundWhole) {
  const Samples samples = Noise(300);
  Make(samples);
  device.SetClock(TestDevice::Clock::kHost);
  std::atomic<bool> isOver{false};
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&, i] {
      for (int call = i; !isOver; ++call) {
        UInt8 isBusy;
        if (call % 3 == 0) UISoundStartPlaying(renderer, call % 2, 1, call % 2, &isBusy);
        if (call % 3 == 1) UISoundStopPlaying(renderer, call % 2);
        if (call % 3 == 2) UISoundPlayFinished(renderer);
        std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
    });
  }
  for (int i = 0; i < 5; ++i) {
    const TestDevice systemSounds(kSystemSoundsDeviceUID, TestDevice::Clock::kHost);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  isOver = true;
  for (std::thread& thread : threads) thread.join();

  UISoundStopPlaying(renderer, true);
  UISoundPlayFinished(renderer);
  device.SetClock(TestDevice::Clock::kStepped);
  device.Step(1);
  device.ForgetOutput();
  CountEnds();
  // The sound comes back to this device as soon as the engine has heard that the other one is gone.
  for (int i = 0; i < 1000 && Heard().empty(); ++i) {
    Start();
    device.Step(3);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_EQ(Heard(), samples);
}

}  // namespace
