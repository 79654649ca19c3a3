/*
 * Reads, writes and streams AMR files: a magic string followed by speech frames whose first byte
 * tells their size. AMRAudioFile supplies FrameFile with the header, the search for the next
 * packet and the frame counts, while AMRAudioStream cuts packets out of data that arrives bit by
 * bit. Both group several speech frames into a packet, and take their number from the format
 * information for the AMR cookie. A file being written may instead learn it from a cookie set by
 * the caller or from its first packet. The table at the end ties both classes to the file type.
 */
#include <algorithm>

#include "Sonorix/AudioFormat.h"
#include "bitstreams/AMRFrames.h"
#include "file/AudioFileFormat.h"
#include "file/formats/FrameFile.h"
#include "file/stream/AudioFileStreamObject.h"
#include "platform/Saturate.h"

namespace {

/// A packet is a number of speech frames. At the end of the file it may have fewer.
class AMRAudioFile : public FrameFile {
 public:
  using FrameFile::FrameFile;

  const AudioFileProperty* FindProperty(UInt32 id) override;
  UInt32 GetPacketSizeUpperBound() override;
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
  SInt64 CountListedFrames() override;
  AudioFilePacketTableInfo GetPacketTableInfo();

  // 0 as long as the packet length of a new file is not known.
  UInt32 SpeechFramesPerPacket() const { return mDataFormat.framesPerPacket / kAMRFrameSamples; }
};

/// Speech frames in a packet; 0 for a packet that does not consist of them.
UInt32 CountSpeechFrames(ByteSpan packet) {
  UInt32 frames = 0;
  while (!packet.empty()) {
    const UInt32 size = AMRFrameSize(packet[0]);
    if (size == 0) return 0;
    // A last frame that is cut off still counts as one, and the limit keeps subspan within the
    // packet.
    packet = packet.subspan(std::min<size_t>(size, packet.size()));
    ++frames;
  }
  return frames;
}

const AudioFileProperty* AMRAudioFile::FindProperty(UInt32 id) {
  static constexpr AudioFileProperty kProperties[] = {
      Property<&AMRAudioFile::GetPacketTableInfo>(kFileProperty_PacketTableInfo, {.room = PropertyRoom::kEnough}),
  };
  const AudioFileProperty* property = ::FindProperty(kProperties, id);
  return property ? property : FrameFile::FindProperty(id);
}

bool AMRAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) {
  return format.formatID == kFormatID_AMR &&
         (format.framesPerPacket == 0 || format.framesPerPacket >= kAMRFrameSamples);
}

void AMRAudioFile::OpenFromDataSource() {
  // Opening is for reading only; a file is written by creating it.
  if (CanWrite()) Throw(kFileError_Permissions);
  UInt8 cookie[kAMRMagicCookieSize];
  InitAMRMagicCookie(cookie);
  AudioStreamBasicDescription format{.sampleRate = 8000, .formatID = kFormatID_AMR, .channelsPerFrame = 1};
  UInt32 size = sizeof format;
  AudioFormatGetProperty(kFormatProperty_FormatInfo, sizeof cookie, cookie, &size, &format);
  // FindPacket needs a length above 0, or it would find no packet at all. So a default steps in if
  // the format information gives none.
  if (format.framesPerPacket == 0) format.framesPerPacket = kAMRFramesPerPacket * kAMRFrameSamples;
  SetDataFormat(format);
  mDataOffset = kAMRMagic.size();
  // A file shorter than the magic has no data, rather than a negative size.
  SetNumBytes(std::max<SInt64>(0, mDataSource->GetSize() - mDataOffset));
}

void AMRAudioFile::InitializeDataSource(const AudioStreamBasicDescription&, UInt32) {
  mDataSource->WriteBytes(0, {reinterpret_cast<const UInt8*>(kAMRMagic.data()), kAMRMagic.size()});
  mDataOffset = kAMRMagic.size();
}

// Walks from frame to frame by their size bytes until the packet is full. At the end of the data,
// or at a byte that starts no valid frame, the frames found so far make a shorter packet. With no
// whole frame there is no packet.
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
  // The product is taken in 64 bits and then clipped, so a huge packet length cannot wrap around
  // to a small bound. Before the length is known, one frame is assumed.
  return ClipTo<UInt32>(SInt64{std::max(1u, SpeechFramesPerPacket())} * kLargestAMRFrame);
}

// Reads just the last packet, as the ones before it are taken to be full. With 4 speech frames to
// a packet and 3 packets, the last holding 2, that is 2 * 4 + 2 = 10 speech frames, times the
// samples of each.
SInt64 AMRAudioFile::CountListedFrames() {
  if (CountListedPackets() == 0) return 0;
  const AudioStreamPacketDescription last = mPacketTable->back();
  const UInt32 lastFrames =
      CountSpeechFrames(mDataSource->ReadBlock(mDataOffset + last.startOffset, last.dataByteSize));
  return ((CountListedPackets() - 1) * SpeechFramesPerPacket() + lastFrames) * kAMRFrameSamples;
}

AudioFilePacketTableInfo AMRAudioFile::GetPacketTableInfo() {
  const SInt64 frames = GetNumPackets() * mDataFormat.framesPerPacket;
  const SInt64 validFrames = HasConstantPackets() ? frames : CountListedFrames();
  // The remainder is what the last packet lacks: 3 packets of 4 speech frames with 10 present
  // leave the samples of 2. There are no priming frames.
  return {validFrames, 0, static_cast<SInt32>(frames - validFrames)};
}

void AMRAudioFile::GetMagicCookieData(UInt32& ioSize, void* outData) {
  // The cookie is given whole or not at all; ioSize then tells the size really used.
  if (ioSize < kAMRMagicCookieSize) Throw(kFileError_BadPropertySize);
  InitAMRMagicCookie(outData);
  ioSize = kAMRMagicCookieSize;
}

/// The cookie is always the same, but it must tell the packets that the file has.
void AMRAudioFile::SetMagicCookieData(UInt32 size, const void* data) {
  // Starts as a copy of the file's format, of which only the packet length is taken over in the
  // end.
  AudioStreamBasicDescription format = mDataFormat;
  UInt32 formatSize = sizeof format;
  AudioFormatGetProperty(kFormatProperty_FormatInfo, size, data, &formatSize, &format);
  const UInt32 speechFrames = format.framesPerPacket / kAMRFrameSamples;
  // A length once set, by an earlier cookie or by the first packet, cannot change: packets already
  // written depend on it.
  if (speechFrames == 0 || (mDataFormat.framesPerPacket != 0 && speechFrames != SpeechFramesPerPacket())) {
    Throw(kFileError_UnsupportedDataFormat);
  }
  mDataFormat.framesPerPacket = speechFrames * kAMRFrameSamples;
}

void AMRAudioFile::WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                SInt64 start, UInt32& ioPackets, const void* buffer) {
  // Without a cookie the first packet written sets the length for the whole file. This must happen
  // before FrameFile gets the packets.
  if (mDataFormat.framesPerPacket == 0 && !HasConstantPackets() && ioPackets > 0 && descriptions && buffer) {
    const ByteSpan given(static_cast<const UInt8*>(buffer), bytes);
    const UInt32 speechFrames = CountSpeechFrames(given.first(std::min(bytes, descriptions->dataByteSize)));
    if (speechFrames == 0) {
      // Tells the caller that nothing was written, before the exception leaves.
      ioPackets = 0;
      Throw(kFileError_Unspecified);
    }
    mDataFormat.framesPerPacket = speechFrames * kAMRFrameSamples;
  }
  FrameFile::WritePackets(useCache, bytes, descriptions, start, ioPackets, buffer);
}

/// Speech in AMR frames, which differ in size. A packet may hold several.
class AMRAudioStream final : public AudioFileStreamObject {
 public:
  using AudioFileStreamObject::AudioFileStreamObject;

  void Flush() override;

 private:
  bool ParseHeader() override;
  bool GeneratePackets() override;
  bool HandleDiscontinuity() override { return true; }

  struct Frames {
    UInt32 count;
    UInt32 bytes;
  };
  Frames Measure(ByteSpan bytes) const;

  UInt32 mFramesPerPacket = 1;
};

bool AMRAudioStream::ParseHeader() {
  const UInt8* magic = Input().Peek(kAMRMagic.size());
  // Nothing has been skipped yet, so parsing can start again from the magic when more data is
  // there.
  if (!magic) return false;
  Announce(kFileProperty_FileType);
  if (!std::equal(kAMRMagic.begin(), kAMRMagic.end(), magic)) Throw(kFileStreamError_InvalidFile);
  Input().Skip(kAMRMagic.size());

  mMagicCookie.resize(kAMRMagicCookieSize);
  InitAMRMagicCookie(mMagicCookie.data());
  mDataFormat = {.sampleRate = 8000, .formatID = kFormatID_AMR, .channelsPerFrame = 1};
  UInt32 size = sizeof mDataFormat;
  AudioFormatGetProperty(kFormatProperty_FormatInfo, static_cast<UInt32>(mMagicCookie.size()), mMagicCookie.data(),
                         &size, &mDataFormat);
  // At least 1, because with 0 an empty Measure would count as a full packet and the loop in
  // GeneratePackets would not end.
  mFramesPerPacket = std::clamp<UInt32>(mDataFormat.framesPerPacket / kAMRFrameSamples, 1, kAMRFramesPerPacket);
  mDataOffset = Input().Position();
  Announce(kFileProperty_DataFormat);
  Announce(kFileProperty_DataOffset);
  Announce(kFileProperty_MagicCookie);
  // Comes last, so that format, offset and cookie are known to the client before packets are.
  Announce(kFileStreamProperty_ReadyToProducePackets);
  return true;
}

/// The whole frames at the start of the bytes, up to a packet.
AMRAudioStream::Frames AMRAudioStream::Measure(ByteSpan bytes) const {
  Frames frames = {};
  while (frames.count < mFramesPerPacket && frames.bytes < bytes.size()) {
    const UInt32 size = AMRFrameSize(bytes[frames.bytes]);
    if (size == 0) Throw(kFileStreamError_InvalidFile);
    // An incomplete frame stays in the input. The loop condition keeps frames.bytes below the
    // size, so the subtraction cannot wrap.
    if (size > bytes.size() - frames.bytes) break;
    frames.bytes += size;
    ++frames.count;
  }
  return frames;
}

bool AMRAudioStream::GeneratePackets() {
  std::vector<AudioStreamPacketDescription> packets;
  while (true) {
    // One packet in one piece, then all that follow it there.
    for (UInt32 size = 1; Measure(Input().Available()).count < mFramesPerPacket; ++size) {
      // Asks for one byte more at a time until a full packet can be measured in one piece. If the
      // input cannot give that many, the method waits for more data.
      if (!Input().Peek(size)) return false;
    }
    const ByteSpan bytes = Input().Available();
    packets.clear();
    UInt32 end = 0;
    // Offsets count from the start of this delivery. The loop stops at the first packet that is
    // not full; its bytes are left out of end and stay for the next round.
    for (Frames frames; (frames = Measure(bytes.subspan(end))).count == mFramesPerPacket; end += frames.bytes) {
      packets.push_back({end, 0, frames.bytes});
    }
    DeliverPackets(end, static_cast<UInt32>(packets.size()), packets.data());
  }
}

// Delivers the whole frames that are left as a last, shorter packet, which GeneratePackets holds
// back because it is not full. A frame cut off at the end is not delivered.
void AMRAudioStream::Flush() {
  if (HasEnded()) return;
  const Frames frames = Measure(Input().Available());
  AudioStreamPacketDescription packet = {0, 0, frames.bytes};
  if (frames.count != 0) DeliverPackets(frames.bytes, 1, &packet);
}

AudioFileFormat::Match MatchAMRFile(OSType, ByteSpan data) {
  // The size is checked first, since std::equal would read past the end of shorter data.
  const bool hasMagic = data.size() >= kAMRMagic.size() && std::equal(kAMRMagic.begin(), kAMRMagic.end(), data.begin());
  return hasMagic ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kNo;
}

constexpr const char* kAMRExtensions[] = {"amr"};
constexpr const char* kAMRTypeIdentifiers[] = {"public.amr-audio"};
constexpr UInt32 kAMRKTCCodes[] = {kFormatID_AMR};

}  // namespace

/// Files are written new but not changed.
extern const AudioFileFormat kAMRFormat{
    .fileType = kFileType_AMR,
    .names = {"AMR", kAMRExtensions, kAMRTypeIdentifiers, {}, kAMRKTCCodes},
    .match = MatchAMRFile,
    .formatIDs = [](OSType) { return std::vector<UInt32>{kFormatID_AMR}; },
    .descriptions = nullptr,
    .open = NewFile<AMRAudioFile>,
    .create = NewFile<AMRAudioFile>,
    .stream = NewStream<AMRAudioStream>,
};
