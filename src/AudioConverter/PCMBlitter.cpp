#include "AudioConverter/PCMBlitter.h"

#include <cmath>
#include <initializer_list>

#include "AudioConverter/PlainKernels.h"
#include "AudioConverter/VectorKernels.h"
#include "utility/HvBufferList.h"

namespace {

using Loop = PCMBlitter::Loop;
using Plain = PCMBlitter::Plain;
using Scaled = PCMBlitter::Scaled;
using Shifted = PCMBlitter::Shifted;
using Common = HvStreamBasicDescription::CommonPCMFormat;

enum class Word {
  kFloat32,
  kFloat32Swap,
  kFloat64,
  kFloat64Swap,
  kUInt8,
  kSInt8,
  kInt16,
  kInt16Swap,
  kInt24,
  kInt24Swap,
  kInt32,
  kInt32Swap
};

/// What a description says about its samples.
struct SampleFormat {
  Word word;
  UInt32 bits;
  UInt32 point;       // of an integer: how many of its bits are a fraction
  bool isLowAligned;  // the value does not reach the top of its word

  bool IsFloat() const { return word <= Word::kFloat64Swap; }
  UInt32 UsualPoint() const {
    return word >= Word::kInt32 ? 31 : word >= Word::kInt24 ? 23 : word >= Word::kInt16 ? 15 : 7;
  }
  bool HasUsualPoint() const { return IsFloat() || point == UsualPoint(); }
  bool operator==(const SampleFormat& other) const {
    return word == other.word && point == other.point && isLowAligned == other.isLowAligned &&
           (!isLowAligned || bits == other.bits);
  }
};

std::optional<SampleFormat> Classify(const HvStreamBasicDescription& format) {
  const UInt32 bytes = format.SampleWordSize();
  const UInt32 bits = format.bitsPerChannel;
  if (!format.IsPCM() || format.framesPerPacket != 1 || format.bytesPerPacket != format.bytesPerFrame ||
      format.channelsPerFrame == 0)
    return std::nullopt;
  const auto inOrder = [&](Word native, Word reversed) { return format.IsBigEndian() ? reversed : native; };

  if (format.IsFloat()) {
    if ((bytes != 4 && bytes != 8) || bits != 8 * bytes) return std::nullopt;
    const Word word =
        bytes == 4 ? inOrder(Word::kFloat32, Word::kFloat32Swap) : inOrder(Word::kFloat64, Word::kFloat64Swap);
    return SampleFormat{word, bits, 0, false};
  }

  if (bytes < 1 || bytes > 4 || bits == 0 || bits > 8 * bytes) return std::nullopt;
  if (format.IsPacked() && bits != 8 * bytes) return std::nullopt;
  if (bytes > 1 && !format.IsSignedInteger()) return std::nullopt;
  const Word words[] = {format.IsSignedInteger() ? Word::kSInt8 : Word::kUInt8, inOrder(Word::kInt16, Word::kInt16Swap),
                        inOrder(Word::kInt24, Word::kInt24Swap), inOrder(Word::kInt32, Word::kInt32Swap)};
  const UInt32 fraction = format.FractionBits();
  const bool isLowAligned = bits != 8 * bytes && !(format.formatFlags & kStreamFormat_HighAligned);
  return SampleFormat{words[bytes - 1], bits, fraction != 0 ? fraction : 8 * bytes - 1, isLowAligned};
}

struct ByteOrderRow {
  Word native;
  Word reversed;
  Plain loop;  // both ways
};
constexpr ByteOrderRow kByteOrderRows[] = {
    {Word::kFloat32, Word::kFloat32Swap, {SwapWords<UInt32>}},
    {Word::kFloat64, Word::kFloat64Swap, {SwapWords<UInt64>}},
    {Word::kInt16, Word::kInt16Swap, {SwapWords<UInt16>}},
    {Word::kInt24, Word::kInt24Swap, {CopyIntegers<NativeInt24, SwapInt24>}},
    {Word::kInt32, Word::kInt32Swap, {SwapWords<UInt32>}},
};

/// One loop leads from one word to the other. Integers are whole here: the binary point lies below their sign.
struct DirectRow {
  Word from;
  Word to;
  Loop loop;
};
constexpr DirectRow kDirectRows[] = {
    {Word::kFloat32, Word::kFloat64, Plain{CopyReals<NativeFloat32, NativeFloat64>}},
    {Word::kFloat32, Word::kFloat64Swap, Plain{CopyReals<NativeFloat32, SwapFloat64>}},
    {Word::kFloat64, Word::kFloat32, Plain{CopyReals<NativeFloat64, NativeFloat32>}},
    {Word::kFloat64Swap, Word::kFloat32, Plain{CopyReals<SwapFloat64, NativeFloat32>}},

    {Word::kFloat32, Word::kUInt8, Plain{RealsToWholeIntegers<UInt8Sample>}},
    {Word::kFloat32, Word::kSInt8, Plain{RealsToWholeIntegers<SInt8Sample>}},
    {Word::kFloat32, Word::kInt16Swap, Plain{RealsToWholeIntegers<SwapInt16>}},
    {Word::kFloat32, Word::kInt24, Plain{RealsToWholeIntegers<NativeInt24>}},
    {Word::kFloat32, Word::kInt24Swap, Plain{RealsToWholeIntegers<SwapInt24>}},
    {Word::kFloat32, Word::kInt32Swap, Plain{RealsToWholeIntegers<SwapInt32>}},

    {Word::kUInt8, Word::kFloat32, Plain{WholeIntegersToReals<UInt8Sample>}},
    {Word::kSInt8, Word::kFloat32, Plain{WholeIntegersToReals<SInt8Sample>}},
    {Word::kInt16Swap, Word::kFloat32, Plain{WholeIntegersToReals<SwapInt16>}},
    {Word::kInt24, Word::kFloat32, Plain{WholeIntegersToReals<NativeInt24>}},
    {Word::kInt24Swap, Word::kFloat32, Plain{WholeIntegersToReals<SwapInt24>}},
    {Word::kInt32Swap, Word::kFloat32, Plain{WholeIntegersToReals<SwapInt32>}},

    {Word::kUInt8, Word::kInt16, Plain{CopyIntegers<UInt8Sample, NativeInt16>}},
    {Word::kSInt8, Word::kInt16, Plain{CopyIntegers<SInt8Sample, NativeInt16>}},
    {Word::kInt16, Word::kUInt8, Plain{CopyIntegers<NativeInt16, UInt8Sample>}},
    {Word::kInt16, Word::kSInt8, Plain{CopyIntegers<NativeInt16, SInt8Sample>}},
    {Word::kInt16, Word::kInt24, Plain{CopyIntegers<NativeInt16, NativeInt24>}},
    {Word::kInt16, Word::kInt24Swap, Plain{CopyIntegers<NativeInt16, SwapInt24>}},
    {Word::kInt24, Word::kInt16, Shifted{NarrowIntegers<NativeInt24, NativeInt16>, 16}},
    {Word::kInt24Swap, Word::kInt16, Shifted{NarrowIntegers<SwapInt24, NativeInt16>, 16}},
};

/// Between a 32-bit word, with its binary point anywhere, and another integer: the shift leads from point to point.
struct ShiftRow {
  Word from;
  Word to;
  void (*kernel)(const void* source, void* destination, UInt32 samples, SInt32 shift);
};
constexpr ShiftRow kShiftRows[] = {
    {Word::kInt32, Word::kInt32, ShiftIntegers<NativeInt32, NativeInt32>},
    {Word::kInt32, Word::kInt32Swap, ShiftIntegers<NativeInt32, SwapInt32>},
    {Word::kInt32Swap, Word::kInt32, ShiftIntegers<SwapInt32, NativeInt32>},
    {Word::kInt32Swap, Word::kInt32Swap, ShiftIntegers<SwapInt32, SwapInt32>},

    {Word::kInt24, Word::kInt32, WidenIntegers<NativeInt24, NativeInt32>},
    {Word::kInt24, Word::kInt32Swap, WidenIntegers<NativeInt24, SwapInt32>},
    {Word::kInt24Swap, Word::kInt32, WidenIntegers<SwapInt24, NativeInt32>},
    {Word::kInt24Swap, Word::kInt32Swap, WidenIntegers<SwapInt24, SwapInt32>},
    {Word::kInt16, Word::kInt32Swap, WidenIntegers<NativeInt16, SwapInt32>},
    {Word::kInt16Swap, Word::kInt32, WidenIntegers<SwapInt16, NativeInt32>},
    {Word::kInt16Swap, Word::kInt32Swap, WidenIntegers<SwapInt16, SwapInt32>},

    {Word::kInt32, Word::kInt24, NarrowIntegers<NativeInt32, NativeInt24>},
    {Word::kInt32, Word::kInt24Swap, NarrowIntegers<NativeInt32, SwapInt24>},
    {Word::kInt32Swap, Word::kInt24, NarrowIntegers<SwapInt32, NativeInt24>},
    {Word::kInt32Swap, Word::kInt24Swap, NarrowIntegers<SwapInt32, SwapInt24>},
    {Word::kInt32, Word::kInt16Swap, NarrowIntegers<NativeInt32, SwapInt16>},
    {Word::kInt32Swap, Word::kInt16, NarrowIntegers<SwapInt32, NativeInt16>},
    {Word::kInt32Swap, Word::kInt16Swap, NarrowIntegers<SwapInt32, SwapInt16>},
};

/// Between native words of 16 and 32 bits: the roads that most audio takes.
std::optional<Loop> FindVectorLoop(const SampleFormat& from, const SampleFormat& to) {
  const auto leads = [&](Word source, Word destination) { return from.word == source && to.word == destination; };
  const auto hasPlace = [](const SampleFormat& format) {
    return format.word == Word::kInt16 ? format.HasUsualPoint() : format.point < 32;
  };
  if (!hasPlace(from) || !hasPlace(to)) return std::nullopt;

  const VectorKernels& kernels = VectorKernels::Get();
  const auto fromPoint = static_cast<SInt32>(from.point);
  const auto toPoint = static_cast<SInt32>(to.point);
  if (leads(Word::kInt16, Word::kFloat32)) return Scaled{kernels.int16ToFloat32, std::ldexp(1.0f, -fromPoint)};
  if (leads(Word::kInt32, Word::kFloat32)) return Scaled{kernels.int32ToFloat32, std::ldexp(1.0f, -fromPoint)};
  if (leads(Word::kFloat32, Word::kInt16)) return Scaled{kernels.float32ToInt16, std::ldexp(1.0f, toPoint)};
  if (leads(Word::kFloat32, Word::kInt32)) return Scaled{kernels.float32ToInt32, std::ldexp(1.0f, toPoint)};
  const SInt32 shift = toPoint - fromPoint;
  if (leads(Word::kInt16, Word::kInt32) && shift >= 0) return Shifted{kernels.int16ToInt32, shift};
  if (leads(Word::kInt32, Word::kInt16) && shift < 0) return Shifted{kernels.int32ToInt16, -shift};
  return std::nullopt;
}

/// Between 32-bit floats and fixed-point numbers in the other byte order.
std::optional<Loop> FindScaledLoop(const SampleFormat& from, const SampleFormat& to) {
  if (from.word == Word::kFloat32 && to.word == Word::kInt32Swap && to.point < 32) {
    return Scaled{RealsToIntegers<SwapInt32>, std::ldexp(1.0f, static_cast<SInt32>(to.point))};
  }
  if (from.word == Word::kInt32Swap && to.word == Word::kFloat32 && from.point < 32) {
    return Scaled{IntegersToReals<SwapInt32>, std::ldexp(1.0f, -static_cast<SInt32>(from.point))};
  }
  return std::nullopt;
}

std::optional<Loop> FindShiftedLoop(const SampleFormat& from, const SampleFormat& to) {
  for (const ShiftRow& row : kShiftRows) {
    if (row.from != from.word || row.to != to.word) continue;
    const bool fromWide = from.word >= Word::kInt32;
    const bool toWide = to.word >= Word::kInt32;
    // Narrow words have their point in one place only, and a shift between widths has one direction.
    if ((!fromWide && !from.HasUsualPoint()) || (!toWide && !to.HasUsualPoint())) return std::nullopt;
    const SInt32 shift = static_cast<SInt32>(to.point) - static_cast<SInt32>(from.point);
    if (fromWide && toWide) return Shifted{row.kernel, shift};
    if (toWide ? shift < 0 : shift >= 0) return std::nullopt;
    return Shifted{row.kernel, toWide ? shift : -shift};
  }
  return std::nullopt;
}

/// The one loop that leads from one format to another. Low-aligned formats have none but the turn of their bytes.
std::optional<Loop> FindLoop(const SampleFormat& from, const SampleFormat& to) {
  for (const ByteOrderRow& row : kByteOrderRows) {
    SampleFormat turned = from;
    turned.word = from.word == row.native ? row.reversed : row.native;
    if ((from.word == row.native || from.word == row.reversed) && turned == to) return row.loop;
  }
  if (from.isLowAligned || to.isLowAligned || from == to) return std::nullopt;
  if (const auto loop = FindVectorLoop(from, to)) return loop;
  if (from.HasUsualPoint() && to.HasUsualPoint()) {
    for (const DirectRow& row : kDirectRows) {
      if (row.from == from.word && row.to == to.word) return row.loop;
    }
  }
  if (from.IsFloat() || to.IsFloat()) return FindScaledLoop(from, to);
  return FindShiftedLoop(from, to);
}

/// The goal's samples with the source's rate, channels and interleaving.
HvStreamBasicDescription InShapeOf(const HvStreamBasicDescription& source, const HvStreamBasicDescription& goal) {
  HvStreamBasicDescription result = goal;
  result.sampleRate = source.sampleRate;
  result.SetChannels(source.channelsPerFrame, source.IsInterleaved());
  return result;
}

class BlitterChooser {
 public:
  BlitterChooser(const HvStreamBasicDescription& source, const HvStreamBasicDescription& goal)
      : mSource(source), mGoal(InShapeOf(source, goal)) {}

  std::optional<PCMBlitter> Choose() const {
    const auto from = Classify(mSource);
    const auto to = Classify(mGoal);
    if (!from || !to) return std::nullopt;
    if (const auto loop = FindLoop(*from, *to)) return PCMBlitter{*loop, mGoal};
    if (from->isLowAligned) return FromLowAligned(*from, *to);
    if (to->isLowAligned) return ToLowAligned(*from, *to);
    if (from->IsFloat() || to->IsFloat()) return Towards(*from, {Common::kFloat32});
    return Towards(*from, {Common::kInt16, Common::kFloat32});
  }

 private:
  HvStreamBasicDescription Working(Common format) const {
    return {mSource.sampleRate, format, mSource.channelsPerFrame, mSource.IsInterleaved()};
  }

  /// A loop to the first of the working formats that one leads to.
  std::optional<PCMBlitter> Towards(const SampleFormat& from, std::initializer_list<Common> formats) const {
    for (const Common format : formats) {
      const HvStreamBasicDescription between = Working(format);
      if (const auto loop = FindLoop(from, *Classify(between))) return PCMBlitter{*loop, between};
    }
    return std::nullopt;
  }

  std::optional<PCMBlitter> FromLowAligned(const SampleFormat& from, const SampleFormat& to) const {
    const auto bits = static_cast<SInt32>(from.bits);
    if (mSource.IsBigEndian()) {
      HvStreamBasicDescription native = mSource;
      native.formatFlags &= ~kStreamFormat_BigEndian;
      return PCMBlitter{*FindLoop(from, *Classify(native)), native};
    }
    if (from.word != Word::kInt32) return std::nullopt;
    if (to.IsFloat()) return PCMBlitter{Shifted{LowIntegersToReals, bits}, Working(Common::kFloat32)};
    if (bits == 16 && to.bits <= 16) return PCMBlitter{Plain{LowIntegersToInt16}, Working(Common::kInt16)};
    if (bits > 24) return std::nullopt;
    return PCMBlitter{Shifted{LowIntegersToFixed824, bits}, Working(Common::kFixed824)};
  }

  /// To the goal in native order; turning its bytes is left for the next time.
  std::optional<PCMBlitter> ToLowAligned(const SampleFormat& from, const SampleFormat& to) const {
    const auto bits = static_cast<SInt32>(to.bits);
    HvStreamBasicDescription native = mGoal;
    native.formatFlags &= ~kStreamFormat_BigEndian;
    if (mGoal.SampleWordSize() != 4) return std::nullopt;
    if (from.word == Word::kFloat32) return PCMBlitter{Shifted{RealsToLowIntegers, bits}, native};
    if (from.IsFloat()) return Towards(from, {Common::kFloat32});
    if (from.bits <= 16 && bits == 16) {
      if (from == *Classify(Working(Common::kInt16))) return PCMBlitter{Plain{Int16ToLowIntegers}, native};
      return Towards(from, {Common::kInt16});
    }
    if (bits > 24) return std::nullopt;
    if (from == *Classify(Working(Common::kFixed824))) return PCMBlitter{Shifted{Fixed824ToLowIntegers, bits}, native};
    return Towards(from, {Common::kFixed824, Common::kInt16});
  }

  HvStreamBasicDescription mSource;
  HvStreamBasicDescription mGoal;
};

}  // namespace

bool HaveSameSampleFormat(const HvStreamBasicDescription& left, const HvStreamBasicDescription& right) {
  const auto leftFormat = Classify(left);
  return leftFormat && leftFormat == Classify(right);
}

std::optional<PCMBlitter> PCMBlitter_CreateBlitter(const HvStreamBasicDescription& source,
                                                   const HvStreamBasicDescription& goal) {
  return BlitterChooser(source, goal).Choose();
}

const char* PCMConverter::ConverterName() const {
  constexpr const char* kNames[] = {"PCMConverter2", "PCMConverter_Scaled", "PCMConverterI1"};
  return kNames[mLoop.index()];
}

void PCMConverter::ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) {
  const UInt32 samples = frames * Source().ChannelsPerBuffer();
  for (UInt32 i = 0; i < input.numberBuffers; ++i) {
    const void* from = input.buffers[i].data;
    void* to = output.buffers[i].data;
    if (const auto* plain = std::get_if<Plain>(&mLoop)) plain->kernel(from, to, samples);
    if (const auto* scaled = std::get_if<Scaled>(&mLoop)) scaled->kernel(from, to, scaled->scale, samples);
    if (const auto* shifted = std::get_if<Shifted>(&mLoop)) shifted->kernel(from, to, samples, shifted->argument);
  }
}
