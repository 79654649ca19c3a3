/*
 * Finds the loop that turns one linear PCM sample format into another, and runs it over the
 * buffers of a step. Each description is first reduced to a SampleFormat, and the search then
 * works on those values alone. If no single loop reaches the goal, the chooser returns a loop to a
 * format in between, and the caller asks again from there. A byte swap is tried first, then the
 * vector loops, then the general loops for floats and integers.
 */
#include "AudioConverter/PCMBlitter.h"

#include <cmath>
#include <initializer_list>

#include "kernels/PCMKernels.h"
#include "kernels/PlainKernels.h"
#include "kernels/VectorKernels.h"
#include "utility/HvBufferList.h"

namespace {

using Loop = PCMBlitter::Loop;
using Plain = PCMBlitter::Plain;
using Scaled = PCMBlitter::Scaled;
using Shifted = PCMBlitter::Shifted;
using Common = HvStreamBasicDescription::CommonPCMFormat;

// The order carries meaning: floats stand before integers, and integers go from narrow to wide.
// IsFloat and UsualPoint compare positions, and IntegerOf uses the distance from kUInt8 as an
// index into the kernel tables.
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
    // The number of bits counts only for low-aligned samples. A high-aligned 20-bit sample in
    // three bytes equals a packed 24-bit one, since both have their top bit in the same place and
    // the point at 23.
    return word == other.word && point == other.point && isLowAligned == other.isLowAligned &&
           (!isLowAligned || bits == other.bits);
  }
};

std::optional<SampleFormat> Classify(const HvStreamBasicDescription& format) {
  const UInt32 bytes = format.SampleWordSize();
  const UInt32 bits = format.bitsPerChannel;
  if (!format.IsPCM() || format.framesPerPacket != 1 || format.bytesPerPacket != format.bytesPerFrame ||
      format.channelsPerFrame == 0 || bytes * format.ChannelsPerBuffer() != format.bytesPerFrame)
    return std::nullopt;
  // Native means little-endian here. Words of one byte do not pass through this choice, so the
  // byte-order flag makes no difference to them.
  const auto inOrder = [&](Word native, Word reversed) { return format.IsBigEndian() ? reversed : native; };

  if (format.IsFloat()) {
    if ((bytes != 4 && bytes != 8) || bits != 8 * bytes) return std::nullopt;
    const Word word =
        bytes == 4 ? inOrder(Word::kFloat32, Word::kFloat32Swap) : inOrder(Word::kFloat64, Word::kFloat64Swap);
    return SampleFormat{word, bits, 0, false};
  }

  if (bytes < 1 || bytes > 4 || bits == 0 || bits > 8 * bytes) return std::nullopt;
  if (format.IsPacked() && bits != 8 * bytes) return std::nullopt;
  // Unsigned samples are accepted only in single bytes.
  if (bytes > 1 && !format.IsSignedInteger()) return std::nullopt;
  const Word words[] = {format.IsSignedInteger() ? Word::kSInt8 : Word::kUInt8, inOrder(Word::kInt16, Word::kInt16Swap),
                        inOrder(Word::kInt24, Word::kInt24Swap), inOrder(Word::kInt32, Word::kInt32Swap)};
  const UInt32 fraction = format.FractionBits();
  const bool isLowAligned = bits != 8 * bytes && !(format.formatFlags & kStreamFormat_HighAligned);
  // Without explicit fraction bits the word counts as a signed fraction below 1, so its point is
  // one less than its width: 15 for two bytes, 31 for four.
  return SampleFormat{words[bytes - 1], bits, fraction != 0 ? fraction : 8 * bytes - 1, isLowAligned};
}

// Only for integer words; a float would give an index outside the table. PCMSample has to list its
// values in the same order as Word.
PCMSample IntegerOf(Word word) {
  return static_cast<PCMSample>(static_cast<UInt32>(word) - static_cast<UInt32>(Word::kUInt8));
}

struct ByteOrderRow {
  Word native;
  Word reversed;
  PCMKernels::Plain PCMKernels::*swap;  // both ways; 24 bits have a loop of their own
};
constexpr ByteOrderRow kByteOrderRows[] = {
    {Word::kFloat32, Word::kFloat32Swap, &PCMKernels::swap32},
    {Word::kFloat64, Word::kFloat64Swap, &PCMKernels::swap64},
    {Word::kInt16, Word::kInt16Swap, &PCMKernels::swap16},
    {Word::kInt24, Word::kInt24Swap, nullptr},
    {Word::kInt32, Word::kInt32Swap, &PCMKernels::swap32},
};

/// Between formats that differ in nothing but the order of their bytes.
std::optional<Loop> FindByteSwap(const SampleFormat& from, const SampleFormat& to) {
  for (const ByteOrderRow& row : kByteOrderRows) {
    if (from.word != row.native && from.word != row.reversed) continue;
    SampleFormat turned = from;
    turned.word = from.word == row.native ? row.reversed : row.native;
    // Any other difference, such as a moved binary point, rules the swap out, and no later row can
    // match the same word.
    if (!(turned == to)) return std::nullopt;
    const PCMKernels& kernels = PCMKernels::Get();
    if (row.swap) return Plain{kernels.*row.swap};
    // The general integer loop with a shift of 0 leaves the value alone and changes only the byte
    // order.
    return Shifted{kernels.toInteger[IntegerOf(from.word)][IntegerOf(to.word)], 0};
  }
  return std::nullopt;
}

struct RealRow {
  Word from;
  Word to;
  Plain loop;
};
// Doubles have direct loops only to and from native Float32, apart from their own byte swap. A
// conversion from Float64 to Int16 thus takes two steps, with Float32 in between.
constexpr RealRow kRealRows[] = {
    {Word::kFloat32, Word::kFloat64, {CopyReals<NativeFloat32, NativeFloat64>}},
    {Word::kFloat32, Word::kFloat64Swap, {CopyReals<NativeFloat32, SwapFloat64>}},
    {Word::kFloat64, Word::kFloat32, {CopyReals<NativeFloat64, NativeFloat32>}},
    {Word::kFloat64Swap, Word::kFloat32, {CopyReals<SwapFloat64, NativeFloat32>}},
};

/// Between native words of 16 and 32 bits: the roads that most audio takes. Floats are rounded in their own way there.
std::optional<Loop> FindVectorLoop(const SampleFormat& from, const SampleFormat& to) {
  const auto leads = [&](Word source, Word destination) { return from.word == source && to.word == destination; };
  const VectorKernels& kernels = VectorKernels::Get();
  const auto fromPoint = static_cast<SInt32>(from.point);
  const auto toPoint = static_cast<SInt32>(to.point);
  // The scale moves the binary point: an Int16 with point 15 is multiplied by 2^-15, so 16384
  // becomes 0.5. In the other direction, a Float32 of 0.5 becomes 2^23 in a format with point 24.
  if (leads(Word::kInt16, Word::kFloat32)) return Scaled{kernels.int16ToFloat32, std::ldexp(1.0f, -fromPoint)};
  if (leads(Word::kInt32, Word::kFloat32)) return Scaled{kernels.int32ToFloat32, std::ldexp(1.0f, -fromPoint)};
  if (leads(Word::kFloat32, Word::kInt16)) return Scaled{kernels.float32ToInt16, std::ldexp(1.0f, toPoint)};
  if (leads(Word::kFloat32, Word::kInt32)) return Scaled{kernels.float32ToInt32, std::ldexp(1.0f, toPoint)};
  const SInt32 shift = toPoint - fromPoint;
  if (leads(Word::kInt16, Word::kInt32) && shift >= 0) return Shifted{kernels.int16ToInt32, shift};
  // This kernel takes the distance to the right as a positive number: from point 24 to point 15
  // the shift is -9, and 9 is passed. A shift of -1 is left to the general integer loop.
  if (leads(Word::kInt32, Word::kInt16) && shift < -1) return Shifted{kernels.int32ToInt16, -shift};
  return std::nullopt;
}

/// To or from floats of any kind.
std::optional<Loop> FindRealLoop(const SampleFormat& from, const SampleFormat& to) {
  for (const RealRow& row : kRealRows) {
    if (row.from == from.word && row.to == to.word) return row.loop;
  }
  // As if the integer stood at the top of 32 bits.
  const auto scaleBits = [](const SampleFormat& integer) {
    // A 16-bit integer with point 15 gives 15 + 31 - 15 = 31, just as a packed 32-bit one does, so
    // the scale is 2^31 or its inverse. With point 24 in 32 bits it gives 24.
    return static_cast<SInt32>(integer.point + 31 - integer.UsualPoint());
  };
  const PCMKernels& kernels = PCMKernels::Get();
  if (from.word == Word::kFloat32 && !to.IsFloat()) {
    return Scaled{kernels.fromFloat32[IntegerOf(to.word)], std::ldexp(1.0f, scaleBits(to))};
  }
  if (to.word == Word::kFloat32 && !from.IsFloat()) {
    return Scaled{kernels.toFloat32[IntegerOf(from.word)], std::ldexp(1.0f, -scaleBits(from))};
  }
  return std::nullopt;
}

std::optional<Loop> FindIntegerLoop(const SampleFormat& from, const SampleFormat& to) {
  // A shift between two widths goes one way. To 8 bits the road leads over 16.
  const SInt32 shift = static_cast<SInt32>(to.point) - static_cast<SInt32>(from.point);
  const UInt32 fromWidth = from.UsualPoint();
  const UInt32 toWidth = to.UsualPoint();
  // Widening accepts only shifts of 0 or more, narrowing only shifts below 0, and equal widths
  // accept either. From 32 bits with point 31 to 8 bits nothing is found here, so the chooser goes
  // to 16 bits first and then shifts by -8.
  const bool isPossible = fromWidth < toWidth   ? shift >= 0
                          : fromWidth > toWidth ? shift < 0 && (toWidth > 7 || fromWidth == 15)
                                                : true;
  if (!isPossible) return std::nullopt;
  return Shifted{PCMKernels::Get().toInteger[IntegerOf(from.word)][IntegerOf(to.word)], shift};
}

/// The one loop that leads from one format to another. Low-aligned formats have none but the turn of their bytes.
std::optional<Loop> FindLoop(const SampleFormat& from, const SampleFormat& to) {
  // The swap has to come before the test for low alignment, since it moves whole bytes and works
  // wherever the value lies in its word.
  if (const auto loop = FindByteSwap(from, to)) return loop;
  // Equal formats have no loop, so a format is not offered as a step towards itself.
  if (from.isLowAligned || to.isLowAligned || from == to) return std::nullopt;
  // Only 32-bit integers may have their binary point anywhere.
  const auto hasPlace = [](const SampleFormat& format) {
    return format.HasUsualPoint() || (format.word >= Word::kInt32 && format.point < 32);
  };
  if (!hasPlace(from) || !hasPlace(to)) return std::nullopt;
  if (const auto loop = FindVectorLoop(from, to)) return loop;
  return from.IsFloat() || to.IsFloat() ? FindRealLoop(from, to) : FindIntegerLoop(from, to);
}

/// The goal's samples with the source's rate, channels and interleaving.
HvStreamBasicDescription InShapeOf(const HvStreamBasicDescription& source, const HvStreamBasicDescription& goal) {
  HvStreamBasicDescription result = goal;
  result.sampleRate = source.sampleRate;
  result.SetChannels(source.channelsPerFrame, source.IsInterleaved());
  return result;
}

// Picks one conversion per call. The goal takes the source's rate and channel shape beforehand, so
// only the samples can differ. For example, Int16 to big-endian Float32 has no direct loop: the
// first call leads to native Float32, and the second, starting from there, finds the byte swap.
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
    // Int16 is tried first; Float32 serves where the binary point has to move in a direction that
    // the integer loops lack, as from a 32-bit integer with point 10 to Int16.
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

  // Goes from a low-aligned source to a format that the other loops can read. Bytes are turned
  // first, because the kernels below read native words. Float goals get Float32, 16-bit values
  // bound for 16 bits or fewer get Int16, and the rest pass through 8.24 fixed point, which is
  // used for 24 bits at most.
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

bool IsSampleFormatKnown(const HvStreamBasicDescription& format) { return Classify(format).has_value(); }

// Two descriptions that cannot be classified do not count as the same, even if they are identical.
bool HaveSameSampleFormat(const HvStreamBasicDescription& left, const HvStreamBasicDescription& right) {
  const auto leftFormat = Classify(left);
  return leftFormat && leftFormat == Classify(right);
}

std::optional<PCMBlitter> PCMBlitter_CreateBlitter(const HvStreamBasicDescription& source,
                                                   const HvStreamBasicDescription& goal) {
  return BlitterChooser(source, goal).Choose();
}

const char* PCMConverter::ConverterName() const {
  // The names stand in the order of the alternatives of PCMBlitter::Loop, whose index selects one.
  constexpr const char* kNames[] = {"PCMConverter2", "PCMConverter_Scaled", "PCMConverterI1"};
  return kNames[mLoop.index()];
}

void PCMConverter::ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) {
  // For interleaved audio one run covers all channels of the buffer. Otherwise each buffer gets
  // its own run, and the output needs as many buffers as the input.
  const UInt32 samples = frames * Source().ChannelsPerBuffer();
  const auto run = [&](const auto& loop) {
    for (UInt32 i = 0; i < input.numberBuffers; ++i) {
      loop.Run(input.buffers[i].data, output.buffers[i].data, samples);
    }
  };
  std::visit(run, mLoop);
}
