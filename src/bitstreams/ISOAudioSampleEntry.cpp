#include "bitstreams/ISOAudioSampleEntry.h"

#include <algorithm>

#include "utility/ByteWriter.h"

namespace {

// Offsets in the entry.
constexpr UInt32 kBoxes = 36;           // behind the head that all formats share
constexpr UInt32 kFullBoxPayload = 48;  // of the first box, when it has version and flags
constexpr UInt32 kLosslessLayout = 72;  // a 'chan' box behind the lossless configuration
constexpr UInt32 kLosslessEntryWithLayout = 96;
constexpr UInt32 kAMREntrySize = 53;

constexpr UInt32 kAMRCookieSize = 47;

UInt32 SizeFrom(UInt32 start, UInt32 entrySize) { return entrySize > start ? entrySize - start : 0; }

/// The AMR cookie is a list of atoms around the entry's 'damr' box, whose type reads 'samr' here.
std::vector<UInt8> BuildAMRCookie(const UInt8* entry) {
  ByteWriter cookie;
  cookie.Be32(12);
  cookie.Be32(FourCC("frma"));
  cookie.Be32(kFormatID_AMR);
  cookie.Be32(10);
  cookie.Be32(FourCC("enda"));
  cookie.Be16(0);  // big-endian
  cookie.Bytes(entry + kBoxes, 4);
  cookie.Be32(kFormatID_AMR);
  cookie.Bytes(entry + kBoxes + 8, 9);  // vendor, decoder version, mode set, mode change period, frames per sample
  cookie.Be32(8);
  cookie.Be32(0);  // end of the list
  return cookie.Release();
}

}  // namespace

OSStatus GetAACCookieOffsetAndSizeFromISOSampleEntry(const void*, UInt32 entrySize, UInt32& outOffset,
                                                     UInt32& outSize) {
  outOffset = kFullBoxPayload;
  outSize = SizeFrom(kFullBoxPayload, entrySize);
  return kNoError;
}

OSStatus GetMagicCookieSizeFromISOSampleEntry(const void* entry, UInt32 entrySize, UInt32& outSize) {
  outSize = 0;
  if (entrySize < 8) return StatusCC("what");
  switch (LoadBig<UInt32>(static_cast<const UInt8*>(entry) + 4)) {
    case FourCC("mp4a"):
      outSize = SizeFrom(kFullBoxPayload, entrySize);
      return kNoError;
    case kFormatID_AC3:
      outSize = SizeFrom(kBoxes, entrySize);
      return kNoError;
    case kFormatID_Lossless:
      if (entrySize < kFullBoxPayload + VRTQSpecificConfig::kSize) return StatusCC("what");
      outSize = entrySize < kLosslessEntryWithLayout ? VRTQSpecificConfig::kSize : 2 * VRTQSpecificConfig::kSize;
      return kNoError;
    case kFormatID_AMR:
      if (entrySize < kAMREntrySize) return StatusCC("what");
      outSize = kAMRCookieSize;
      return kNoError;
    default:
      return kNoError;
  }
}

OSStatus GetMagicCookieFromISOSampleEntry(const void* entry, UInt32 entrySize, UInt32* ioSize, void* outCookie) {
  if (!ioSize) return StatusCC("!siz");
  UInt32 cookieSize = 0;
  if (const OSStatus status = GetMagicCookieSizeFromISOSampleEntry(entry, entrySize, cookieSize)) return status;
  if (*ioSize < cookieSize) return StatusCC("!siz");
  *ioSize = cookieSize;
  if (cookieSize == 0) return kNoError;

  const auto* bytes = static_cast<const UInt8*>(entry);
  auto* out = static_cast<UInt8*>(outCookie);
  switch (LoadBig<UInt32>(bytes + 4)) {
    case FourCC("mp4a"):
      std::copy_n(bytes + kFullBoxPayload, cookieSize, out);
      break;
    case kFormatID_AC3:
      std::copy_n(bytes + kBoxes, cookieSize, out);
      break;
    case kFormatID_Lossless:
      std::copy_n(bytes + kFullBoxPayload, VRTQSpecificConfig::kSize, out);
      if (cookieSize > VRTQSpecificConfig::kSize && LoadBig<UInt32>(bytes) == kLosslessEntryWithLayout &&
          LoadBig<UInt32>(bytes + kLosslessLayout + 4) == FourCC("chan")) {
        std::copy_n(bytes + kLosslessLayout, 24, out + VRTQSpecificConfig::kSize);
      }
      break;
    case kFormatID_AMR:
      std::ranges::copy(BuildAMRCookie(bytes), out);
      break;
  }
  return kNoError;
}

VRTQSpecificConfig ReadVRTQSpecificConfig(const void* bytes) {
  ByteReader reader(bytes, VRTQSpecificConfig::kSize);
  // Braces keep the order of reading.
  return {reader.Be32(), reader.U8(),   reader.U8(),   {reader.U8(), reader.U8(), reader.U8()},
          reader.U8(),   reader.Be16(), reader.Be32(), reader.Be32(),
          reader.Be32()};
}

void FillASBDFromVRTQSpecificConfig(const VRTQSpecificConfig& config, AudioStreamBasicDescription& description,
                                    UInt32& outAverageBitRate) {
  const UInt32 depth = config.bitDepth;
  description = {.sampleRate = static_cast<Float64>(config.sampleRate),
                 .formatID = kFormatID_Lossless,
                 .formatFlags = depth == 16   ? 1u
                                : depth == 20 ? 2u
                                : depth == 24 ? 3u
                                : depth == 32 ? 4u
                                              : 0u,
                 .framesPerPacket = config.frameLength,
                 .channelsPerFrame = config.channelCount};
  outAverageBitRate = config.averageBitRate;
}
