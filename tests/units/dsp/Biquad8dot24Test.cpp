#include <gtest/gtest.h>

#include <random>

#include "units/dsp/Biquad_8dot24.h"

using State = Biquad_8dot24::State;

namespace {

using Wide = __int128;

/// The same section in numbers that cannot overflow.
class Reference {
 public:
  explicit Reference(const State& section) : mSection(section) {}

  SInt32 Next(Wide x) {
    const Wide sum = Wide{mSection.minusA2} * mY2 + Wide{mSection.minusA1} * mY1 + Wide{mSection.b2} * mX2 +
                     Wide{mSection.b1} * mX1 + Wide{mSection.b0} * x;
    const Wide y = sum / (1 << 24);
    mX2 = std::exchange(mX1, x);
    mY2 = std::exchange(mY1, y);
    return static_cast<SInt32>(y);
  }

 private:
  const State& mSection;
  Wide mX1 = 0, mX2 = 0, mY1 = 0, mY2 = 0;
};

SInt16 To16(SInt32 y) { return y >= 0xFFFE00 ? 32767 : y <= -0x1000000 ? -32768 : static_cast<SInt16>(y >> 9); }
void Expected(SInt32 y, SInt32& sample) { sample = y; }
void Expected(SInt32 y, SInt16& sample) { sample = To16(y); }
Wide In824(SInt32 sample) { return sample; }
Wide In824(SInt16 sample) { return Wide{sample} * 512; }

class Random {
 public:
  /// Poles well inside the unit circle.
  State Section() {
    const Float64 radius = Real(0, 0.95), angle = Real(0, 3.1);
    State state;
    state.SetCoefficients(-2 * radius * std::cos(angle), radius * radius, Real(-1, 1), Real(-1, 1), Real(-1, 1));
    return state;
  }
  template <class Sample>
  std::vector<Sample> Samples(size_t count) {
    const SInt32 peak = sizeof(Sample) == 2 ? 32767 : 1 << 24;
    std::uniform_int_distribution<SInt32> any(-peak, peak);
    std::vector<Sample> samples(count);
    for (Sample& sample : samples) sample = static_cast<Sample>(any(mGenerator));
    return samples;
  }
  Float64 Real(Float64 low, Float64 high) { return std::uniform_real_distribution(low, high)(mGenerator); }

 private:
  std::mt19937 mGenerator{4711};
};

template <class In, class Out, UInt32 kInputs, UInt32 kOutputs>
void CompareExactly(Biquad_8dot24::ProcessProc::AllChannels kernel) {
  Random random;
  for (int round = 0; round < 50; ++round) {
    constexpr UInt32 kFrames = 61;
    const State section = random.Section();
    State state = section;
    auto source = random.Samples<In>(kFrames * kInputs);
    std::vector<Out> expected(kFrames * kOutputs);
    for (UInt32 channel = 0; channel < kInputs; ++channel) {
      Reference reference(section);
      for (UInt32 i = 0; i < kFrames; ++i) {
        const SInt32 y = reference.Next(In824(source[i * kInputs + channel]));
        for (UInt32 copy = channel; copy < kOutputs; copy += kInputs) Expected(y, expected[i * kOutputs + copy]);
      }
    }

    std::vector<Out> result(expected.size());
    kernel(source.data(), result.data(), 20, state);  // goes on where it was
    kernel(&source[20 * kInputs], &result[20 * kOutputs], kFrames - 20, state);
    ASSERT_EQ(result, expected);

    if constexpr (std::is_same_v<In, Out> && kInputs == kOutputs) {
      state = section;
      kernel(source.data(), source.data(), kFrames, state);
      ASSERT_EQ(source, expected) << "in place";
    }
  }
}

TEST(Biquad8dot24, EverySampleIsExact) {
  using Kernels = Biquad_8dot24;
  CompareExactly<SInt16, SInt16, 1, 1>(Kernels::Process16mTo16m);
  CompareExactly<SInt16, SInt32, 1, 1>(Kernels::Process16mTo824m);
  CompareExactly<SInt32, SInt32, 1, 1>(Kernels::Process824mTo824m);
  CompareExactly<SInt16, SInt16, 1, 2>(Kernels::Process16mTo16sInterleaved);
  CompareExactly<SInt32, SInt32, 1, 2>(Kernels::Process824mTo824sInterleaved);
  CompareExactly<SInt16, SInt16, 2, 2>(Kernels::Process16sInterleavedTo16sInterleaved);
  CompareExactly<SInt16, SInt32, 2, 2>(Kernels::Process16sInterleavedTo824sInterleaved);
  CompareExactly<SInt32, SInt32, 2, 2>(Kernels::Process824sInterleavedTo824sInterleaved);
}

TEST(Biquad8dot24, ChannelsOfOneStateDoNotDisturbEachOther) {
  Random random;
  const State section = random.Section();
  const auto stereo = random.Samples<SInt16>(200);
  std::vector<SInt32> together(200), left(100), right(100);
  State state = section;
  Biquad_8dot24::Process16sInterleavedTo824sInterleaved(stereo.data(), together.data(), 100, state);
  state = section;
  Biquad_8dot24::Process16InterleavedTo824Deinterleaved(&stereo[0], left.data(), 100, 0, 2, state);
  Biquad_8dot24::Process16InterleavedTo824Deinterleaved(&stereo[1], right.data(), 100, 1, 2, state);
  for (UInt32 i = 0; i < 100; ++i) {
    ASSERT_EQ(left[i], together[2 * i]);
    ASSERT_EQ(right[i], together[2 * i + 1]);
  }
}

TEST(Biquad8dot24, CoefficientsSaturate) {
  State state;
  state.SetCoefficients(1, -200, 128, -0.5, 1e-9);
  EXPECT_EQ(state.minusA1, -(1 << 24));
  EXPECT_EQ(state.minusA2, 0x7FFFFFFF);
  EXPECT_EQ(state.b0, 0x7FFFFFFF);
  EXPECT_EQ(state.b1, -(1 << 23));
  EXPECT_EQ(state.b2, 0);
}

}  // namespace
