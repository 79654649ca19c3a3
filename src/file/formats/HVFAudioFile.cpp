#include "file/formats/HVFAudioFile.h"

#include <algorithm>
#include <cmath>

#include "Sonorix/AudioFormat.h"
#include "file/AudioFileFormat.h"
#include "file/DataFormats.h"
#include "file/SourceBitDepth.h"
#include "file/stream/ChunkStream.h"
#include "platform/Saturate.h"

namespace {

/// The chunk header and the edit count.
constexpr UInt32 kDataChunkHeaderSize = ChunkInfo::kWideHeaderSize + sizeof(UInt32);
/// Of audio that is moved to let it grow, without being asked to.
constexpr SInt64 kMostBytesToMove = 1 << 20;
constexpr SInt64 kHVFPage = 4096;
constexpr SInt64 kLargePacket = 1 << 16;
/// Room for the packets of days.
constexpr Float64 kLargestReserve = 16 << 20;

}  // namespace

HVFAudioFile::HVFAudioFile(OSType fileType)
    : ChunkyAudioFile(fileType, {.containerID = 0,
                                 .soundDataID = kHVFChunk_SoundData,
                                 .soundDataHeaderSize = kDataChunkHeaderSize,
                                 .isBigEndian = true,
                                 .fillerID = kHVFChunk_Filler,
                                 .chunkHeaderSize = ChunkInfo::kWideHeaderSize,
                                 .optimizesAtOnce = false}) {}

const AudioFileProperty* HVFAudioFile::FindProperty(UInt32 id) {
  using Self = HVFAudioFile;
  static constexpr AudioFileProperty kProperties[] = {
      Property<&Self::GetFrameCounts, &Self::SetPacketTableInfo>(kFileProperty_PacketTableInfo,
                                                                 {.room = PropertyRoom::kEnough}),
      Property<&Self::GetReserveDuration, &Self::SetReserveDuration, &Self::GetReserveDurationSize>(
          kFileProperty_ReserveDuration),
  };
  const AudioFileProperty* property = ::FindProperty(kProperties, id);
  return property ? property : ChunkyAudioFile::FindProperty(id);
}

bool HVFAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) {
  if (format.formatID != kFormatID_LinearPCM) return true;
  if (format.bitsPerChannel < 9 && !(format.formatFlags & kStreamFormat_SignedInteger)) return false;
  if (format.formatFlags & kStreamFormat_FractionMask) return false;
  const UInt32 channels = format.formatFlags & kStreamFormat_NonInterleaved ? 1 : format.channelsPerFrame;
  const bool isPacked = format.bytesPerFrame == (format.bitsPerChannel + 7) / 8 * channels;
  return isPacked || format.formatFlags & kStreamFormat_HighAligned;
}

void HVFAudioFile::OpenFromDataSource() {
  const SInt64 fileSize = mDataSource->GetSize();
  const std::vector<UInt8> start = mDataSource->ReadBlock(0, HVFFileHeader::kSize);
  ByteReader header(start, kFileError_InvalidFile);
  if (header.Be32() != HVFFileHeader::kFileType || header.Be16() != HVFFileHeader::kVersion) {
    Throw(kFileError_InvalidFile);
  }

  mIsOptimized = false;
  for (SInt64 position = HVFFileHeader::kSize; position < fileSize;) {
    const std::optional<ChunkInfo> chunk = ReadChunkHeader(position);
    if (!chunk || chunk->id == 0) break;
    const auto dataSize = static_cast<SInt64>(chunk->DataSize());
    const bool reachesPastEnd = dataSize < 0 || dataSize > fileSize - chunk->DataOffset();
    const bool isSoundData = chunk->id == kHVFChunk_SoundData && !GetChunkByID(kHVFChunk_SoundData);
    mIsOptimized = isSoundData && dataSize >= 0;
    if (isSoundData) {
      OpenSoundData(*chunk, fileSize);
    } else if (chunk->id == kHVFChunk_Description) {
      const std::vector<UInt8> body = mDataSource->ReadBlock(chunk->DataOffset(), HVFAudioDescription::kSize);
      if (body.size() < HVFAudioDescription::kSize) break;
      ByteReader reader(body);
      SetDataFormat(HVFAudioDescription::Read(reader));
    }
    if (reachesPastEnd || (!isSoundData && !IsThere(*chunk))) break;
    if (!isSoundData) mChunks.push_back(*chunk);
    position = chunk->End();
  }
  if (!GetChunkByID(kHVFChunk_Description)) Throw(kFileError_InvalidFile);
  if (mDataFormat.bytesPerPacket != 0) {
    mMaximumPacketSize = mDataFormat.bytesPerPacket;
    SetNumPackets(GetNumBytes() / mDataFormat.bytesPerPacket);
  }
  ParsePacketTableChunk();
  // Callers make buffers for the largest packet, and a damaged file may tell any size.
  mMaximumPacketSize = static_cast<UInt32>(std::min<SInt64>(mMaximumPacketSize, std::max(fileSize, kLargePacket)));
  mCountedFrames = CountFrames();
}

void HVFAudioFile::OpenSoundData(const ChunkInfo& chunk, SInt64 fileSize) {
  UInt8 editCount[sizeof mEditCount] = {};
  mDataSource->ReadBytes(chunk.DataOffset(), editCount);
  mEditCount = LoadBig<UInt32>(editCount);
  mDataOffset = chunk.offset + kDataChunkHeaderSize;

  const auto dataSize = static_cast<SInt64>(chunk.DataSize());
  const SInt64 available = std::max<SInt64>(0, fileSize - mDataOffset);
  const SInt64 told = std::max<SInt64>(0, dataSize - static_cast<SInt64>(sizeof mEditCount));
  const bool reachesEnd = dataSize < 0 || told > available;
  // Whoever edits a file that was cut off must know where it really ends.
  SetNumBytes(dataSize < 0 || (reachesEnd && CanWrite()) ? available : told);
  mChunks.push_back(chunk);
  if (reachesEnd) mChunks.back().size = std::max<SInt64>(fileSize, mDataOffset) - chunk.offset;
}

void HVFAudioFile::InitializeDataSource(const AudioStreamBasicDescription& format, UInt32) {
  ByteWriter header;
  header.Be32(HVFFileHeader::kFileType);
  header.Be16(HVFFileHeader::kVersion);
  header.Be16(0);
  ByteWriter description;
  HVFAudioDescription::Write(description, format);
  const NewChunk chunks[] = {{kHVFChunk_Description, description.Span()}};
  WriteNewFile(header.Span(), chunks);

  ByteWriter openSize;
  openSize.Be64(~UInt64{0});
  mDataSource->WriteBytes(mDataOffset - sizeof mEditCount - openSize.Size(), openSize.Span());
  mNeedsSizeUpdate = true;
}

void HVFAudioFile::UpdateDataFormat(const AudioStreamBasicDescription& format) {
  if (!GetChunkByID(kHVFChunk_Description)) Throw(kFileError_InvalidFile);
  CheckDataFormat(format);
  WriteDescription(format);
  SetDataFormat(format);
}

void HVFAudioFile::WriteDescription(const AudioStreamBasicDescription& format) {
  ByteWriter description;
  HVFAudioDescription::Write(description, format);
  if (GetChunkByID(kHVFChunk_Description)) AddUniqueChunk(kHVFChunk_Description, description.Span());
}

void HVFAudioFile::UpdateSize() {
  const ChunkInfo* soundData = GetChunkByID(kHVFChunk_SoundData);
  if (!soundData) return;
  // A packet table must never list more than there is, even if nothing is written after this.
  const bool becomesShorter = mDataOffset + GetNumBytes() < soundData->End();
  if (becomesShorter) UpdatePacketTableChunk();
  UpdateChunkSizes();
  if (mDataModified) {
    ByteWriter editCount;
    editCount.Be32(mEditCount + 1);
    mDataSource->WriteBytes(mDataOffset - editCount.Size(), editCount.Span());
  }
  if (!becomesShorter) UpdatePacketTableChunk();
}

void HVFAudioFile::Close() {
  if (CanWrite()) AdjustPrimingForMultiLayerCodecs();
  ChunkyAudioFile::Close();
}

void HVFAudioFile::AudioChanges() {
  if (!CanWrite()) return;
  mDataModified = true;
  mNeedsSizeUpdate = true;
}

void HVFAudioFile::WriteBytes(bool useCache, SInt64 start, UInt32& ioCount, const void* buffer) {
  AudioChanges();
  ChunkyAudioFile::WriteBytes(useCache, start, ioCount, buffer);
}

void HVFAudioFile::WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                SInt64 start, UInt32& ioPackets, const void* buffer) {
  if (ioPackets == 0) return;
  const UInt32 packets = std::exchange(ioPackets, 0);
  AudioChanges();
  const bool isVariable = mDataFormat.bytesPerPacket == 0;
  if (isVariable && (!mPacketTable || mPacketTable->empty())) {
    // Audio whose packets nobody knows can still be saved by hand, but not when it is written over.
    if (GetNumBytes() > 0) Throw(kFileError_InvalidFile);
    start = std::max<SInt64>(0, start);
  }
  const bool grows = isVariable || start > GetNumPackets() - packets;
  if (grows && !mIsOptimized && GetNumBytes() <= kMostBytesToMove) Optimize();
  ioPackets = packets;
  ChunkyAudioFile::WritePackets(useCache, bytes, descriptions, start, ioPackets, buffer);
}

SInt64 HVFAudioFile::GetAlignedDataOffset(SInt64 sizeOfChunks) const {
  AudioStreamBasicDescription format = mDataFormat;
  UInt32 size = sizeof format;
  // Without a codec the description must do.
  const OSStatus status = AudioFormatGetProperty(kFormatProperty_FormatInfo, 0, nullptr, &size, &format);
  if (status != kNoError) format = mDataFormat;
  if (format.bytesPerPacket != 0 || format.framesPerPacket == 0) return kHVFPage;
  const Float64 bytesPerEntry = format.formatID == kFormatID_Lossless ? 3 : 2;
  const Float64 entries = format.sampleRate / format.framesPerPacket * mReserveDuration;
  const auto tableSize = SaturateTo<SInt64>(std::min(std::ceil(entries * bytesPerEntry), kLargestReserve));
  return std::max(kHVFPage, (sizeOfChunks + tableSize + kHVFPage + HVFPacketTableHeader::kSize) / kHVFPage * kHVFPage);
}

Float64 HVFAudioFile::GetReserveDuration() {
  if (!CanWrite()) Throw(kFileError_UnsupportedOperation);
  return mReserveDuration;
}

void HVFAudioFile::SetReserveDuration(Float64 seconds) {
  if (mPacketTable && !mPacketTable->empty()) Throw(kFileError_UnsupportedOperation);
  if (!std::isfinite(seconds) || seconds < 0) Throw(kParameterError);
  if (seconds == mReserveDuration) return;
  mReserveDuration = seconds;
  Optimize();
}

namespace {

/// The same as a stream.
class HVFAudioStream final : public ChunkStream {
 public:
  HVFAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : ChunkStream(stream, fileType, {8, 12, false, kHVFChunk_SoundData, 4}) {}

 private:
  void ReadFileHeader(ByteReader& header) override;
  Chunk ReadChunkHeader(ByteReader& header) override;
  bool WantsChunk(UInt32 type) const override;
  void ReadChunk(UInt32 type, ByteSpan data) override;
  void BeginAudio(const Chunk& chunk, ByteReader& header) override;
  bool HandleDiscontinuity() override;

  void ReadDescription(ByteReader& reader);
  void ReadFormatList(ByteReader& reader);
  void ReadPacketTable(ByteReader& reader);
  void ReadSourceBitDepth(ByteSpan data);
};

void HVFAudioStream::ReadFileHeader(ByteReader& header) {
  if (header.Be32() != HVFFileHeader::kFileType || header.Be16() != HVFFileHeader::kVersion) {
    Throw(kFileStreamError_InvalidFile);
  }
}

ChunkStream::Chunk HVFAudioStream::ReadChunkHeader(ByteReader& header) {
  const UInt32 type = header.Be32();
  return {type, header.Big<SInt64>()};
}

bool HVFAudioStream::WantsChunk(UInt32 type) const {
  constexpr UInt32 kWanted[] = {kHVFChunk_Description, kHVFChunk_MagicCookie, kHVFChunk_ChannelLayout,
                                kHVFChunk_FormatList, kHVFChunk_PacketTable};
  return std::ranges::find(kWanted, type) != std::end(kWanted) ||
         (type == kHVFChunk_Info && Stream().IsCachedUserProperty(kFileProperty_SourceBitDepth));
}

void HVFAudioStream::ReadChunk(UInt32 type, ByteSpan data) {
  ByteReader reader(data, kFileError_InvalidChunk);
  switch (type) {
    case kHVFChunk_Description:
      return ReadDescription(reader);
    case kHVFChunk_MagicCookie:
      mMagicCookie.assign(data.begin(), data.end());
      return Announce(kFileProperty_MagicCookie);
    case kHVFChunk_ChannelLayout:
      return TakeChannelLayout(data);
    case kHVFChunk_FormatList:
      return ReadFormatList(reader);
    case kHVFChunk_PacketTable:
      return ReadPacketTable(reader);
    case kHVFChunk_Info:
      return ReadSourceBitDepth(data);
  }
}

void HVFAudioStream::ReadDescription(ByteReader& reader) {
  mDataFormat = HVFAudioDescription::Read(reader);
  mMaximumPacketSize = mDataFormat.bytesPerPacket;
  Announce(kFileProperty_DataFormat);
}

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
    for (SInt64 i = 0; i < header.numberPackets && !entries.AtEnd(); ++i) {
      packet.dataByteSize = ReadHVFPacketNumber(entries);
      if (mDataFormat.framesPerPacket == 0) packet.variableFramesInPacket = ReadHVFPacketNumber(entries);
      AppendPacket(packet);
      packet.startOffset += packet.dataByteSize;
    }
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
  if (!dictionary.GetString("source bit depth", text) ||
      !QLStringGetCString(text, buffer, sizeof buffer, kQLEncoding_ASCII)) {
    return;
  }
  mSourceBitDepth = SourceBitDepthFromText(buffer);
  if (mSourceBitDepth != 0) Announce(kFileProperty_SourceBitDepth);
}

void HVFAudioStream::BeginAudio(const Chunk& chunk, ByteReader& header) {
  if (!WasAnnounced(kFileProperty_DataFormat)) Throw(kFileStreamError_InvalidFile);
  if (chunk.size > static_cast<SInt64>(header.Size())) {
    mNumBytes = chunk.size - static_cast<SInt64>(header.Size());
    if (mDataFormat.bytesPerPacket != 0) mNumPackets = mNumBytes / mDataFormat.bytesPerPacket;
    Announce(kFileProperty_NumberBytes);
  }
  mDataOffset = Input().Position();
  Announce(kFileProperty_DataOffset);
  if (mDataFormat.bytesPerPacket == 0 && !mPacketTable) Throw(kFileStreamError_NotOptimized);
  Announce(kFileStreamProperty_ReadyToProducePackets);
}

/// Goes on with the next whole packet: the bytes of one that was cut are lost.
bool HVFAudioStream::HandleDiscontinuity() {
  const auto startsBefore = [&](const std::optional<PacketInfo>& packet) {
    return packet && mDataOffset + packet->offset < Input().BufferStart();
  };
  if (mDataOffset >= 0) {
    while (startsBefore(GetPacketInfo(mCurrentPacket))) ++mCurrentPacket;
  }
  return true;
}

struct LinearFormats {
  UInt32 flags;
  std::initializer_list<UInt32> bits;
};

AudioFileFormat::Match MatchHVFFile(OSType, ByteSpan data) {
  const bool isThis = data.size() >= sizeof(UInt32) && LoadBig<UInt32>(data.data()) == HVFFileHeader::kFileType;
  return isThis ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kNo;
}

std::vector<AudioStreamBasicDescription> ListHVFDescriptions(OSType, UInt32 formatID) {
  constexpr UInt32 kInteger = kStreamFormat_SignedInteger | kStreamFormat_Packed;
  constexpr UInt32 kFloat = kStreamFormat_Float | kStreamFormat_Packed;
  if (formatID != kFormatID_LinearPCM) return FormatToList(GetAllFormatIDs(), formatID);
  std::vector<AudioStreamBasicDescription> descriptions;
  for (const LinearFormats& formats : {LinearFormats{kInteger | kStreamFormat_BigEndian, {8, 16, 24, 32}},
                                       {kFloat | kStreamFormat_BigEndian, {32, 64}},
                                       {kInteger, {16, 24, 32}},
                                       {kFloat, {32, 64}}}) {
    for (const UInt32 bits : formats.bits) descriptions.push_back(LinearPCMToList(formats.flags, bits));
  }
  return descriptions;
}

constexpr const char* kHVFExtensions[] = {"hvf"};
constexpr const char* kForeignExtensions[] = {"hvff"};
constexpr const char* kHVFTypeIdentifiers[] = {"quorvel.halvane-format"};
constexpr const char* kHVFMIMETypes[] = {"audio/x-hvf"};

}  // namespace

extern const AudioFileFormat kHVFFormat{
    .fileType = kFileType_HVF,
    .names = {"HVF", kHVFExtensions, kHVFTypeIdentifiers, kHVFMIMETypes, {}, kForeignExtensions},
    .match = MatchHVFFile,
    .formatIDs = [](OSType) { return GetAllFormatIDs(); },
    .descriptions = ListHVFDescriptions,
    .open = NewFile<HVFAudioFile>,
    .create = NewFile<HVFAudioFile>,
    .stream = NewStream<HVFAudioStream>,
};
