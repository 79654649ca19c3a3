#include "AudioConverter/resampler/Resampler2.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "support/Sine.h"
#include "utility/Status.h"

namespace {

/// Plays a sine into a resampler: the same in both channels, but for the sign.
struct Player {
  static void Give(Float32* destination, UInt32 frames, void* client) { Give2(destination, nullptr, frames, client); }
  static void Give2(Float32* left, Float32* right, UInt32 frames, void* client) {
    auto& player = *static_cast<Player*>(client);
    for (UInt32 i = 0; i < frames; ++i, ++player.given) {
      left[i] = static_cast<Float32>(std::sin(2 * std::numbers::pi * player.frequency * player.given));
      if (right) right[i] = -left[i];
    }
  }

  double frequency;
  UInt32 given = 0;
};

/// Steady output of the first channel, made in calls of odd sizes.
std::vector<double> Play(Resampler2& resampler, UInt32 frames) {
  std::vector<double> result;
  for (UInt32 call = 0; result.size() < frames; ++call) {
    std::vector<Float32> stereo(2 * (1 + call * 131 % 5000));
    resampler.Process2(&stereo[0], &stereo[1], static_cast<UInt32>(stereo.size() / 2), 2);
    for (size_t i = 0; i < stereo.size(); i += 2) {
      EXPECT_EQ(stereo[i + 1], -stereo[i]);
      result.push_back(stereo[i]);
    }
  }
  result.erase(result.begin(), result.begin() + frames / 2);
  return result;
}

TEST(Resampler2, SinesStayClean) {
  struct Case {
    Float64 from, to;
    UInt32 complexity;
    SInt32 quality;
    double hertz;
    double leastRatio;
  };
  const Case kCases[] = {
      {44100, 48000, FourCC("line"), 0, 1000, 61},     {44100, 48000, FourCC("norm"), 0, 1000, 68},
      {44100, 48000, FourCC("norm"), 64, 1000, 99},    {44100, 48000, FourCC("norm"), 96, 10000, 103},
      {48000, 44100, FourCC("norm"), 127, 10000, 106}, {44100, 48000, FourCC("bats"), 64, 10000, 125},
      {48000, 24000, FourCC("norm"), 127, 1000, 140},  {96000, 11025, FourCC("norm"), 127, 1000, 140},
  };
  for (const Case& test : kCases) {
    Resampler2 resampler(test.from, test.to, test.complexity, test.quality, kConverterPrimeMethod_Normal, 0);
    Player player{test.hertz / test.from};
    resampler.SetInputProc(&Player::Give2, &player);
    EXPECT_GE(SignalToNoise(Play(resampler, 20000), test.hertz / test.to), test.leastRatio)
        << HvX4CCString(test.complexity).get() << ' ' << test.quality << ", " << test.from << " to " << test.to;
  }
}

TEST(Resampler2, AsksForTheInputThatItForetold) {
  for (const UInt32 complexity : {FourCC("line"), FourCC("norm")}) {
    for (const Float64 rate : {0.03, 0.9, 1.0, 3.7, 32.0, 1e9}) {
      Resampler2 resampler(rate, 1, complexity, 127, kConverterPrimeMethod_None, 0);
      Player player{0.001};
      resampler.SetInputProc(&Player::Give, &player);
      for (const UInt32 frames : {1, 100, 0, 300}) {
        const UInt32 before = player.given;
        const UInt32 foretold = resampler.GetNumberOfSourceFrames(frames);
        std::vector<Float32> output(frames + 1);
        resampler.Process(output.data(), frames, 1);
        EXPECT_EQ(player.given - before, foretold) << rate << ", " << frames;
      }
      EXPECT_NEAR(player.given, 401 * std::min(rate, 32768.0), rate + 1);
    }
  }
}

TEST(Resampler2, CountsInputSamples) {
  Resampler2 resampler(1, 1, FourCC("norm"), 96, kConverterPrimeMethod_None, 0);
  EXPECT_EQ(resampler.GetCurrentInputSampleNumber(), -1);
  const AudioConverterPrimeInfo info = resampler.GetPrimeInfo();
  EXPECT_EQ(info.leadingFrames, 31u);
  EXPECT_EQ(info.trailingFrames, 33u);
  Player player{0.01};
  resampler.SetInputProc(&Player::Give, &player);
  Float32 output[100];
  resampler.Process(output, 100, 1);
  EXPECT_EQ(resampler.GetCurrentInputSampleNumber(), 99);
}

TEST(Resampler2, PlaysAtVaryingSpeeds) {
  constexpr SInt32 kQuality = 96;
  Resampler2::InitializeVarispeedMode(kQuality);
  {
    Resampler2 resampler(1, 1, FourCC("norm"), kQuality, kConverterPrimeMethod_None, 0);
    for (const Float64 rate : {0.5, 1.0, 1.9, 8.0, 32.0}) {
      Player player{0.01};
      resampler.SetInputProc(&Player::Give2, &player);
      resampler.SetVarispeedRate(rate);
      EXPECT_GE(SignalToNoise(Play(resampler, 8000), 0.01 * rate), 110) << rate;
    }
    // Above the new bandwidth next to nothing is left.
    Player player{0.4};
    resampler.SetInputProc(&Player::Give2, &player);
    resampler.SetVarispeedRate(2);
    for (const double sample : Play(resampler, 8000)) EXPECT_LT(std::abs(sample), 1e-3);

    resampler.SetVarispeedRate(1);
    resampler.SetBypass(true);
    player = {0.05};
    EXPECT_GE(SignalToNoise(Play(resampler, 8000), 0.05), 120);
  }
  Resampler2::ShutdownVarispeedMode(kQuality);
}

TEST(Resampler2Threads, ShareTheirFilters) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([i] {
      for (const SInt32 quality : {127, -5, 1000}) {
        Resampler2::InitializeVarispeedMode(quality);
        Resampler2 resampler(44100, 48000, FourCC("norm"), 32 * i, kConverterPrimeMethod_Normal, 0);
        Player player{0.01};
        resampler.SetInputProc(&Player::Give, &player);
        Float32 output[64];
        resampler.Process(output, 64, 1);
        Resampler2::ShutdownVarispeedMode(quality);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
