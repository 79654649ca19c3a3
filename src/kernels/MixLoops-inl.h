// Included once for every kind of processor; the usual guard would keep the later ones from it.
#if defined(SONORIX_MIX_LOOPS_INL_H_) == defined(HWY_TARGET_TOGGLE)
#ifdef SONORIX_MIX_LOOPS_INL_H_
#undef SONORIX_MIX_LOOPS_INL_H_
#else
#define SONORIX_MIX_LOOPS_INL_H_
#endif

#include <hwy/highway.h>

#include <algorithm>
#include <cmath>
#include <span>

#include "kernels/BufferChannel.h"
#include "kernels/MixLoop.h"
#include "kernels/VectorKernels.h"
#include "platform/InPlaceLoop.h"
#include "platform/Saturate.h"

// The loops are plain ones. They are compiled for every kind of processor, and the compiler uses the vectors it has.

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

constexpr Float32 kNearlyEqual = 1e-5f;

// What a sample gives to a sum of floats, of 16-bit numbers (not yet clipped), or of numbers with 24 bits of fraction.

template <class Sum>
struct AtUnity {
  Float32 operator()(Float32 sample, size_t) const { return sample; }
  // 16-bit samples have 15 bits of fraction and 8.24 has 24, hence the factor 2^9: 32768 becomes
  // 2^24. The size of Sum tells which is wanted.
  SInt32 operator()(SInt16 sample, size_t) const { return sizeof(Sum) == 2 ? sample : sample * 512; }
  SInt32 operator()(SInt32 sample, size_t) const { return sizeof(Sum) == 2 ? sample >> 9 : sample; }
};

template <class Sum, class Product>
Float32 Scale(Float32 sample, Float32 gain) {
  return sample * gain;
}
/// The gain has 14 bits of fraction.
template <class Sum, class Product>
Product Scale(SInt16 sample, SInt32 gain) {
  // 15 + 14 bits of fraction make 29; a shift by 14 leaves 15, one by 5 leaves 24. At gain 0.5,
  // 1000 * 8192 >> 14 = 500.
  return Product{sample} * gain >> (sizeof(Sum) == 2 ? 14 : 5);
}
/// The gain has 24 bits of fraction.
template <class Sum, class Product>
SInt32 Scale(SInt32 sample, SInt32 gain) {
  // 24 + 24 bits of fraction make 48, so a shift by 33 leaves 15 and one by 24 leaves 24. Product
  // must have 64 bits here, which Runs::Mix sees to.
  return static_cast<SInt32>(Product{sample} * gain >> (sizeof(Sum) == 2 ? 33 : 24));
}

template <class Sum, class Product, class Gain>
struct AtGain {
  Gain gain;
  template <class Sample>
  auto operator()(Sample sample, size_t) const {
    return Scale<Sum, Product>(sample, gain);
  }
};
template <class Sum, class Product, class Gain>
struct AtGains {
  // One for each sample, not each frame, so interleaved stereo needs every gain twice.
  const Gain* gains;
  template <class Sample>
  auto operator()(Sample sample, size_t i) const {
    return Scale<Sum, Product>(sample, gains[i]);
  }
};

// How it gets there.

struct Replace {
  // The type of the sum picks the overload; its value is ignored here.
  static Float32 Write(Float32, Float32 added) { return added; }
  template <class Added>
  static SInt16 Write(SInt16, Added added) {
    return ClipTo<SInt16>(added);
  }
  template <class Added>
  static SInt32 Write(SInt32, Added added) {
    return static_cast<SInt32>(added);
  }
};
struct Add {
  static Float32 Write(Float32 sum, Float32 added) { return sum + added; }
  template <class Added>
  static SInt16 Write(SInt16 sum, Added added) {
    // Clipped only after the addition: 40000 onto -20000 gives 20000, while clipping the 40000
    // first would give 12767.
    return ClipTo<SInt16>(sum + added);
  }
  template <class Added>
  static SInt32 Write(SInt32 sum, Added added) {
    // Unsigned, because signed overflow is undefined. Beyond the range of 8.24 the sum wraps and
    // is not clipped.
    return static_cast<SInt32>(static_cast<UInt32>(sum) + static_cast<UInt32>(added));
  }
};
// Takes the sum in 8.24 and brings the total to 16 bits, so that clipping happens once, at the
// end.
struct AddAndFinish {
  static SInt16 Write(SInt32 sum, SInt32 added) {
    // The halves and the carry from the lowest bits make (sum + added) >> 1: 3 and 5 give 1 + 2 +
    // 1 = 4. Eight more bits complete the shift by 9.
    return ClipTo<SInt16>(((sum >> 1) + (added >> 1) + (sum & added & 1)) >> 8);  // without the need for a 33rd bit
  }
  static SInt16 Write(SInt32 sum, SInt64 added) { return ClipTo<SInt16>((sum + added) >> 9); }
};

/// Samples that a loop goes through in one run. The sum is the destination, unless that takes other samples.
template <class Source, class Sum, class Destination>
struct Run {
  BufferChannel<const Source> source;
  BufferChannel<const Sum> sum;
  BufferChannel<Destination> destination;

  template <class Writing, class Level>
  HWY_NOINLINE void Mix(size_t count, Level level) const {
    const Source* from = source.data;
    const Sum* onto = sum.data;
    Destination* to = destination.data;
    // Without strides the compiler can use vectors; the loop below gives the same values for
    // samples with gaps.
    if (source.stride == 1 && sum.stride == 1 && destination.stride == 1) {
      IN_PLACE_LOOP
      for (size_t i = 0; i < count; ++i) to[i] = Writing::Write(onto[i], level(from[i], i));
    } else {
      for (size_t i = 0; i < count; ++i) {
        to[i * destination.stride] = Writing::Write(onto[i * sum.stride], level(from[i * source.stride], i));
      }
    }
  }

  void Advance(size_t count) {
    source.data += count * source.stride;
    sum.data += count * sum.stride;
    destination.data += count * destination.stride;
  }
};

/// The gains of a gliding level, frame by frame.
class FloatRamp {
 public:
  explicit FloatRamp(const MixLoop::Level& level) : mTarget(level.target), mDistance(level.current - level.target) {
    Float32 power = 1;
    // exchange hands out the power before it is multiplied, so the list runs from 1 to c^16 and
    // the first gain is the current level itself.
    for (Float32& each : mPowers) each = std::exchange(power, power * level.dezipper.coefficient);
  }

  void Next(Float32* gains, UInt32 frames) {
    while (frames > 0) {
      const UInt32 count = std::min(frames, kPowers);
      // No gain depends on the one before it, which leaves the loop open to vectors. From 1 to 0
      // with a coefficient of 0.5, the gains are 1, 0.5, 0.25.
      for (UInt32 i = 0; i < count; ++i) gains[i] = mTarget + mDistance * mPowers[i];
      // A full block needs c^16, hence the extra entry; a last block of 5 frames moves on by c^5.
      mDistance *= mPowers[count];
      gains += count;
      frames -= count;
    }
  }
  Float32 Level() const { return mTarget + mDistance; }

 private:
  static constexpr UInt32 kPowers = 16;

  Float32 mTarget;
  Float32 mDistance;
  Float32 mPowers[kPowers + 1];  // of the dezipper's coefficient
};

/// The same in integers, with 32 bits of fraction on the way.
template <int kFractionBits>
class FixedRamp {
 public:
  explicit FixedRamp(const MixLoop::Level& level)
      : mTarget(ToFixed(level.target)),
        mDistance(ToFixed(level.current) - mTarget),
        mCoefficient(SaturateTo<SInt32>(level.dezipper.coefficient * 0x1p30f)) {}

  void Next(SInt32* gains, UInt32 frames) {
    for (UInt32 i = 0; i < frames; ++i) {
      gains[i] = static_cast<SInt32>((mTarget + mDistance) >> (32 - kFractionBits));
      // Below 2^33, a distance of 2.0, the product with a coefficient of at most 2^30 fits into 64
      // bits. Rounding down can leave a negative distance at -1 for good; MixRamp makes up for
      // that when it sets the level to the target.
      mDistance = std::abs(mDistance) < SInt64{1} << 33 ? mDistance * mCoefficient >> 30 : Shortened();
    }
  }
  Float32 Level() const { return static_cast<Float32>(mTarget + mDistance) * 0x1p-32f; }

 private:
  static SInt64 ToFixed(Float32 level) {
    // Just under 128 with 24 bits of fraction, just under 131072 with 14; either way the gain
    // stays below 2^31.
    constexpr Float32 kHighest = 0x1.fffffep0f * (1 << (30 - kFractionBits));  // that a gain can hold
    return SaturateTo<SInt64>(std::clamp(level, -kHighest, kHighest) * 0x1p32f);
  }
  /// In two parts: the whole product would not fit.
  SInt64 Shortened() const {
    // The upper part has lost 32 bits where the shift asks for 30, hence the factor 4. The lower
    // part is below 2^32, so its product stays below 2^62.
    return (mDistance >> 32) * mCoefficient * 4 + ((mDistance & 0xFFFFFFFF) * mCoefficient >> 30);
  }

  SInt64 mTarget;
  SInt64 mDistance;
  SInt64 mCoefficient;
};

template <class Sample>
struct GainsOf {
  using Ramp = FixedRamp<sizeof(Sample) == 2 ? 14 : 24>;
  using Gain = SInt32;
  // The fraction must agree with Ramp and with the shifts in Scale: 0.5 is 8192 for 16-bit samples
  // and 2^23 for 8.24.
  static SInt32 At(Float32 level) { return SaturateTo<SInt32>(level * (sizeof(Sample) == 2 ? 0x1p14f : 0x1p24f)); }
};
template <>
struct GainsOf<Float32> {
  using Ramp = FloatRamp;
  using Gain = Float32;
  static Float32 At(Float32 level) { return level; }
};

/// Runs that are mixed at the same level, each with a number of samples a frame.
template <class Writing, class Source, class Sum, class Destination>
struct Runs {
  using Gain = typename GainsOf<Source>::Gain;

  std::span<Run<Source, Sum, Destination>> runs;
  UInt32 samplesPerFrame;

  template <class Level>
  void Mix(UInt32 frames, Level level) const {
    for (const auto& run : runs) run.template Mix<Writing>(size_t{frames} * samplesPerFrame, level);
  }

  void MixAtUnity(UInt32 frames) const {
    if constexpr (std::is_same_v<Writing, Replace> && sizeof(Source) == 4 && sizeof(Destination) == 2) {
      // Samples without gaps between them are rounded to the nearest.
      for (const auto& [source, sum, destination] : runs) {
        // The strides come from the buffer lists and are the same for both runs of MixStereo, so
        // this is decided at the first run and nothing is mixed twice.
        if (source.stride != 1 || destination.stride != 1) return Mix(frames, AtUnity<Sum>());
        VectorKernels::Get().int32ToInt16(source.data, destination.data, frames * samplesPerFrame, 9);
      }
    } else {
      Mix(frames, AtUnity<Sum>());
    }
  }

  template <class Product>
  void MixRamp(UInt32 frames, MixLoop::Level& level) const {
    constexpr UInt32 kFrames = 128;
    Gain gains[2 * kFrames];
    typename GainsOf<Source>::Ramp ramp(level);
    while (frames > 0) {
      const UInt32 count = std::min(frames, kFrames);
      ramp.Next(gains, count);
      if (samplesPerFrame == 2) {
        // Backwards, so that no gain is overwritten before it is read: of three, the last goes to
        // places 4 and 5, then the middle one to 2 and 3.
        for (UInt32 i = count; i-- > 0;) gains[2 * i] = gains[2 * i + 1] = gains[i];
      }
      Mix(count, AtGains<Sum, Product, Gain>{gains});
      // The span refers to the caller's runs, so these move although the method is const; after a
      // ramp they stand behind the mixed frames.
      for (auto& run : runs) run.Advance(size_t{count} * samplesPerFrame);
      frames -= count;
    }
    level.current = ramp.Level();
    // Ends the glide. MixAs compares the two exactly, so without this a level could stay on the
    // slower ramp and never count as silent.
    if (std::abs(level.current - level.target) < kNearlyEqual) level.current = level.target;
  }

  /// False when there is nothing to hear.
  template <class Product>
  bool MixAs(UInt32 frames, MixLoop::Level& level) const {
    // Comes first, since a level of 0 that is on its way up must not be taken for silence.
    if (level.current != level.target) {
      MixRamp<Product>(frames, level);
    } else if (std::abs(level.current) < kNearlyEqual) {
      return false;
    } else if (std::abs(level.current - 1) < kNearlyEqual) {
      MixAtUnity(frames);
    } else {
      Mix(frames, AtGain<Sum, Product, Gain>{GainsOf<Source>::At(level.current)});
    }
    return true;
  }

  bool Mix(UInt32 frames, MixLoop::Level& level) const {
    if constexpr (sizeof(Source) == 2) {
      // Most gains leave the product in 32 bits, which is much faster. On the way they are rounded down.
      constexpr Float32 kHighest = 4 - 0x1p-13f;
      // At a gain of -4, -32768 * -65536 would be 2^31, one too many for 32 bits. Testing both
      // ends covers the whole glide, which stays between them.
      if (std::max(std::abs(level.current), std::abs(level.target)) < kHighest) return MixAs<SInt32>(frames, level);
    }
    return MixAs<SInt64>(frames, level);
  }
};

bool IsInterleaved(const AudioBufferList& list) { return list.buffers[0].numberChannels > 1; }

template <class Writing, class Source, class Sum, class Destination>
bool MixChannel(UInt32 frames, const AudioBufferList& source, UInt32 sourceChannel, const AudioBufferList& sum,
                const AudioBufferList& destination, UInt32 destinationChannel, MixLoop::Level& level) {
  Run<Source, Sum, Destination> run{
      {source, sourceChannel}, {sum, destinationChannel}, {destination, destinationChannel}};
  return Runs<Writing, Source, Sum, Destination>{{&run, 1}, 1}.Mix(frames, level);
}

template <class Writing, class Source, class Sum, class Destination>
bool MixStereo(UInt32 frames, const AudioBufferList& source, const AudioBufferList& sum,
               const AudioBufferList& destination, MixLoop::Level& level) {
  // With 0, the only channel of a mono source is mixed into the right side as well.
  const UInt32 right = IsInterleaved(source) || source.numberBuffers > 1 ? 1 : 0;
  Run<Source, Sum, Destination> runs[] = {{{source, 0}, {sum, 0}, {destination, 0}},
                                          {{source, right}, {sum, 1}, {destination, 1}}};
  if (IsInterleaved(source) && IsInterleaved(sum) && IsInterleaved(destination)) {
    // Left and right lie side by side, so one run without gaps replaces two with strides: 100
    // frames are 200 samples. This holds only for exactly two channels in each buffer.
    runs[0].source.stride = runs[0].sum.stride = runs[0].destination.stride = 1;
    return Runs<Writing, Source, Sum, Destination>{{runs, 1}, 2}.Mix(frames, level);
  }
  return Runs<Writing, Source, Sum, Destination>{runs, 1}.Mix(frames, level);
}

template <class Source, class Destination>
constexpr MixLoop LoopOf() {
  MixLoop loop{
      .channel =
          [](UInt32 frames, const AudioBufferList& source, UInt32 sourceChannel, const AudioBufferList& destination,
             UInt32 destinationChannel, MixLoop::Level& level, bool& ioIsWritten) {
            const auto mix = ioIsWritten ? MixChannel<Add, Source, Destination, Destination>
                                         : MixChannel<Replace, Source, Destination, Destination>;
            // At a silent level the flag stays as it was. Once true it remains true, so the next
            // source is added and does not replace this one.
            ioIsWritten |= mix(frames, source, sourceChannel, destination, destination, destinationChannel, level);
          },
      .stereo =
          [](UInt32 frames, const AudioBufferList& source, const AudioBufferList& destination, MixLoop::Level& level,
             bool& ioIsWritten) {
            const auto mix = ioIsWritten ? MixStereo<Add, Source, Destination, Destination>
                                         : MixStereo<Replace, Source, Destination, Destination>;
            ioIsWritten |= mix(frames, source, destination, destination, level);
          },
      .stereoOntoSum = nullptr};
  // With SInt32 as Sum the source is scaled to 24 bits of fraction, as AddAndFinish expects. For
  // other destinations the pointer stays null.
  if constexpr (sizeof(Destination) == 2) loop.stereoOntoSum = MixStereo<AddAndFinish, Source, SInt32, Destination>;
  return loop;
}

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
