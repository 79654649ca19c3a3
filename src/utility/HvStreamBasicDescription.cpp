/*
 * Builds, compares, recognizes and prints descriptions of audio streams. The frame size covers all
 * channels when they are interleaved and a single one when not, so code that needs the size of one
 * sample has to take the layout into account, as SampleWordSize does. The comparison takes 0 as a
 * wildcard and evens out PCM flags before it looks at them. AsString uses IdentifyCommonPCMFormat
 * for its short form and otherwise spells the fields out according to the format.
 */
#include "utility/HvStreamBasicDescription.h"

#include <cstring>

#include "utility/TextBuilder.h"

namespace {

// A flags field of 0 is a wildcard in the comparison; this bit lets a description say that no flag
// is set without becoming one.
constexpr UInt32 kAllFlagsClear = 0x80000000;
constexpr UInt32 kNativeSigned = kStreamFormat_SignedInteger | kStreamFormat_Packed;

struct CommonFormat {
  UInt32 flags;
  UInt32 sampleBytes;
  const char* name;
};
// Indexed by CommonPCMFormat, so a row may move only together with its enum value.
constexpr CommonFormat kCommonFormats[] = {
    {0, 0, ""},
    {kStreamFormat_Float | kStreamFormat_Packed, 4, "Float32"},
    {kNativeSigned, 2, "Int16"},
    {kNativeSigned | 24 << kStreamFormat_FractionShift, 4, "Int8.24"},
};

// A 0 on either side is no difference: 48000 and 0 pass, 48000 and 44100 do not.
bool Differ(Float64 left, Float64 right) { return left != 0 && right != 0 && left != right; }
bool Differ(UInt32 left, UInt32 right) { return left != 0 && right != 0 && left != right; }

// Removes differences in the flags that mean no difference in the samples. It works on copies, so
// the descriptions keep their flags.
void NormalizePCMFlags(const AudioStreamBasicDescription& left, const AudioStreamBasicDescription& right,
                       UInt32& leftFlags, UInt32& rightFlags) {
  const auto clearInBoth = [&](UInt32 flag) {
    leftFlags &= ~flag;
    rightFlags &= ~flag;
  };
  const auto inBoth = [&](UInt32 flag) { return leftFlags & rightFlags & flag; };

  clearInBoth(kAllFlagsClear);
  // Packed samples fill their words, which leaves nothing to align.
  if (inBoth(kStreamFormat_Packed)) clearInBoth(kStreamFormat_HighAligned);
  if (inBoth(kStreamFormat_Float)) clearInBoth(kStreamFormat_SignedInteger);
  // A sample of one byte has no byte order. Each side is judged by its own bits, unlike the steps
  // that need both.
  if (left.bitsPerChannel <= 8 && leftFlags & kStreamFormat_Packed) leftFlags &= ~kStreamFormat_BigEndian;
  if (right.bitsPerChannel <= 8 && rightFlags & kStreamFormat_Packed) rightFlags &= ~kStreamFormat_BigEndian;
  // With one channel both layouts put the same bytes in the same places.
  if (left.channelsPerFrame == 1 && right.channelsPerFrame == 1) clearInBoth(kStreamFormat_NonInterleaved);
}

void DescribePCM(const HvStreamBasicDescription& format, TextBuilder& text) {
  const UInt32 word = format.SampleWordSize();
  const UInt32 bits = format.bitsPerChannel;
  // 24 bits in a word of 4 bytes are padded, since 32 is not 24. A word of 0 tells nothing about
  // padding.
  const bool padded = word >= 1 && 8 * word != bits;

  // The fraction is part of the bits: 32 bits with 24 of fraction print as "8.24-bit".
  if (const UInt32 fraction = format.FractionBits()) {
    text.Add("%d.%d-bit", static_cast<int>(bits - fraction), static_cast<int>(fraction));
  } else {
    text.Add("%d-bit", static_cast<int>(bits));
  }
  if (word >= 2) text.Add(format.IsBigEndian() ? " big-endian" : " little-endian");
  if (!format.IsFloat()) text.Add(format.IsSignedInteger() ? " signed" : " unsigned");
  text.Add(format.IsFloat() ? " float" : " integer");

  const bool aligned = word >= 1 && (bits % 8 != 0 || padded);
  if (padded || aligned) text.Add(", ");
  if (padded) text.Add("%s in %d bytes", format.IsPacked() ? "packed" : "unpacked", static_cast<int>(word));
  if (aligned) text.Add(format.formatFlags & kStreamFormat_HighAligned ? " high-aligned" : " low-aligned");
  if (format.formatFlags & kStreamFormat_NonInterleaved) text.Add(", deinterleaved");
}

void DescribeLossless(const HvStreamBasicDescription& format, TextBuilder& text) {
  constexpr int kSourceBits[] = {16, 20, 24, 32};
  // For this format the flags are a number and not a set of bits: 3 picks the third entry, 24
  // bits. The range test also keeps 0 from becoming an index of -1.
  if (format.formatFlags >= 1 && format.formatFlags <= 4) {
    text.Add("from %d-bit source, ", kSourceBits[format.formatFlags - 1]);
  } else {
    text.Add("from UNKNOWN source bit depth, ");
  }
  text.Add("%d frames/packet", static_cast<int>(format.framesPerPacket));
}

}  // namespace

HvStreamBasicDescription::HvStreamBasicDescription(Float64 rate, CommonPCMFormat format, UInt32 channels,
                                                   bool interleaved)
    : AudioStreamBasicDescription{} {
  const CommonFormat& common = kCommonFormats[format];
  sampleRate = rate;
  formatID = kFormatID_LinearPCM;
  formatFlags = common.flags | (interleaved ? 0 : kStreamFormat_NonInterleaved);
  framesPerPacket = 1;
  // Stereo Int16 takes 4 bytes a frame when interleaved and 2 when not. With one frame in a
  // packet, both sizes are the same.
  bytesPerFrame = bytesPerPacket = common.sampleBytes * (interleaved ? channels : 1);
  channelsPerFrame = channels;
  bitsPerChannel = 8 * common.sampleBytes;
}

UInt32 HvStreamBasicDescription::SampleWordSize() const {
  if (formatFlags & kStreamFormat_NonInterleaved) return bytesPerFrame;
  // Without channels there is nothing to divide by, and the size counts as unknown.
  return channelsPerFrame == 0 ? 0 : bytesPerFrame / channelsPerFrame;
}

void HvStreamBasicDescription::SetChannels(UInt32 channels, bool interleaved) {
  // Taken before any field changes, because it follows from the old channel count and layout.
  // Interleaved stereo with 4 bytes a frame gives 2, so six interleaved channels then need 12.
  UInt32 word = SampleWordSize();
  // Without a usable frame size the bits decide, rounded up to whole bytes: 20 bits take 3.
  if (word == 0) word = (bitsPerChannel + 7) / 8;
  channelsPerFrame = channels;
  formatFlags = interleaved ? formatFlags & ~kStreamFormat_NonInterleaved : formatFlags | kStreamFormat_NonInterleaved;
  framesPerPacket = 1;
  bytesPerFrame = bytesPerPacket = interleaved ? word * channels : word;
}

bool HvStreamBasicDescription::IsEqual(const AudioStreamBasicDescription& other, bool interpretWildcards) const {
  if (interpretWildcards) return *this == other;
  // The strict way: 0 equals only 0, flags count as they stand, and the reserved field at the end
  // is left out.
  return std::memcmp(static_cast<const AudioStreamBasicDescription*>(this), &other,
                     offsetof(AudioStreamBasicDescription, reserved)) == 0;
}

// Because 0 matches anything, equality does not carry over: 44100 Hz equals 0 and 0 equals 48000
// Hz, yet the two rates differ. Sorting or looking up by it would go wrong.
bool operator==(const AudioStreamBasicDescription& left, const AudioStreamBasicDescription& right) {
  if (Differ(left.sampleRate, right.sampleRate) || Differ(left.formatID, right.formatID)) return false;

  // Flags can be compared only within one known format. Both IDs are set here and have passed
  // Differ, so they are equal, and testing the left one for PCM is enough.
  if (left.formatID != 0 && right.formatID != 0 && left.formatFlags != 0 && right.formatFlags != 0) {
    UInt32 leftFlags = left.formatFlags;
    UInt32 rightFlags = right.formatFlags;
    if (left.formatID == kFormatID_LinearPCM) NormalizePCMFlags(left, right, leftFlags, rightFlags);
    if (leftFlags != rightFlags) return false;
  }
  return !Differ(left.bytesPerPacket, right.bytesPerPacket) && !Differ(left.framesPerPacket, right.framesPerPacket) &&
         !Differ(left.bytesPerFrame, right.bytesPerFrame) && !Differ(left.channelsPerFrame, right.channelsPerFrame) &&
         !Differ(left.bitsPerChannel, right.bitsPerChannel);
}

// True means that the layout is sound, not that the format is a common one: callers must also look
// for kOther.
bool HvStreamBasicDescription::IdentifyCommonPCMFormat(CommonPCMFormat& format, bool* isInterleaved) const {
  format = kOther;
  if (!IsPCM() || framesPerPacket != 1 || bytesPerPacket != bytesPerFrame || bitsPerChannel / 8 > bytesPerFrame ||
      channelsPerFrame == 0) {
    return false;
  }
  const bool interleaved = IsInterleaved();
  if (isInterleaved) *isInterleaved = interleaved;
  if (interleaved && bytesPerFrame % channelsPerFrame != 0) return false;

  // In 64 bits, so that 8 * word cannot wrap around for a huge frame size.
  const UInt64 word = interleaved ? bytesPerFrame / channelsPerFrame : bytesPerFrame;
  // Sound but not common: 24 bits in 4 bytes end here, for instance, with the format still kOther.
  if (IsBigEndian() || bitsPerChannel != 8 * word) return true;
  if (IsFloat()) {
    // A float with a sign flag or fraction bits contradicts itself.
    if (formatFlags & (kStreamFormat_SignedInteger | kStreamFormat_FractionMask)) return false;
    if (word == 4) format = kFloat32;
  } else if (IsSignedInteger()) {
    if (word == 4 && FractionBits() == 24) format = kFixed824;
    if (word == 2 && FractionBits() == 0) format = kInt16;
  }
  return true;
}

char* HvStreamBasicDescription::AsString(char* buffer, UInt32 size, bool brief) const {
  TextBuilder text(buffer, size);
  CommonPCMFormat common;
  bool interleaved = true;
  if (brief && IdentifyCommonPCMFormat(common, &interleaved) && common != kOther) {
    // Stereo Int16 at 44100 Hz ends in "Int16, inter". A single channel gets no layout word, as
    // both layouts are alike.
    text.Add("%2d ch, %6.0f Hz, %s%s", static_cast<int>(channelsPerFrame), sampleRate, kCommonFormats[common].name,
             channelsPerFrame < 2 ? ""
             : interleaved        ? ", inter"
                                  : ", non-inter");
    return buffer;
  }

  char code[16];
  // Ends in a blank, since one of the branches below goes on with the same line.
  text.Add("%2d ch, %6.0f Hz, %s (0x%08X) ", static_cast<int>(channelsPerFrame), sampleRate,
           HvStringForOSType(formatID, code), formatFlags);
  if (IsPCM()) {
    DescribePCM(*this, text);
  } else if (formatID == kFormatID_Lossless) {
    DescribeLossless(*this, text);
  } else {
    text.Add("%d bits/channel, %d bytes/packet, %d frames/packet, %d bytes/frame", static_cast<int>(bitsPerChannel),
             static_cast<int>(bytesPerPacket), static_cast<int>(framesPerPacket), static_cast<int>(bytesPerFrame));
  }
  return buffer;
}
