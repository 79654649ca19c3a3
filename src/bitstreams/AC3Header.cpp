#include "bitstreams/AC3Header.h"

#include <algorithm>

#include "utility/HvBitStreamReader.h"

namespace {

constexpr OSStatus kBadData = StatusCC("!dat");

constexpr UInt32 kAC3SampleRates[] = {48000, 44100, 32000};
constexpr UInt32 kAC3BitRates[] = {32,  40,  48,  56,  64,  80,  96,  112, 128, 160,
                                   192, 224, 256, 320, 384, 448, 512, 576, 640};  // kbit/s
constexpr UInt32 kFrameSizeCodes = 2 * std::size(kAC3BitRates);

struct Mode {
  UInt32 layoutTag;
  UInt32 layoutTagWithLFE;
};
constexpr Mode kModes[] = {{0x650002, 0x850003}, {0x640001, 0x950002}, {0x650002, 0x850003}, {0x960003, 0x980004},
                           {0x830003, 0x990004}, {0x970004, 0x9a0005}, {0x840004, 0x8a0005}, {0x770005, 0x7b0006}};

/// What a frame header and a cookie have in common.
struct Fields {
  UInt32 fscod;
  UInt32 frmsizecod;
  UInt32 bsid;
  UInt32 bsmod;
  UInt32 acmod;
  UInt32 lfeon;

  UInt32 LayoutTag() const { return lfeon ? kModes[acmod].layoutTagWithLFE : kModes[acmod].layoutTag; }
  AudioStreamBasicDescription Description() const {
    return {.sampleRate = static_cast<Float64>(kAC3SampleRates[fscod]),
            .formatID = kFormatID_AC3,
            .framesPerPacket = 1536,
            .channelsPerFrame = LayoutTag() & 0xFFFF};
  }
  UInt32 FrameSize(UInt32 code) const {
    // At 44.1 kHz frames of the exact size do not exist: encoders alternate between the codes of a pair.
    const UInt32 bytes = kAC3BitRates[code / 2] * 1000 / 8 * 1536 / kAC3SampleRates[fscod] & ~1u;
    return fscod == 1 && code % 2 ? bytes + 2 : bytes;
  }
};

/// Mix levels, whose presence depends on the mode, stand between the mode and the LFE flag.
UInt32 MixLevelBits(UInt32 acmod) {
  const bool hasCentre = acmod % 2 && acmod != 1;
  const bool hasSurround = acmod >= 4;
  const bool hasDolbySurroundFlag = acmod == 2;
  return 2 * (hasCentre + hasSurround + hasDolbySurroundFlag);
}

bool StartsWith(const UInt8* bytes, UInt8 first, UInt8 second) { return bytes[0] == first && bytes[1] == second; }

bool ReadHeader(const void* data, UInt32 size, Fields& fields) {
  if (!data || size < kAC3HeaderSize) return false;
  std::array<UInt8, kAC3HeaderSize> header;
  std::copy_n(static_cast<const UInt8*>(data), header.size(), header.begin());
  if (StartsWith(header.data(), 0x77, 0x0B)) {
    for (size_t i = 0; i < header.size(); i += 2) std::swap(header[i], header[i + 1]);
  }
  if (!StartsWith(header.data(), 0x0B, 0x77)) return false;

  HvBitStreamReader bits(ByteSpan(header).subspan(4));
  fields.fscod = bits.ReadBits(2);
  fields.frmsizecod = bits.ReadBits(6);
  fields.bsid = bits.ReadBits(5);
  fields.bsmod = bits.ReadBits(3);
  fields.acmod = bits.ReadBits(3);
  bits.SkipBits(MixLevelBits(fields.acmod));
  fields.lfeon = bits.ReadBits(1);
  return true;
}

bool ReadCookie(const void* cookie, UInt32 size, Fields& fields) {
  if (!cookie || size < kAC3CookieSize) return false;
  HvBitStreamReader bits(static_cast<const UInt8*>(cookie) + 8, 3);
  fields.fscod = bits.ReadBits(2);
  fields.bsid = bits.ReadBits(5);
  fields.bsmod = bits.ReadBits(3);
  fields.acmod = bits.ReadBits(3);
  fields.lfeon = bits.ReadBits(1);
  fields.frmsizecod = bits.ReadBits(5) * 2;
  return true;
}

OSStatus WriteCookie(const Fields& fields, void* outCookie, UInt32* ioSize) {
  if (!outCookie || !ioSize || *ioSize < kAC3CookieSize) return kBadData;
  auto* out = static_cast<UInt8*>(outCookie);
  StoreBig<UInt32>(out, kAC3CookieSize);
  StoreBig<UInt32>(out + 4, FourCC("dac3"));
  const UInt32 config = fields.fscod << 22 | fields.bsid << 17 | fields.bsmod << 14 | fields.acmod << 11 |
                        fields.lfeon << 10 | fields.frmsizecod / 2 << 5;
  out[8] = static_cast<UInt8>(config >> 16);
  StoreBig<UInt16>(out + 9, static_cast<UInt16>(config));
  *ioSize = kAC3CookieSize;
  return kNoError;
}

template <class T>
void Give(T* out, const T& value) {
  if (out) *out = value;
}

}  // namespace

OSStatus ParseAC3Header(const void* data, UInt32 size, AudioStreamBasicDescription* outDescription,
                        UInt32* outLayoutTag, UInt32* outFrameSize, UInt32* outBSMod, UInt32* outMaximumFrameSize) {
  Fields fields;
  if (!ReadHeader(data, size, fields)) return kBadData;
  if (fields.fscod >= std::size(kAC3SampleRates) || fields.frmsizecod >= kFrameSizeCodes) return kBadData;
  Give(outDescription, fields.Description());
  Give(outLayoutTag, fields.LayoutTag());
  Give(outFrameSize, fields.FrameSize(fields.frmsizecod));
  Give(outBSMod, fields.bsmod);
  Give(outMaximumFrameSize, fields.FrameSize(kFrameSizeCodes - 1));
  return kNoError;
}

OSStatus ParseAC3MP4Cookie(const void* cookie, UInt32 size, AudioStreamBasicDescription* outDescription,
                           UInt32* outLayoutTag, UInt32* outBitRate, UInt32* outBSMod) {
  Fields fields;
  if (!ReadCookie(cookie, size, fields) || fields.fscod >= std::size(kAC3SampleRates)) return kBadData;
  Give(outDescription, fields.Description());
  Give(outLayoutTag, fields.LayoutTag());
  Give(outBitRate, fields.frmsizecod < kFrameSizeCodes ? kAC3BitRates[fields.frmsizecod / 2] * 1000 : 0);
  Give(outBSMod, fields.bsmod);
  return kNoError;
}

OSStatus ConvertAC3HeaderToAC3MP4Cookie(const void* header, UInt32 size, void* outCookie, UInt32* ioSize) {
  Fields fields;
  return ReadHeader(header, size, fields) ? WriteCookie(fields, outCookie, ioSize) : kBadData;
}

OSStatus MakeAC3MP4Cookie(const AudioStreamBasicDescription& format, void* outCookie, UInt32* ioSize) {
  constexpr UInt32 kUsualVersion = 8;
  const auto* rate = std::ranges::find(kAC3SampleRates, format.sampleRate);
  if (rate == std::end(kAC3SampleRates)) return kBadData;
  Fields fields{.fscod = static_cast<UInt32>(rate - kAC3SampleRates), .bsid = kUsualVersion};
  for (fields.lfeon = 0; fields.lfeon <= 1; ++fields.lfeon) {
    for (fields.acmod = 1; fields.acmod < std::size(kModes); ++fields.acmod) {
      if (fields.Description().channelsPerFrame == format.channelsPerFrame) {
        return WriteCookie(fields, outCookie, ioSize);
      }
    }
  }
  return kBadData;
}

OSStatus ConvertAC3MP4CookieToAC3Header(const void* cookie, UInt32 size, void* outHeader, UInt32* ioSize) {
  Fields fields;
  if (!outHeader || !ioSize || *ioSize < kAC3HeaderSize || !ReadCookie(cookie, size, fields)) return kBadData;
  const std::array<UInt8, kAC3HeaderSize> header = {
      0x0B,
      0x77,
      0,
      0,
      static_cast<UInt8>(fields.fscod << 6 | fields.frmsizecod),
      static_cast<UInt8>(fields.bsid << 3 | fields.bsmod),
      static_cast<UInt8>(fields.acmod << 5 | fields.lfeon << (4 - MixLevelBits(fields.acmod)))};
  std::ranges::copy(header, static_cast<UInt8*>(outHeader));
  *ioSize = kAC3HeaderSize;
  return kNoError;
}

AC3PacketParser::AC3PacketParser(const void* data, UInt32 size) : mData(data), mSize(size) {
  if (!data || size < kAC3HeaderSize) return;
  const auto* bytes = static_cast<const UInt8*>(data);
  mIsNaturalOrder = StartsWith(bytes, 0x0B, 0x77);
  mHasSync = mIsNaturalOrder || StartsWith(bytes, 0x77, 0x0B);
}

bool AC3PacketParser::IsValid() {
  if (mHasSync && !mIsParsed) {
    mIsParsed = ParseAC3Header(mData, mSize, &mDescription, &mLayoutTag, &mFrameSize, nullptr, &mMaximumFrameSize) == 0;
  }
  return mIsParsed;
}

OSStatus AC3PacketParser::GetMagicCookie(void* buffer, UInt32& ioSize) const {
  if (ioSize < kAC3CookieSize) return kParameterError;
  return ConvertAC3HeaderToAC3MP4Cookie(mData, mSize, buffer, &ioSize);
}
