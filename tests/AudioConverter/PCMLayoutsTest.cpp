/*
 * Converts every sample layout in a table to every other, interleaved and split, with two and
 * three channels. A slow reference writer puts known values into the input bit by bit, the
 * converter fills the output, and the reference reader turns both sides back into doubles. These
 * may differ by no more than the coarser layout can express. A new row in the table is tested
 * against all the others without further code.
 */
#include <cmath>
#include <cstring>

#include "Converter.h"
#include "platform/ByteOrder.h"

namespace {

enum Flags : UInt32 {
  kFloat = kStreamFormat_Float,
  kBig = kStreamFormat_BigEndian,
  kSigned = kStreamFormat_SignedInteger,
  kPacked = kStreamFormat_Packed,
  kHigh = kStreamFormat_HighAligned,
  // The flags hold the number of fraction bits in a field of their own, so 8.24 is a signed
  // integer with 24 placed there.
  kFixed824 = 24 << kStreamFormat_FractionShift,
};

struct Layout {
  const char* name;
  UInt32 bytes;
  UInt32 bits;
  UInt32 flags;

  bool IsSigned() const { return flags & kSigned; }
};

constexpr Layout kLayouts[] = {
    {"unsigned 8", 1, 8, kPacked},
    {"signed 8", 1, 8, kPacked | kSigned},
    {"16", 2, 16, kPacked | kSigned},
    {"16 big", 2, 16, kPacked | kSigned | kBig},
    {"12 high in 16", 2, 12, kSigned | kHigh},
    {"24", 3, 24, kPacked | kSigned},
    {"24 big", 3, 24, kPacked | kSigned | kBig},
    {"32", 4, 32, kPacked | kSigned},
    {"32 big", 4, 32, kPacked | kSigned | kBig},
    {"8.24", 4, 32, kPacked | kSigned | kFixed824},
    {"8.24 big", 4, 32, kPacked | kSigned | kFixed824 | kBig},
    {"24 high in 32", 4, 24, kSigned | kHigh},
    {"24 low in 32", 4, 24, kSigned},
    {"24 low in 32 big", 4, 24, kSigned | kBig},
    {"20 low in 32", 4, 20, kSigned},
    {"20 low in 32 big", 4, 20, kSigned | kBig},
    {"16 low in 32", 4, 16, kSigned},
    {"float", 4, 32, kPacked | kFloat},
    {"float big", 4, 32, kPacked | kFloat | kBig},
    {"double", 8, 64, kPacked | kFloat},
    {"double big", 8, 64, kPacked | kFloat | kBig},
};

Format MakeFormat(const Layout& layout, UInt32 channels, bool interleaved) {
  // In a split format each buffer holds one channel, and its frame counts that channel only:
  // 24-bit stereo has 6 bytes a frame when interleaved and 3 when split.
  const UInt32 frame = layout.bytes * (interleaved ? channels : 1);
  return {44100,       kFormatID_LinearPCM,
          frame,       1,
          frame,       channels,
          layout.bits, layout.flags | (interleaved ? 0 : kStreamFormat_NonInterleaved)};
}

// The reference: one sample at a time, by way of the bits that the layout describes.

struct Place {
  int bits;   // that the value has
  int shift;  // of its lowest bit in the word
  int point;  // bits below the sign that are a fraction of 1.0
};
// For example, 12 high in 16 gives {12, 4, 11}, and 20 low in 32 gives {20, 0, 19}. In 8.24 the
// point lies at 24 instead of just below the sign, so 1.0 is 1 << 24 and larger values fit.
Place PlaceOf(const Layout& layout) {
  const int word = 8 * layout.bytes;
  const int bits = layout.bits;
  if (layout.flags & kFixed824) return {32, 0, 24};
  return {bits, layout.flags & kHigh ? word - bits : 0, bits - 1};
}

// Gathers the bytes into a word with the lowest first, whatever their order in memory, so that the
// steps below need not know the byte order.
double ReadSample(const Layout& layout, const UInt8* bytes) {
  UInt64 word = 0;
  for (UInt32 i = 0; i < layout.bytes; ++i)
    word |= UInt64{bytes[layout.flags & kBig ? layout.bytes - 1 - i : i]} << 8 * i;
  if (layout.flags & kFloat)
    return layout.bytes == 4 ? std::bit_cast<Float32>(static_cast<UInt32>(word)) : std::bit_cast<Float64>(word);
  const Place place = PlaceOf(layout);
  // Unsigned samples have their middle at 0x80. Flipping the top bit makes them two's complement:
  // 0x80 becomes 0 and 0x00 becomes -128. The constant fits one-byte samples only.
  if (!layout.IsSigned()) word ^= 0x80;
  // Moves the sign to bit 63 and back, which drops padding above the value and extends the sign.
  // With 12 high in 16, 0x8000 becomes 0x800, then -2048, and in the end -1.0.
  const SInt64 value = static_cast<SInt64>(word >> place.shift << (64 - place.bits)) >> (64 - place.bits);
  return std::ldexp(static_cast<double>(value), -place.point);
}

void WriteSample(const Layout& layout, double value, UInt8* bytes) {
  UInt64 word;
  if (layout.flags & kFloat) {
    word = layout.bytes == 4 ? std::bit_cast<UInt32>(static_cast<Float32>(value)) : std::bit_cast<UInt64>(value);
  } else {
    const Place place = PlaceOf(layout);
    // Positive full scale has no integer of its own: 1.0 in 16 bits would be 32768 and is held at
    // 32767. Only the upper end needs this, as no value in the table lies below -1.
    const double most = std::ldexp(1.0, place.point) - 1;
    // Going through SInt64 keeps the sign in two's complement, and it also fills the padding above
    // a low-aligned value: -1 as 24 low in 32 is 0xFF800000.
    word = static_cast<UInt64>(static_cast<SInt64>(std::min(std::nearbyint(std::ldexp(value, place.point)), most)))
           << place.shift;
    if (!layout.IsSigned()) word ^= 0x80;
  }
  for (UInt32 i = 0; i < layout.bytes; ++i)
    bytes[layout.flags & kBig ? layout.bytes - 1 - i : i] = static_cast<UInt8>(word >> 8 * i);
}

UInt8* SampleAt(Audio& audio, UInt32 frame, UInt32 channel) {
  const bool interleaved = audio.format.IsInterleaved();
  const size_t sample = audio.format.SampleWordSize();
  // An interleaved format has one run in which the channels follow each other within the frame. A
  // split one has a run for each channel, and bytesPerFrame steps by a single sample there.
  return audio.runs[interleaved ? 0 : channel].data() + frame * audio.format.bytesPerFrame +
         (interleaved ? channel * sample : 0);
}

/// Full scale at both ends, the middle, and something of every size.
constexpr double kValues[] = {
    -1, 1, 0, 0.5, -0.5, 0.75, -0.999, 0.123456789, -0.0123456789, 0.00123456789, -0.000123456789};
constexpr UInt32 kFrames = std::size(kValues);

/// The smallest difference that both layouts can tell. 32-bit floats stand between most of them.
double Precision(const Layout& from, const Layout& to) {
  const auto bits = [](const Layout& layout) {
    // Counts the bits from the sign down and stops at 24, the significand of a 32-bit float. From
    // 16 bits to float the result is 2^-15, and with unsigned 8 on either side it is 2^-7.
    return layout.flags & kFloat ? 24 : std::min(PlaceOf(layout).point + 1, 24);
  };
  return std::ldexp(1.0, 1 - std::min(bits(from), bits(to)));
}

TEST(PCMLayouts, EachBecomesEveryOther) {
  for (const Layout& from : kLayouts) {
    for (const Layout& to : kLayouts) {
      // Bit 0 makes the input interleaved and bit 1 the output, so the four numbers cover all
      // pairs.
      for (const int interleaving : {0, 1, 2, 3}) {
        for (const UInt32 channels : {2, 3}) {
          SCOPED_TRACE(testing::Message() << from.name << " to " << to.name << ", interleaving " << interleaving
                                          << ", channels " << channels);
          Audio input(MakeFormat(from, channels, interleaving & 1), kFrames);
          for (UInt32 frame = 0; frame < kFrames; ++frame) {
            // Each channel starts one value further on, so exchanged channels would differ in the
            // result.
            for (UInt32 c = 0; c < channels; ++c)
              WriteSample(from, kValues[(frame + c) % kFrames], SampleAt(input, frame, c));
          }
          Audio output(MakeFormat(to, channels, interleaving & 2));
          Converter converter(input.format, output.format);
          Converter::Input reader = Reader(input);
          ASSERT_EQ(converter.Fill(reader, kFrames, output), 0);
          ASSERT_EQ(output.Frames(), kFrames);
          for (UInt32 frame = 0; frame < kFrames; ++frame) {
            for (UInt32 c = 0; c < channels; ++c) {
              // The output is measured against what the input really holds, not against kValues,
              // so the rounding done by WriteSample does not count as an error.
              ASSERT_NEAR(ReadSample(to, SampleAt(output, frame, c)), ReadSample(from, SampleAt(input, frame, c)),
                          Precision(from, to))
                  << "frame " << frame << ", channel " << c;
            }
          }
        }
      }
    }
  }
}

}  // namespace
