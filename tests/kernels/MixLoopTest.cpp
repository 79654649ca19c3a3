/*
 * Checks the loops that scale sound and add it to other sound, with a gain that glides from one
 * level to another. MixLoop::Get picks the loops for a pair of sample kinds. The first test
 * compares them with the same sum worked out in double precision; the others look at single cases
 * of rounding, holding at the limits, silence and sums on their way to 16 bits. The level and
 * isWritten go in and out of a call, so the tests check what is left in them too. The last test
 * covers Volume, which changes sound in place.
 */
#include "kernels/MixLoop.h"

#include <gmock/gmock.h>

#include <random>
#include <vector>

#include "kernels/Volume.h"
#include "support/Sound.h"

namespace {

using enum HvStreamBasicDescription::CommonPCMFormat;
using testing::ElementsAre;
using Kind = MixLoop::Samples;

/// How far rounding may take a sample.
double Step(Kind kind) { return kind == kInt16 ? 0x1p-15 : 1e-6; }

TEST(MixLoop, SumsEveryKindAndShapeOfSound) {
  // The fixed seed gives the same sounds and lengths in each run.
  std::mt19937 generator(1);
  const auto random = [&] { return std::uniform_real_distribution<>(-1, 1)(generator); };
  constexpr std::pair<Kind, Kind> kKinds[] = {
      {kFloat32, kFloat32}, {kInt16, kInt16}, {kInt16, kFixed824}, {kFixed824, kInt16}, {kFixed824, kFixed824}};
  constexpr std::pair<Float32, Float32> kLevels[] = {{1, 1}, {0.3f, 0.3f},   {-2.5f, -2.5f}, {6, 6},
                                                     {0, 1}, {1.5f, -0.25f}, {0.5f, 7},      {-5, 0.1f}};
  const MCDezipper dezipper(8000);
  for (const auto& [from, to] : kKinds) {
    for (const auto& [start, target] : kLevels) {
      // Twelve shapes are every mix of three sources, one mono and two stereo, with two kinds of
      // destination, each first unwritten and then written.
      for (int shape = 0; shape < 12; ++shape) {
        const UInt32 sourceChannels = shape % 3 == 0 ? 1 : 2;
        const UInt32 frames = std::uniform_int_distribution<>(1, 300)(generator);
        const bool wasWritten = shape >= 6;
        SCOPED_TRACE(testing::Message() << from << " to " << to << ", " << start << " to " << target << ", shape "
                                        << shape << ", " << frames << " frames");
        Sound source(from, sourceChannels, shape % 3 == 1, frames), destination(to, 2, shape % 6 < 3, frames);
        source.Fill(random);
        destination.Fill(random);
        std::vector<double> expected;
        double level = start;
        for (UInt32 frame = 0; frame < frames; ++frame) {
          for (UInt32 channel : {0, 1}) {
            // What the destination held counts only if it was written before. A source with one
            // channel feeds both sides, as channel % 1 is 0.
            expected.push_back(destination.Hold((wasWritten ? destination.Get(frame, channel) : 0) +
                                                source.Get(frame, channel % sourceChannels) * level));
          }
          // Moves once a frame, after both channels have had the same level. The first frame
          // therefore still gets the starting level.
          level = target + (level - target) * dezipper.coefficient;
        }

        MixLoop::Level mixed{start, target, dezipper};
        // Tells the loop whether to add to the destination or to replace it, and comes back true
        // once there is sound in it.
        bool isWritten = wasWritten;
        MixLoop::Get(from, to).stereo(frames, source.List(), destination.List(), mixed, isWritten);
        EXPECT_TRUE(isWritten);
        EXPECT_NEAR(mixed.current, level, 1.1e-5);
        for (UInt32 i = 0; i < 2 * frames; ++i) {
          // Levels of 16-bit samples have 14 bits of fraction.
          const double tolerance = Step(to) + (from == kInt16 ? 0x1p-14 : 2e-6);
          ASSERT_NEAR(destination.Get(i / 2, i % 2), expected[i], tolerance) << "sample " << i;
        }
      }
    }
  }
}

/// What one sample becomes, alone and added to another one.
template <class From, class To>
To Mixed(Kind from, Kind to, From sample, Float32 gain, std::optional<To> onto = {}, UInt32 stride = 1) {
  // 99 stands for leftovers that a first write must replace. The two spare places leave room for a
  // stride of 2.
  To result[3]{onto.value_or(99), 99, 99};
  const AudioBufferList source{1, {1, sizeof sample, &sample}}, destination{1, {stride, sizeof result, result}};
  // Starts at its target, so the gain doesn't move.
  MixLoop::Level level{gain, gain, MCDezipper()};
  bool isWritten = onto.has_value();
  MixLoop::Get(from, to).channel(1, source, 0, destination, 0, level, isWritten);
  return result[0];
}

TEST(MixLoop, RoundsAndHoldsIntegers) {
  const auto shorts = [](SInt16 sample, Float32 gain, std::optional<SInt16> onto = {}) {
    return Mixed<SInt16, SInt16>(kInt16, kInt16, sample, gain, onto);
  };
  EXPECT_EQ(shorts(1001, 0.5f), 500);
  // Halves are rounded down and not towards zero: -500.5 becomes -501, as 500.5 becomes 500 above.
  EXPECT_EQ(shorts(-1001, 0.5f), -501);
  EXPECT_EQ(shorts(20000, 2), 32767);
  EXPECT_EQ(shorts(-32768, 40000), -32768);
  EXPECT_EQ(shorts(30000, 1, 10000), 32767);
  EXPECT_EQ(shorts(-30000, 1, -10000), -32768);
  // The exact product lies just below 1234 and would be rounded down to 1233, so a gain this close
  // to 1 has to count as 1.
  EXPECT_EQ(shorts(1234, 0.999995f), 1234);
  // One step of 16 bits is 512 in fixed point, so -1 turns into -512, and 5 is added to it.
  EXPECT_EQ((Mixed<SInt16, SInt32>(kInt16, kFixed824, -1, 1, 5)), -507);
  EXPECT_EQ((Mixed<SInt32, SInt16>(kFixed824, kInt16, 1 << 24, 1)), 32767);
  EXPECT_EQ((Mixed<SInt32, SInt16>(kFixed824, kInt16, -512, 1, -32768)), -32768);
  // Only samples without gaps are rounded to the nearest.
  EXPECT_EQ((Mixed<SInt32, SInt16>(kFixed824, kInt16, 256, 1)), 1);
  // 256 is half a step of 16 bits. Rounding to the nearest gives 1 and cutting off gives 0.
  EXPECT_EQ((Mixed<SInt32, SInt16>(kFixed824, kInt16, 256, 1, {}, 2)), 0);
}

TEST(MixLoop, HoldsTheLoudestSampleWhileItsGainGlides) {
  SInt16 sample = -32768, result = 0;
  const AudioBufferList source{1, {1, sizeof sample, &sample}}, destination{1, {1, sizeof result, &result}};
  MixLoop::Level level{-3.99999f, -3.9f, MCDezipper()};
  bool isWritten = false;
  MixLoop::Get(kInt16, kInt16).channel(1, source, 0, destination, 0, level, isWritten);
  // The product is about 131071. Cut to its low 16 bits it would be -1, so it must be held at the
  // limit while it is still wide.
  EXPECT_EQ(result, 32767);
}

TEST(MixLoop, GlidesToGainsThatItCannotHold) {
  std::vector<SInt32> sound(4096, 1000);
  const AudioBufferList list{1, {1, 4096 * sizeof(SInt32), sound.data()}};
  MixLoop::Level level{1, 1000, MCDezipper()};
  bool isWritten = false;
  // Source and destination are the same memory, which works because each sample is replaced and
  // not added to.
  MixLoop::Get(kFixed824, kFixed824).channel(4096, list, 0, list, 0, level, isWritten);
  EXPECT_EQ(sound.front(), 1000);
  // The input is constant, so the output rises with the gain. A single sample that wrapped around
  // would break the order.
  EXPECT_TRUE(std::ranges::is_sorted(sound));
}

TEST(MixLoop, WritesNothingAtASilentLevel) {
  for (const Kind kind : {kFloat32, kInt16, kFixed824}) {
    Sound source(kind, 2, false, 1), destination(kind, 2, false, 1);
    source.Fill([] { return 0.5; });
    destination.Fill([] { return 0.25; });
    MixLoop::Level level{0.000009f, 0.000009f, MCDezipper()};
    bool isWritten = false;
    MixLoop::Get(kind, kind).stereo(1, source.List(), destination.List(), level, isWritten);
    // Stays false, so the next sound knows that it has to replace what is in the destination.
    EXPECT_FALSE(isWritten);
    EXPECT_EQ(destination.Get(0, 1), 0.25);
  }
}

TEST(MixLoop, AddsTheLastSoundToASumOnItsWayTo16Bits) {
  // 512 * 100 is 100 in 16 bits. The last two values lie far outside that range and stay there
  // after the source is added.
  const SInt32 sum[] = {0, 512 * 100, 1 << 30, -(1 << 30)};
  const AudioBufferList sums{1, {2, sizeof sum, const_cast<SInt32*>(sum)}};
  SInt16 result[4];
  const AudioBufferList results{1, {2, sizeof result, result}};
  const auto finish = [&](Kind kind, auto source, Float32 gain) {
    const AudioBufferList sources{1, {1, sizeof source, source.data()}};
    std::fill_n(result, 4, 99);
    MixLoop::Level level{gain, gain, MCDezipper()};
    return MixLoop::Get(kind, kInt16).stereoOntoSum(2, sources, sums, results, level);
  };
  // One source channel goes onto both sides: the first frame gives 0 + 100 and 100 + 100.
  EXPECT_TRUE(finish(kInt16, std::array<SInt16, 2>{100, -100}, 1));
  EXPECT_THAT(result, ElementsAre(100, 200, 32767, -32768));
  EXPECT_TRUE(finish(kFixed824, std::array<SInt32, 2>{100 * 512, 0x7FFFFFFF}, 0.5f));
  // Half of the largest sample nearly cancels the last sum. The small rest below zero is rounded
  // down to -1. The sum is held only after adding, or this would come out quite different.
  EXPECT_THAT(result, ElementsAre(50, 150, 32767, -1));
  // At a silent level nothing is written, not even the sum alone, and the result false says so.
  EXPECT_FALSE(finish(kInt16, std::array<SInt16, 2>{100, -100}, 0));
  EXPECT_THAT(result, ElementsAre(99, 99, 99, 99));
}

TEST(Volume, GlidesInPlaceAndSilencesTheRest) {
  for (const Kind kind : {kFloat32, kInt16, kFixed824}) {
    for (const UInt32 channels : {1, 2, 3}) {
      SCOPED_TRACE(testing::Message() << kind << ", " << channels << " channels");
      Sound sound(kind, channels, true, 3);
      const auto fill = [&] { sound.Fill([] { return 0.5; }); };
      // Looks at the last channel, which a loop made only for one or two channels would miss when
      // there are three.
      const auto last = [&](UInt32 frame) { return sound.Get(frame, channels - 1); };
      Volume volume{.samples = kind};
      volume.level = {1, 0, MCDezipper()};
      // Halves the distance to the target with every frame: the gains are 1, 0.5 and 0.25, and
      // 0.125 is left for the next call.
      volume.level.dezipper.coefficient = 0.5f;
      fill();
      volume.ApplyInPlace(sound.List(), 3);
      EXPECT_EQ(last(0), 0.5);
      EXPECT_EQ(last(1), 0.25);
      EXPECT_EQ(last(2), 0.125);
      EXPECT_EQ(volume.level.current, 0.125f);

      // Level and target are both zero now, so the sound has to be cleared, not left as it was.
      volume.level.current = 0;
      volume.ApplyInPlace(sound.List(), 3);
      EXPECT_EQ(last(0), 0);

      fill();
      volume.level.current = volume.level.target = 1;
      // Samples of a kind that can't be scaled are silenced, even at full level.
      volume.samples = kOther;
      volume.ApplyInPlace(sound.List(), 3);
      EXPECT_EQ(last(2), 0);
    }
  }
}

}  // namespace
