#include "units/dsp/FeedbackDelayNetwork.h"

#include <stdlib.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <utility>

#include "platform/Saturate.h"
#include "units/dsp/SampleMath.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "units/dsp/FeedbackDelayNetwork.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

#if HWY_TARGET == HWY_SCALAR

/// Feeds the input to all lines and gives what arrives at the second and third one.
template <class Sample>
void Run(typename FeedbackDelayNetwork<Sample>::Lines& lines, UInt32 frames, const Sample* input, Sample* second,
         Sample* third) {
  constexpr UInt32 kLines = FeedbackDelayNetwork<Sample>::kLines;
  const UInt32 mask = static_cast<UInt32>(lines.ring.size()) - 1;
  for (UInt32 frame = 0; frame < frames; ++frame, ++lines.position) {
    std::array<Sample, kLines> ends;
    for (UInt32 line = 0; line < kLines; ++line) {
      const Sample end = lines.ring[(lines.position - lines.lengths[line]) & mask][line];
      ends[line] = lines.states[line] =
          Add(Multiply(lines.poles[line], lines.states[line]), Multiply(end, lines.gains[line]));
    }
    for (UInt32 apart = 1; apart < kLines; apart *= 2) {
      for (UInt32 line = 0; line < kLines; ++line) {
        if (line & apart) continue;
        const Sample sum = Add(ends[line], ends[line + apart]);
        ends[line + apart] = Subtract(ends[line], ends[line + apart]);
        ends[line] = sum;
      }
    }
    second[frame] = ends[1];
    third[frame] = ends[2];
    auto& beginnings = lines.ring[lines.position & mask];
    for (UInt32 line = 0; line < kLines; ++line) beginnings[line] = Add(ends[line], input[frame]);
  }
}

#else

namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::FixedTag<SInt32, 4> kIntegers;
constexpr hn::FixedTag<UInt64, 2> kPairs;
using Floats = hn::Vec<hn::FixedTag<Float32, 4> >;
using Integers = hn::Vec<hn::FixedTag<SInt32, 4> >;

Floats Scale(Floats x, Floats y) { return hn::Mul(x, y); }
/// Both numbers and the result have 24 bits of fraction.
Integers Scale(Integers x, Integers y) {
  const auto even = hn::BitCast(kPairs, hn::MulEven(x, y));
  const auto odd = hn::BitCast(kPairs, hn::MulEven(hn::DupOdd(x), hn::DupOdd(y)));
  return hn::OddEven(hn::BitCast(kIntegers, hn::ShiftLeft<8>(odd)), hn::BitCast(kIntegers, hn::ShiftRight<24>(even)));
}

/// Sums and differences of all four: a Hadamard matrix.
template <class Vector>
void Spread(Vector (&rows)[4]) {
  const Vector a = hn::Add(rows[0], rows[1]), b = hn::Sub(rows[0], rows[1]);
  const Vector c = hn::Add(rows[2], rows[3]), d = hn::Sub(rows[2], rows[3]);
  rows[0] = hn::Add(a, c);
  rows[1] = hn::Add(b, d);
  rows[2] = hn::Sub(a, c);
  rows[3] = hn::Sub(b, d);
}

template <class Tag, class Vector>
void Transpose(Tag tag, Vector (&rows)[4]) {
  const Vector a = hn::InterleaveLower(tag, rows[0], rows[2]), b = hn::InterleaveUpper(tag, rows[0], rows[2]);
  const Vector c = hn::InterleaveLower(tag, rows[1], rows[3]), d = hn::InterleaveUpper(tag, rows[1], rows[3]);
  rows[0] = hn::InterleaveLower(tag, a, c);
  rows[1] = hn::InterleaveUpper(tag, a, c);
  rows[2] = hn::InterleaveLower(tag, b, d);
  rows[3] = hn::InterleaveUpper(tag, b, d);
}

template <class Sample>
void Run(typename FeedbackDelayNetwork<Sample>::Lines& lines, UInt32 frames, const Sample* input, Sample* second,
         Sample* third) {
  constexpr UInt32 kLines = FeedbackDelayNetwork<Sample>::kLines;
  constexpr hn::FixedTag<Sample, 4> tag;
  using Vector = hn::Vec<hn::FixedTag<Sample, 4> >;
  const auto load = [tag](const auto& values, Vector(&rows)[4]) {
    for (UInt32 row = 0; row < 4; ++row) rows[row] = hn::LoadU(tag, &values[4 * row]);
  };
  Vector poles[4], gains[4], states[4];
  load(lines.poles, poles);
  load(lines.gains, gains);
  load(lines.states, states);
  const UInt32 mask = static_cast<UInt32>(lines.ring.size()) - 1;
  UInt32 position = lines.position;
  for (UInt32 frame = 0; frame < frames; ++frame, ++position) {
    alignas(16) Sample ends[kLines];
    for (UInt32 line = 0; line < kLines; ++line) {
      // Mixing leaves the lines in the order of a transposed matrix.
      ends[line] = lines.ring[(position - lines.lengths[line]) & mask][line % 4 * 4 + line / 4];
    }
    Vector rows[4];
    load(ends, rows);
    for (UInt32 row = 0; row < 4; ++row) {
      rows[row] = states[row] = hn::Add(Scale(poles[row], states[row]), Scale(rows[row], gains[row]));
    }
    Spread(rows);
    Transpose(tag, rows);
    Spread(rows);
    second[frame] = hn::GetLane(rows[1]);
    third[frame] = hn::GetLane(rows[2]);
    const Vector added = hn::Set(tag, input[frame]);
    Sample* beginnings = lines.ring[position & mask].data();
    for (UInt32 row = 0; row < 4; ++row) hn::StoreU(hn::Add(rows[row], added), tag, beginnings + 4 * row);
  }
  lines.position = position;
  for (UInt32 row = 0; row < 4; ++row) hn::StoreU(states[row], tag, &lines.states[4 * row]);
}

#endif

void RunFloat32(FeedbackDelayNetwork<Float32>::Lines& lines, UInt32 frames, const Float32* input, Float32* second,
                Float32* third) {
  Run(lines, frames, input, second, third);
}
void RunSInt32(FeedbackDelayNetwork<SInt32>::Lines& lines, UInt32 frames, const SInt32* input, SInt32* second,
               SInt32* third) {
  Run(lines, frames, input, second, third);
}

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {

HWY_EXPORT(RunFloat32);
HWY_EXPORT(RunSInt32);

void Run(FeedbackDelayNetwork<Float32>::Lines& lines, UInt32 frames, const Float32* input, Float32* second,
         Float32* third) {
  HWY_DYNAMIC_DISPATCH(RunFloat32)(lines, frames, input, second, third);
}
void Run(FeedbackDelayNetwork<SInt32>::Lines& lines, UInt32 frames, const SInt32* input, SInt32* second,
         SInt32* third) {
  HWY_DYNAMIC_DISPATCH(RunSInt32)(lines, frames, input, second, third);
}

/// Holds a setting in its range. What is no number becomes the lowest.
Float32 Hold(Float32 value, Float32 lowest, Float32 highest) {
  return value > lowest ? std::min(value, highest) : lowest;
}

constexpr Float32 kOne824 = 0x1p24f;

template <class Sample>
Sample ToSample(Float32 value) {
  if constexpr (std::is_integral_v<Sample>) {
    return SaturateTo<Sample>(std::floor(value * kOne824 + 0.5f));
  } else {
    return value;
  }
}
template <class Sample>
Float32 FromSample(Sample sample) {
  return std::is_integral_v<Sample> ? static_cast<Float32>(sample) / kOne824 : static_cast<Float32>(sample);
}

/// The numbers that the C library's generator gives after srandom. The application's own goes on undisturbed.
class RandomNumbers {
 public:
  explicit RandomNumbers(UInt32 seed) { initstate_r(seed, mState, sizeof mState, &mData); }
  RandomNumbers(const RandomNumbers&) = delete;
  RandomNumbers& operator=(const RandomNumbers&) = delete;

  /// From -0.5 to 0.5.
  Float64 Next() {
    SInt32 number;
    random_r(&mData, &number);
    return number / 2147483647.0 - 0.5;
  }

 private:
  char mState[128];
  random_data mData{};
};

}  // namespace

UInt32 NextPrime(UInt32 number) {
  const auto isPrime = [](UInt64 candidate) {
    for (UInt64 divisor = 3; divisor * divisor <= candidate; divisor += 2) {
      if (candidate % divisor == 0) return false;
    }
    return true;
  };
  if (number <= 2) return 2;
  number |= 1;
  while (!isPrime(number)) number += 2;
  return number;
}

constexpr Float32 kLongestDelay = 1;

template <class Sample>
void FeedbackDelayNetwork<Sample>::Reserve(Float64 sampleRate) {
  // A prime lies a little above the number that it is looked for from.
  mLines.ring.resize(std::bit_ceil(SaturateTo<UInt32>(sampleRate * kLongestDelay) + size_t{1000}));
  mLines.ring.clear();  // but the system has given all the memory now
}

template <class Sample>
void FeedbackDelayNetwork<Sample>::SetDelayTime(Float32 minimum, Float32 maximum, Float64 sampleRate, UInt32 seed) {
  constexpr Float32 kShortest = 0.0001f;
  constexpr Float64 kJitter = 0.8;  // of the way from one line to the next
  minimum = Hold(minimum, kShortest, kLongestDelay);
  maximum = Hold(maximum, kShortest, kLongestDelay);
  const auto lengthOf = [sampleRate](Float32 delay) {
    return NextPrime(SaturateTo<UInt32>(std::floor(delay * sampleRate + 0.5)));
  };

  const Float64 step = std::pow(maximum / minimum, 1.0 / (kLines - 1));
  std::array<UInt32, kLines> lengths;
  lengths.front() = lengthOf(minimum);
  lengths.back() = lengthOf(maximum);
  RandomNumbers random(seed);
  Float64 delay = minimum;
  for (UInt32 line = 1; line < kLines - 1; ++line) {
    delay *= step;
    lengths[line] = lengthOf(static_cast<Float32>(delay * std::pow(step, random.Next() * kJitter)));
  }
  // Lines of one length would sound like one loud line.
  for (UInt32 line = 1; line < kLines; ++line) {
    if (lengths[line] == lengths[line - 1]) lengths[line] = NextPrime(lengths[line] + 1);
  }

  const auto size = std::bit_ceil(size_t{*std::ranges::max_element(lengths)});
  if (size <= mLines.ring.capacity()) {
    mLines.ring.resize(size);
  } else {
    mLines.ring = std::vector<Values>(size);
  }
  mLines.lengths = lengths;
  mSampleRate = sampleRate;
}

template <class Sample>
void FeedbackDelayNetwork<Sample>::SetDecayTime(Float32 low, Float32 high) {
  constexpr Float32 kShortest = 0.001f, kLongest = 20;
  low = Hold(low, kShortest, kLongest);
  high = Hold(high, kShortest, low);

  // Each line ends in a filter that takes away what its length has to at each end of the spectrum.
  const Float32 ratio = low / high;
  const Float64 darkness = 1 - Float64{ratio} * ratio;
  Float32 sum = 0;
  for (UInt32 line = 0; line < kLines; ++line) {
    const Float64 decay = -3 * (mLines.lengths[line] / mSampleRate) / low;  // powers of ten
    const Float64 pole = std::min(decay * (std::numbers::ln10 / 4) * darkness, 0.99);
    const auto gain = static_cast<Float32>((1 - pole) * std::pow(10, decay));
    mLines.poles[line] = ToSample<Sample>(static_cast<Float32>(pole));
    mLines.gains[line] = ToSample<Sample>(gain * 0.25f);  // mixing the lines makes them four times as loud
    sum += FromSample(mLines.gains[line]);
  }
  mNormalisation = sum > 0 ? 1 / sum : 0;  // the shortest decays leave nothing
  SetGain(mGain);

  // The filters make the echoes darker as a whole, too.
  const Float32 part = high / low, tone = (1 - part) / (1 + part), gain = 1 / (1 - tone);
  mToneGain = ToSample<Sample>(gain);
  mToneFeedforward = ToSample<Sample>(-gain * tone);
}

template <class Sample>
void FeedbackDelayNetwork<Sample>::SetGain(Float32 gain) {
  mGain = gain;
  mOutputGain = ToSample<Sample>(mNormalisation * gain);
}

template <class Sample>
void FeedbackDelayNetwork<Sample>::Clear() {
  std::ranges::fill(mLines.ring, Values{});
  mLines.states = {};
  mLastTaps = {};
}

/// Feeds a sample for each frame and gives the echoes of both sides.
template <class Sample>
template <class Feed, class Give>
void FeedbackDelayNetwork<Sample>::Process(UInt32 frames, Feed feed, Give give) {
  constexpr UInt32 kBlock = 128;
  Sample input[kBlock], taps[2][kBlock + 1];  // with the last ones of the block before
  for (UInt32 start = 0; start < frames; start += kBlock) {
    const UInt32 count = std::min(frames - start, kBlock);
    for (UInt32 i = 0; i < count; ++i) input[i] = feed(start + i);
    for (UInt32 side : {0, 1}) taps[side][0] = mLastTaps[side];
    Run(mLines, count, input, taps[0] + 1, taps[1] + 1);
    for (UInt32 side : {0, 1}) mLastTaps[side] = taps[side][count];
    for (UInt32 i = 0; i < count; ++i) {
      const auto tone = [&](const Sample* tap) {
        return Multiply(mOutputGain, Add(Multiply(mToneGain, tap[1]), Multiply(mToneFeedforward, tap[0])));
      };
      give(start + i, tone(taps[0] + i), tone(taps[1] + i));
    }
  }
  if constexpr (std::is_floating_point_v<Sample>) {
    // What is no number, or nearly infinite, would go around for ever. All lines have a part in each tap.
    constexpr Sample kLoudest = 1e15f;
    if (!(std::abs(mLastTaps[0]) < kLoudest)) Clear();
  }
}

template <class Sample>
void FeedbackDelayNetwork<Sample>::ProcessMonoInStereoMixOutAllWet(UInt32 frames, const Sample* input, Sample* left,
                                                                   Sample* right) {
  if (!IsBuilt()) return;
  Process(
      frames, [=](UInt32 i) { return input[i]; },
      [=](UInt32 i, Sample wetLeft, Sample wetRight) {
        left[i] = Add(left[i], wetLeft);
        right[i] = Add(right[i], wetRight);
      });
}

template <class Sample>
void FeedbackDelayNetwork<Sample>::ProcessStereo(UInt32 frames, const Sample* inputLeft, const Sample* inputRight,
                                                 Sample* outputLeft,
                                                 Sample* outputRight) requires std::is_floating_point_v<Sample> {
  Process(
      frames, [=](UInt32 i) { return (inputLeft[i] + inputRight[i]) * 0.5f; },
      [=, this](UInt32 i, Sample wetLeft, Sample wetRight) {
        outputLeft[i] = inputLeft[i] + mMix * (wetLeft - inputLeft[i]);
        outputRight[i] = inputRight[i] + mMix * (wetRight - inputRight[i]);
      });
}

template <class Sample>
void FeedbackDelayNetwork<Sample>::ProcessMono(UInt32 frames, const Sample* input,
                                               Sample* output) requires std::is_floating_point_v<Sample> {
  Process(
      frames, [=](UInt32 i) { return input[i]; },
      [=, this](UInt32 i, Sample wet, Sample) { output[i] = input[i] + mMix * (wet - input[i]); });
}

template class FeedbackDelayNetwork<SInt32>;
template class FeedbackDelayNetwork<Float32>;

#endif
