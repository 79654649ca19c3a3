#include "file/mp4/MP4AudioFileWriter.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "Sonorix/AudioFormat.h"
#include "bitstreams/AC3Header.h"
#include "bitstreams/AMRFrames.h"
#include "file/FileUndo.h"
#include "file/mp4/MP4AudioFormat.h"
#include "file/mp4/MP4SampleEntry.h"
#include "file/mp4/boxes/MP4BoxWriter.h"
#include "file/mp4/boxes/MP4SampleDescription.h"
#include "platform/Saturate.h"

namespace {

constexpr SInt64 kPageSize = 4096;
constexpr SInt64 kAMRDataOffset = 1024;
constexpr UInt32 kBoxHeaderSize = 8;

constexpr SInt64 RoundUpToPage(SInt64 position) { return (position + kPageSize - 1) / kPageSize * kPageSize; }

/// Packets of half a second.
UInt32 PacketsPerChunk(Float64 sampleRate, UInt64 framesPerPacket) {
  if (framesPerPacket == 0) return 1;
  return SaturateTo<UInt32>(sampleRate / static_cast<Float64>(framesPerPacket)) / 2 + 1;
}

UInt32 SecondsSince1904() {
  using std::chrono::sys_days, std::chrono::year, std::chrono::January;
  const auto now = std::chrono::system_clock::now() - sys_days{year{1904} / January / 1};
  return static_cast<UInt32>(std::chrono::duration_cast<std::chrono::seconds>(now).count());
}

}  // namespace

const AudioFileProperty* MP4AudioFileWriter::FindProperty(UInt32 id) {
  using Self = MP4AudioFileWriter;
  static constexpr AudioFileProperty kProperties[] = {
      Property<&Self::GetPacketTableInfo, &Self::SetPacketTableInfo>(kFileProperty_PacketTableInfo),
      Property<&Self::GetAlbumArtwork, &Self::SetAlbumArtwork>(kFileProperty_AlbumArtwork),
      Property<&Self::GetAudioTrackCount>(kFileProperty_AudioTrackCount),
      Property<&Self::GetAudioTrackIndex, &Self::RefuseAudioTrack>(kFileProperty_UseAudioTrack),
      Property<nullptr, &Self::SetReserveDuration>(kFileProperty_ReserveDuration),
  };
  const AudioFileProperty* property = ::FindProperty(kProperties, id);
  return property ? property : MP4AudioFile::FindProperty(id);
}

bool MP4AudioFileWriter::IsDataFormatSupported(const AudioStreamBasicDescription& format) {
  // QCELP is only read: nothing describes how to store it.
  return format.formatID != FourCC("Qclp") && IsFormatForMP4FileType(mFileType, format.formatID);
}

void MP4AudioFileWriter::InitializeDataSource(const AudioStreamBasicDescription& format, UInt32) {
  mMovieBox.emplace(format.bytesPerPacket);
  mIsOptimized = false;
  mDataSource->WriteBytes(0, MakeMP4FileTypeBox(mFileType));
}

void MP4AudioFileWriter::UpdateDataFormat(const AudioStreamBasicDescription& format) {
  if (GetNumPackets() > 0 && format.bytesPerPacket != mDataFormat.bytesPerPacket) {
    Throw(kFileError_UnsupportedOperation);
  }
  SetDataFormat(format);
  if (GetNumPackets() == 0) mMovieBox.emplace(format.bytesPerPacket);
}

void MP4AudioFileWriter::SetMagicCookieData(UInt32 size, const void* data) {
  std::vector<UInt8> cookie(static_cast<const UInt8*>(data), static_cast<const UInt8*>(data) + size);
  if (!IsMP4MagicCookie(mDataFormat.formatID, cookie)) Throw(kFileError_InvalidChunk);
  AudioStreamBasicDescription format = mDataFormat;
  UInt32 formatSize = sizeof format;
  bool isKnown = AudioFormatGetProperty(kFormatProperty_FormatInfo, size, cookie.data(), &formatSize, &format) == 0;
  if (mDataFormat.formatID == kFormatID_AMR) {
    isKnown = true;
    format.framesPerPacket = AMRPacketFrames(cookie);
    std::memcpy(&cookie[26], "damr", 4);
  }
  if (isKnown) {
    UpdateDataFormat(format);
    if (format.framesPerPacket != 0) mMovieBox->SetFramesPerPacket(format.framesPerPacket);
  }
  mMagicCookie = std::move(cookie);
}

void MP4AudioFileWriter::SetPacketTableInfo(const AudioFilePacketTableInfo& info) {
  mPacketTableInfo.reset();
  if (info.validFrames != -1) mPacketTableInfo = info;
  mMetaData.gaplessInfo = mPacketTableInfo;
}

AudioFilePacketTableInfo MP4AudioFileWriter::GetPacketTableInfo() {
  return mPacketTableInfo.value_or(AudioFilePacketTableInfo{GetNumPackets() * mDataFormat.framesPerPacket, 0, 0});
}

Float64 MP4AudioFileWriter::GetSeconds() {
  const Float64 sampleRate = mDataFormat.sampleRate;
  return sampleRate > 0 ? static_cast<Float64>(mMovieBox->GetTotalFrames()) / sampleRate : 0;
}

AudioFileValueInfo MP4AudioFileWriter::GetChannelLayoutSize() {
  if (mMagicCookie.empty()) Throw(kFileError_Unspecified);
  return {MP4SampleEntryType(mDataFormat.formatID) != FourCC("mp4a") ? UInt32{sizeof(AudioChannelLayout)} : 0, false};
}

void MP4AudioFileWriter::GetInfoDictionary(HvQLDictionary& dictionary) {
  if (!mMetaData.infoDictionary) return AudioFileObject::GetInfoDictionary(dictionary);
  const auto add = [](const void* key, const void* value, void* copy) {
    static_cast<HvQLDictionary*>(copy)->AddQLType(HvQLKey(static_cast<QLStringRef>(key)), value);
  };
  QLDictionaryApply(mMetaData.infoDictionary, add, &dictionary);
}

void MP4AudioFileWriter::SetInfoDictionary(const HvQLDictionary& dictionary) {
  mMetaData.infoDictionary = QLRef::Retain(dictionary.Get());
}

void MP4AudioFileWriter::SetSoundCheckDictionary(const HvQLDictionary& dictionary) {
  mMetaData.SetSoundCheck(dictionary, mDataFormat.channelsPerFrame);
}

QLRef MP4AudioFileWriter::GetAlbumArtwork() {
  if (!mMetaData.albumArtwork) Throw(kFileError_InvalidChunk);
  return mMetaData.albumArtwork;
}

void MP4AudioFileWriter::SetAlbumArtwork(QLDataRef artwork) {
  if (mFileType != kFileType_M4A) Throw(kFileError_UnsupportedProperty);
  mMetaData.albumArtwork = QLRef::Retain(artwork);
}

void MP4AudioFileWriter::SetSourceBitDepth(SInt32 depth) {
  if (mFileType != kFileType_M4A || !IsFormatAAC(mDataFormat.formatID)) {
    Throw(kFileError_UnsupportedProperty);
  }
  mSourceBitDepth = depth;
}

void MP4AudioFileWriter::SetReserveDuration(Float64 seconds) {
  if (GetNumPackets() > 0) Throw(kFileError_UnsupportedOperation);
  if (!std::isfinite(seconds) || seconds < 0) Throw(kParameterError);
  mReserveDuration = seconds;
}

void MP4AudioFileWriter::CheckFilePosition(SInt64 position) {
  if (position > GetNumBytes()) Throw(kFileError_InvalidPacket);
}

SInt64 MP4AudioFileWriter::CalculateDataOffset(Float64 seconds) const {
  constexpr SInt64 kFixedPart = 1000;
  constexpr Float64 kLargestTable = 1 << 28;  // weeks of audio
  if (mDataFormat.framesPerPacket == 0) return kPageSize;
  const Float64 packets = std::floor(mDataFormat.sampleRate * (seconds + 1)) / mDataFormat.framesPerPacket;
  const auto count = SaturateTo<SInt64>(std::min(packets, kLargestTable / 4));
  const SInt64 chunks = count / PacketsPerChunk(mDataFormat.sampleRate, mDataFormat.framesPerPacket);
  const auto tags = static_cast<SInt64>(mFileType == kFileType_M4A ? mMetaData.Serialize().size() : 0);
  return RoundUpToPage(4 * (count + chunks) + tags + kFixedPart);
}

/// The encoders of AC-3 give no cookie, but every packet tells what it would. Without a packet the format does.
void MP4AudioFileWriter::MakeAC3Cookie(ByteSpan packet) {
  if (!mMagicCookie.empty() || mDataFormat.formatID != kFormatID_AC3) return;
  UInt8 cookie[kAC3CookieSize];
  UInt32 size = sizeof cookie;
  const OSStatus status =
      packet.empty() ? MakeAC3MP4Cookie(mDataFormat, cookie, &size)
                     : ConvertAC3HeaderToAC3MP4Cookie(packet.data(), static_cast<UInt32>(packet.size()), cookie, &size);
  if (status == kNoError) mMagicCookie.assign(cookie, cookie + size);
}

void MP4AudioFileWriter::BeginAudioData(ByteSpan firstPacket) {
  MakeAC3Cookie(firstPacket);
  CheckMagicCookie();

  const SInt64 offset = mDataFormat.formatID == kFormatID_AMR ? kAMRDataOffset : CalculateDataOffset(mReserveDuration);
  // Written, not skipped: then the movie box finds its place also on a full disk.
  FileUndo undo(*mDataSource);
  undo.Extend(offset);
  undo.Commit();
  mDataOffset = offset;
}

/// Nobody could decode the file without it.
void MP4AudioFileWriter::CheckMagicCookie() const {
  if (!IsMP4MagicCookie(mDataFormat.formatID, mMagicCookie)) Throw(kFileError_InvalidCookie);
}

void MP4AudioFileWriter::WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                      SInt64 start, UInt32& ioPackets, const void* buffer) {
  const UInt32 packetSize = mDataFormat.bytesPerPacket;
  UInt32 count = std::exchange(ioPackets, 0);
  if (count == 0) return;
  if (start != GetNumPackets() || (!descriptions && packetSize == 0)) Throw(kFileError_InvalidPacket);
  if (!buffer) Throw(kFileError_Unspecified);
  // An incomplete packet at the end of an AMR stream is dropped, and counts as written when it is alone.
  if (mDataFormat.formatID == kFormatID_AMR && packetSize != 0 && bytes % packetSize != 0 && --count == 0) {
    ioPackets = 1;
    return;
  }

  const auto packetAt = [&](UInt32 index) {
    AudioStreamPacketDescription packet{SInt64{index} * packetSize, 0, packetSize};
    if (descriptions && packetSize == 0) packet = descriptions[index];
    if (descriptions) packet.variableFramesInPacket = descriptions[index].variableFramesInPacket;
    return packet;
  };
  for (UInt32 i = 0; i < count; ++i) {
    const AudioStreamPacketDescription packet = packetAt(i);
    if (packet.startOffset < 0 || packet.startOffset > bytes || packet.dataByteSize > bytes - packet.startOffset) {
      Throw(kFileError_BadPropertySize);
    }
  }

  const auto* data = static_cast<const UInt8*>(buffer);
  if (start == 0) BeginAudioData({data + packetAt(0).startOffset, packetAt(0).dataByteSize});
  while (ioPackets < count) {
    // One write for all packets that lie back to back.
    const SInt64 runStart = packetAt(ioPackets).startOffset;
    SInt64 runEnd = runStart;
    UInt32 nextRun = ioPackets;
    while (nextRun < count && packetAt(nextRun).startOffset == runEnd) runEnd += packetAt(nextRun++).dataByteSize;

    SInt64 position = mDataOffset + GetNumBytes();
    const auto listWritten = [&] {
      for (const SInt64 end = mDataSource->GetPos(); ioPackets < nextRun; ++ioPackets) {
        const AudioStreamPacketDescription packet = packetAt(ioPackets);
        if (position + packet.dataByteSize > end) return;
        const UInt32 frames = packet.variableFramesInPacket;
        mMovieBox->AddPacket(static_cast<UInt64>(position), packet.dataByteSize,
                             frames ? frames : mDataFormat.framesPerPacket);
        position += packet.dataByteSize;
      }
    };
    try {
      mDataSource->WriteBytes(position, {data + runStart, static_cast<size_t>(runEnd - runStart)}, useCache);
    } catch (...) {
      listWritten();
      CutOffFragment(GetNumBytes());
      throw;
    }
    listWritten();
  }
  mMaximumPacketSize = std::max(mMaximumPacketSize, Packets().LargestPacket());
}

void MP4AudioFileWriter::Close() {
  WriteMovieBox();
  AudioFileObject::Close();
}

std::vector<UInt8> MP4AudioFileWriter::SerializeMovieBox() const {
  const UInt64 packetCount = Packets().PacketCount();
  const UInt64 frames = mMovieBox->GetTotalFrames();
  UInt64 framesPerPacket = mDataFormat.framesPerPacket;
  if (framesPerPacket == 0 && packetCount > 0) framesPerPacket = frames / packetCount;
  const auto sampleRate = SaturateTo<UInt32>(mDataFormat.sampleRate);
  const std::vector<UInt8> entry = MakeMP4SampleEntry(mDataFormat, mMagicCookie, mSourceBitDepth);
  std::vector<UInt8> tags;
  NUMovieBox::Movie movie{.time = SecondsSince1904(),
                          .timeScale = sampleRate,
                          .duration = frames,
                          .sampleRate = sampleRate,
                          .packetsPerChunk = PacketsPerChunk(mDataFormat.sampleRate, framesPerPacket),
                          .sampleEntry = entry};
  if (mFileType == kFileType_M4A) {
    tags = mMetaData.Serialize();
    movie.userData = tags;
  } else if (mPacketTableInfo) {
    movie.duration = static_cast<UInt64>(mPacketTableInfo->validFrames);
    if (mPacketTableInfo->primingFrames || mPacketTableInfo->remainderFrames) movie.gaplessInfo = mPacketTableInfo;
  }
  return mMovieBox->Serialize(movie);
}

/// The file is a type box, room for the movie box, and the audio data in a box of its own. A movie box that is too
/// large for its room goes behind the audio data, unless that shall be last.
void MP4AudioFileWriter::WriteMovieBox() {
  MakeAC3Cookie({});
  CheckMagicCookie();
  const auto roomStart = static_cast<SInt64>(MakeMP4FileTypeBox(mFileType).size());
  std::vector<UInt8> box = SerializeMovieBox();
  if (mDataOffset == 0) {
    mDataSource->WriteBytes(roomStart, box);
    return;
  }
  const auto dataHeaderSize = [&] { return mMovieBox->Needs64Bits() ? 2 * kBoxHeaderSize : kBoxHeaderSize; };
  const auto room = [&] { return mDataOffset - dataHeaderSize() - roomStart; };
  const auto fits = [&] {
    const SInt64 left = room() - static_cast<SInt64>(box.size());
    return left == 0 || left >= kBoxHeaderSize;
  };
  if (!fits() && mIsOptimized) {
    MakeRoomForMovieBox(box.size());
    box = SerializeMovieBox();
  }

  ByteWriter front;
  if (fits()) {
    front.Bytes(box);
  } else {
    // First, as only this can fail on a full disk.
    FileUndo undo(*mDataSource);
    undo.KeepSize();
    mDataSource->WriteBytes(mDataOffset + GetNumBytes(), box);
    undo.Commit();
  }
  if (const auto left = static_cast<UInt32>(room() - static_cast<SInt64>(front.Size())); left > 0) {
    front.Be32(left);
    front.Be32(FourCC("free"));
  }
  mDataSource->WriteBytes(roomStart, front.Span());

  ByteWriter dataHeader;
  const auto dataSize = static_cast<UInt64>(GetNumBytes()) + dataHeaderSize();
  dataHeader.Be32(mMovieBox->Needs64Bits() ? 1 : static_cast<UInt32>(dataSize));
  dataHeader.Be32(FourCC("mdat"));
  if (mMovieBox->Needs64Bits()) dataHeader.Be64(dataSize);
  mDataSource->WriteBytes(mDataOffset - dataHeaderSize(), dataHeader.Span());
}

/// Moves the audio data behind a movie box of that size.
void MP4AudioFileWriter::MakeRoomForMovieBox(size_t boxSize) {
  constexpr SInt64 kOtherBoxes = 256;
  const SInt64 bytes = GetNumBytes();
  auto size = static_cast<SInt64>(boxSize);
  // Where the offsets come to need 64 bits they make the box larger, but never twice as large.
  if (!mMovieBox->Needs64Bits() && mDataOffset + bytes + 2 * size > UINT32_MAX - kPageSize) size *= 2;
  const SInt64 newOffset = RoundUpToPage(size + kOtherBoxes);
  FileUndo undo(*mDataSource);
  undo.Extend(newOffset + bytes);
  undo.Move(mDataOffset, newOffset, bytes);
  undo.Commit();
  mMovieBox->MovePackets(newOffset - mDataOffset);
  mDataOffset = newOffset;
}
