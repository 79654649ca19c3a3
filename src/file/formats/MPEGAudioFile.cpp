#include <cmath>
#include <string>

#include "bitstreams/MPEGPacketParser.h"
#include "file/AudioFileFormat.h"
#include "file/ID3FileTag.h"
#include "file/VBRHeaders.h"
#include "file/formats/FrameFile.h"
#include "file/formats/MPEGFrameFinder.h"
#include "file/stream/FrameStream.h"
#include "id3/ID3TagBase.h"
#include "platform/Saturate.h"
#include "utility/ByteWriter.h"

namespace {

constexpr UInt32 kWaveLayer3 = FourCC("ms\0\x55");
constexpr SInt64 kPacketsForEstimate = 5;

UInt32 LayerOf(OSType fileType) { return fileType - FourCC("MPG0"); }
UInt32 FormatOfLayer(UInt32 layer) { return FourCC(".mp0") + layer; }

std::string TextOf(const QLRef& dictionary, const char* key) {
  QLStringRef string = nullptr;
  if (!dictionary || !HvDictionary(dictionary).GetString(key, string)) return {};
  char text[128];
  UInt32 size = sizeof text;
  HvQLString::GetCString(string, text, size, kQLEncoding_Latin1);
  return text;
}

class MPEGAudioFile : public FrameFile {
 public:
  using FrameFile::FrameFile;

  const AudioFileProperty* FindProperty(UInt32 id) override;
  SInt64 GetNumPackets() override;
  UInt32 GetPacketSizeUpperBound() override { return mPacketSizeUpperBound; }
  Float64 GetEstimatedDuration() override;
  void GetInfoDictionary(HvQLDictionary& dictionary) override;
  QLRef GetLyrics() override;
  void WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                    UInt32& ioPackets, const void* buffer) override;

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override;
  void OpenFromDataSource() override;
  void InitializeDataSource(const AudioStreamBasicDescription&, UInt32) override {}
  void UpdateSize() override;
  std::optional<Packet> FindPacket(FrameWindow& file, SInt64 position) override;

  void SetKind(const MPEGPacketDesc& frame);
  bool HasOtherStreamBehind(FrameWindow& file, const MPEGFrame& first);
  void ReadTrailingTag();
  void ReadGaplessComment();
  void ReadInformationFrame(const MPEGFrame& frame, ByteSpan bytes);
  void WriteInformationFrame(ByteSpan firstPacket);
  void UpdateInformationFrame();

  UInt32 GetAverageBitRate();
  AudioFilePacketTableInfo GetPacketTableInfo();
  AudioFileValueInfo GetTagInfo();
  std::vector<UInt8> GetTag();
  void SetTag(ByteSpan tag);

  MPEGPacketDesc mKind = {};  // what all frames have in common
  UInt32 mPacketSizeUpperBound = 1448;
  std::unique_ptr<ID3FileTag> mTag;
  /// The tag of version 1 behind the audio. It stays behind it when audio is added.
  std::vector<UInt8> mTrailingTag;
  std::optional<Buffer_DataSource> mTrailingTagSource;

  /// The first frame of many files does not sound but tells how long the stream is.
  struct InformationFrame {
    UInt32 size = 0;         // 0: there is none
    SInt64 tagPosition = 0;  // of "Xing" or "Info" in the file
    UInt32 flags = 0;        // of XingHeader
    SInt64 packets = 0;      // 0: not told
    UInt32 bitRate = 0;      // the same
    SInt64 end = 0;          // of the stream in the file; the same
  };
  InformationFrame mInformation;
  AudioFilePacketTableInfo mPacketTableInfo = {-1, 0, 0};

  // Of the frames that were found.
  UInt64 mFoundKilobits = 0;
  UInt64 mFoundFrames = 0;
};

const AudioFileProperty* MPEGAudioFile::FindProperty(UInt32 id) {
  using Self = MPEGAudioFile;
  static constexpr AudioFileProperty kProperties[] = {
      Property<&Self::GetAverageBitRate>(kFileProperty_BitRate),
      Property<&Self::GetPacketTableInfo>(kFileProperty_PacketTableInfo, {.room = PropertyRoom::kEnough}),
      Property<&Self::GetTag, &Self::SetTag, &Self::GetTagInfo>(kFileProperty_ID3Tag, {.room = PropertyRoom::kEnough}),
  };
  const AudioFileProperty* property = ::FindProperty(kProperties, id);
  return property ? property : AudioFileObject::FindProperty(id);
}

/// A file that exists may hold another layer than its name says.
bool MPEGAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) {
  const UInt32 layer = mKind.layer ? mKind.layer : LayerOf(mFileType);
  return format.formatID == FormatOfLayer(layer) || format.formatID == kWaveLayer3;
}

void MPEGAudioFile::SetKind(const MPEGPacketDesc& frame) {
  mKind = frame;
  mPacketSizeUpperBound = frame.maximumFrameSize + 8;
}

void MPEGAudioFile::OpenFromDataSource() {
  ReadTrailingTag();
  mTag = ID3FileTag::Open(*mDataSource, 0);
  if (!mTag && mTrailingTagSource) mTag = ID3FileTag::Open(*mTrailingTagSource, 0);

  FrameWindow file(*mDataSource, mDataSource->GetSize() - static_cast<SInt64>(mTrailingTag.size()));
  MPEGFrameFinder finder(file);
  const MPEGFrame first = finder.FindFirstFrame(EndOfID3Tags(*mDataSource));
  SetKind(first);
  SetDataFormat(first.format);
  mDataOffset = first.position;

  ReadGaplessComment();
  const ByteSpan bytes = file.BytesAt(first.position, first.frameSize);
  if (bytes.size() < first.frameSize) Throw(kFileError_InvalidFile);
  ReadInformationFrame(first, bytes.first(first.frameSize));
  if (mInformation.packets > 0) {
    const auto next = finder.FindNextFrame(first, first.End(), 0);
    if (!next) Throw(kFileError_InvalidFile);
    mDataOffset = next->position;
    if (HasOtherStreamBehind(file, first)) {
      mInformation.packets = mInformation.bitRate = 0;
      mPacketTableInfo = {-1, 0, 0};
    }
  }
  SetNumBytes(file.End() - mDataOffset);
}

/// Files are joined by simply appending them. Then the first one's information does not tell of the others.
bool MPEGAudioFile::HasOtherStreamBehind(FrameWindow& file, const MPEGFrame& first) {
  if (mInformation.end == 0 || file.End() == DataSource::kUnknownSize) return false;
  return MPEGFrameFinder(file).HasStream(first, EndOfTags(file, mInformation.end, file.End()));
}

void MPEGAudioFile::ReadTrailingTag() {
  const SInt64 size = mDataSource->GetSize();
  if (size < kID3V1TagSize || size == DataSource::kUnknownSize) return;
  std::vector<UInt8> tag = mDataSource->ReadBlock(size - kID3V1TagSize, kID3V1TagSize);
  if (tag.size() < kID3V1TagSize || !IsV1Tag(tag.data())) return;
  mTrailingTag = std::move(tag);
  mTrailingTagSource.emplace(mTrailingTag);
}

void MPEGAudioFile::ReadGaplessComment() {
  constexpr size_t kUnusedField = 9;
  for (UInt32 i = 0; mTag && i < kMostID3Comments; ++i) {
    const QLRef comment = mTag->CopyFrame(FourCC("COMM"), i);
    if (!comment) return;
    if (TextOf(comment, "identifier") != "OrbxSMPB") continue;
    const std::string text = TextOf(comment, "text");
    if (text.size() > kUnusedField) {
      ParseOrbixaSMPBData(&text[kUnusedField], static_cast<UInt32>(text.size() - kUnusedField), &mPacketTableInfo);
    }
    return;
  }
}

void MPEGAudioFile::ReadInformationFrame(const MPEGFrame& frame, ByteSpan bytes) {
  const auto size = static_cast<UInt32>(bytes.size());
  const Float64 packetsPerSecond = frame.format.sampleRate / frame.format.framesPerPacket;
  SInt64 packets = 0;
  SInt64 audioBytes = 0;
  XingHeader header = {};
  bool isLAME = false;
  VBRInfo info;
  if (GetMetaHeader(header, bytes.data(), size, &isLAME)) {
    audioBytes = SInt64{header.bytes} - frame.frameSize;
    packets = std::max(header.frames, header.constantFrames);
    if (packets == 0 && audioBytes > 0) {
      // Whole frames of one bit rate, which differ by a byte at most.
      packets = std::llround(static_cast<Float64>(audioBytes) * 8 / frame.bitRate * packetsPerSecond);
    }
  } else if (ParseVBRIPacket(bytes.data(), size, &info)) {
    audioBytes = SInt64{info.bytes} - frame.frameSize;
    packets = SInt64{info.frames} - 1;  // without this one
  }
  if (packets <= 0) return;

  mInformation = {frame.frameSize, 0, header.flags, packets, 0, 0};
  if (header.flags != 0) mInformation.tagPosition = frame.position + header.tagOffset;
  if (audioBytes > 0) {
    mInformation.end = frame.End() + audioBytes;
    const Float64 seconds = static_cast<Float64>(packets) / packetsPerSecond;
    const Float64 kilobits = static_cast<Float64>(audioBytes) * 8 / seconds / 1000;
    mInformation.bitRate = SaturateTo<UInt32>(header.frames > 0 ? kilobits : std::round(kilobits)) * 1000;
  }
  AudioFilePacketTableInfo silence;
  if (mPacketTableInfo.validFrames < 0 && isLAME &&
      GetPacketTableInfoFromLameTag(bytes.data(), size, header.tagOffset, silence)) {
    silence.validFrames = packets * frame.format.framesPerPacket - silence.primingFrames - silence.remainderFrames;
    if (silence.validFrames >= 0) mPacketTableInfo = silence;
  }
}

std::optional<FrameFile::Packet> MPEGAudioFile::FindPacket(FrameWindow& file, SInt64 position) {
  const auto frame = MPEGFrameFinder(file).FindNextFrame(mKind, position, CountListedPackets());
  if (!frame) return std::nullopt;
  mFoundKilobits += frame->bitRateInKilobits;
  ++mFoundFrames;
  return Packet{frame->position, frame->frameSize};
}

SInt64 MPEGAudioFile::GetNumPackets() {
  return mInformation.packets > 0 && !HasAllPackets() ? mInformation.packets : FrameFile::GetNumPackets();
}

UInt32 MPEGAudioFile::GetAverageBitRate() {
  if (mInformation.bitRate > 0 && !HasAllPackets()) return mInformation.bitRate;
  TryToListPackets(kPacketsForEstimate);
  return mFoundFrames > 0 ? static_cast<UInt32>(mFoundKilobits * 1000 / mFoundFrames) : GetBitRate();
}

Float64 MPEGAudioFile::GetEstimatedDuration() {
  if (mInformation.packets == 0) TryToListPackets(kPacketsForEstimate);
  if (mInformation.packets > 0 || HasAllPackets()) return AudioFileObject::GetEstimatedDuration();
  const UInt32 bitRate = GetAverageBitRate();
  return bitRate > 0 ? static_cast<Float64>(GetNumBytes()) * 8 / bitRate : 0;
}

AudioFilePacketTableInfo MPEGAudioFile::GetPacketTableInfo() {
  if (mPacketTableInfo.validFrames < 0) Throw(kFileError_InvalidChunk);
  return mPacketTableInfo;
}

void MPEGAudioFile::GetInfoDictionary(HvQLDictionary& dictionary) {
  if (mTag) FillInfoDictionaryFromID3Parser(dictionary, mTag->Parser());
  AudioFileObject::GetInfoDictionary(dictionary);
}

QLRef MPEGAudioFile::GetLyrics() {
  const QLRef lyrics = mTag ? mTag->CopyFrame(FourCC("USLT")) : QLRef();
  QLStringRef text = nullptr;
  if (!lyrics || !HvDictionary(lyrics).GetString("text", text)) Throw(kFileError_InvalidChunk);
  return QLRef::Retain(text);
}

AudioFileValueInfo MPEGAudioFile::GetTagInfo() {
  return {mTag ? mTag->Size() : 0, CanWrite() && mDataSource->GetSize() == 0};
}

std::vector<UInt8> MPEGAudioFile::GetTag() {
  if (!mTag) Throw(kFileError_Unspecified);
  return mTag->Read();
}

void MPEGAudioFile::SetTag(ByteSpan tag) {
  const bool isTag = tag.size() >= ID3TagBase::kTagHeaderSize && ID3TagBase(tag.data()).Init();
  if (!isTag || !GetTagInfo().writable) Throw(kFileError_Unspecified);
  mDataSource->WriteBytes(0, tag);
  mTag = ID3FileTag::Open(*mDataSource, 0);
  mDataOffset = static_cast<SInt64>(tag.size());
}

void MPEGAudioFile::WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                 SInt64 start, UInt32& ioPackets, const void* buffer) {
  if (start == 0 && ioPackets > 0 && buffer && mInformation.size == 0 && GetNumPackets() == 0) {
    const ByteSpan given(static_cast<const UInt8*>(buffer), bytes);
    const UInt32 count = std::exchange(ioPackets, 0);
    if (HasConstantPackets()) {
      WriteInformationFrame(given.first(std::min(bytes, mDataFormat.bytesPerPacket)));
    } else {
      const AudioStreamPacketDescription first = CheckNewPackets(bytes, descriptions, start, count, buffer)[0];
      WriteInformationFrame(given.subspan(first.startOffset, first.dataByteSize));
    }
    ioPackets = count;
  }
  FrameFile::WritePackets(useCache, bytes, descriptions, start, ioPackets, buffer);
}

/// Keeps room for what is known when the file is complete.
void MPEGAudioFile::WriteInformationFrame(ByteSpan firstPacket) {
  const auto size = static_cast<UInt32>(firstPacket.size());
  const MPEGPacketParser parser(firstPacket.data(), size);
  if (!parser.IsValid()) return;
  SetKind(parser.Desc());
  if (mKind.layer != 3) return;  // players would take it for sound
  XingHeader header = {};
  GetMetaHeader(header, firstPacket.data(), size);
  if (header.tagOffset == 0) return;

  constexpr size_t kCopiedBytes = 8;
  ByteWriter frame;
  frame.Bytes(firstPacket.first(kCopiedBytes));
  frame.Zeros(header.tagOffset - kCopiedBytes);
  frame.Bytes(HasConstantPackets() ? "Info" : "Xing", 4);
  frame.Zeros(size - frame.Size());
  mDataSource->WriteBytes(mDataOffset, frame.Span());
  mInformation.size = size;
  mInformation.tagPosition = mDataOffset + header.tagOffset;
  mDataOffset += size;
}

void MPEGAudioFile::UpdateInformationFrame() {
  constexpr UInt32 kCounts = XingHeader::kHasFrames | XingHeader::kHasBytes;
  if (mInformation.tagPosition == 0) return;
  const auto packets = ClipTo<UInt32>(GetNumPackets());
  const auto bytes = ClipTo<UInt32>(GetNumBytes() + mInformation.size);
  ByteWriter fields;
  if (mInformation.flags & ~kCounts) {
    // Another program told more than the counts: that stays.
    if (mInformation.flags & XingHeader::kHasFrames) fields.Be32(packets);
    if (mInformation.flags & XingHeader::kHasBytes) fields.Be32(bytes);
    mDataSource->WriteBytes(mInformation.tagPosition + 8, fields.Span());
  } else if (GetNumPackets() * mMaximumPacketSize == GetNumBytes()) {
    fields.Bytes("Info", 4);
    for (const UInt32 field : {UInt32{XingHeader::kHasBytes}, bytes, 0u}) fields.Be32(field);
    mDataSource->WriteBytes(mInformation.tagPosition, fields.Span());
  } else {
    fields.Bytes("Xing", 4);
    for (const UInt32 field : {kCounts, packets, bytes}) fields.Be32(field);
    mDataSource->WriteBytes(mInformation.tagPosition, fields.Span());
  }
}

void MPEGAudioFile::UpdateSize() {
  UpdateInformationFrame();
  const SInt64 end = mDataOffset + GetNumBytes();
  mDataSource->WriteBytes(end, mTrailingTag);
  SetFileSize(end + static_cast<SInt64>(mTrailingTag.size()));
}

struct StreamLength {
  UInt32 packets = 0;  // 0 when unknown
  UInt32 bytes = 0;
};

/// "Xing" and "VBRI" headers count the frame that they lie in.
UInt32 WithoutInformationFrame(UInt32 frames) { return frames > 1 ? frames - 1 : 0; }

/// What the frame tells of the stream's length; nothing when it is an ordinary frame.
std::optional<StreamLength> ReadStreamLength(ByteSpan frame) {
  const auto size = static_cast<UInt32>(frame.size());
  VBRInfo info = {};
  if (ParseVBRIPacket(frame.data(), size, &info)) return StreamLength{WithoutInformationFrame(info.frames), info.bytes};
  XingHeader header = {};
  if (!GetMetaHeader(header, frame.data(), size)) return std::nullopt;
  return StreamLength{std::max(WithoutInformationFrame(header.frames), header.constantFrames), header.bytes};
}

/// MPEG audio of any layer.
class MP3AudioStream final : public FrameStream {
 public:
  MP3AudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : FrameStream(stream, fileType, {.headerSize = 4, .followers = 2, .canChangeFormat = true}) {}

 private:
  bool ReadHeader(ByteSpan bytes, Frame& frame) override;
  /// The first frame of many streams tells their length instead of sounding.
  bool ReadInformationFrame(const Frame& frame, ByteSpan bytes) override;
  OSStatus GetBitRate(UInt32& outBitRate) const override;

  UInt32 mBitRate = 0;  // of the whole stream, when it says so
};

bool MP3AudioStream::ReadHeader(ByteSpan bytes, Frame& frame) {
  if (bytes[0] != 0xFF || (bytes[1] & 0xE0) != 0xE0) return false;
  MPEGPacketDesc desc;
  if (!ParseMPEGSyncWord(LoadBig<UInt32>(bytes.data()), desc)) return false;
  frame = {desc.format, desc.frameSize, 0, desc.bitRate};
  return true;
}

bool MP3AudioStream::ReadInformationFrame(const Frame& frame, ByteSpan bytes) {
  const auto length = ReadStreamLength(bytes);
  if (!length) return false;
  if (length->packets > 0) mNumPackets = length->packets;
  if (length->bytes > frame.size) {
    mNumBytes = length->bytes - frame.size;
    const Float64 framesPerSecond = frame.format.sampleRate / frame.format.framesPerPacket;
    if (mNumPackets > 0) {
      const Float64 seconds = static_cast<Float64>(mNumPackets) / framesPerSecond;
      mBitRate = SaturateTo<UInt32>(static_cast<Float64>(mNumBytes) * 8 / seconds);
    } else {
      const Float64 seconds = static_cast<Float64>(mNumBytes) / (frame.bitRate / 8.0);
      mNumPackets = SaturateTo<SInt64>(std::ceil(framesPerSecond * seconds));
      mBitRate = frame.bitRate;
    }
    Announce(kFileProperty_BitRate);
    Announce(kFileProperty_NumberBytes);
  }
  if (mNumPackets > 0) Announce(kFileProperty_NumberPackets);
  return true;
}

OSStatus MP3AudioStream::GetBitRate(UInt32& outBitRate) const {
  if (mBitRate == 0) return AudioFileStreamObject::GetBitRate(outBitRate);
  outBitRate = mBitRate;
  return kNoError;
}

/// Never certain that it is not, as a tag may come first.
AudioFileFormat::Match MatchMPEGFile(OSType fileType, ByteSpan data) {
  const MPEGPacketParser parser(data.data(), static_cast<UInt32>(data.size()));
  const bool isThis = parser.IsValid() && parser.Desc().layer == LayerOf(fileType);
  return isThis ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kMaybe;
}

constexpr AudioFileFormat MakeMPEGFormat(OSType fileType, const AudioFileTypeNames& names) {
  return {.fileType = fileType,
          .names = names,
          .match = MatchMPEGFile,
          .formatIDs = [](OSType type) { return std::vector{FormatOfLayer(LayerOf(type))}; },
          .descriptions = nullptr,
          .open = NewFile<MPEGAudioFile>,
          .create = NewFile<MPEGAudioFile>,
          .stream = NewStream<MP3AudioStream>};
}

constexpr const char* kMPEGExtensions[][3] = {{"mp1", "mpeg", "mpa"}, {"mp2", "mpeg", "mpa"}, {"mp3", "mpeg", "mpa"}};
constexpr const char* kMPEGTypeIdentifiers[] = {"public.mp3"};
constexpr const char* kLayer2MIMETypes[] = {"audio/mpeg", "audio/x-mpeg"};
constexpr const char* kLayer3MIMETypes[] = {"audio/mp3", "audio/x-mp3", "audio/x-mpeg3", "audio/x-mpeg", "audio/mpeg"};
constexpr UInt32 kMPEGKTCCodes[][2] = {
    {FourCC("Mp1 "), FourCC("MPG1")}, {FourCC("Mp2 "), FourCC("MPG2")}, {FourCC("Mp3 "), FourCC("MPG3")}};

}  // namespace

extern const AudioFileFormat kMP1Format =
    MakeMPEGFormat(kFileType_MP1, {"MPEG Layer 1", kMPEGExtensions[0], {}, {}, kMPEGKTCCodes[0]});
extern const AudioFileFormat kMP2Format =
    MakeMPEGFormat(kFileType_MP2, {"MPEG Layer 2", kMPEGExtensions[1], {}, kLayer2MIMETypes, kMPEGKTCCodes[1]});
extern const AudioFileFormat kMP3Format = MakeMPEGFormat(
    kFileType_MP3, {"MPEG Layer 3", kMPEGExtensions[2], kMPEGTypeIdentifiers, kLayer3MIMETypes, kMPEGKTCCodes[2]});
