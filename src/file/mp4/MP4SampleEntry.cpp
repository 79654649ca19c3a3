/*
 * Builds the bytes of the sample entry that tells how a new track is coded. The cookie has to pass
 * IsMP4MagicCookie first, since MakeMP4SampleEntry cuts fixed ranges out of it and checks no sizes
 * itself. Behind the fixed fields the format decides what follows: a part of the cookie, the whole
 * cookie, or further boxes nested in the entry.
 */
#include "file/mp4/MP4SampleEntry.h"

#include "bitstreams/AC3Header.h"
#include "file/SourceBitDepth.h"
#include "file/mp4/boxes/MP4BoxWriter.h"
#include "platform/Saturate.h"

namespace {

constexpr size_t kAMRCookieSize = 47;
constexpr size_t kLosslessConfigSize = 24;  // a channel layout of the same size may follow

/// Some lossless cookies are a chain of atoms around the configuration.
bool IsWrapped(ByteSpan cookie) { return cookie.size() >= 8 && LoadBig<UInt32>(&cookie[4]) == FourCC("frma"); }

void WriteLosslessConfig(ByteWriter& out, ByteSpan cookie) {
  const bool isWrapped = IsWrapped(cookie);
  const ByteSpan config = cookie.subspan(isWrapped ? kLosslessConfigSize : 0);
  WriteMP4FullBox(out, FourCC("qvls"), 0, 0, [&] { out.Bytes(config.first(kLosslessConfigSize)); });
  // Two lengths bring a layout: 48 is 24 + 24, and 80 is 24 in front, 24 of configuration, 24 of
  // layout and 8 that are dropped. The layout goes behind the finished 'qvls' box, with no header
  // added here.
  if (cookie.size() == (isWrapped ? 80 : 48)) out.Bytes(config.subspan(kLosslessConfigSize, kLosslessConfigSize));
}

void WriteMPEG4Config(ByteWriter& out, ByteSpan cookie, SInt32 sourceBitDepth) {
  WriteMP4FullBox(out, FourCC("esds"), 0, 0, [&] { out.Bytes(cookie); });
  if (sourceBitDepth == 0) return;
  const std::string depth = TextOfSourceBitDepth(sourceBitDepth);
  WriteMP4FullBox(out, FourCC("sbtd"), 0, 0, [&] { out.Bytes(depth.data(), depth.size()); });
}

}  // namespace

bool IsMP4MagicCookie(UInt32 formatID, ByteSpan cookie) {
  switch (formatID) {
    case kFormatID_AMR:
      return cookie.size() == kAMRCookieSize;
    case kFormatID_AC3:
      return cookie.size() == kAC3CookieSize;
    case kFormatID_Lossless:
      // 56 covers the 24 bytes in front and the 24 of configuration, so the cuts in
      // WriteLosslessConfig stay inside the cookie.
      return IsWrapped(cookie) ? cookie.size() >= 56 : cookie.size() == 24 || cookie.size() == 48;
    default:
      return !cookie.empty();
  }
}

UInt32 MP4SampleEntryType(UInt32 formatID) {
  switch (formatID) {
    case kFormatID_AMR:
    case kFormatID_AC3:
    case kFormatID_Lossless:
      return formatID;
    default:
      return FourCC("mp4a");
  }
}

std::vector<UInt8> MakeMP4SampleEntry(const AudioStreamBasicDescription& format, ByteSpan cookie,
                                      SInt32 sourceBitDepth) {
  // Readers take channels, depth and rate from the cookie: the fields here are what they always were.
  UInt32 sampleRate = SaturateTo<UInt32>(format.sampleRate);
  if (format.formatID == kFormatID_AMR) sampleRate = 8000;
  if (format.formatID == kFormatID_Lossless) sampleRate = 44100;

  ByteWriter out;
  WriteMP4Box(out, MP4SampleEntryType(format.formatID), [&] {
    out.Zeros(6);
    out.Be16(1);  // data reference
    out.Zeros(8);
    // Two 16-bit fields in one write: the bytes 00 02 00 10.
    out.Be32(2 << 16 | 16);  // channels and bits
    out.Zeros(4);
    // Fixed point with 16 bits of fraction: 44100 becomes 0xAC440000.
    out.Be32(sampleRate << 16);
    switch (format.formatID) {
      case kFormatID_AMR:
        // Bytes 22 to 38 of the 47.
        out.Bytes(cookie.subspan(22, 17));
        break;
      case kFormatID_AC3:
        out.Bytes(cookie);
        break;
      case kFormatID_Lossless:
        WriteLosslessConfig(out, cookie);
        break;
      default:
        WriteMPEG4Config(out, cookie, sourceBitDepth);
    }
  });
  return out.Release();
}
