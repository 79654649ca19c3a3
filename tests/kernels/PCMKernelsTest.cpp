#include "kernels/PCMKernels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

namespace {

using Bytes = std::vector<UInt8>;

constexpr SInt64 kFullScale = SInt64{1} << 31;

/// A layout, sample by sample.
struct Layout {
  PCMSample sample;
  int bytes;
  bool isSwapped;
  bool isUnsigned;

  int Bits() const { return 8 * bytes; }

  SInt64 Read(const UInt8* from) const {
    SInt64 value = 0;
    for (int i = 0; i < bytes; ++i) value = value << 8 | from[isSwapped ? i : bytes - 1 - i];
    const SInt64 signBit = SInt64{1} << (Bits() - 1);
    return isUnsigned ? value - signBit : (value ^ signBit) - signBit;
  }
  void Write(SInt64 value, UInt8* to) const {
    if (isUnsigned) value += SInt64{1} << (Bits() - 1);
    for (int i = 0; i < bytes; ++i) to[isSwapped ? bytes - 1 - i : i] = static_cast<UInt8>(value >> (8 * i));
  }
};

constexpr Layout kLayouts[] = {
    {kPCMUInt8, 1, false, true},         {kPCMSInt8, 1, false, false},        {kPCMSInt16Native, 2, false, false},
    {kPCMSInt16Swap, 2, true, false},    {kPCMSInt24Native, 3, false, false}, {kPCMSInt24Swap, 3, true, false},
    {kPCMSInt32Native, 4, false, false}, {kPCMSInt32Swap, 4, true, false},
};

/// Samples of a layout: the ends of the range, the middle and random ones. Odd lengths at odd addresses.
struct SampleRun {
  SampleRun(const Layout& sampleLayout, UInt32 count)
      : layout(sampleLayout), samples(count), bytes(count * layout.bytes + 1) {
    std::mt19937_64 random(count);
    const SInt64 end = SInt64{1} << (layout.Bits() - 1);
    const SInt64 edges[] = {-end, end - 1, 0, -1, 1, end / 2, -end / 2};
    for (UInt32 i = 0; i < count; ++i) {
      samples[i] = i < std::size(edges) ? edges[i] : static_cast<SInt64>(random() % (2 * end)) - end;
      layout.Write(samples[i], &bytes[1 + i * layout.bytes]);
    }
  }

  Layout layout;
  std::vector<SInt64> samples;
  Bytes bytes;
};

constexpr UInt32 kCounts[] = {0, 1, 7, 8, 9, 40, 103};

SInt64 Clip(SInt64 value, int bits) {
  return std::clamp<SInt64>(value, -(SInt64{1} << (bits - 1)), (SInt64{1} << (bits - 1)) - 1);
}

/// What becomes of an integer when its binary point moves up by the shift.
SInt64 Shifted(SInt64 value, const Layout& from, const Layout& to, SInt32 shift) {
  if (shift >= 0) return Clip(value, to.Bits() - shift) * (SInt64{1} << shift);
  const bool rounds = to.bytes < from.bytes && to.bytes != 1;
  return Clip((value + (rounds ? SInt64{1} << (-shift - 1) : 0)) >> -shift, to.Bits());
}

TEST(PCMKernels, IntegersKeepTheirValueInEveryLayout) {
  for (const Layout& from : kLayouts) {
    for (const Layout& to : kLayouts) {
      std::vector<SInt32> shifts{to.Bits() - from.Bits()};
      if (from.bytes == 4 || to.bytes == 4) shifts.push_back(shifts[0] + (from.bytes > to.bytes ? 7 : -7));
      if (from.bytes == 4 && to.bytes == 4) shifts.push_back(8);
      for (const SInt32 shift : shifts) {
        for (const UInt32 count : kCounts) {
          const SampleRun run(from, count);
          Bytes output(count * to.bytes + 1, 0xA5);
          const auto kernel = PCMKernels::Get().toInteger[from.sample][to.sample];
          kernel(&run.bytes[1], output.data(), count, shift);
          for (UInt32 i = 0; i < count; ++i) {
            ASSERT_EQ(to.Read(&output[i * to.bytes]), Shifted(run.samples[i], from, to, shift))
                << from.sample << " to " << to.sample << " by " << shift << ": " << run.samples[i];
          }
          ASSERT_EQ(output.back(), 0xA5);

          if (from.bytes != to.bytes) continue;
          Bytes inPlace = run.bytes;
          kernel(&inPlace[1], &inPlace[1], count, shift);
          ASSERT_TRUE(std::equal(inPlace.begin() + 1, inPlace.end(), output.begin())) << from.sample << ", " << count;
        }
      }
    }
  }
}

/// By the rule of the portable converter: a half is added, the fraction cut off, and what is below zero goes down.
SInt64 FromFloat(Float32 value, Float32 scale, int bits) {
  const int unused = 32 - bits;
  const Float64 half = unused == 0 ? 0 : static_cast<Float64>(SInt64{1} << (unused - 1));
  const Float64 scaled = static_cast<Float64>(value) * scale + half;
  if (std::isnan(scaled)) return 0;
  if (scaled >= kFullScale - 1 - half) return (kFullScale - 1) >> unused;
  if (scaled <= -kFullScale) return -kFullScale >> unused;
  const auto whole = static_cast<SInt64>(scaled);
  return (whole < 0 ? whole - 1 : whole) >> unused;
}

TEST(PCMKernels, FloatsBecomeIntegersAndBack) {
  constexpr Float32 kInfinity = std::numeric_limits<Float32>::infinity();
  std::mt19937 random(1);
  for (const Layout& layout : kLayouts) {
    for (const Float32 scale : {0x1p31f, 0x1p24f}) {
      if (scale != 0x1p31f && layout.bytes != 4) continue;
      const Float32 step = static_cast<Float32>(kFullScale >> (layout.Bits() - 1)) / scale;
      std::vector<Float32> floats{std::nanf(""), kInfinity, -kInfinity, 1, -1, 0, -0.0f, 1e-30f, -1e-30f, 300, -300};
      for (int i = -4; i <= 4; ++i) {
        const Float32 half = (static_cast<Float32>(i) + 0.5f) * step;
        floats.insert(floats.end(), {half, std::nextafter(half, 2.0f), std::nextafter(half, -2.0f)});
      }
      while (floats.size() < 1001) {
        const int exponent = static_cast<int>(random() % 32);
        floats.push_back(std::ldexp(std::uniform_real_distribution<Float32>(-1, 1)(random), -exponent));
      }
      const auto count = static_cast<UInt32>(floats.size());
      Bytes integers(count * layout.bytes + 1, 0xA5);
      PCMKernels::Get().fromFloat32[layout.sample](floats.data(), integers.data(), scale, count);
      for (UInt32 i = 0; i < count; ++i) {
        ASSERT_EQ(layout.Read(&integers[i * layout.bytes]), FromFloat(floats[i], scale, layout.Bits()))
            << layout.sample << ": " << floats[i] / step << " steps";
      }
      ASSERT_EQ(integers.back(), 0xA5);

      std::vector<Float32> back(count);
      PCMKernels::Get().toFloat32[layout.sample](integers.data(), back.data(), 1 / scale, count);
      for (UInt32 i = 0; i < count; ++i) {
        ASSERT_EQ(back[i], static_cast<Float32>(layout.Read(&integers[i * layout.bytes])) * step) << layout.sample;
      }
    }
  }
}

TEST(PCMKernels, SwapBytesInPlace) {
  const PCMKernels& kernels = PCMKernels::Get();
  for (const auto& [size, swap] : {std::pair{2, kernels.swap16}, {4, kernels.swap32}, {8, kernels.swap64}}) {
    Bytes bytes(1 + 101 * size);
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<UInt8>(i * 7);
    Bytes expected = bytes;
    for (size_t i = 1; i < bytes.size(); i += size) std::reverse(&expected[i], &expected[i] + size);
    swap(&bytes[1], &bytes[1], 101);
    EXPECT_EQ(bytes, expected) << size;
  }
}

}  // namespace
