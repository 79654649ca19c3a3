/*
 * Reads HVF files as their chunks arrive. The hooks check the file header, pick the chunks worth
 * reading and turn each into fields and announcements, until BeginAudio finds the audio and
 * declares the stream ready. The description has to come before the audio, and also before the
 * packet table if the table's entries are to be used. After a gap in the data, HandleDiscontinuity
 * uses the packet positions to find where to go on.
 */
#include "file/stream/HVFAudioStream.h"

#include <algorithm>

#include "file/formats/HVFChunks.h"
#include "file/formats/SourceBitDepth.h"

namespace {

constexpr UInt32 kDescription = FourCC("desc");
constexpr UInt32 kMagicCookie = FourCC("kuki");
constexpr UInt32 kLayout = FourCC("chan");
constexpr UInt32 kFormatList = FourCC("ldsc");
constexpr UInt32 kPacketTable = FourCC("pakt");
constexpr UInt32 kInfo = FourCC("info");

}  // namespace

void HVFAudioStream::ReadFileHeader(ByteReader& header) {
  if (header.Be32() != HVFFileHeader::kFileType || header.Be16() != HVFFileHeader::kVersion) {
    Throw(kFileStreamError_InvalidFile);
  }
}

ChunkStream::Chunk HVFAudioStream::ReadChunkHeader(ByteReader& header) {
  const UInt32 type = header.Be32();
  return {type, header.Big<SInt64>()};
}

// The info chunk is read only for a client that has asked for the source bit depth.
bool HVFAudioStream::WantsChunk(UInt32 type) const {
  constexpr UInt32 kWanted[] = {kDescription, kMagicCookie, kLayout, kFormatList, kPacketTable};
  return std::ranges::find(kWanted, type) != std::end(kWanted) ||
         (type == kInfo && Stream().IsCachedUserProperty(kFileProperty_SourceBitDepth));
}

void HVFAudioStream::ReadChunk(UInt32 type, ByteSpan data) {
  ByteReader reader(data, kFileError_InvalidChunk);
  switch (type) {
    case kDescription:
      return ReadDescription(reader);
    case kMagicCookie:
      mMagicCookie.assign(data.begin(), data.end());
      return Announce(kFileProperty_MagicCookie);
    case kLayout:
      return TakeChannelLayout(data);
    case kFormatList:
      return ReadFormatList(reader);
    case kPacketTable:
      return ReadPacketTable(reader);
    case kInfo:
      return ReadSourceBitDepth(data);
  }
}

void HVFAudioStream::ReadDescription(ByteReader& reader) {
  mDataFormat = HVFAudioDescription::Read(reader);
  // Zero when packets vary in size; the packet table then tells their sizes.
  mMaximumPacketSize = mDataFormat.bytesPerPacket;
  Announce(kFileProperty_DataFormat);
}

// A later list replaces an earlier one, and bytes at the end that are too few for an item are
// ignored.
void HVFAudioStream::ReadFormatList(ByteReader& reader) {
  mFormatList.clear();
  while (reader.Remaining() >= HVFAudioFormatListItem::kSize) mFormatList.push_back(HVFtoAF_FormatListItem(reader));
  Announce(kFileProperty_FormatList);
}

void HVFAudioStream::ReadPacketTable(ByteReader& reader) {
  const HVFPacketTableHeader header = HVFPacketTableHeader::Read(reader);
  mPacketTableInfo = header.info;
  // The entries cannot be read before the format is known.
  if (WasAnnounced(kFileProperty_DataFormat) && (mDataFormat.bytesPerPacket == 0 || mDataFormat.framesPerPacket == 0)) {
    ByteReader entries(reader.Rest(), kFileStreamError_InvalidPacket);
    mPacketTable.emplace(mDataFormat.framesPerPacket);
    AudioStreamPacketDescription packet = {};
    // Ends at the promised count or at the end of the data, whichever comes first, so a count that
    // is too high does no more than run out of entries.
    for (SInt64 i = 0; i < header.numberPackets && !entries.AtEnd(); ++i) {
      packet.dataByteSize = ReadHVFPacketNumber(entries);
      if (mDataFormat.framesPerPacket == 0) packet.variableFramesInPacket = ReadHVFPacketNumber(entries);
      AppendPacket(packet);
      // The struct is reused to carry the running offset: sizes of 300 and 280 put the packets at
      // 0 and 300, and a third one at 580.
      packet.startOffset += packet.dataByteSize;
    }
    // Counts the entries that were read, not those the header promised.
    mNumPackets = mPacketTable->size();
  }
  Announce(kFileProperty_PacketTableInfo);
  Announce(kFileProperty_MaximumPacketSize);
}

void HVFAudioStream::ReadSourceBitDepth(ByteSpan data) {
  HvQLDictionary dictionary;
  parseInfoStringsChunk(data, dictionary);
  QLStringRef text = nullptr;
  char buffer[16];
  // Text of more than 15 characters does not fit with its terminator; it is treated like a missing
  // entry, and nothing is announced.
  if (!dictionary.GetString("source bit depth", text) ||
      !QLStringGetCString(text, buffer, sizeof buffer, kQLEncoding_ASCII)) {
    return;
  }
  mSourceBitDepth = SourceBitDepthFromText(buffer);
  if (mSourceBitDepth != 0) Announce(kFileProperty_SourceBitDepth);
}

void HVFAudioStream::BeginAudio(const Chunk& chunk, ByteReader& header) {
  if (!WasAnnounced(kFileProperty_DataFormat)) Throw(kFileStreamError_InvalidFile);
  // The chunk's size includes the header: 1004 bytes with a header of 4 leave 1000, or 250 packets
  // of 4 bytes. The signed comparison lets a negative size count as unknown.
  if (chunk.size > static_cast<SInt64>(header.Size())) {
    mNumBytes = chunk.size - static_cast<SInt64>(header.Size());
    if (mDataFormat.bytesPerPacket != 0) mNumPackets = mNumBytes / mDataFormat.bytesPerPacket;
    Announce(kFileProperty_NumberBytes);
  }
  mDataOffset = Input().Position();
  Announce(kFileProperty_DataOffset);
  // Packets of varying size cannot be told apart without a table, and one that lies behind the
  // audio would come too late.
  if (mDataFormat.bytesPerPacket == 0 && !mPacketTable) Throw(kFileStreamError_NotOptimized);
  Announce(kFileStreamProperty_ReadyToProducePackets);
}

/// Goes on with the next whole packet: the bytes of one that was cut are lost.
bool HVFAudioStream::HandleDiscontinuity() {
  // Packet offsets count from the start of the audio. With audio at 4096, packets of 100 bytes and
  // a buffer that starts at 4350, packets 0 to 2 start too early and packet 3, at 4396, is next.
  // The loop also ends where no packet is known.
  const auto startsBefore = [&](const std::optional<PacketInfo>& packet) {
    return packet && mDataOffset + packet->offset < Input().BufferStart();
  };
  if (mDataOffset >= 0) {
    while (startsBefore(GetPacketInfo(mCurrentPacket))) ++mCurrentPacket;
  }
  return true;
}
