// Included once for every kind of processor; the usual guard would keep the later ones from it.
#if defined(SONORIX_PCM_LOOPS_INL_H_) == defined(HWY_TARGET_TOGGLE)
#ifdef SONORIX_PCM_LOOPS_INL_H_
#undef SONORIX_PCM_LOOPS_INL_H_
#else
#define SONORIX_PCM_LOOPS_INL_H_
#endif

#include <hwy/highway.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <tuple>
#include <type_traits>

#include "kernels/PCMKernels.h"

// Functions from here to HWY_AFTER_NAMESPACE are compiled with the current target's instructions,
// so includes belong above this line.
HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// At most eight lanes, so the same vector seen as bytes has no more than 32 of them. LoadBlocks
// and StoreBlocks have no branch for more than two 16-byte blocks.
constexpr hn::CappedTag<SInt32, 8> kIntegers;
constexpr hn::RebindToFloat<decltype(kIntegers)> kFloats;
using Integers = hn::Vec<hn::CappedTag<SInt32, 8>>;
using Floats = hn::Vec<hn::RebindToFloat<hn::CappedTag<SInt32, 8>>>;
constexpr size_t kLanes = hn::MaxLanes(kIntegers);

// In vectors a sample stands at the top of a 32-bit integer.

template <size_t kByteCount, bool kIsSwapped, bool kIsUnsigned = false>
struct IntegerSample {
  static constexpr size_t kBytes = kByteCount;
  static constexpr int kBits = 8 * kByteCount;

  /// Which of a sample's bytes in memory goes to a place in the vector's integer, counted from the lowest one.
  static constexpr size_t ByteAt(size_t place) { return kIsSwapped ? 3 - place : place - (4 - kBytes); }

  static Integers Load(const UInt8* from) { return Flip(LoadSigned(from)); }
  static void Store(Integers samples, UInt8* to) { StoreSigned(Flip(samples), to); }

 private:
  // Turning the top bit over moves the unsigned middle to zero and is its own inverse, so Load and
  // Store share it: 0x80 arrives as 0x80000000 and becomes 0, 0xFF becomes 0x7F000000.
  static Integers Flip(Integers samples) {
    return kIsUnsigned ? hn::Xor(samples, hn::Set(kIntegers, static_cast<SInt32>(0x80000000))) : samples;
  }

#if HWY_TARGET == HWY_SCALAR
  static Integers LoadSigned(const UInt8* from) {
    UInt32 sample = 0;
    for (size_t place = 4 - kBytes; place < 4; ++place) sample |= UInt32{from[ByteAt(place)]} << (8 * place);
    return hn::Set(kIntegers, static_cast<SInt32>(sample));
  }
  static void StoreSigned(Integers samples, UInt8* to) {
    for (size_t place = 4 - kBytes; place < 4; ++place) {
      to[ByteAt(place)] = static_cast<UInt8>(hn::GetLane(samples) >> (8 * place));
    }
  }
#else
  static constexpr hn::Repartition<UInt8, decltype(kIntegers)> kBytesTag{};
  static constexpr hn::FixedTag<UInt8, 16> kBlockTag{};
  using Block = hn::Vec<hn::FixedTag<UInt8, 16>>;

  /// The bytes of four samples, as they stand in memory, spread to four integers and gathered again.
  struct Shuffles {
    alignas(16) UInt8 spread[16];
    alignas(16) UInt8 gather[16];
  };
  static constexpr Shuffles MakeShuffles() {
    Shuffles shuffles{};
    // TableLookupBytesOr0 yields zero for an index with its top bit set, so places that get no
    // index below are cleared.
    for (UInt8& each : shuffles.spread) each = 0x80;
    for (UInt8& each : shuffles.gather) each = 0x80;
    for (size_t i = 0; i < 4; ++i) {
      for (size_t place = 4 - kBytes; place < 4; ++place) {
        // For native 24 bits, spread begins 0x80, 0, 1, 2, 0x80, 3, 4, 5, and gather begins 1, 2,
        // 3, 5, 6, 7. The last four entries of gather stay 0x80, as four samples fill only twelve
        // bytes.
        shuffles.spread[4 * i + place] = i * kBytes + ByteAt(place);
        shuffles.gather[i * kBytes + ByteAt(place)] = 4 * i + place;
      }
    }
    return shuffles;
  }
  static constexpr Shuffles kShuffles = MakeShuffles();

  template <class Tag>
  static hn::Vec<Tag> LoadBlocks(Tag tag, const UInt8* from) {
    // The lookup can't cross 16-byte blocks, so each block needs its own four samples in its low
    // twelve bytes. Either way of loading 24-bit samples reads four bytes past the last one used,
    // which Convert allows for.
    if constexpr (kBytes == 3 && hn::MaxLanes(tag) == 32) {
      return hn::Combine(tag, hn::LoadU(kBlockTag, from + 12), hn::LoadU(kBlockTag, from));
    } else {
      return hn::LoadU(tag, from);
    }
  }
  template <class Tag>
  static void StoreBlocks(Tag tag, hn::Vec<Tag> blocks, UInt8* to) {
    if constexpr (kBytes == 4) {
      hn::StoreU(blocks, tag, to);
    } else if constexpr (hn::MaxLanes(tag) == 32) {
      StoreTwelveBytes(hn::LowerHalf(blocks), to);
      StoreTwelveBytes(hn::UpperHalf(kBlockTag, blocks), to + 12);
    } else {
      StoreTwelveBytes(blocks, to);
    }
  }
  // Writes exactly the twelve bytes of four samples. A full 16-byte store would overwrite the
  // start of the next samples, which are still unread when converting in place.
  static void StoreTwelveBytes(Block block, UInt8* to) {
    const UInt64 first = hn::GetLane(hn::BitCast(hn::FixedTag<UInt64, 2>(), block));
    const UInt32 last = hn::ExtractLane(hn::BitCast(hn::FixedTag<UInt32, 4>(), block), 2);
    std::memcpy(to, &first, sizeof first);
    std::memcpy(to + sizeof first, &last, sizeof last);
  }

  using Narrow = std::conditional_t<kBytes == 1, SInt8, SInt16>;
  static constexpr hn::Rebind<Narrow, decltype(kIntegers)> kNarrowTag{};
  template <class Vector>
  static Vector Swap(Vector narrow) {
    if constexpr (kIsSwapped) {
      // Unsigned lanes make the right shift bring in zeros; with signed ones, copies of the sign
      // bit would spoil the upper byte.
      const hn::RebindToUnsigned<decltype(kNarrowTag)> kUnsigned;
      const auto bytes = hn::BitCast(kUnsigned, narrow);
      return hn::BitCast(kNarrowTag, hn::Or(hn::ShiftLeft<8>(bytes), hn::ShiftRight<8>(bytes)));
    } else {
      return narrow;
    }
  }

  static Integers LoadSigned(const UInt8* from) {
    if constexpr (kBytes == 4 && !kIsSwapped) {
      return hn::LoadU(kIntegers, reinterpret_cast<const SInt32*>(from));
    } else if constexpr (kBytes <= 2) {
      const auto narrow = hn::LoadU(kNarrowTag, reinterpret_cast<const Narrow*>(from));
      return hn::ShiftLeft<32 - kBits>(hn::PromoteTo(kIntegers, Swap(narrow)));
    } else {
      return hn::BitCast(
          kIntegers, hn::TableLookupBytesOr0(LoadBlocks(kBytesTag, from), hn::LoadDup128(kBytesTag, kShuffles.spread)));
    }
  }
  static void StoreSigned(Integers samples, UInt8* to) {
    if constexpr (kBytes == 4 && !kIsSwapped) {
      hn::StoreU(samples, kIntegers, reinterpret_cast<SInt32*>(to));
    } else if constexpr (kBytes <= 2) {
      // After the arithmetic shift the value fits the narrow type, so DemoteTo has nothing to
      // saturate. Bits below the sample are dropped, which rounds down.
      const auto narrow = hn::DemoteTo(kNarrowTag, hn::ShiftRight<32 - kBits>(samples));
      hn::StoreU(Swap(narrow), kNarrowTag, reinterpret_cast<Narrow*>(to));
    } else {
      StoreBlocks(kBytesTag,
                  hn::TableLookupBytesOr0(hn::BitCast(kBytesTag, samples), hn::LoadDup128(kBytesTag, kShuffles.gather)),
                  to);
    }
  }
#endif
};

using PCMUInt8 = IntegerSample<1, false, true>;
using PCMSInt8 = IntegerSample<1, false>;
using PCMSInt16Native = IntegerSample<2, false>;
using PCMSInt16Swap = IntegerSample<2, true>;
using PCMSInt24Native = IntegerSample<3, false>;
using PCMSInt24Swap = IntegerSample<3, true>;
using PCMSInt32Native = IntegerSample<4, false>;
using PCMSInt32Swap = IntegerSample<4, true>;
/// In the order of PCMSample.
using Samples = std::tuple<PCMUInt8, PCMSInt8, PCMSInt16Native, PCMSInt16Swap, PCMSInt24Native, PCMSInt24Swap,
                           PCMSInt32Native, PCMSInt32Swap>;

struct PCMFloat32 {
  static constexpr size_t kBytes = 4;
  static Floats Load(const UInt8* from) { return hn::LoadU(kFloats, reinterpret_cast<const Float32*>(from)); }
  static void Store(Floats samples, UInt8* to) { hn::StoreU(samples, kFloats, reinterpret_cast<Float32*>(to)); }
};

/// Runs a rule over whole vectors.
template <class From, class To, class Rule>
HWY_NOINLINE void ConvertVectors(const UInt8* from, UInt8* to, size_t vectors, Rule rule) {
  for (size_t i = 0; i < vectors; ++i) {
    // Each vector is loaded in full before it is stored, so both pointers may be the same if the
    // sample sizes are equal. For a single vector, as at the end of Convert, the sizes may differ
    // too.
    To::Store(rule(From::Load(from + i * kLanes * From::kBytes)), to + i * kLanes * To::kBytes);
  }
}

/// The same for any number of samples: those at the end are converted in a place with room.
template <class From, class To, class Rule>
void Convert(const void* source, void* destination, size_t samples, Rule rule) {
  // Two samples, or six bytes, cover the four bytes that a 24-bit load reads too many. With 17
  // samples and eight lanes, a second vector would read up to byte 52 of 51, so only one runs
  // directly.
  constexpr size_t kMoreLoaded = From::kBytes == 3 ? 2 : 0;
  const auto* from = static_cast<const UInt8*>(source);
  auto* to = static_cast<UInt8*>(destination);
  const size_t vectors = samples < kMoreLoaded ? 0 : (samples - kMoreLoaded) / kLanes;
  ConvertVectors<From, To>(from, to, vectors, rule);
  // May run twice for 24-bit sources: of those 17 samples it takes eight and then one.
  for (size_t i = vectors * kLanes; i < samples; i += kLanes) {
    const size_t count = std::min(kLanes, samples - i);
    // Has room for a whole vector of four-byte samples and for the longer 24-bit load. The zeros
    // give the unused lanes a defined value, and only count results are copied out.
    UInt8 last[4 * kLanes + 4] = {};
    std::memcpy(last, from + i * From::kBytes, count * From::kBytes);
    ConvertVectors<From, To>(last, last, 1, rule);
    std::memcpy(to + i * To::kBytes, last, count * To::kBytes);
  }
}

template <class From, class To>
void ToInteger(const void* source, void* destination, UInt32 samples, SInt32 shift) {
  constexpr bool kRounds = To::kBits < From::kBits && To::kBits != 8;
  if constexpr (kRounds) {
    constexpr SInt32 kHighest = (1 << (To::kBits - 1)) - 1;
    // Brings the sample from the top of the integer to the target's units: from 24 to 16 bits with
    // shift -8 this is 32 - 24 + 8 = 16. The limits keep down - 1 from going negative and down
    // within the 32-bit lane.
    const int down = std::clamp(32 - From::kBits - shift, 1, 31);
    Convert<From, To>(source, destination, samples, [=](Integers integers) {
      // This is the highest bit that gets lost. With down at 16, 0x00128000 gives 0x12 plus 1,
      // which is 0x13.
      const Integers half = hn::And(hn::ShiftRightSame(integers, down - 1), hn::Set(kIntegers, 1));
      const Integers rounded = hn::Add(hn::ShiftRightSame(integers, down), half);
      // Clipping has to follow the rounding, which can itself leave the range: 0x7FFF8000 rounds
      // to 0x8000 and is held at 0x7FFF.
      const Integers clipped =
          hn::Min(hn::Max(rounded, hn::Set(kIntegers, -kHighest - 1)), hn::Set(kIntegers, kHighest));
      return hn::ShiftLeft<32 - To::kBits>(clipped);
    });
    return;
  }
  // The samples stand at the top on both sides, which moves the points as well.
  const SInt32 up = shift + From::kBits - To::kBits;
  if (up <= 0) {
    // An arithmetic shift by 31 already leaves just 0 or -1, so larger distances lose nothing by
    // the limit.
    const int down = std::min(-up, 31);
    Convert<From, To>(source, destination, samples,
                      [down](Integers integers) { return hn::ShiftRightSame(integers, down); });
  } else {
    const int left = std::min(up, 31);
    // Clipping comes before the shift so that no bits run over the top. With left at 1, values are
    // held between -0x40000000 and 0x3FFFFFFF, which become -0x80000000 and 0x7FFFFFFE.
    const SInt32 highest = 0x7FFFFFFF >> left;
    Convert<From, To>(source, destination, samples, [=](Integers integers) {
      const Integers clipped =
          hn::Min(hn::Max(integers, hn::Set(kIntegers, -highest - 1)), hn::Set(kIntegers, highest));
      return hn::ShiftLeftSame(clipped, left);
    });
  }
}

template <class From, class... To>
constexpr std::array<PCMKernels::Shifted, kPCMSamples> RowOf(std::tuple<To...>*) {
  // The columns take the order of Samples; the null pointer argument only carries that list of
  // types.
  return {ToInteger<From, To>...};
}
/// The loops from some layouts to all.
template <class... From>
constexpr auto RowsFrom() {
  // Has as many rows as layouts are named, so callers that return PCMIntegers::Rows must name
  // four, in the order of PCMSample.
  return std::array{RowOf<From>(static_cast<Samples*>(nullptr))...};
}

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
