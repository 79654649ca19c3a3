/*
 * Converts between the common chunk's bytes, its struct and an AudioStreamBasicDescription. When
 * reading, Read parses the chunk and FillDescriptionFromCommonChunk looks up its compression type
 * in kLinearTypes; types not found there go to FillOutAudioDescription with the magic cookie. When
 * writing, MakeAIFFCommonChunk picks a compression type and a name for the description, and Write
 * turns the struct into bytes. The type and name reach the file for AIFC alone.
 */
#include "file/formats/AIFFCommonChunk.h"

#include <algorithm>
#include <array>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioFile.h"
#include "Sonorix/AudioFormat.h"
#include "file/DataFormats.h"
#include "platform/runtime/QLRef.h"
#include "utility/ByteWriter.h"
#include "utility/IeeeExtended.h"

namespace {

constexpr size_t kRateSize = 10;
constexpr UInt32 kInteger = kStreamFormat_SignedInteger | kStreamFormat_Packed;
constexpr UInt32 kFloat = kStreamFormat_Float | kStreamFormat_Packed;
constexpr UInt32 kBigEndian = kStreamFormat_BigEndian;

enum class Order { kAsFlagsSay, kAsCookieSays };

struct LinearType {
  OSType compressionType;
  UInt32 flags;
  UInt32 bits;  // 0: as the chunk says
  Order order = Order::kAsFlagsSay;
};
// An entry without kBigEndian that goes by its flags is little-endian, as "sowt" is. Entries
// marked kAsCookieSays leave the flag out here, since it is added once the cookie has been looked
// at.
constexpr LinearType kLinearTypes[] = {
    {AIFF_ExtCommonChunk::kNoCompression, kInteger, 0, Order::kAsCookieSays},
    {FourCC("twos"), kInteger | kBigEndian, 0},
    {FourCC("sowt"), kInteger, 16},
    {FourCC("raw "), kStreamFormat_Packed | kBigEndian, 0},
    {FourCC("in24"), kInteger, 24, Order::kAsCookieSays},
    {FourCC("in32"), kInteger, 32, Order::kAsCookieSays},
    {FourCC("23ni"), kInteger, 32},
    {FourCC("fl32"), kFloat, 32, Order::kAsCookieSays},
    {FourCC("FL32"), kFloat, 32, Order::kAsCookieSays},
    {FourCC("fl64"), kFloat | kBigEndian, 64},
    {FourCC("FL64"), kFloat | kBigEndian, 64},
};

/// Behind a format atom the cookie has one that tells the byte order.
bool SaysLittleEndian(ByteSpan magicCookie) {
  constexpr size_t kOrderOffset = 20;
  // A cookie shorter than 22 bytes, or none, counts as big-endian.
  return magicCookie.size() >= kOrderOffset + sizeof(UInt16) && LoadBig<UInt16>(&magicCookie[kOrderOffset]) != 0;
}

OSType CompressionTypeOf(const AudioStreamBasicDescription& description) {
  if (description.formatID != kFormatID_LinearPCM) return description.formatID;
  const UInt32 flags = description.formatFlags;
  if (description.bitsPerChannel == 8) {
    // Samples of 8 bits have no byte order, so the sign alone decides.
    return flags & kStreamFormat_SignedInteger ? AIFF_ExtCommonChunk::kNoCompression : FourCC("raw ");
  }
  constexpr LinearType kWritten[] = {
      {FourCC("twos"), kInteger | kBigEndian, 16}, {FourCC("in24"), kInteger | kBigEndian, 24},
      {FourCC("in32"), kInteger | kBigEndian, 32}, {FourCC("fl32"), kFloat | kBigEndian, 32},
      {FourCC("fl64"), kFloat | kBigEndian, 64},
  };
  const auto* found = std::ranges::find_if(kWritten, [&](const LinearType& type) {
    // All flags of the entry must be set, while further flags of the description are ignored.
    // Packed big-endian signed integers of 24 bits give "in24"; 20 bits match nothing and fall
    // back to kFormatID_LinearPCM.
    return (flags & type.flags) == type.flags && description.bitsPerChannel == type.bits;
  });
  return found != std::end(kWritten) ? found->compressionType : OSType{kFormatID_LinearPCM};
}

std::string GetCompressionName(AudioStreamBasicDescription description) {
  // The name is asked for the data format alone, so rate and channels are cleared, in a copy since
  // the description comes by value.
  description.sampleRate = 0;
  description.channelsPerFrame = 0;
  QLStringRef found = nullptr;
  UInt32 size = sizeof found;
  const OSStatus status =
      AudioFormatGetProperty(kFormatProperty_FormatName, sizeof description, &description, &size, &found);
  // The string is adopted only on success, so that it is released here and a failed call leaves
  // nothing to release.
  const QLRef name = QLRef::Adopt(status == kNoError ? found : nullptr);
  char text[256];
  return name && QLStringGetCString(name, text, sizeof text, kQLEncoding_UTF8) ? text : "unknown";
}

}  // namespace

AIFF_ExtCommonChunk AIFF_ExtCommonChunk::Read(ByteSpan chunkData, bool isAIFC) {
  ByteReader reader(chunkData, kFileError_InvalidFile);
  // Braces evaluate their items from left to right, which keeps these reads in the order of the
  // chunk. Parentheses would not promise that.
  AIFF_ExtCommonChunk chunk{reader.Big<SInt16>(), reader.Be32(), reader.Big<SInt16>(),
                            ConvertFromIeeeExtended(reader.Bytes(kRateSize).data())};
  if (isAIFC) chunk.compressionType = reader.Be32();
  return chunk;
}

std::vector<UInt8> AIFF_ExtCommonChunk::Write(bool isAIFC) const {
  ByteWriter bytes;
  bytes.Big<SInt16>(channels);
  bytes.Be32(sampleFrames);
  bytes.Big<SInt16>(sampleSize);
  std::array<UInt8, kRateSize> rate;
  ConvertToIeeeExtended(sampleRate, rate.data());
  bytes.Bytes(rate);
  if (isAIFC) {
    bytes.Be32(compressionType);
    // The name follows its length byte. A name of 4 characters makes 18 + 4 + 1 + 4 = 27 bytes, so
    // one zero is added to reach an even size; the length byte does not count it.
    bytes.U8(static_cast<UInt8>(compressionName.size()));
    bytes.Bytes(compressionName.data(), compressionName.size());
    bytes.Zeros(bytes.Size() % 2);
  }
  return bytes.Release();
}

OSStatus FillDescriptionFromCommonChunk(const AIFF_ExtCommonChunk& chunk, AudioStreamBasicDescription& description,
                                        ByteSpan magicCookie) {
  description = {};
  description.sampleRate = chunk.sampleRate;
  description.formatID = chunk.compressionType;
  description.channelsPerFrame = static_cast<UInt32>(chunk.channels);
  description.bitsPerChannel = static_cast<UInt32>(chunk.sampleSize);

  if (const auto* type = std::ranges::find(kLinearTypes, chunk.compressionType, &LinearType::compressionType);
      type != std::end(kLinearTypes)) {
    description.formatID = kFormatID_LinearPCM;
    description.formatFlags = type->flags;
    if (type->bits != 0) description.bitsPerChannel = type->bits;
    if (type->order == Order::kAsCookieSays && !SaysLittleEndian(magicCookie)) description.formatFlags |= kBigEndian;
    // The table's flags have Packed set and HighAligned clear, so the exclusive or swaps one for
    // the other: samples such as 12 bits do not fill their bytes.
    if (chunk.compressionType == chunk.kNoCompression && description.bitsPerChannel % 8 != 0) {
      description.formatFlags ^= kStreamFormat_Packed | kStreamFormat_HighAligned;
    }
    // Bits are rounded up to whole bytes: 12 bits take 1 + 1 = 2 bytes, thus 4 for a stereo frame.
    const UInt32 sampleBytes = description.bitsPerChannel / 8 + (description.bitsPerChannel % 8 != 0);
    description.framesPerPacket = 1;
    description.bytesPerPacket = description.bytesPerFrame = sampleBytes * description.channelsPerFrame;
    return kNoError;
  }

  switch (chunk.compressionType) {
    case FourCC("ms\0\x50"):
    case FourCC("ms\0\x55"):
      return kFileError_UnsupportedDataFormat;
    case FourCC("GSM "):
      description.formatID = FourCC("agsm");
      break;
  }
  const OSStatus status = FillOutAudioDescription(description, magicCookie, false);
  // Linear PCM can still arrive here, as when the chunk names kFormatID_LinearPCM itself, which
  // the table lacks. Its samples are taken as big-endian.
  if (description.formatID == kFormatID_LinearPCM) description.formatFlags |= kBigEndian;
  return status;
}

AIFF_ExtCommonChunk MakeAIFFCommonChunk(const AudioStreamBasicDescription& description, UInt32 sampleFrames) {
  return {static_cast<SInt16>(description.channelsPerFrame),
          sampleFrames,
          static_cast<SInt16>(description.bitsPerChannel),
          description.sampleRate,
          CompressionTypeOf(description),
          GetCompressionName(description)};
}
