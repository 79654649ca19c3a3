/*
 * Compiles the conversions between integer samples and floats, and the byte swaps, once per
 * Highway target. The float conversions only supply the rule for one vector and leave the looping
 * to Convert, while SwapBytes loops by itself. On its first call Get picks the target's table,
 * fills in the integer rows from PCMIntegers and keeps the result for later calls.
 */
#include "kernels/PCMKernels.h"

#include "kernels/PCMIntegers.h"
#include "platform/ByteOrder.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kernels/PCMKernels.cpp"
#include <hwy/foreach_target.h>

#include "kernels/PCMLoops-inl.h"

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

template <class From>
void ToFloat32(const void* source, void* destination, Float32 scale, UInt32 samples) {
  Convert<From, PCMFloat32>(source, destination, samples, [scale](Integers integers) {
    return hn::Mul(hn::ConvertTo(kFloats, integers), hn::Set(kFloats, scale));
  });
}

template <class To>
void FromFloat32(const void* source, void* destination, Float32 scale, UInt32 samples) {
  constexpr SInt32 kHalf = (1 << (32 - To::kBits)) >> 1;  // of the target's lowest bit
  Convert<PCMFloat32, To>(source, destination, samples, [scale](Floats floats) {
    const Floats scaled = hn::Mul(floats, hn::Set(kFloats, scale));
    const Floats numbers = hn::IfThenElseZero(hn::Eq(scaled, scaled), scaled);  // not-a-number is silence
    const Integers integers = hn::ConvertTo(kIntegers, numbers);
    // The upper limit leaves room for adding kHalf. The lower one stays a step above the minimum:
    // into 32 bits kHalf is 0, and the subtraction below would otherwise wrap round to the
    // maximum.
    const Integers held =
        hn::Min(hn::Max(integers, hn::Set(kIntegers, -0x7FFFFFFF)), hn::Set(kIntegers, 0x7FFFFFFF - kHalf));
    const Integers sum = hn::Add(held, hn::Set(kIntegers, kHalf));
    // The shift gives -1 for negative sums. Into 16 bits, -1.5 steps are -0x18000, the sum is
    // -0x10000, and -0x10001 is cut to -2; for -0.5 steps the sum is 0 and stays 0.
    return hn::Add(sum, hn::ShiftRight<31>(sum));  // the store cuts off the rest, which goes down
  });
}

#if HWY_TARGET == HWY_SCALAR
template <class Word>
void SwapBytes(const void* source, void* destination, UInt32 words) {
  for (size_t i = 0; i < words; ++i) {
    static_cast<Word*>(destination)[i] = ByteSwap(static_cast<const Word*>(source)[i]);
  }
}
#else
template <class Word>
void SwapBytes(const void* source, void* destination, UInt32 words) {
  constexpr hn::ScalableTag<UInt8> kTag;
  alignas(16) UInt8 reversed[16];
  // Reverses the places within each word: 3, 2, 1, 0, 7, 6, 5, 4 and so on for UInt32. The lookup
  // counts places within each 16-byte block, so one pattern serves vectors of any width.
  for (size_t i = 0; i < 16; ++i) reversed[i] = i ^ (sizeof(Word) - 1);
  const auto order = hn::LoadDup128(kTag, reversed);
  const auto* from = static_cast<const UInt8*>(source);
  auto* to = static_cast<UInt8*>(destination);
  const size_t bytes = words * sizeof(Word);
  size_t i = 0;
  for (; i + hn::Lanes(kTag) <= bytes; i += hn::Lanes(kTag)) {
    hn::StoreU(hn::TableLookupBytes(hn::LoadU(kTag, from + i), order), kTag, to + i);
  }
  for (; i < bytes; i += sizeof(Word)) {
    Word word;
    std::memcpy(&word, from + i, sizeof word);
    word = ByteSwap(word);
    std::memcpy(to + i, &word, sizeof word);
  }
}
#endif

template <class... Sample>
constexpr PCMKernels TableOf(std::tuple<Sample...>*) {
  // The entries follow the order of Samples, which has to match PCMSample. The empty braces leave
  // toInteger null until Get fills it.
  return {{ToFloat32<Sample>...}, {FromFloat32<Sample>...}, {},
          SwapBytes<UInt16>,      SwapBytes<UInt32>,        SwapBytes<UInt64>};
}

PCMKernels MakePCMKernels() { return TableOf(static_cast<Samples*>(nullptr)); }

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(MakePCMKernels);
}

const PCMKernels& PCMKernels::Get() {
  static const PCMKernels kernels = [] {
    PCMKernels made = HWY_DYNAMIC_DISPATCH(MakePCMKernels)();
    std::ranges::copy(PCMIntegers::FromNarrow(), made.toInteger.begin());
    // The narrow layouts take rows 0 to 3, so these start at 4, the value of kPCMSInt24Native.
    std::ranges::copy(PCMIntegers::FromWide(), made.toInteger.begin() + kPCMSInt24Native);
    return made;
  }();
  return kernels;
}

#endif
