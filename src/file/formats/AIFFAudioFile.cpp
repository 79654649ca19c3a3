#include <algorithm>
#include <cmath>

#include "Sonorix/AudioFormat.h"
#include "file/AudioFileFormat.h"
#include "file/DataFormats.h"
#include "file/InfoDictionary.h"
#include "file/formats/AC3Bursts.h"
#include "file/formats/AIFFCommonChunk.h"
#include "file/formats/ChunkyAudioFile.h"
#include "file/formats/MarkerList.h"
#include "file/stream/ChunkStream.h"
#include "id3/ID3MemoryParser.h"
#include "id3/ID3Objects.h"
#include "platform/Saturate.h"

namespace {

constexpr OSType kContainer = FourCC("FORM");
constexpr OSType kVersion = FourCC("FVER");
constexpr OSType kCommon = FourCC("COMM");
constexpr OSType kSoundData = FourCC("SSND");
constexpr OSType kCookie = FourCC("wave");
constexpr OSType kMarkers = FourCC("MARK");
constexpr OSType kComments = FourCC("COMT");
constexpr OSType kAnnotation = FourCC("ANNO");
constexpr OSType kChannelLayout = FourCC("CHAN");
constexpr OSType kTag = FourCC("ID3 ");

constexpr UInt32 kSoundDataHeaderSize = 16;
constexpr QLStringEncoding kAIFFTextEncoding = kQLEncoding_UTF8;

constexpr UInt32 kCompressedFormats[] = {kFormatID_MuLaw, kFormatID_ALaw, FourCC("ZEB3"),
                                         FourCC("ZEB6"),  kFormatID_IMA4, FourCC("QDMC"),
                                         FourCC("QDM2"),  FourCC("Qclp"), FourCC("agsm")};

struct MarkerInFile {
  SInt16 id;
  UInt32 position;
  ByteSpan name;
};

/// Those that are whole.
std::vector<MarkerInFile> ReadMarkers(ByteSpan chunk) {
  std::vector<MarkerInFile> markers;
  try {
    ByteReader reader(chunk);
    for (UInt16 left = reader.Be16(); left > 0; --left) {
      MarkerInFile marker{reader.Big<SInt16>(), reader.Be32(), {}};
      marker.name = reader.Bytes(reader.U8());
      markers.push_back(marker);
      if (marker.name.size() % 2 == 0 && !reader.AtEnd()) reader.Skip(1);
    }
  } catch (OSStatus) {
    // The chunk ends too early.
  }
  return markers;
}

/// The first comment, unless it belongs to a marker.
ByteSpan ReadComment(ByteSpan chunk) {
  constexpr size_t kHeaderSize = 10;
  if (chunk.size() <= kHeaderSize) return {};
  ByteReader reader(chunk);
  const UInt16 count = reader.Be16();
  reader.Skip(sizeof(UInt32));  // a time
  const UInt16 marker = reader.Be16();
  UInt32 length = reader.Be16();
  if (count == 0 || marker != 0) return {};
  if (length == 0) length = reader.U8();
  return reader.Bytes(std::min<size_t>(length, reader.Remaining()));
}

class AIFFAudioFile : public ChunkyAudioFile {
 public:
  explicit AIFFAudioFile(OSType fileType)
      : ChunkyAudioFile(fileType, {kContainer, kSoundData, kSoundDataHeaderSize, /*isBigEndian=*/true}) {}

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override;
  void OpenFromDataSource() override { ParseAudioFile(); }
  void InitializeDataSource(const AudioStreamBasicDescription& format, UInt32 flags) override;
  void UpdateDataFormat(const AudioStreamBasicDescription& format) override;
  void UpdateSize() override;

  AudioFileValueInfo GetMagicCookieDataSize() override;
  void GetMagicCookieData(UInt32& ioSize, void* outData) override;
  void SetMagicCookieData(UInt32 size, const void* data) override;
  AudioFileValueInfo GetMarkerListSize() override;
  void GetMarkerList(UInt32& ioSize, void* outList) override;
  void SetMarkerList(UInt32 size, const void* list) override;
  AudioFileValueInfo GetChannelLayoutSize() override;
  void GetChannelLayout(UInt32& ioSize, void* outLayout) override;
  void SetChannelLayout(UInt32 size, const void* layout) override { SetLayoutChunk(kChannelLayout, size, layout); }
  void GetInfoDictionary(HvQLDictionary& dictionary) override;
  QLRef GetLyrics() override;

  void ParseAudioFile();
  /// False when the file ends before its audio data does, perhaps within a packet.
  bool ParseChunks(const Container& container);

  bool IsAIFC() const { return mFileType == kFileType_AIFC; }
  UInt32 CountSampleFrames(UInt32 bytesPerSampleFrame);
  /// Empty without such a chunk.
  std::vector<UInt8> ReadFirstChunk(OSType id);

  std::optional<AC3Bursts> mAC3Bursts;
  UInt32 mBytesPerSampleFrame = 0;  // as the common chunk counts them; 0 where it counts packets
};

/// What the common chunk says of a data format.
AudioStreamBasicDescription FormatInFile(const AudioStreamBasicDescription& format) {
  if (format.formatID != AC3Bursts::kFormatID) return format;
  AudioStreamBasicDescription stereo =
      LinearPCMToList(kStreamFormat_SignedInteger | kStreamFormat_Packed | kStreamFormat_BigEndian, 16);
  stereo.sampleRate = format.sampleRate;
  stereo.channelsPerFrame = 2;
  stereo.bytesPerPacket = stereo.bytesPerFrame = 4;
  return stereo;
}

/// Whether a reader of the file will find the same samples.
bool CanTell(const AudioStreamBasicDescription& format) {
  AudioStreamBasicDescription told;
  FillDescriptionFromCommonChunk(MakeAIFFCommonChunk(format, 0), told, {});
  const UInt32 alignment = format.bitsPerChannel % 8 ? kStreamFormat_HighAligned : 0;
  const UInt32 different = format.formatFlags ^ told.formatFlags;
  return format.bytesPerPacket == told.bytesPerPacket && format.channelsPerFrame == told.channelsPerFrame &&
         !(different & (kStreamFormat_Float | kStreamFormat_SignedInteger | kStreamFormat_NonInterleaved | alignment));
}

bool AIFFAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) {
  if (format.formatID == AC3Bursts::kFormatID) return true;
  if (format.formatID != kFormatID_LinearPCM) {
    return IsAIFC() && std::ranges::find(kCompressedFormats, format.formatID) != std::end(kCompressedFormats);
  }
  const UInt32 flags = format.formatFlags;
  if (!IsAIFC() && (flags & kStreamFormat_Float || !(flags & kStreamFormat_SignedInteger))) return false;
  const bool isForWriting = CanWrite() || !IsOpen();
  return !isForWriting || ((flags & kStreamFormat_BigEndian || format.bitsPerChannel <= 8) && CanTell(format));
}

void AIFFAudioFile::ParseAudioFile() {
  const Container container = ReadContainer();
  if (container.id != kContainer) Throw(kFileError_InvalidFile);
  if (container.formType != mFileType) Throw(kParameterError);
  const bool isWhole = ParseChunks(container);

  const ChunkInfo* common = GetChunkByID(kCommon);
  const ChunkInfo* sound = GetChunkByID(kSoundData);
  if (!common || !sound) Throw(kFileError_InvalidFile);
  const std::vector<UInt8> soundHeader = mDataSource->ReadBlock(sound->DataOffset(), sizeof(UInt32));
  mDataOffset = sound->offset + kSoundDataHeaderSize + ByteReader(soundHeader, kFileError_InvalidFile).Be32();
  const SInt64 dataSize = sound->offset + static_cast<SInt64>(sound->size) - mDataOffset;
  // Audio that is written there would lie far behind the file.
  if (dataSize < 0 && CanWrite()) Throw(kFileError_InvalidFile);
  SetNumBytes(std::max<SInt64>(0, dataSize));

  const auto chunk = AIFF_ExtCommonChunk::Read(ReadChunkData(*common), IsAIFC());
  AudioStreamBasicDescription format;
  // Without a decoder there is nobody to complete a compressed format. The rest of the file can be read all the same.
  FillDescriptionFromCommonChunk(chunk, format, ReadFirstChunk(kCookie));
  const bool isLittleEndian = format.formatID == kFormatID_LinearPCM && !(format.formatFlags & kStreamFormat_BigEndian);
  if (CanWrite() && isLittleEndian && format.bitsPerChannel > 8) Throw(kFileError_Permissions);
  SetNumPackets(chunk.sampleFrames);
  SetDataFormat(format);
  mBytesPerSampleFrame = format.bytesPerPacket;
  if (!isWhole && format.bytesPerPacket != 0) SetNumBytes(GetNumPackets() * format.bytesPerPacket);

  if (format.formatID == kFormatID_LinearPCM) mAC3Bursts = AC3Bursts::Find(*mDataSource, mDataOffset);
  if (mAC3Bursts) SetDataFormat(mAC3Bursts->Format());
}

bool AIFFAudioFile::ParseChunks(const Container& container) {
  const SInt64 fileSize = std::min(mDataSource->GetSize(), DataSource::kUnknownSize - 1);
  const SInt64 end = std::min(fileSize, mChunks.front().End());
  bool isWhole = true;
  for (SInt64 position = container.firstChunk; position < end;) {
    std::optional<ChunkInfo> chunk = ReadChunkHeader(position);
    // Some writers leave out the byte that makes the size of a chunk even.
    const bool isLate = chunk && mChunks.back().size % 2 && (chunk->id & 0xFF) < ' ' && mChunks.size() > 1;
    if (isLate) chunk = ReadChunkHeader(position - 1);
    if (!chunk) break;
    if (chunk->id == kSoundData && ClaimUnfinishedSoundData(*chunk, fileSize)) isWhole = false;
    // A container may be shorter than its audio data: whoever wrote it was interrupted.
    const SInt64 present = (chunk->id == kSoundData ? fileSize : end) - chunk->offset;
    if (static_cast<SInt64>(chunk->size) > present) {
      if (chunk->id != kSoundData || present < kSoundDataHeaderSize) break;
      chunk->size = static_cast<UInt64>(present);
      isWhole = false;
    }
    if (chunk->id != kSoundData && !IsThere(*chunk)) break;
    mChunks.push_back(*chunk);
    position = chunk->End();
  }
  mIsOptimized = mChunks.back().id == kSoundData;
  return isWhole;
}

std::vector<UInt8> AIFFAudioFile::ReadFirstChunk(OSType id) {
  const ChunkInfo* chunk = GetChunkByID(id);
  return chunk ? ReadChunkData(*chunk) : std::vector<UInt8>();
}

void AIFFAudioFile::InitializeDataSource(const AudioStreamBasicDescription& format, UInt32) {
  constexpr UInt8 kVersionOfAIFC[] = {0xA2, 0x80, 0x51, 0x40};
  const AudioStreamBasicDescription inFile = FormatInFile(format);
  mBytesPerSampleFrame = inFile.bytesPerPacket;
  const std::vector<UInt8> common = MakeAIFFCommonChunk(inFile, 0).Write(IsAIFC());
  const NewChunk chunks[] = {{kVersion, kVersionOfAIFC}, {kCommon, common}};
  WriteNewFile(mFileType, std::span(chunks).subspan(IsAIFC() ? 0 : 1));
}

UInt32 AIFFAudioFile::CountSampleFrames(UInt32 bytesPerSampleFrame) {
  const SInt64 count = bytesPerSampleFrame != 0 ? GetNumBytes() / bytesPerSampleFrame : GetNumPackets();
  return static_cast<UInt32>(std::min<SInt64>(count, UINT32_MAX));
}

void AIFFAudioFile::UpdateDataFormat(const AudioStreamBasicDescription& format) {
  CheckDataFormat(format);
  const AudioStreamBasicDescription inFile = FormatInFile(format);
  const UInt32 sampleFrames = CountSampleFrames(inFile.bytesPerPacket);
  WriteFormatChunk(kCommon, MakeAIFFCommonChunk(inFile, sampleFrames).Write(IsAIFC()));
  mBytesPerSampleFrame = inFile.bytesPerPacket;
  SetDataFormat(format);
}

void AIFFAudioFile::UpdateSize() {
  UpdateChunkSizes();
  ByteWriter count;
  count.Be32(CountSampleFrames(mBytesPerSampleFrame));
  constexpr UInt32 kOffset = AIFF_ExtCommonChunk::kSampleFramesOffset;
  const ChunkInfo* common = GetChunkByID(kCommon);
  // An application may have taken the chunk away or put its own in the place.
  if (!common || common->DataSize() < kOffset + count.Size()) return;
  mDataSource->WriteBytes(common->DataOffset() + kOffset, count.Span());
}

AudioFileValueInfo AIFFAudioFile::GetMagicCookieDataSize() {
  if (mAC3Bursts) return {kAC3CookieSize, false};
  return {GetChunkByID(kCookie) ? GetUserDataSize(kCookie, 0) : 0, true};
}

void AIFFAudioFile::GetMagicCookieData(UInt32& ioSize, void* outData) {
  if (mAC3Bursts) return mAC3Bursts->GetMagicCookie(ioSize, outData);
  GetWholeChunk(kCookie, ioSize, outData);
}

void AIFFAudioFile::SetMagicCookieData(UInt32 size, const void* data) {
  AddUniqueChunk(kCookie, {static_cast<const UInt8*>(data), size});
  AudioStreamBasicDescription format = mDataFormat;
  UInt32 formatSize = sizeof format;
  ThrowIfError(AudioFormatGetProperty(kFormatProperty_FormatInfo, size, data, &formatSize, &format));
  UpdateDataFormat(format);
}

AudioFileValueInfo AIFFAudioFile::GetChannelLayoutSize() {
  if (mAC3Bursts) return {sizeof(AudioChannelLayout), true};
  return GetLayoutChunkSize(kChannelLayout);
}

void AIFFAudioFile::GetChannelLayout(UInt32& ioSize, void* outLayout) {
  if (mAC3Bursts) return mAC3Bursts->GetChannelLayout(ioSize, outLayout);
  GetLayoutChunk(kChannelLayout, ioSize, outLayout);
}

AudioFileValueInfo AIFFAudioFile::GetMarkerListSize() {
  if (!GetChunkByID(kMarkers)) return {0, true};
  return {MarkerListSize(ReadMarkers(ReadFirstChunk(kMarkers)).size()), true};
}

void AIFFAudioFile::GetMarkerList(UInt32& ioSize, void* outList) {
  if (!GetChunkByID(kMarkers)) {
    ioSize = 0;
    return;
  }
  const std::vector<UInt8> chunk = ReadFirstChunk(kMarkers);
  const std::vector<MarkerInFile> inFile = ReadMarkers(chunk);
  const std::span<AudioFileMarker> markers = StartMarkerList(outList, ioSize, inFile.size());
  for (size_t i = 0; i < markers.size(); ++i) {
    markers[i].markerID = inFile[i].id;
    markers[i].framePosition = inFile[i].position;
    markers[i].name = CopyFileText(inFile[i].name, kAIFFTextEncoding).Release<QLStringRef>();
  }
  ioSize = std::min(ioSize, MarkerListSize(markers.size()));
}

void AIFFAudioFile::SetMarkerList(UInt32 size, const void* list) {
  const std::span<const AudioFileMarker> markers = MarkersOfList(list, size);
  if (markers.size() > UINT16_MAX) Throw(kFileError_TooBig);
  ByteWriter chunk;
  chunk.Be16(static_cast<UInt16>(markers.size()));
  for (const AudioFileMarker& marker : markers) {
    UInt8 name[UINT8_MAX] = {'?'};
    size_t length = 0;
    QLStringGetBytes(marker.name, kAIFFTextEncoding, 0, name, sizeof name, &length);
    length = std::max<size_t>(length, 1);
    chunk.Be16(static_cast<UInt16>(marker.markerID));
    chunk.Be32(SaturateTo<UInt32>(std::round(marker.framePosition)));
    chunk.U8(static_cast<UInt8>(length));
    chunk.Bytes(name, length);
    chunk.Zeros(chunk.Size() % 2);
  }
  AddUniqueChunk(kMarkers, chunk.Span());
}

void AIFFAudioFile::GetInfoDictionary(HvQLDictionary& dictionary) {
  struct TextChunk {
    OSType id;
    const char* key;
  };
  constexpr TextChunk kTextChunks[] = {
      {FourCC("NAME"), InfoDictionaryKeys::sAFDictionary_Title},
      {FourCC("AUTH"), InfoDictionaryKeys::sAFDictionary_Artist},
      {FourCC("(c) "), InfoDictionaryKeys::sAFDictionary_Copyright},
  };
  for (const auto& [id, key] : kTextChunks) {
    dictionary.AddString(key, CopyFileText(ReadFirstChunk(id), kAIFFTextEncoding));
  }
  AppendCommentStringToDictionary(dictionary, CopyFileText(ReadFirstChunk(kAnnotation), kAIFFTextEncoding));
  const std::vector<UInt8> comments = ReadFirstChunk(kComments);
  AppendCommentStringToDictionary(dictionary, CopyFileText(ReadComment(comments), kAIFFTextEncoding));
  const std::vector<UInt8> tag = ReadFirstChunk(kTag);
  FillInfoDictionaryFromID3Parser(dictionary, ID3MemoryParser(tag));
  ChunkyAudioFile::GetInfoDictionary(dictionary);
}

QLRef AIFFAudioFile::GetLyrics() {
  const std::vector<UInt8> tag = ReadFirstChunk(kTag);
  const ID3MemoryParser parser(tag);
  ID3FrameInfo frame;
  QLTypeRef data = nullptr;
  QLStringRef text = nullptr;
  if (!parser.Get(kID3ParserProperty_FrameInfo, frame, ID3FrameSpecifier{FourCC("USLT"), 0}) ||
      !parser.Get(kID3ParserProperty_FrameData, data, frame.offset)) {
    Throw(kFileError_InvalidChunk);
  }
  const QLRef lyrics = QLRef::Adopt(data);
  if (!HvDictionary(lyrics).GetString("text", text)) Throw(kFileError_InvalidChunk);
  return QLRef::Retain(text);
}

/// AIFF and AIFC.
class AIFFAudioStream final : public ChunkStream {
 public:
  AIFFAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : ChunkStream(stream, fileType, {12, 8, true, kSoundData, 8}) {}

 private:
  void ReadFileHeader(ByteReader& header) override;
  Chunk ReadChunkHeader(ByteReader& header) override;
  bool WantsChunk(UInt32 type) const override;
  void ReadChunk(UInt32 type, ByteSpan data) override;
  void BeginAudio(const Chunk& chunk, ByteReader& header) override;

  bool mIsAIFC = false;
  std::optional<AIFF_ExtCommonChunk> mCommon;
};

void AIFFAudioStream::ReadFileHeader(ByteReader& header) {
  const UInt32 container = header.Be32();
  header.Skip(4);
  const UInt32 form = header.Be32();
  mIsAIFC = form == kFileType_AIFC;
  if (container != kContainer || (!mIsAIFC && form != kFileType_AIFF)) Throw(kFileStreamError_InvalidFile);
}

ChunkStream::Chunk AIFFAudioStream::ReadChunkHeader(ByteReader& header) {
  const UInt32 type = header.Be32();
  return {type, header.Be32()};
}

bool AIFFAudioStream::WantsChunk(UInt32 type) const {
  return type == kCommon || type == kChannelLayout || type == kCookie;
}

void AIFFAudioStream::ReadChunk(UInt32 type, ByteSpan data) {
  if (type == kCommon) {
    mCommon = AIFF_ExtCommonChunk::Read(data, mIsAIFC);
    if (mCommon->channels <= 0) Throw(kFileStreamError_InvalidFile);
  } else if (type == kChannelLayout) {
    TakeChannelLayout(data);
  } else {
    mMagicCookie.assign(data.begin(), data.end());
    Announce(kFileProperty_MagicCookie);
  }
}

void AIFFAudioStream::BeginAudio(const Chunk& chunk, ByteReader& header) {
  if (!mCommon) Throw(kFileStreamError_NotOptimized);
  const UInt32 offset = header.Be32();
  const SInt64 numBytes = chunk.size - static_cast<SInt64>(header.Size()) - offset;
  if (numBytes < 0) Throw(kFileStreamError_InvalidFile);
  FillDescriptionFromCommonChunk(*mCommon, mDataFormat, mMagicCookie);
  AnnounceAudio(numBytes, Input().Position() + offset);
}

constexpr const char* kAIFFExtensions[] = {"aiff", "aif"};
constexpr const char* kAIFCExtensions[] = {"aifc", "aiff", "aif"};
constexpr const char* kAIFFTypeIdentifiers[] = {"public.aiff-audio"};
constexpr const char* kAIFCTypeIdentifiers[] = {"public.aifc-audio"};
constexpr const char* kAIFFMIMETypes[] = {"audio/aiff", "audio/x-aiff"};
constexpr UInt32 kAIFFCodes[] = {kFileType_AIFF};
constexpr UInt32 kAIFCCodes[] = {kFileType_AIFC};

constexpr UInt32 kBigInteger = kStreamFormat_SignedInteger | kStreamFormat_BigEndian | kStreamFormat_Packed;
constexpr UInt32 kBigFloat = kStreamFormat_Float | kStreamFormat_BigEndian | kStreamFormat_Packed;
constexpr UInt32 kBigUnsigned = kStreamFormat_BigEndian | kStreamFormat_Packed;

AudioFileFormat::Match MatchAIFFFile(OSType fileType, ByteSpan data) {
  constexpr size_t kFormTypeOffset = 8;
  const bool isThis = data.size() >= kFormTypeOffset + sizeof(OSType) && LoadBig<OSType>(data.data()) == kContainer &&
                      LoadBig<OSType>(&data[kFormTypeOffset]) == fileType;
  return isThis ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kNo;
}

std::vector<UInt32> ListAIFFFormatIDs(OSType fileType) {
  std::vector<UInt32> formatIDs = {kFormatID_LinearPCM};
  if (fileType == kFileType_AIFC) {
    formatIDs.insert(formatIDs.end(), std::begin(kCompressedFormats), std::end(kCompressedFormats));
  }
  return formatIDs;
}

std::vector<AudioStreamBasicDescription> ListAIFFDescriptions(OSType fileType, UInt32 formatID) {
  switch (formatID) {
    case kFormatID_LinearPCM: {
      std::vector<AudioStreamBasicDescription> descriptions;
      for (const UInt32 bits : {8, 16, 24, 32}) descriptions.push_back(LinearPCMToList(kBigInteger, bits));
      if (fileType != kFileType_AIFC) return descriptions;
      for (const UInt32 bits : {32, 64}) descriptions.push_back(LinearPCMToList(kBigFloat, bits));
      descriptions.push_back(LinearPCMToList(kBigUnsigned, 8));
      return descriptions;
    }
    case kFormatID_MuLaw:
    case kFormatID_ALaw:
    case kFormatID_IMA4:
      if (fileType == kFileType_AIFC) return {CompressedFormatToList(formatID)};
      break;
  }
  return FormatToList(ListAIFFFormatIDs(fileType), formatID);
}

constexpr AudioFileFormat MakeAIFFFormat(OSType fileType, const AudioFileTypeNames& names) {
  return {.fileType = fileType,
          .names = names,
          .match = MatchAIFFFile,
          .formatIDs = ListAIFFFormatIDs,
          .descriptions = ListAIFFDescriptions,
          .open = NewFile<AIFFAudioFile>,
          .create = NewFile<AIFFAudioFile>,
          .stream = NewStream<AIFFAudioStream>};
}

}  // namespace

extern const AudioFileFormat kAIFFFormat =
    MakeAIFFFormat(kFileType_AIFF, {"AIFF", kAIFFExtensions, kAIFFTypeIdentifiers, kAIFFMIMETypes, kAIFFCodes});
/// The same files with more data formats.
extern const AudioFileFormat kAIFCFormat =
    MakeAIFFFormat(kFileType_AIFC, {"AIFC", kAIFCExtensions, kAIFCTypeIdentifiers, kAIFFMIMETypes, kAIFCCodes});
