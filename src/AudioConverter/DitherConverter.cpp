/*
 * Turns 8.24 fixed-point samples into 16-bit integers, adding noise before the low bits are
 * dropped. Create checks the formats, the constructor derives the noise step and rounding from the
 * bit depth, and ConvertBufferList adds noise from a table built in advance. The place in that
 * table carries over from call to call, so the output depends on how much was converted before.
 */
#include "AudioConverter/DitherConverter.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "kernels/BufferChannel.h"
#include "platform/Saturate.h"
#include "utility/TRandom.h"

namespace {

constexpr UInt32 kAlgorithm = 3;
constexpr UInt32 kHighestBitDepth = 24;
constexpr int kOutputShift = 9;  // from 24 bits of fraction to 15

constexpr UInt32 kSequences = 8;
constexpr UInt32 kSequenceLength = 4096;
constexpr UInt32 kPlays = 2048;

/// Numbers of the weight of a bit; a bit below the lowest one weighs nothing.
constexpr SInt32 Weight(SInt32 bit) { return bit < 0 ? 0 : SInt32{1} << bit; }

}  // namespace

struct DitherConverter::Noise {
  std::array<std::array<SInt8, kSequenceLength>, kSequences> sequences;
  std::array<UInt8, kPlays> order;  // the sequences to play

  Noise();
};

DitherConverter::Noise::Noise() {
  TRandom random;
  // The fixed seed makes the noise the same in every run.
  random.Seed(22);
  // Scaling by 2 to the power of -32 and subtracting a half puts 32-bit draws between -0.5 and
  // 0.5.
  const auto next = [&random] { return static_cast<Float64>(random.Next()) * 0x1p-32 - 0.5; };

  for (auto& sequence : sequences) {
    // Each value nearly the opposite of the one before it.
    std::array<Float64, kSequenceLength> values;
    Float64 value = 0;
    for (Float64& each : values) each = value = next() - 0.95 * value;
    // Their ranks have the same character and fill the range evenly.
    std::array<UInt16, kSequenceLength> byRank;
    std::iota(byRank.begin(), byRank.end(), 0);
    std::sort(byRank.begin(), byRank.end(), [&](UInt16 left, UInt16 right) { return values[left] < values[right]; });
    for (UInt32 rank = 0; rank < kSequenceLength; ++rank) {
      // Maps 4096 ranks to 256 values, so each value from -128 to 127 occurs exactly 16 times in a
      // sequence. Rank 0 gives -128, rank 2048 gives 0 and rank 4095 gives 127.
      sequence[byRank[rank]] = static_cast<SInt8>(static_cast<SInt32>(rank * 256 / kSequenceLength) - 128);
    }
  }

  // Lists each of the 8 sequences 256 times; the loop below shuffles them by swapping each entry
  // with one at or before its own place.
  for (UInt32 i = 0; i < kPlays; ++i) order[i] = i % kSequences;
  for (UInt32 i = kPlays - 1; i > 0; --i) std::swap(order[i], order[random.Next() % (i + 1)]);
}

const DitherConverter::Noise& DitherConverter::GetNoise() {
  // Built at the first call and constant from then on, so one table serves all callers.
  static const Noise noise;
  return noise;
}

std::unique_ptr<DitherConverter> DitherConverter::Create(const StreamDescPair& formats, UInt32 algorithm,
                                                         UInt32 bitDepth) {
  HvStreamBasicDescription::CommonPCMFormat from;
  HvStreamBasicDescription::CommonPCMFormat to;
  // Any other pair of formats, another algorithm or a depth below the output's bits gives null,
  // not an exception.
  const bool isPossible = algorithm == kAlgorithm && formats.source.IdentifyCommonPCMFormat(from) &&
                          formats.destination.IdentifyCommonPCMFormat(to) &&
                          from == HvStreamBasicDescription::kFixed824 && to == HvStreamBasicDescription::kInt16 &&
                          formats.destination.bitsPerChannel <= bitDepth;
  return std::unique_ptr<DitherConverter>(isPossible ? new DitherConverter(formats, bitDepth) : nullptr);
}

DitherConverter::DitherConverter(const StreamDescPair& formats, UInt32 bitDepth)
    : CBRConverter(formats), mBitDepth(bitDepth) {
  // The lowest bit that the depth leaves. The noise reaches four times its weight either way.
  const SInt32 lowestBit = 25 - static_cast<SInt32>(std::min(bitDepth, 32u));
  mNoiseStep = Weight(lowestBit - 5);
  // Half the lowest bit rounds to nearest, and half a noise step makes up for the noise averaging
  // -0.5. At depth 16 the lowest bit is bit 9, worth 512, so the step is 16 and the rounding 256 +
  // 8 = 264. A sample of 5120, which is 10 in the output, then comes out between 6 and 14.
  mRounding = Weight(lowestBit - 1) + Weight(lowestBit - 6);
}

void DitherConverter::ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) {
  // What is far above full scale stays there, and has room for the noise.
  constexpr SInt32 kHighest = 1 << 30;
  for (UInt32 channel = 0; channel < Source().channelsPerFrame; ++channel) {
    BufferChannel<const SInt32> from(input, Source(), channel);
    BufferChannel<SInt16> to(output, Destination(), channel);
    for (UInt32 left = frames; left != 0;) {
      // A run stops where the sequence ends. From position 4000, 512 frames are done as 96, then
      // 416 from the next sequence in the order. The next channel goes on from there, so channels
      // do not start at the same place in the noise.
      const UInt32 count = std::min(left, kSequenceLength - mPosition);
      const SInt8* noise = &mNoise.sequences[mNoise.order[mSequence]][mPosition];
      WithStride(from.stride, [&](auto stride) {
        for (size_t i = 0; i < count; ++i) {
          const SInt32 sample = std::clamp(from.data[i * stride], -kHighest, kHighest);
          to.data[i * stride] = ClipTo<SInt16>((sample + mRounding + noise[i] * mNoiseStep) >> kOutputShift);
        }
      });
      from.data += count * from.stride;
      to.data += count * to.stride;
      left -= count;
      mPosition += count;
      if (mPosition == kSequenceLength) {
        mPosition = 0;
        mSequence = (mSequence + 1) % kPlays;
      }
    }
  }
}

void DitherConverter::PrintConverter(FILE* file, const char* indent) const {
  CBRConverter::PrintConverter(file, indent);
  std::fprintf(file, "%s  bit depth: %d\n", indent, static_cast<SInt32>(mBitDepth));
}

const DitherConverter::PropertyRow* DitherConverter::FindProperty(UInt32 id) const {
  static constexpr PropertyRow kProperties[] = {
      Property<&DitherConverter::GetBitDepth, &DitherConverter::SetBitDepth>(kConverterProperty_DitherBitDepth),
  };
  // The leading colons reach the free function, which the member of the same name would otherwise
  // hide. IDs not in this table go to the base class.
  const PropertyRow* property = ::FindProperty(kProperties, id);
  return property ? property : CBRConverter::FindProperty(id);
}

void DitherConverter::SetBitDepth(UInt32 bits) {
  if (bits > kHighestBitDepth) Throw(kConverterError_BadBitDepth);
  mBitDepth = bits;
}
