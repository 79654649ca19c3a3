#include "bitstreams/AC3Header.h"
#include "file/AudioFileFormat.h"
#include "file/formats/FrameFile.h"
#include "file/stream/FrameStream.h"
#include "id3/ID3TagBase.h"

namespace {

/// The first frame starts within so many bytes.
constexpr size_t kStartSize = 40;

/// Where the first valid header starts. At the end of the bytes there is room for no more than a part of one.
std::optional<size_t> FindHeader(ByteSpan bytes) {
  for (size_t i = 0; i + kAC3HeaderSize <= bytes.size(); ++i) {
    const bool mayStart = bytes[i] == 0x0B || bytes[i] == 0x77;
    if (mayStart && ParseAC3Header(&bytes[i], kAC3HeaderSize) == kNoError) return i;
  }
  return std::nullopt;
}

class AC3AudioFile : public FrameFile {
 public:
  using FrameFile::FrameFile;

  UInt32 GetPacketSizeUpperBound() override;
  AudioFileValueInfo GetMagicCookieDataSize() override { return {static_cast<UInt32>(mCookie.size()), false}; }
  void GetMagicCookieData(UInt32& ioSize, void* outData) override { GiveBytes(mCookie, ioSize, outData); }
  AudioFileValueInfo GetChannelLayoutSize() override { return {sizeof(AudioChannelLayout), false}; }
  void ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions, SInt64 start,
                   UInt32& ioPackets, void* buffer) override;
  void WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                    UInt32& ioPackets, const void* buffer) override;

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override {
    return format.formatID == kFormatID_AC3;
  }
  void OpenFromDataSource() override;
  void InitializeDataSource(const AudioStreamBasicDescription&, UInt32) override {}
  std::optional<Packet> FindPacket(FrameWindow& file, SInt64 position) override;

  std::vector<UInt8> mCookie;  // of the first frame, as the next ones
  UInt32 mPacketSizeUpperBound = 3940;
};

void AC3AudioFile::OpenFromDataSource() {
  const std::vector<UInt8> start = mDataSource->ReadBlock(0, kStartSize);
  const size_t offset = FindHeader(start).value_or(0);
  AC3PacketParser parser(start.data() + offset, static_cast<UInt32>(start.size() - offset));
  if (!parser.IsValid()) Throw(kFileError_InvalidFile);
  AudioStreamBasicDescription format;
  parser.GetASBD(format);
  SetDataFormat(format);
  UInt32 cookieSize = parser.GetMagicCookieSize();
  mCookie.resize(cookieSize);
  ThrowIfError(parser.GetMagicCookie(mCookie.data(), cookieSize));
  mLayoutTag = parser.GetLayoutTag();
  mPacketSizeUpperBound = parser.GetMaximumFrameSize();
  mDataOffset = static_cast<SInt64>(offset);
  SetNumBytes(mDataSource->GetSize() - mDataOffset);
}

std::optional<FrameFile::Packet> AC3AudioFile::FindPacket(FrameWindow& file, SInt64 position) {
  while (true) {
    const ByteSpan bytes = file.BytesAt(position, kAC3HeaderSize);
    if (bytes.size() < kAC3HeaderSize) return std::nullopt;
    if (const auto offset = FindHeader(bytes)) {
      position += static_cast<SInt64>(*offset);
      AudioStreamBasicDescription format;
      UInt32 frameSize = 0;
      ParseAC3Header(&bytes[*offset], kAC3HeaderSize, &format, nullptr, &frameSize);
      // Another sample rate ends the stream.
      if (format.sampleRate != mDataFormat.sampleRate || position + frameSize > file.End()) return std::nullopt;
      return Packet{position, frameSize};
    }
    position += static_cast<SInt64>(bytes.size() - kAC3HeaderSize + 1);
  }
}

UInt32 AC3AudioFile::GetPacketSizeUpperBound() {
  return HasAllPackets() && mMaximumPacketSize > 0 ? mMaximumPacketSize : mPacketSizeUpperBound;
}

void AC3AudioFile::ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions,
                               SInt64 start, UInt32& ioPackets, void* buffer) {
  FrameFile::ReadPackets(useCache, outBytes, descriptions, start, ioPackets, buffer);
  if (start > CountListedPackets()) Throw(kFileError_InvalidPacket);
}

/// Before the first packet means behind the last one.
void AC3AudioFile::WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                SInt64 start, UInt32& ioPackets, const void* buffer) {
  FrameFile::WritePackets(useCache, bytes, descriptions, start < 0 ? GetNumPackets() : start, ioPackets, buffer);
}

/// AC-3 frames, in natural or exchanged byte order.
class AC3AudioStream final : public FrameStream {
 public:
  AC3AudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : FrameStream(stream, fileType, {.headerSize = 10, .followers = 2, .canChangeFormat = true}) {}

 private:
  bool ReadHeader(ByteSpan bytes, Frame& frame) override;
  UInt32 GetTagSize(ByteSpan bytes) const override;
};

bool AC3AudioStream::ReadHeader(ByteSpan bytes, Frame& frame) {
  const auto sync = LoadBig<UInt16>(bytes.data());
  if (sync != 0x0B77 && sync != 0x770B) return false;
  frame = {};
  return ParseAC3Header(bytes.data(), static_cast<UInt32>(bytes.size()), &frame.format, nullptr, &frame.size) == 0;
}

UInt32 AC3AudioStream::GetTagSize(ByteSpan bytes) const { return ID3Size(bytes); }

/// Other sound has what looks like one header now and then, but not a second one behind its frame.
AudioFileFormat::Match MatchAC3File(OSType, ByteSpan data) {
  if (data.size() < kAC3HeaderSize) return AudioFileFormat::Match::kMaybe;
  const auto start = data.size() >= kStartSize ? FindHeader(data.first(kStartSize)) : std::nullopt;
  if (!start) return AudioFileFormat::Match::kNo;
  UInt32 frameSize = 0;
  ParseAC3Header(&data[*start], kAC3HeaderSize, nullptr, nullptr, &frameSize);
  const size_t next = *start + frameSize;
  const bool isProven = next + kAC3HeaderSize > data.size() || ParseAC3Header(&data[next], kAC3HeaderSize) == kNoError;
  return isProven ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kMaybe;
}

constexpr const char* kAC3Extensions[] = {"ac3"};
constexpr const char* kAC3MIMETypes[] = {"audio/ac3", "audio/x-ac3"};
constexpr UInt32 kAC3KTCCodes[] = {FourCC("ac-3")};

}  // namespace

extern const AudioFileFormat kAC3Format{
    .fileType = kFileType_AC3,
    .names = {"AC3", kAC3Extensions, {}, kAC3MIMETypes, kAC3KTCCodes},
    .match = MatchAC3File,
    .formatIDs = [](OSType) { return std::vector<UInt32>{kFormatID_AC3}; },
    .descriptions = nullptr,
    .open = NewFile<AC3AudioFile>,
    .create = NewFile<AC3AudioFile>,
    .stream = NewStream<AC3AudioStream>,
};
