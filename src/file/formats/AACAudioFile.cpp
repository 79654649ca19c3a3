#include <algorithm>
#include <array>

#include "bitstreams/ACMP4BitStreams.h"
#include "bitstreams/ADTSHeader.h"
#include "bitstreams/ADTSPacket.h"
#include "file/ADTSCookie.h"
#include "file/AudioFileFormat.h"
#include "file/DataFormats.h"
#include "file/ID3FileTag.h"
#include "file/formats/FrameFile.h"
#include "file/stream/FrameStream.h"
#include "format/FormatInformation.h"
#include "platform/Saturate.h"
#include "utility/ByteWriter.h"

namespace {

constexpr UInt32 kFormatIDs[] = {kFormatID_AAC, kFormatID_HEAAC, kFormatID_HEAACv2, FourCC("aacs")};
constexpr UInt32 kLargestHeader = 9;

bool IsFormatOfFile(UInt32 formatID) { return std::ranges::count(kFormatIDs, formatID) > 0; }

/// Headers name one of twelve rates; readers refuse the index of 96 kHz.
bool CanTellRate(Float64 sampleRate) {
  const UInt32 index = MP4SampleRate(SaturateTo<UInt32>(sampleRate), true).Index();
  return index > 0 && index < MP4SampleRate::kTableSize;
}

class AACAudioFile : public FrameFile {
 public:
  using FrameFile::FrameFile;

  UInt32 GetPacketSizeUpperBound() override { return 768 * mDataFormat.channelsPerFrame; }
  Float64 GetEstimatedDuration() override;
  AudioFileValueInfo GetMagicCookieDataSize() override;
  void GetMagicCookieData(UInt32& ioSize, void* outData) override;
  void SetMagicCookieData(UInt32 size, const void* data) override;
  AudioFileValueInfo GetChannelLayoutSize() override { return {sizeof(AudioChannelLayout), false}; }
  AudioFileValueInfo GetFormatListInfo() override;
  void GetFormatList(UInt32& ioSize, void* outItems) override;
  void ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions, SInt64 start,
                   UInt32& ioPackets, void* buffer) override;
  void WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                    UInt32& ioPackets, const void* buffer) override;

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override {
    return IsFormatOfFile(format.formatID) && (format.formatID != kFormatID_AAC || CanTellRate(format.sampleRate));
  }
  void OpenFromDataSource() override;
  void InitializeDataSource(const AudioStreamBasicDescription&, UInt32) override { mDataFormat.bytesPerPacket = 0; }
  std::optional<Packet> FindPacket(FrameWindow& file, SInt64 position) override;

  std::vector<AudioFormatListItem> ListFormats();
  void MakeHeader(ByteSpan firstPacket);

  std::vector<UInt8> mMagicCookie;
  std::optional<MutableADTSHeader> mHeader;  // of the frames that are written
};

/// Recordings of radio begin in the midst of a frame. Behind other bytes a frame counts only when one like it follows.
SInt64 FindFirstFrame(DataSource& source) {
  constexpr UInt32 kLongestFrame = (1 << 13) - 1;
  const SInt64 start = EndOfID3Tags(source);
  const std::vector<UInt8> bytes = source.ReadBlock(start, 2 * kLongestFrame + kLargestHeader);
  const auto headerAt = [&](size_t position) -> std::optional<ADTSHeader> {
    ADTSHeader header;
    const bool isThere =
        position + kLargestHeader <= bytes.size() && header.Deserialize(&bytes[position], kLargestHeader) == 0;
    return isThere ? std::optional(header) : std::nullopt;
  };
  for (UInt32 skipped = 0; skipped < kLongestFrame; ++skipped) {
    const auto frame = headerAt(skipped);
    if (!frame) continue;
    const auto next = headerAt(skipped + frame->FrameLength());
    if (skipped == 0 || (next && next->FixedPart() == frame->FixedPart())) return start + skipped;
  }
  return start;
}

void AACAudioFile::OpenFromDataSource() {
  mDataOffset = FindFirstFrame(*mDataSource);
  const std::vector<UInt8> start = mDataSource->ReadBlock(mDataOffset, kLargestHeader);
  if (start.size() < kLargestHeader) Throw(kFileError_Unspecified);
  ADTSHeader header;
  ThrowIfError(static_cast<OSStatus>(header.Deserialize(start.data(), kLargestHeader)));
  const std::vector<UInt8> frame = mDataSource->ReadBlock(mDataOffset, header.FrameLength());
  if (frame.size() < header.FrameLength()) Throw(kFileError_Unspecified);

  DecoderConfigDescr config;
  auto size = static_cast<UInt32>(frame.size());
  ThrowIfError(ACMP4BitStreams::GetDecoderConfigFromADTSHeaderAndPCE(frame.data(), size, config));
  mMagicCookie = GetCookieOfADTSFrame(OpenCodecComponent(kFormatID_AAC, kComponentType_Decoder), frame);
  if (mMagicCookie.empty()) Throw(kFileError_UnsupportedDataFormat);
  AudioStreamBasicDescription format{};
  ThrowIfError(ACMP4BitStreams::ASBDFromDecoderConfig(config, format));
  SetDataFormat(format);
  ACMP4BitStreams::GetChannelLayoutTagFromDecoderConfig(config, mLayoutTag);
  SetNumBytes(mDataSource->GetSize() - mDataOffset);
}

std::optional<FrameFile::Packet> AACAudioFile::FindPacket(FrameWindow& file, SInt64 position) {
  const ByteSpan bytes = file.BytesAt(position, kLargestHeader);
  auto headerSize = static_cast<UInt32>(bytes.size());
  const UInt32 frameSize = ACMP4BitStreams::GetADTSPacketSize(bytes.data(), headerSize);
  if (frameSize == 0 || position + frameSize > file.End()) return std::nullopt;
  const bool hasOneBlock = (bytes[6] & 3) == 0;
  if (!hasOneBlock) Throw(kFileError_InvalidFile);
  return Packet{position + headerSize, frameSize - headerSize};
}

/// The first packets of many recordings are silence, which takes little room.
Float64 AACAudioFile::GetEstimatedDuration() {
  constexpr SInt64 kPacketsForEstimate = 16;
  TryToListPackets(kPacketsForEstimate);
  if (HasAllPackets()) return AudioFileObject::GetEstimatedDuration();
  const SInt64 packets = CountListedPackets();
  if (packets == 0) return 0;
  const SInt64 skipped = std::min(packets, kPacketsForEstimate) / 2;
  const SInt64 bytes = EndOfPackets() - (*mPacketTable)[skipped].startOffset;
  const auto frames = static_cast<Float64>(mDataFormat.framesPerPacket * (packets - 1 - skipped));
  return bytes > 0 ? frames * static_cast<Float64>(GetNumBytes()) / static_cast<Float64>(bytes) / mDataFormat.sampleRate
                   : 0;
}

AudioFileValueInfo AACAudioFile::GetMagicCookieDataSize() {
  if (mMagicCookie.empty()) Throw(kFileError_Unspecified);
  return {static_cast<UInt32>(mMagicCookie.size()), CanWrite()};
}

void AACAudioFile::GetMagicCookieData(UInt32& ioSize, void* outData) {
  if (mMagicCookie.empty()) Throw(kFileError_Unspecified);
  GiveBytes(mMagicCookie, ioSize, outData);
}

void AACAudioFile::SetMagicCookieData(UInt32 size, const void* data) {
  const auto* bytes = static_cast<const UInt8*>(data);
  mMagicCookie.assign(bytes, bytes + size);
}

std::vector<AudioFormatListItem> AACAudioFile::ListFormats() {
  try {
    return AudioFormatProperty_FormatList({mDataFormat, mMagicCookie.data(), static_cast<UInt32>(mMagicCookie.size())});
  } catch (OSStatus) {
    return {};
  }
}

AudioFileValueInfo AACAudioFile::GetFormatListInfo() {
  const size_t count = std::max<size_t>(1, ListFormats().size());
  return {static_cast<UInt32>(count * sizeof(AudioFormatListItem)), false};
}

void AACAudioFile::GetFormatList(UInt32& ioSize, void* outItems) {
  const std::vector<AudioFormatListItem> items = ListFormats();
  if (items.empty()) return AudioFileObject::GetFormatList(ioSize, outItems);
  GiveRecords(items, ioSize, outItems);
}

void AACAudioFile::ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions,
                               SInt64 start, UInt32& ioPackets, void* buffer) {
  const SInt64 wantedEnd = std::min(start, DataSource::kUnknownSize - ioPackets) + ioPackets;
  ScanForPackets(wantedEnd);
  const SInt64 end = std::min(wantedEnd, CountListedPackets());
  if (start > end) Throw(kFileError_InvalidPacket);
  if (start < end && buffer) {
    // One read brings the headers along. A buffer that was made for the largest packets may have no room for them.
    const SInt64 origin = (*mPacketTable)[start].startOffset;
    const AudioStreamPacketDescription last = (*mPacketTable)[end - 1];
    const SInt64 span = last.startOffset + last.dataByteSize - origin;
    if (span <= std::min<SInt64>(UINT32_MAX, (end - start) * mMaximumPacketSize)) {
      outBytes = ReadBytes(useCache, origin, static_cast<UInt32>(span), buffer);
      ioPackets = static_cast<UInt32>(std::min(end, CountPacketsUpTo(origin + outBytes)) - start);
      for (UInt32 i = 0; descriptions && i < ioPackets; ++i) {
        descriptions[i] = (*mPacketTable)[start + i];
        descriptions[i].startOffset -= origin;
      }
      return;
    }
  }
  FrameFile::ReadPackets(useCache, outBytes, descriptions, start, ioPackets, buffer);
}

void AACAudioFile::WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                SInt64 start, UInt32& ioPackets, const void* buffer) {
  const auto packets = CheckNewPackets(bytes, descriptions, start, std::exchange(ioPackets, 0), buffer);
  if (packets.empty()) return;
  const auto payloadOf = [&](const AudioStreamPacketDescription& packet) {
    return ByteSpan(static_cast<const UInt8*>(buffer) + packet.startOffset, packet.dataByteSize);
  };
  if (!mHeader) MakeHeader(payloadOf(packets[0]));

  ByteWriter frames;
  std::vector<AudioStreamPacketDescription> framed;
  for (const AudioStreamPacketDescription& packet : packets) {
    if (!mHeader->SetPayloadFrameLength(packet.dataByteSize)) break;
    UInt8 header[kLargestHeader];
    UInt32 headerSize = sizeof header;
    mHeader->Serialize(header, headerSize);
    frames.Bytes(header, headerSize);
    framed.push_back({static_cast<SInt64>(frames.Size()), 0, packet.dataByteSize});
    frames.Bytes(payloadOf(packet));
  }
  AppendRun(useCache, frames.Span(), 0, framed, ioPackets);
  // A frame cannot be as long as the next packet needs.
  if (framed.size() < packets.size()) Throw(kFileError_InvalidPacket);
}

void AACAudioFile::MakeHeader(ByteSpan firstPacket) {
  if (mLayoutTag == 0) {
    const UInt32 channels = mDataFormat.channelsPerFrame;
    UInt32 channelsOfProgram = 0;
    if (channels > 2) ParseADTSChannelConfig(HvBitStreamReader(firstPacket), channelsOfProgram, mLayoutTag);
    if (mLayoutTag == 0 && channels != 7) {
      mLayoutTag = ACMP4BitStreams::GetChannelLayoutTagFromChannelConfig(channels == 8 ? 7 : channels);
    }
  }
  AudioFormatListItem core{mDataFormat, mLayoutTag};
  if (mDataFormat.formatID != kFormatID_AAC) {
    // The headers tell of the part of the stream that every decoder understands.
    if (mMagicCookie.empty()) Throw(kFileError_InvalidCookie);
    const std::vector<AudioFormatListItem> items = ListFormats();
    if (!items.empty()) core = items.back();
  }
  constexpr UInt32 kLowComplexity = 1;
  mHeader.emplace(SaturateTo<UInt32>(core.format.sampleRate),
                  ACMP4BitStreams::GetChannelConfigFromChannelLayoutTag(core.channelLayoutTag), false, true,
                  kLowComplexity, false);
}

/// The ways in which a stream can be decoded: plain, with its high band, and in stereo.
using PackedFormat = std::array<UInt32, 3>;
constexpr PackedFormat kPackedFormats[] = {
    {kFormatID_AAC, FourCC("paac"), FourCC("zaac")},
    {kFormatID_HEAAC, FourCC("pach"), FourCC("zach")},
    {kFormatID_HEAACv2, FourCC("pacp"), FourCC("zacp")},
};

const PackedFormat* FindPackedFormat(const std::vector<UInt8>& header) {
  if (header.size() < 4) return nullptr;
  const auto formatID = LoadBig<UInt32>(header.data());
  for (const PackedFormat& format : kPackedFormats) {
    if (std::ranges::count(format, formatID) != 0) return &format;
  }
  return nullptr;
}

/// Raw AAC. Packets are the frames without their headers.
class ADTSAudioStream final : public FrameStream {
 public:
  ADTSAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : FrameStream(stream, fileType, {.headerSize = 7, .followers = 1, .canChangeFormat = false}) {}

 private:
  bool ReadHeader(ByteSpan bytes, Frame& frame) override;
  void AnnounceFormat(const Frame& frame, ByteSpan bytes) override;
  bool AskDecoder(ByteSpan frame);

  const PropertyRow* FindProperty(UInt32 id) const override;
  std::vector<UInt8> GetPackedCookie() const;
  std::vector<UInt8> GetPackedLayout() const;
  std::vector<AudioFormatListItem> GetPackedFormatList() const;

  std::optional<ADTSPacketDesc> mFirst;  // all frames have the fixed part of its header
};

bool ADTSAudioStream::ReadHeader(ByteSpan bytes, Frame& frame) {
  ADTSPacketDesc desc;
  if (bytes[0] != 0xFF || (bytes[1] & 0xF0) != 0xF0) return false;
  if (!ParseADTSPacket(static_cast<UInt32>(bytes.size()), bytes.data(), desc, false)) return false;
  if (mFirst && mFirst->header.FixedPart() != desc.header.FixedPart()) return false;
  frame = {desc.format, desc.header.FrameLength(), desc.header.HeaderSize(), 0};
  return true;
}

void ADTSAudioStream::AnnounceFormat(const Frame&, ByteSpan bytes) {
  mFirst.emplace();
  ParseADTSPacket(static_cast<UInt32>(bytes.size()), bytes.data(), *mFirst, true);
  mDataFormat = mFirst->format;
  const bool hasCookie = AskDecoder(bytes);
  Announce(kFileProperty_FileType);
  if (hasCookie) Announce(kFileProperty_MagicCookie);
  if (!mFormatList.empty()) Announce(kFileProperty_FormatList);
  Announce(kFileProperty_DataFormat);
  Announce(kFileProperty_DataOffset);
  Announce(kFileStreamProperty_ReadyToProducePackets);
}

/// The decoder knows what else is in the stream than its headers say. Without one the stream still plays as AAC.
bool ADTSAudioStream::AskDecoder(ByteSpan frame) {
  const CodecInstance decoder = OpenCodecComponent(kFormatID_AAC, kComponentType_Decoder);
  mMagicCookie = GetCookieOfADTSFrame(decoder, frame);
  if (mMagicCookie.empty()) return false;
  const AudioFormatInfo info = {mDataFormat, mMagicCookie.data(), static_cast<UInt32>(mMagicCookie.size())};
  try {
    mFormatList = GetFormatListFromCodec(decoder.get(), info);
  } catch (OSStatus) {
    return false;
  }
  return true;
}

const ADTSAudioStream::PropertyRow* ADTSAudioStream::FindProperty(UInt32 id) const {
  constexpr PropertyRules kWithRoom{.room = PropertyRoom::kEnough};
  static constexpr PropertyRow kFromPackedHeader[] = {
      Property<&ADTSAudioStream::GetPackedCookie>(kFileProperty_MagicCookie, kWithRoom),
      Property<&ADTSAudioStream::GetPackedLayout>(kFileProperty_ChannelLayout, kWithRoom),
      Property<&ADTSAudioStream::GetPackedFormatList>(kFileProperty_FormatList, kWithRoom),
  };
  const PropertyRow* property = HasPackedHeader() ? ::FindProperty(kFromPackedHeader, id) : nullptr;
  return property ? property : FrameStream::FindProperty(id);
}

std::vector<UInt8> ADTSAudioStream::GetPackedCookie() const {
  return GetFromPackedHeader(kFormatProperty_MagicCookieFromPackedHeader);
}

std::vector<UInt8> ADTSAudioStream::GetPackedLayout() const {
  return GetFromPackedHeader(kFormatProperty_LayoutFromPackedHeader);
}

std::vector<AudioFormatListItem> ADTSAudioStream::GetPackedFormatList() const {
  const PackedFormat* format = FindPackedFormat(Stream().PackedCodecHeader());
  if (!format) Throw(kFileStreamError_MoreDataNeeded);
  const CodecInstance decoder = OpenCodecComponent(format->front(), kComponentType_Decoder);
  if (!decoder) Throw(kFormatError_NoCodec);
  const std::vector<UInt8> cookie = GetPackedCookie();
  return GetFormatListFromCodec(decoder.get(), {{}, cookie.data(), static_cast<UInt32>(cookie.size())});
}

AudioFileFormat::Match MatchAACFile(OSType, ByteSpan data) {
  const bool isThis = ADTSHeader().Deserialize(data.data(), static_cast<UInt32>(data.size())) == 0;
  return isThis ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kMaybe;
}

std::vector<UInt32> ListAACFormatIDs(OSType) {
  std::vector<UInt32> formatIDs = GetAllFormatIDs();
  std::erase_if(formatIDs, [](UInt32 formatID) { return !IsFormatOfFile(formatID); });
  return formatIDs;
}

std::vector<AudioStreamBasicDescription> ListAACDescriptions(OSType fileType, UInt32 formatID) {
  std::vector<AudioStreamBasicDescription> descriptions = FormatToList(ListAACFormatIDs(fileType), formatID);
  for (AudioStreamBasicDescription& description : descriptions) FillOutAudioDescription(description, {}, false);
  return descriptions;
}

constexpr const char* kAACExtensions[] = {"aac", "adts"};
constexpr UInt32 kAACKTCCodes[] = {FourCC("aac ")};

}  // namespace

extern const AudioFileFormat kADTSFormat{
    .fileType = kFileType_ADTS,
    .names = {"AAC ADTS", kAACExtensions, {}, {}, kAACKTCCodes},
    .match = MatchAACFile,
    .formatIDs = ListAACFormatIDs,
    .descriptions = ListAACDescriptions,
    .open = NewFile<AACAudioFile>,
    .create = NewFile<AACAudioFile>,
    .stream = NewStream<ADTSAudioStream>,
};
