#include <algorithm>
#include <bit>
#include <map>
#include <string>

#include "file/AudioFileFormatRegistry.h"
#include "file/DataFormats.h"
#include "file/InfoDictionary.h"
#include "file/formats/AC3Bursts.h"
#include "file/formats/ChunkyAudioFile.h"
#include "file/formats/MPEGFrameFinder.h"
#include "file/formats/MarkerList.h"
#include "file/formats/WAVEFormat.h"
#include "file/stream/ChunkStream.h"
#include "format/FormatInformation.h"
#include "platform/Saturate.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

constexpr OSType kRIFF = FourCC("RIFF");
constexpr OSType kRF64 = FourCC("RF64");
constexpr OSType kWAVE = FourCC("WAVE");
constexpr OSType kFormat = FourCC("fmt ");
constexpr OSType kSizes = FourCC("ds64");
constexpr OSType kData = FourCC("data");
constexpr OSType kCue = FourCC("cue ");
constexpr OSType kList = FourCC("LIST");
constexpr OSType kAssociatedData = FourCC("adtl");
constexpr OSType kInfo = FourCC("INFO");
constexpr OSType kLabel = FourCC("labl");
constexpr OSType kNote = FourCC("note");

constexpr UInt32 kRIFFHeaderSize = 12;
constexpr UInt32 kCuePointSize = 24;
constexpr QLStringEncoding kWAVETextEncoding = kQLEncoding_CodePage1252;

struct ListItem {
  OSType id;
  ByteSpan data;
};

/// Whether an item can start there: it has a name and fits.
bool StartsItem(ByteSpan list) {
  return list.size() >= ChunkInfo::kHeaderSize &&
         std::ranges::all_of(list.first(sizeof(OSType)), [](UInt8 character) { return character >= ' '; }) &&
         LoadLittle<UInt32>(&list[sizeof(OSType)]) <= list.size() - ChunkInfo::kHeaderSize;
}

/// The items of a list up to the first that does not fit.
std::vector<ListItem> ReadList(ByteSpan list) {
  std::vector<ListItem> items;
  ByteReader reader(list);
  while (reader.Remaining() >= ChunkInfo::kHeaderSize) {
    const OSType id = reader.Be32();
    const UInt32 size = reader.Le32();
    if (size > reader.Remaining()) break;
    items.push_back({id, reader.Bytes(size)});
    if (reader.AtEnd()) break;
    // Not every writer pads odd items, some pad others, and some with anything. No item starts with a 0.
    const ByteSpan rest = list.subspan(reader.Position());
    if (rest[0] == 0 || (size % 2 != 0 && StartsItem(rest.subspan(1)))) reader.Skip(1);
  }
  return items;
}

bool NamesCue(const ListItem& item) {
  return (item.id == kLabel || item.id == kNote) && item.data.size() >= sizeof(UInt32);
}

UInt32 CueOf(const ListItem& item) { return LoadLittle<UInt32>(item.data.data()); }

/// The names of cue points by their IDs.
std::map<UInt32, QLRef> ReadCueNames(std::span<const ListItem> associatedData) {
  std::map<UInt32, QLRef> names;
  for (const ListItem& item : associatedData) {
    if (!NamesCue(item)) continue;
    names.try_emplace(CueOf(item), CopyFileText(item.data.subspan(sizeof(UInt32)), kWAVETextEncoding));
  }
  return names;
}

/// The list with new names for some cue points.
std::vector<UInt8> WriteCueNames(const std::map<UInt32, std::string>& names, std::span<const ListItem> associatedData) {
  ByteWriter list;
  for (const auto& [cueID, name] : names) {
    const auto textSize = static_cast<UInt32>(name.size() + 1);
    list.Be32(kLabel);
    list.Le32(sizeof cueID + textSize + textSize % 2);
    list.Le32(cueID);
    list.Bytes(name.data(), name.size());
    list.Zeros(1 + textSize % 2);
  }
  for (const ListItem& item : associatedData) {
    if (NamesCue(item) && names.contains(CueOf(item))) continue;
    list.Be32(item.id);
    list.Le32(static_cast<UInt32>(item.data.size()));
    list.Bytes(item.data);
    list.Zeros(item.data.size() % 2);
  }
  return list.Release();
}

class WAVEAudioFile : public ChunkyAudioFile {
 public:
  explicit WAVEAudioFile(OSType fileType)
      : ChunkyAudioFile(fileType, {kRIFF, kData, ChunkInfo::kHeaderSize, /*isBigEndian=*/false}) {}

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override;
  void OpenFromDataSource() override { ParseAudioFile(); }
  void InitializeDataSource(const AudioStreamBasicDescription& format, UInt32 flags) override;
  void UpdateDataFormat(const AudioStreamBasicDescription& format) override;
  void UpdateSize() override { UpdateChunkSizes(); }

  AudioFileValueInfo GetMagicCookieDataSize() override;
  void GetMagicCookieData(UInt32& ioSize, void* outData) override;
  AudioFileValueInfo GetMarkerListSize() override;
  void GetMarkerList(UInt32& ioSize, void* outList) override;
  void SetMarkerList(UInt32 size, const void* list) override;
  AudioFileValueInfo GetChannelLayoutSize() override;
  void GetChannelLayout(UInt32& ioSize, void* outLayout) override;
  void SetChannelLayout(UInt32 size, const void* layout) override;
  void GetInfoDictionary(HvQLDictionary& dictionary) override;

  void ParseAudioFile();
  /// False when the file ends before its audio data does, perhaps within a packet.
  bool ParseChunks(const Container& container);
  void ParseFormat();
  void ParseMPEGData();

  std::vector<UInt8> ReadFormatChunk();
  void WriteFormat(const AudioStreamBasicDescription& format, UInt32 channelMask);
  /// Where a list is among the lists of the file. Behind them when there is none.
  UInt32 FindListChunk(OSType formType);
  /// Without the form type.
  std::vector<UInt8> GetListChunkData(OSType formType);
  void SetListChunkData(OSType formType, ByteSpan data);

  UInt16 mFormatTag = 0;
  UInt32 mChannelMask = 0;
  std::optional<AC3Bursts> mAC3Bursts;
};

bool WAVEAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) {
  constexpr UInt32 kWithoutMeaning = kStreamFormat_BigEndian | kStreamFormat_HighAligned;  // in one byte
  const UInt32 flags = format.formatFlags;
  const bool isNewFile = !IsOpen();
  switch (format.formatID) {
    case kFormatID_LinearPCM:
      if (format.bytesPerPacket != (format.bitsPerChannel + 7) / 8 * format.channelsPerFrame) return false;
      if (!MakeWAVEFormatChunk(format, 0)) return false;
      if (format.bitsPerChannel == 8) return (flags & ~kWithoutMeaning) == kStreamFormat_Packed;
      return flags == (kStreamFormat_Float | kStreamFormat_Packed) ||
             flags == (kStreamFormat_SignedInteger | kStreamFormat_Packed) ||
             flags == (kStreamFormat_SignedInteger | kStreamFormat_HighAligned);
    case kFormatID_ALaw:
    case kFormatID_MuLaw:
      return MakeWAVEFormatChunk(format, 0).has_value();
    case kFormatID_MP1:
    case kFormatID_MP2:
    case kFormatID_MP3:
    case AC3Bursts::kFormatID:
      return !isNewFile;
    default:
      return !isNewFile && MakeWAVEFormatChunk(format, 0);
  }
}

void WAVEAudioFile::ParseAudioFile() {
  const Container container = ReadContainer();
  if (container.id != kRIFF && container.id != kRF64) Throw(kFileError_InvalidFile);
  if (container.formType != kWAVE) Throw(kFileError_Unspecified);
  // Writing keeps the sizes of chunks in 32 bits.
  if (container.id == kRF64 && CanWrite()) Throw(kFileError_Permissions);
  const bool isWhole = ParseChunks(container);
  const ChunkInfo* data = GetChunkByID(kData);
  if (!data) Throw(kFileError_InvalidFile);
  mDataOffset = data->DataOffset();
  SetNumBytes(static_cast<SInt64>(data->DataSize()));
  ParseFormat();
  if (!isWhole && mDataFormat.bytesPerPacket != 0) SetNumBytes(GetNumPackets() * mDataFormat.bytesPerPacket);
}

bool WAVEAudioFile::ParseChunks(const Container& container) {
  constexpr UInt32 kDataSizeInSizes = 8;
  bool isWhole = true;
  std::optional<UInt64> largeDataSize;
  const SInt64 fileSize = std::min(mDataSource->GetSize(), DataSource::kUnknownSize - 1);
  for (SInt64 position = container.firstChunk; position < fileSize;) {
    std::optional<ChunkInfo> chunk = ReadChunkHeader(position);
    const bool isEmpty = chunk && chunk->id == 0 && chunk->DataSize() == 0;
    if (!chunk || isEmpty) break;
    if (chunk->id == kData && ClaimUnfinishedSoundData(*chunk, fileSize)) isWhole = false;
    if (chunk->id == kSizes && container.id == kRF64) {
      const std::vector<UInt8> size = mDataSource->ReadBlock(chunk->DataOffset() + kDataSizeInSizes, sizeof(UInt64));
      largeDataSize = ByteReader(size, kFileError_InvalidFile).Le64();
    }
    const UInt64 dataSize = chunk->id == kData && largeDataSize ? *largeDataSize : chunk->DataSize();
    const auto present = static_cast<UInt64>(std::max<SInt64>(0, fileSize - chunk->DataOffset()));
    if (dataSize > present) {
      // Perhaps the rest is still to come: then nobody else may write here.
      if (CanWrite()) Throw(kFileError_InvalidFile);
      if (chunk->id != kData) break;
      isWhole = false;
    }
    chunk->size = ChunkInfo::kHeaderSize + std::min(dataSize, present);
    if (chunk->id != kData && !IsThere(*chunk)) break;
    mChunks.push_back(*chunk);
    position = chunk->End();
  }
  mIsOptimized = mChunks.back().id == kData;
  return isWhole;
}

void WAVEAudioFile::ParseFormat() {
  const std::vector<UInt8> chunk = ReadFormatChunk();
  const auto format = WAVEFormatChunkExtensible::Read(chunk);
  mFormatTag = format.formatTag;
  mChannelMask = format.channelMask;
  if (mFormatTag == format.kMPEG || mFormatTag == format.kMPEGLayer3) return ParseMPEGData();

  AudioStreamBasicDescription description;
  // Without a decoder there is nobody to complete a compressed format. The rest of the file can be read all the same.
  FillDescriptionFromWAVEFormat(
      description, NeedsWAVEMagicCookie(mFormatTag) ? MakeWAVEMagicCookie(chunk) : std::vector<UInt8>(), format);
  SetDataFormat(description);
  if (mFormatTag == format.kPCM) mAC3Bursts = AC3Bursts::Find(*mDataSource, mDataOffset);
  if (mAC3Bursts) SetDataFormat(mAC3Bursts->Format());
}

/// Lists all frames, as there is no index. Those of one size need no list.
void WAVEAudioFile::ParseMPEGData() {
  FrameWindow data(*mDataSource, mDataOffset + GetNumBytes());
  MPEGFrameFinder finder(data);
  const MPEGFrame first = finder.FindFirstFrame(mDataOffset);
  auto packets = std::make_unique<CompressedPacketTable>(first.format.framesPerPacket);
  bool hasOneSize = first.position == mDataOffset;
  for (std::optional<MPEGFrame> frame = first; frame;) {
    packets->Append({frame->position - mDataOffset, 0, frame->frameSize});
    mMaximumPacketSize = std::max(mMaximumPacketSize, frame->frameSize);
    const SInt64 end = frame->End();
    frame = finder.FindNextFrame(first, end, packets->size());
    if (frame) hasOneSize &= frame->position == end && frame->frameSize == first.frameSize;
  }

  AudioStreamBasicDescription description = first.format;
  if (hasOneSize) description.bytesPerPacket = first.frameSize;
  SetDataFormat(description);
  if (hasOneSize) return;
  SetNumPackets(packets->size());
  mPacketTable = std::move(packets);
}

std::vector<UInt8> WAVEAudioFile::ReadFormatChunk() {
  constexpr UInt64 kLargestSize = 18 + UINT16_MAX;
  const ChunkInfo* chunk = GetChunkByID(kFormat);
  if (!chunk) Throw(kFileError_InvalidFile);
  return mDataSource->ReadBlock(chunk->DataOffset(), std::min(chunk->DataSize(), kLargestSize));
}

void WAVEAudioFile::InitializeDataSource(const AudioStreamBasicDescription& format, UInt32) {
  const auto chunk = MakeWAVEFormatChunk(format, 0);
  mFormatTag = chunk->formatTag;
  WriteNewFile(kWAVE, std::array{NewChunk{kFormat, chunk->Write()}});
}

void WAVEAudioFile::WriteFormat(const AudioStreamBasicDescription& format, UInt32 channelMask) {
  const auto chunk = MakeWAVEFormatChunk(format, channelMask);
  if (!chunk) Throw(kFileError_UnsupportedDataFormat);
  WriteFormatChunk(kFormat, chunk->Write());
  mFormatTag = chunk->formatTag;
  mChannelMask = channelMask;
}

void WAVEAudioFile::UpdateDataFormat(const AudioStreamBasicDescription& format) {
  CheckDataFormat(format);
  const bool hasSameChannels = format.channelsPerFrame == mDataFormat.channelsPerFrame;
  WriteFormat(format, hasSameChannels ? mChannelMask : 0);
  SetDataFormat(format);
}

AudioFileValueInfo WAVEAudioFile::GetMagicCookieDataSize() {
  if (mAC3Bursts) return {kAC3CookieSize, false};
  if (!NeedsWAVEMagicCookie(mFormatTag)) return ChunkyAudioFile::GetMagicCookieDataSize();
  return {static_cast<UInt32>(MakeWAVEMagicCookie(ReadFormatChunk()).size()), false};
}

void WAVEAudioFile::GetMagicCookieData(UInt32& ioSize, void* outData) {
  if (mAC3Bursts) return mAC3Bursts->GetMagicCookie(ioSize, outData);
  if (!NeedsWAVEMagicCookie(mFormatTag)) Throw(kFileError_BadPropertySize);
  GiveBytes(MakeWAVEMagicCookie(ReadFormatChunk()), ioSize, outData);
}

AudioFileValueInfo WAVEAudioFile::GetChannelLayoutSize() {
  if (!mAC3Bursts && mChannelMask == 0) {
    if (!CanWrite()) Throw(kFileError_InvalidChunk);
    return {0, true};
  }
  return {sizeof(AudioChannelLayout), true};
}

void WAVEAudioFile::GetChannelLayout(UInt32& ioSize, void* outLayout) {
  if (mAC3Bursts) return mAC3Bursts->GetChannelLayout(ioSize, outLayout);
  if (mChannelMask == 0) Throw(kFileError_InvalidChunk);
  AudioChannelLayout layout{};
  layout.layoutTag = AudioFormatProperty_LayoutTagForBitmap(mChannelMask);
  layout.channelBitmap = mChannelMask;
  GiveRecord(layout, ioSize, outLayout);
}

void WAVEAudioFile::SetChannelLayout(UInt32 size, const void* layoutBytes) {
  if (!IsWholeChannelLayout(layoutBytes, size)) Throw(kFileError_BadPropertySize);
  const auto& layout = *static_cast<const AudioChannelLayout*>(layoutBytes);
  const UInt32 channels = AudioFormatProperty_NumberOfChannelsForLayout(layout);
  const UInt32 bitmap = layout.layoutTag == kChannelLayoutTag_UseBitmap
                            ? layout.channelBitmap
                            : AudioFormatProperty_BitmapForLayoutTag(layout.layoutTag);
  if (channels != mDataFormat.channelsPerFrame || static_cast<UInt32>(std::popcount(bitmap)) != channels) {
    Throw(kParameterError);
  }
  WriteFormat(mDataFormat, bitmap);
}

AudioFileValueInfo WAVEAudioFile::GetMarkerListSize() {
  const ChunkInfo* cue = GetChunkByID(kCue);
  if (!cue || cue->DataSize() < sizeof(UInt32)) return {0, true};
  const std::vector<UInt8> count = mDataSource->ReadBlock(cue->DataOffset(), sizeof(UInt32));
  const UInt64 present = (cue->DataSize() - sizeof(UInt32)) / kCuePointSize;
  return {MarkerListSize(std::min<UInt64>(ByteReader(count).Le32(), present)), true};
}

void WAVEAudioFile::GetMarkerList(UInt32& ioSize, void* outList) {
  const ChunkInfo* cue = GetChunkByID(kCue);
  if (!cue) {
    ioSize = 0;
    return;
  }
  const std::vector<UInt8> cuePoints = ReadChunkData(*cue);
  const std::vector<UInt8> associatedData = GetListChunkData(kAssociatedData);
  const std::map<UInt32, QLRef> names = ReadCueNames(ReadList(associatedData));
  ByteReader reader(cuePoints);
  const UInt32 count = reader.Le32();
  const UInt64 present = reader.Remaining() / kCuePointSize;
  for (AudioFileMarker& marker : StartMarkerList(outList, ioSize, std::min<UInt64>(count, present))) {
    ByteReader point = reader.Sub(kCuePointSize);
    const UInt32 cueID = point.Le32();
    point.Seek(kCuePointSize - sizeof(UInt32));
    marker.framePosition = static_cast<SInt32>(point.Le32());
    marker.markerID = static_cast<SInt32>(cueID);
    if (const auto name = names.find(cueID); name != names.end()) marker.name = QLRetained<QLStringRef>(name->second);
  }
}

void WAVEAudioFile::SetMarkerList(UInt32 size, const void* list) {
  constexpr size_t kLongestName = 1024;
  const std::span<const AudioFileMarker> markers = MarkersOfList(list, size);
  ByteWriter cuePoints;
  std::map<UInt32, std::string> names;
  cuePoints.Le32(static_cast<UInt32>(markers.size()));
  for (const AudioFileMarker& marker : markers) {
    const auto cueID = static_cast<UInt32>(marker.markerID);
    const auto position = static_cast<UInt32>(SaturateTo<SInt32>(marker.framePosition));
    cuePoints.Le32(cueID);
    cuePoints.Le32(position);
    cuePoints.Be32(kData);
    cuePoints.Zeros(2 * sizeof(UInt32));  // starts of chunk and block
    cuePoints.Le32(position);
    char name[kLongestName];
    const auto hasNameIn = [&](QLStringEncoding encoding) {
      return marker.name && QLStringGetCString(marker.name, name, sizeof name, encoding);
    };
    if (hasNameIn(kWAVETextEncoding) || hasNameIn(kQLEncoding_UTF8)) names[cueID] = name;
  }
  AddUniqueChunk(kCue, cuePoints.Span());
  if (names.empty()) return;
  const std::vector<UInt8> associatedData = GetListChunkData(kAssociatedData);
  SetListChunkData(kAssociatedData, WriteCueNames(names, ReadList(associatedData)));
}

UInt32 WAVEAudioFile::FindListChunk(OSType formType) {
  UInt32 index = 0;
  for (const ChunkInfo& chunk : mChunks) {
    if (chunk.id != kList) continue;
    UInt8 form[sizeof formType];
    if (chunk.DataSize() >= sizeof form && mDataSource->ReadBytes(chunk.DataOffset(), form) == sizeof form &&
        LoadBig<OSType>(form) == formType) {
      break;
    }
    ++index;
  }
  return index;
}

std::vector<UInt8> WAVEAudioFile::GetListChunkData(OSType formType) {
  const ChunkInfo* list = GetChunkByID(kList, FindListChunk(formType));
  if (!list) return {};
  const UInt64 size = list->DataSize() - sizeof formType;
  std::vector<UInt8> data = mDataSource->ReadBlock(list->DataOffset() + sizeof formType, size);
  if (data.size() < size) Throw(-1);
  return data;
}

void WAVEAudioFile::SetListChunkData(OSType formType, ByteSpan data) {
  ByteWriter list;
  list.Be32(formType);
  list.Bytes(data);
  SetUserData(kList, FindListChunk(formType), static_cast<UInt32>(list.Size()), list.Data());
}

void WAVEAudioFile::GetInfoDictionary(HvQLDictionary& dictionary) {
  struct InfoText {
    OSType id;
    const char* key;
  };
  constexpr InfoText kInfoTexts[] = {
      {FourCC("ICOP"), InfoDictionaryKeys::sAFDictionary_Copyright},
      {FourCC("INAM"), InfoDictionaryKeys::sAFDictionary_Title},
      {FourCC("IART"), InfoDictionaryKeys::sAFDictionary_Artist},
      {FourCC("ICMT"), InfoDictionaryKeys::sAFDictionary_Comments},
      {FourCC("IGNR"), InfoDictionaryKeys::sAFDictionary_Genre},
      {FourCC("ISFT"), InfoDictionaryKeys::sAFDictionary_EncodingApplication},
  };
  const std::vector<UInt8> list = GetListChunkData(kInfo);
  const std::vector<ListItem> items = ReadList(list);
  for (const auto& [id, key] : kInfoTexts) {
    const auto item = std::ranges::find(items, id, &ListItem::id);
    if (item != items.end()) dictionary.AddString(key, CopyFileText(item->data, kWAVETextEncoding));
  }
  ChunkyAudioFile::GetInfoDictionary(dictionary);
}

constexpr UInt32 kUnknownDataSize = 0xFFFFFFFF;
constexpr size_t kFormatSize = 16;
constexpr size_t kExtensibleFormatSize = 40;

class WAVEAudioStream final : public ChunkStream {
 public:
  WAVEAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : ChunkStream(stream, fileType, {12, 8, true, kData, 0}) {}

 private:
  void ReadFileHeader(ByteReader& header) override;
  Chunk ReadChunkHeader(ByteReader& header) override;
  bool WantsChunk(UInt32 type) const override { return type == kFormat || type == FourCC("wave"); }
  void ReadChunk(UInt32 type, ByteSpan data) override;
  void BeginAudio(const Chunk& chunk, ByteReader& header) override;

  SInt64 mContainerEnd = 0;  // in the stream; 0 when it was not told
  std::vector<UInt8> mFormatChunk;
};

void WAVEAudioStream::ReadFileHeader(ByteReader& header) {
  const UInt32 container = header.Be32();
  const UInt32 size = header.Le32();
  if (container != kRIFF || header.Be32() != kWAVE) Throw(kFileStreamError_InvalidFile);
  if (size != 0) mContainerEnd = Input().Position() + 8 + size;
}

ChunkStream::Chunk WAVEAudioStream::ReadChunkHeader(ByteReader& header) {
  const UInt32 type = header.Be32();
  return {type, header.Le32()};
}

void WAVEAudioStream::ReadChunk(UInt32 type, ByteSpan data) {
  if (type == FourCC("wave")) {
    mMagicCookie.assign(data.begin(), data.end());
    Announce(kFileProperty_MagicCookie);
    return;
  }
  mFormatChunk.assign(data.begin(), data.end());
  const auto chunk = WAVEFormatChunkExtensible::Read(mFormatChunk);
  const size_t needed = chunk.formatTag == WAVEFormatChunkExtensible::kExtensible ? kExtensibleFormatSize : kFormatSize;
  if (data.size() < needed) Throw(kFileStreamError_InvalidFile);
  if (NeedsWAVEMagicCookie(chunk.formatTag)) {
    mMagicCookie = MakeWAVEMagicCookie(mFormatChunk);
    Announce(kFileProperty_MagicCookie);
  }
}

void WAVEAudioStream::BeginAudio(const Chunk& chunk, ByteReader&) {
  if (mFormatChunk.empty()) Throw(kFileStreamError_InvalidFile);
  FillDescriptionFromWAVEFormat(mDataFormat, mMagicCookie, WAVEFormatChunkExtensible::Read(mFormatChunk));
  if (mDataFormat.formatID == kFormatID_MP3) {
    // Its frames say the rest.
    Stream().SetNextParser(AudioFileFormatRegistry::Get(kFileType_MP3)->stream(Stream(), FileType()));
    return;
  }
  // Recorders that send as they record, or were interrupted, told no size.
  const SInt64 start = Input().Position();
  const bool isOpenEnded = chunk.size == 0 && (mContainerEnd == 0 || mContainerEnd == start);
  AnnounceAudio(isOpenEnded || chunk.size == kUnknownDataSize ? -1 : chunk.size, start);
}

AudioFileFormat::Match MatchWAVEFile(OSType, ByteSpan data) {
  if (data.size() < kRIFFHeaderSize) return AudioFileFormat::Match::kNo;
  const auto id = LoadBig<OSType>(data.data());
  const auto formType = LoadBig<OSType>(data.data() + ChunkInfo::kHeaderSize);
  const bool isThis = (id == kRIFF || id == kRF64) && formType == kWAVE;
  return isThis ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kNo;
}

std::vector<UInt32> ListWAVEFormatIDs(OSType) { return {kFormatID_LinearPCM, kFormatID_MuLaw, kFormatID_ALaw}; }

std::vector<AudioStreamBasicDescription> ListWAVEDescriptions(OSType, UInt32 formatID) {
  constexpr UInt32 kInteger = kStreamFormat_SignedInteger | kStreamFormat_Packed;
  constexpr UInt32 kFloat = kStreamFormat_Float | kStreamFormat_Packed;
  switch (formatID) {
    case kFormatID_LinearPCM:
      return {LinearPCMToList(kStreamFormat_Packed, 8),
              LinearPCMToList(kInteger, 16),
              LinearPCMToList(kInteger, 24),
              LinearPCMToList(kInteger, 32),
              LinearPCMToList(kFloat, 32),
              LinearPCMToList(kFloat, 64)};
    case kFormatID_ALaw:
    case kFormatID_MuLaw:
      return {CompressedFormatToList(formatID)};
    default:
      Throw(kFileError_UnsupportedDataFormat);
  }
}

constexpr const char* kWAVEExtensions[] = {"wav"};
constexpr const char* kWAVETypeIdentifiers[] = {"public.wave-audio"};
constexpr const char* kWAVEMIMETypes[] = {"audio/wav", "audio/wave", "audio/x-wav"};
constexpr UInt32 kWAVEKTCCodes[] = {kWAVE, FourCC(".WAV"), kRF64};

}  // namespace

extern const AudioFileFormat kWAVEFormat{
    .fileType = kFileType_WAVE,
    .names = {"WAVE", kWAVEExtensions, kWAVETypeIdentifiers, kWAVEMIMETypes, kWAVEKTCCodes},
    .match = MatchWAVEFile,
    .formatIDs = ListWAVEFormatIDs,
    .descriptions = ListWAVEDescriptions,
    .open = NewFile<WAVEAudioFile>,
    .create = NewFile<WAVEAudioFile>,
    .stream = NewStream<WAVEAudioStream>,
};
