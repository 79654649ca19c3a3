#include "file/formats/AMRAudioFile.h"

#include <algorithm>

#include "Sonorix/AudioFormat.h"
#include "bitstreams/AMRFrames.h"
#include "file/formats/FrameFile.h"
#include "platform/Saturate.h"

namespace {

constexpr UInt32 kFormatID = FourCC("samr");

/// A packet is a number of speech frames. At the end of the file it may have fewer.
class AMRAudioFile : public FrameFile {
 public:
  using FrameFile::FrameFile;

  UInt32 GetPacketSizeUpperBound() override;
  Float64 GetEstimatedDuration() override;
  AudioFileValueInfo GetMagicCookieDataSize() override { return {kAMRMagicCookieSize, true}; }
  void GetMagicCookieData(UInt32& ioSize, void* outData) override;
  void SetMagicCookieData(UInt32 size, const void* data) override;
  void WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                    UInt32& ioPackets, const void* buffer) override;

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override;
  void OpenFromDataSource() override;
  void InitializeDataSource(const AudioStreamBasicDescription& format, UInt32 flags) override;
  std::optional<Packet> FindPacket(FrameWindow& file, SInt64 position) override;

  UInt32 SpeechFramesPerPacket() const { return mDataFormat.framesPerPacket / kAMRFrameSamples; }
};

/// Speech frames in a packet; 0 for a packet that does not consist of them.
UInt32 CountSpeechFrames(ByteSpan packet) {
  UInt32 frames = 0;
  while (!packet.empty()) {
    const UInt32 size = AMRFrameSize(packet[0]);
    if (size == 0) return 0;
    packet = packet.subspan(std::min<size_t>(size, packet.size()));
    ++frames;
  }
  return frames;
}

bool AMRAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) {
  return format.formatID == kFormatID && (format.framesPerPacket == 0 || format.framesPerPacket >= kAMRFrameSamples);
}

void AMRAudioFile::OpenFromDataSource() {
  if (CanWrite()) Throw(kFileError_Permissions);
  UInt8 cookie[kAMRMagicCookieSize];
  InitAMRMagicCookie(cookie);
  AudioStreamBasicDescription format{.sampleRate = 8000, .formatID = kFormatID, .channelsPerFrame = 1};
  UInt32 size = sizeof format;
  AudioFormatGetProperty(kFormatProperty_FormatInfo, sizeof cookie, cookie, &size, &format);
  if (format.framesPerPacket == 0) format.framesPerPacket = kAMRFramesPerPacket * kAMRFrameSamples;
  SetDataFormat(format);
  mDataOffset = kAMRMagic.size();
  SetNumBytes(std::max<SInt64>(0, mDataSource->GetSize() - mDataOffset));
}

void AMRAudioFile::InitializeDataSource(const AudioStreamBasicDescription&, UInt32) {
  mDataSource->WriteBytes(0, {reinterpret_cast<const UInt8*>(kAMRMagic.data()), kAMRMagic.size()});
  mDataOffset = kAMRMagic.size();
}

std::optional<FrameFile::Packet> AMRAudioFile::FindPacket(FrameWindow& file, SInt64 position) {
  SInt64 end = position;
  for (UInt32 frames = 0; frames < SpeechFramesPerPacket(); ++frames) {
    const ByteSpan bytes = file.BytesAt(end, kLargestAMRFrame);
    const UInt32 size = bytes.empty() ? 0 : AMRFrameSize(bytes[0]);
    if (bytes.empty() || size > bytes.size()) {
      // Where only a part of the file is looked at, the rest of the packet comes later.
      if (file.End() < mDataOffset + GetNumBytes()) return std::nullopt;
      break;
    }
    if (size == 0) break;
    end += size;
  }
  if (end == position) return std::nullopt;
  return Packet{position, static_cast<UInt32>(end - position)};
}

UInt32 AMRAudioFile::GetPacketSizeUpperBound() {
  if (HasConstantPackets()) return AudioFileObject::GetPacketSizeUpperBound();
  return ClipTo<UInt32>(SInt64{std::max(1u, SpeechFramesPerPacket())} * kLargestAMRFrame);
}

Float64 AMRAudioFile::GetEstimatedDuration() {
  const Float64 estimate = FrameFile::GetEstimatedDuration();
  if (!HasAllPackets() || CountListedPackets() == 0) return estimate;
  const AudioStreamPacketDescription last = mPacketTable->back();
  const UInt32 lastFrames =
      CountSpeechFrames(mDataSource->ReadBlock(mDataOffset + last.startOffset, last.dataByteSize));
  const SInt64 frames = (CountListedPackets() - 1) * SpeechFramesPerPacket() + lastFrames;
  return static_cast<Float64>(frames) * kAMRFrameSamples / mDataFormat.sampleRate;
}

void AMRAudioFile::GetMagicCookieData(UInt32& ioSize, void* outData) {
  if (ioSize < kAMRMagicCookieSize) Throw(kFileError_BadPropertySize);
  InitAMRMagicCookie(outData);
  ioSize = kAMRMagicCookieSize;
}

/// The cookie is always the same, but it must tell the packets that the file has.
void AMRAudioFile::SetMagicCookieData(UInt32 size, const void* data) {
  AudioStreamBasicDescription format = mDataFormat;
  UInt32 formatSize = sizeof format;
  AudioFormatGetProperty(kFormatProperty_FormatInfo, size, data, &formatSize, &format);
  const UInt32 speechFrames = format.framesPerPacket / kAMRFrameSamples;
  if (speechFrames == 0 || (mDataFormat.framesPerPacket != 0 && speechFrames != SpeechFramesPerPacket())) {
    Throw(kFileError_UnsupportedDataFormat);
  }
  mDataFormat.framesPerPacket = speechFrames * kAMRFrameSamples;
}

void AMRAudioFile::WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                SInt64 start, UInt32& ioPackets, const void* buffer) {
  if (mDataFormat.framesPerPacket == 0 && !HasConstantPackets() && ioPackets > 0 && descriptions && buffer) {
    const ByteSpan given(static_cast<const UInt8*>(buffer), bytes);
    const UInt32 speechFrames = CountSpeechFrames(given.first(std::min(bytes, descriptions->dataByteSize)));
    if (speechFrames == 0) {
      ioPackets = 0;
      Throw(kFileError_Unspecified);
    }
    mDataFormat.framesPerPacket = speechFrames * kAMRFrameSamples;
  }
  FrameFile::WritePackets(useCache, bytes, descriptions, start, ioPackets, buffer);
}

constexpr const char* kExtensions[] = {"amr"};
constexpr const char* kTypeIdentifiers[] = {"public.amr-audio"};
constexpr UInt32 kKTCCodes[] = {kFormatID};

}  // namespace

AMRAudioFormat::AMRAudioFormat(OSType fileType)
    : AudioFileFormat(fileType, {"AMR", kExtensions, kTypeIdentifiers, {}, kKTCCodes}) {}

AudioFileFormat::Match AMRAudioFormat::FileDataIsThisFormat(ByteSpan data) const {
  const bool hasMagic = data.size() >= kAMRMagic.size() && std::equal(kAMRMagic.begin(), kAMRMagic.end(), data.begin());
  return hasMagic ? Match::kYes : Match::kNo;
}

std::unique_ptr<AudioFileObject> AMRAudioFormat::New() const { return std::make_unique<AMRAudioFile>(FileType()); }
