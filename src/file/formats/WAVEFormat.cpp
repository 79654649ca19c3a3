#include "file/formats/WAVEFormat.h"

#include <algorithm>

#include "Sonorix/AudioFile.h"
#include "file/DataFormats.h"
#include "platform/Saturate.h"
#include "utility/ByteWriter.h"

namespace {

using Chunk = WAVEFormatChunkExtensible;

constexpr size_t kExtensibleSize = 40;
constexpr UInt32 kUnknownFormat = FourCC("????");
/// The end of a sub-format that starts with a format tag.
constexpr UInt8 kSubFormatBase[] = {0, 0, 0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};

/// Formats without a name of their own are called after their tag.
constexpr UInt32 FormatIDOfTag(UInt16 formatTag) { return FourCC("ms\0\0") | formatTag; }

struct TagRow {
  UInt16 formatTag;
  UInt32 formatID;
  bool isFloat = false;
};
constexpr TagRow kTags[] = {
    {Chunk::kPCM, kFormatID_LinearPCM},
    {Chunk::kFloat, kFormatID_LinearPCM, true},
    {Chunk::kALaw, kFormatID_ALaw},
    {Chunk::kMuLaw, kFormatID_MuLaw},
    {Chunk::kADPCM, FormatIDOfTag(Chunk::kADPCM)},
    {Chunk::kDVIADPCM, FormatIDOfTag(Chunk::kDVIADPCM)},
    {Chunk::kGSM, FormatIDOfTag(Chunk::kGSM)},
    {Chunk::kMPEGLayer3, kFormatID_MP3},
};

}  // namespace

WAVEFormatChunkExtensible WAVEFormatChunkExtensible::Read(ByteSpan chunkData) {
  std::array<UInt8, kExtensibleSize> bytes{};
  std::copy_n(chunkData.begin(), std::min(chunkData.size(), bytes.size()), bytes.begin());
  ByteReader reader(bytes);
  WAVEFormatChunkExtensible chunk{
      reader.Le16(), reader.Le16(), reader.Le32(), reader.Le32(), reader.Le16(), reader.Le16(), 0, {}};
  // Some writers let the sign of a 16-bit rate fill the field.
  if (chunk.sampleRate >> 16 == 0xFFFF) chunk.sampleRate &= 0xFFFF;
  if (chunk.formatTag == kExtensible) {
    reader.Skip(2 * sizeof(UInt16));
    chunk.channelMask = reader.Le32();
    std::ranges::copy(reader.Rest(), chunk.subFormat.begin());
  }
  return chunk;
}

std::vector<UInt8> WAVEFormatChunkExtensible::Write() const {
  ByteWriter bytes;
  bytes.Le16(formatTag);
  bytes.Le16(channelCount);
  bytes.Le32(sampleRate);
  bytes.Le32(averageBytesPerSecond);
  bytes.Le16(blockAlign);
  bytes.Le16(bitsPerSample);
  if (formatTag == kExtensible) {
    bytes.Le16(kExtensibleSize - bytes.Size() - sizeof(UInt16));
    bytes.Le16(bitsPerSample);
    bytes.Le32(channelMask);
    bytes.Bytes(subFormat);
  } else if (formatTag == kALaw || formatTag == kMuLaw) {
    constexpr UInt16 kSamplesPerBlock = 1;
    bytes.Le16(sizeof kSamplesPerBlock);
    bytes.Le16(kSamplesPerBlock);
  }
  return bytes.Release();
}

OSStatus FillDescriptionFromWAVEFormat(AudioStreamBasicDescription& description, ByteSpan magicCookie,
                                       const WAVEFormatChunkExtensible& chunk) {
  description = {};
  UInt16 formatTag = chunk.formatTag;
  if (formatTag == Chunk::kExtensible) {
    if (!std::equal(std::begin(kSubFormatBase), std::end(kSubFormatBase), chunk.subFormat.begin() + sizeof formatTag)) {
      return kFileError_UnsupportedDataFormat;
    }
    formatTag = LoadLittle<UInt16>(chunk.subFormat.data());
  }
  if (formatTag == 0) return kFileError_UnsupportedDataFormat;
  const auto* row = std::ranges::find(kTags, formatTag, &TagRow::formatTag);
  if (row == std::end(kTags)) {
    description.formatID = kUnknownFormat;
    return kFileError_UnsupportedDataFormat;
  }
  description.formatID = row->formatID;
  description.sampleRate = chunk.sampleRate;
  description.channelsPerFrame = chunk.channelCount;
  description.bitsPerChannel = chunk.bitsPerSample;
  return FillOutAudioDescription(description, magicCookie, row->isFloat);
}

std::optional<WAVEFormatChunkExtensible> MakeWAVEFormatChunk(const AudioStreamBasicDescription& description,
                                                             UInt32 channelMask) {
  const bool isFloat = description.formatID == kFormatID_LinearPCM && description.formatFlags & kStreamFormat_Float;
  const auto* row = std::ranges::find_if(
      kTags, [&](const TagRow& tag) { return tag.formatID == description.formatID && tag.isFloat == isFloat; });
  if (row == std::end(kTags) || row->formatTag == Chunk::kMPEGLayer3) return std::nullopt;
  if (std::max(description.channelsPerFrame, description.bytesPerPacket) > UINT16_MAX) return std::nullopt;

  Chunk chunk{};
  chunk.formatTag = row->formatTag;
  chunk.channelCount = static_cast<UInt16>(description.channelsPerFrame);
  chunk.sampleRate = SaturateTo<UInt32>(description.sampleRate);
  if (description.framesPerPacket != 0) {
    chunk.averageBytesPerSecond =
        static_cast<UInt32>(UInt64{chunk.sampleRate} * description.bytesPerPacket / description.framesPerPacket);
  }
  chunk.blockAlign = static_cast<UInt16>(description.bytesPerPacket);
  chunk.bitsPerSample = static_cast<UInt16>(description.bitsPerChannel);
  if (channelMask != 0) {
    chunk.formatTag = Chunk::kExtensible;
    chunk.channelMask = channelMask;
    StoreLittle<UInt16>(chunk.subFormat.data(), row->formatTag);
    std::ranges::copy(kSubFormatBase, chunk.subFormat.begin() + sizeof row->formatTag);
  }
  return chunk;
}

bool NeedsWAVEMagicCookie(UInt16 formatTag) { return formatTag == Chunk::kADPCM || formatTag == Chunk::kDVIADPCM; }

std::vector<UInt8> MakeWAVEMagicCookie(ByteSpan formatChunkData) {
  constexpr UInt32 kAtomHeaderSize = 8;
  const UInt32 formatID = FormatIDOfTag(Chunk::Read(formatChunkData).formatTag);
  ByteWriter cookie;
  cookie.Be32(kAtomHeaderSize + sizeof formatID);
  cookie.Be32(FourCC("frma"));
  cookie.Be32(formatID);
  cookie.Be32(static_cast<UInt32>(kAtomHeaderSize + formatChunkData.size()));
  cookie.Be32(formatID);
  cookie.Bytes(formatChunkData);
  cookie.Be32(kAtomHeaderSize);
  cookie.Be32(0);
  return cookie.Release();
}
