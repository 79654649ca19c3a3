#include <algorithm>

#include "file/AudioFileFormat.h"
#include "file/AudioFileObject.h"
#include "file/DataFormats.h"
#include "file/stream/AudioFileStreamObject.h"
#include "platform/Saturate.h"
#include "utility/ByteWriter.h"

namespace {

constexpr UInt32 kMagic = FourCC(".snd");
constexpr UInt32 kLinear = kStreamFormat_SignedInteger | kStreamFormat_BigEndian | kStreamFormat_Packed;
constexpr UInt32 kBigEndianFloat = kStreamFormat_Float | kStreamFormat_BigEndian | kStreamFormat_Packed;

struct Encoding {
  UInt32 code;
  UInt32 formatID;
  UInt32 flags;
  UInt32 bits;
};
constexpr Encoding kEncodings[] = {
    {1, kFormatID_MuLaw, kStreamFormat_BigEndian | kStreamFormat_Packed, 8},
    {2, kFormatID_LinearPCM, kLinear, 8},
    {3, kFormatID_LinearPCM, kLinear, 16},
    {4, kFormatID_LinearPCM, kLinear, 24},
    {5, kFormatID_LinearPCM, kLinear, 32},
    {6, kFormatID_LinearPCM, kBigEndianFloat, 32},
    {7, kFormatID_LinearPCM, kBigEndianFloat, 64},
};

/// The encoding of a data format, or null.
const Encoding* FindEncoding(const AudioStreamBasicDescription& format) {
  const auto holds = [&](const Encoding& encoding) {
    if (format.formatID != encoding.formatID) return false;
    if (format.formatID != kFormatID_LinearPCM) return true;
    // Samples of one byte have no order, but are often unsigned elsewhere.
    if (encoding.bits == 8 && !(format.formatFlags & kStreamFormat_SignedInteger)) return false;
    const UInt32 differentFlags = format.formatFlags ^ encoding.flags;
    return format.bitsPerChannel == encoding.bits && !(differentFlags & kStreamFormat_Float) &&
           (encoding.bits == 8 || !(differentFlags & kStreamFormat_BigEndian)) &&
           format.bytesPerPacket == encoding.bits / 8 * format.channelsPerFrame;
  };
  const auto* found = std::ranges::find_if(kEncodings, holds);
  return found != std::end(kEncodings) ? found : nullptr;
}

/// The header of NeXT/Sun files: ".snd" or ".au".
struct SNDSoundStruct {
  static constexpr UInt32 kSize = 28;
  /// The audio data runs to the end of the file. Recorders that died may have left a 0.
  static constexpr UInt32 kUnknownDataSize = 0xFFFFFFFF;

  UInt32 dataLocation;
  UInt32 dataSize;
  UInt32 encoding;
  UInt32 sampleRate;
  UInt32 channelCount;

  /// Throws when there are fewer than kSize bytes.
  static SNDSoundStruct Read(ByteReader& reader);
};

SNDSoundStruct SNDSoundStruct::Read(ByteReader& reader) {
  ByteReader fields = reader.Sub(kSize);
  fields.Skip(sizeof kMagic);
  SNDSoundStruct header{fields.Be32(), fields.Be32(), fields.Be32(), fields.Be32(), fields.Be32()};
  // Some writers let the sign of a 16-bit rate fill the field.
  if (header.sampleRate >> 16 == 0xFFFF) header.sampleRate &= 0xFFFF;
  return header;
}

/// Throws 'fmt?' for an encoding that is not supported, and for more channels than there can be.
AudioStreamBasicDescription ASBDfromSNDSoundStruct(const SNDSoundStruct& header) {
  const auto* encoding = std::ranges::find(kEncodings, header.encoding, &Encoding::code);
  if (encoding == std::end(kEncodings)) Throw(kFileError_UnsupportedDataFormat);
  UInt32 frameBytes;
  if (__builtin_mul_overflow(encoding->bits / 8, header.channelCount, &frameBytes)) {
    Throw(kFileError_UnsupportedDataFormat);
  }
  return {Float64(header.sampleRate),
          encoding->formatID,
          encoding->flags,
          frameBytes,
          1,
          frameBytes,
          header.channelCount,
          encoding->bits,
          0};
}

class NextAudioFile : public AudioFileObject {
 public:
  using AudioFileObject::AudioFileObject;

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override { return FindEncoding(format); }
  void OpenFromDataSource() override;
  void InitializeDataSource(const AudioStreamBasicDescription& format, UInt32 flags) override;
  void UpdateDataFormat(const AudioStreamBasicDescription& format) override;
  void UpdateSize() override;
  void CheckFilePosition(SInt64 position) override {
    if (position >= SNDSoundStruct::kUnknownDataSize) Throw(kFileError_TooBig);
  }

  void WriteFormat(const AudioStreamBasicDescription& format);
};

void NextAudioFile::OpenFromDataSource() {
  const std::vector<UInt8> bytes = mDataSource->ReadBlock(0, SNDSoundStruct::kSize);
  ByteReader reader(bytes, kFileError_InvalidFile);
  const SNDSoundStruct header = SNDSoundStruct::Read(reader);
  mDataOffset = header.dataLocation;
  SetDataFormat(ASBDfromSNDSoundStruct(header));
  const SInt64 present = mDataSource->GetSize() - mDataOffset;
  // Whoever edits a file that was cut off must know where it really ends.
  const bool reachesEnd = header.dataSize == SNDSoundStruct::kUnknownDataSize ||
                          (header.dataSize == 0 && present > 0) || (CanWrite() && header.dataSize > present);
  if (reachesEnd && present < 0) Throw(kFileError_InvalidFile);
  const SInt64 dataSize = reachesEnd ? present : header.dataSize;
  SetNumBytes(dataSize);
  SetNumPackets(dataSize / mDataFormat.bytesPerPacket);
}

void NextAudioFile::InitializeDataSource(const AudioStreamBasicDescription& format, UInt32) {
  mDataOffset = SNDSoundStruct::kSize;
  ByteWriter header;
  header.Be32(kMagic);
  header.Be32(SNDSoundStruct::kSize);
  header.Be32(SNDSoundStruct::kUnknownDataSize);
  header.Zeros(SNDSoundStruct::kSize - header.Size());
  mDataSource->WriteBytes(0, header.Span());
  WriteFormat(format);
  mNeedsSizeUpdate = true;
}

void NextAudioFile::WriteFormat(const AudioStreamBasicDescription& format) {
  ByteWriter fields;
  fields.Be32(FindEncoding(format)->code);
  fields.Be32(SaturateTo<SInt32>(format.sampleRate));
  fields.Be32(format.channelsPerFrame);
  mDataSource->WriteBytes(12, fields.Span());
}

void NextAudioFile::UpdateDataFormat(const AudioStreamBasicDescription& format) {
  CheckDataFormat(format);
  WriteFormat(format);
  SetDataFormat(format);
}

void NextAudioFile::UpdateSize() {
  ByteWriter size;
  size.Be32(static_cast<UInt32>(std::min<SInt64>(GetNumBytes(), SNDSoundStruct::kUnknownDataSize)));
  mDataSource->WriteBytes(8, size.Span());
  SetFileSize(mDataOffset + GetNumBytes());
}

/// The same as a stream: a short header and packets of one size.
class NextAudioStream final : public AudioFileStreamObject {
 public:
  using AudioFileStreamObject::AudioFileStreamObject;

 private:
  bool ParseHeader() override;
};

bool NextAudioStream::ParseHeader() {
  if (mDataOffset < 0) {
    const UInt8* bytes = Input().Peek(SNDSoundStruct::kSize);
    if (!bytes) return false;
    ByteReader reader(bytes, SNDSoundStruct::kSize, kFileStreamError_InvalidFile);
    const SNDSoundStruct header = SNDSoundStruct::Read(reader);
    if (header.channelCount == 0) Throw(kFileStreamError_InvalidFile);
    mDataFormat = ASBDfromSNDSoundStruct(header);
    mMaximumPacketSize = mDataFormat.bytesPerPacket;
    mDataOffset = Input().Position() + header.dataLocation;
    if (header.dataSize != SNDSoundStruct::kUnknownDataSize && header.dataSize != 0) {
      mNumBytes = header.dataSize;
      mNumPackets = mNumBytes / mDataFormat.bytesPerPacket;
    }
    Announce(kFileProperty_FileType);
    Announce(kFileProperty_DataFormat);
    Announce(kFileProperty_NumberBytes);
    Announce(kFileProperty_DataOffset);
    Input().Skip(header.dataLocation);
  }
  if (!Input().Peek(1)) return false;
  Announce(kFileStreamProperty_ReadyToProducePackets);
  return true;
}

AudioFileFormat::Match MatchNextFile(OSType, ByteSpan data) {
  const bool isThis = data.size() >= sizeof kMagic && LoadBig<UInt32>(data.data()) == kMagic;
  return isThis ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kNo;
}

std::vector<UInt32> ListNextFormatIDs(OSType) { return {kFormatID_LinearPCM, kFormatID_MuLaw}; }

std::vector<AudioStreamBasicDescription> ListNextDescriptions(OSType, UInt32 formatID) {
  std::vector<AudioStreamBasicDescription> descriptions;
  for (const Encoding& encoding : kEncodings) {
    if (encoding.formatID != formatID) continue;
    descriptions.push_back(formatID == kFormatID_LinearPCM ? LinearPCMToList(encoding.flags, encoding.bits)
                                                           : CompressedFormatToList(formatID));
  }
  if (descriptions.empty()) Throw(kFileError_UnsupportedDataFormat);
  return descriptions;
}

constexpr const char* kNextExtensions[] = {"snd", "au"};
constexpr const char* kNextTypeIdentifiers[] = {"public.au-audio", "public.ulaw-audio"};
constexpr const char* kNextMIMETypes[] = {"audio/basic", "audio/au", "audio/snd"};
constexpr UInt32 kNextKTCCodes[] = {FourCC("NxTs"), FourCC("NeXT"), FourCC("NxTS")};

}  // namespace

extern const AudioFileFormat kNextFormat{
    .fileType = kFileType_NeXT,
    .names = {"NeXT/Sun", kNextExtensions, kNextTypeIdentifiers, kNextMIMETypes, kNextKTCCodes},
    .match = MatchNextFile,
    .formatIDs = ListNextFormatIDs,
    .descriptions = ListNextDescriptions,
    .open = NewFile<NextAudioFile>,
    .create = NewFile<NextAudioFile>,
    .stream = NewStream<NextAudioStream>,
};
