#include "file/mp4/MP4AudioFile.h"

#include <algorithm>

#include "bitstreams/ACMP4BitStreams.h"
#include "file/mp4/MP4AudioFormat.h"
#include "file/mp4/MP4SampleEntry.h"
#include "file/mp4/boxes/MP4HeaderBoxes.h"
#include "file/mp4/boxes/MP4SampleDescription.h"
#include "format/FormatInformation.h"
#include "platform/Saturate.h"

const AudioFileProperty* MP4AudioFile::FindProperty(UInt32 id) {
  using Self = MP4AudioFile;
  static constexpr AudioFileProperty kProperties[] = {
      {kFileProperty_NumberBytes, sizeof(SInt64), FileCall<&Self::GetAudioByteCount>},
      {kFileProperty_NumberPackets, sizeof(SInt64), FileCall<&Self::GetNumPackets>},
      {kFileProperty_BitRate, sizeof(UInt32), FileCall<&Self::GetAudioBitRate>},
      {kFileProperty_IsAtEnd, sizeof(UInt32), FileCall<&Self::IsBehindLastPacket>},
      {kFileProperty_IsOptimized, sizeof(UInt32), FileCall<&Self::GetIsOptimizedFile>},
      {kFileProperty_PacketTableInfo, sizeof(AudioFilePacketTableInfo), FileCall<&Self::GetPacketTableInfo>,
       FileCall<&Self::SetPacketTableInfo>, FileCall<&Self::GetPacketTableInfoSize>},
      {kFileProperty_AlbumArtwork, sizeof(QLDataRef), FileCall<&Self::GetAlbumArtwork>,
       FileCall<&Self::SetAlbumArtwork>, FileCall<&Self::GetAlbumArtworkSize>},
      {kFileProperty_AudioTrackCount, sizeof(UInt32), FileCall<&Self::GetAudioTrackCount>},
      {.id = kFileProperty_UseAudioTrack,
       .size = sizeof(UInt32),
       .get = FileCall<&Self::GetAudioTrackIndex>,
       .set = FileCall<&Self::SelectAudioTrack>,
       .settableWhenReadOnly = true},
      {kFileProperty_ReserveDuration, sizeof(Float64), nullptr, FileCall<&Self::SetReserveDuration>,
       FileCall<&Self::GetReserveDurationSize>},
  };
  const AudioFileProperty* property = FindFileProperty(kProperties, id);
  return property ? property : AudioFileObject::FindProperty(id);
}

void MP4AudioFile::OpenFromDataSource() {
  if (CanWrite()) Throw(kFileError_Permissions);
  const std::vector<UInt8> start = mDataSource->ReadBlock(0, kMaximumMP4FileTypeSize);
  if (!IsValidDataForMP4FileType(start, mFileType)) Throw(kFileError_InvalidFile);
  mMajorBrand = GetMajorBrand(start);
  FindTopLevelBoxes();

  const Movie movie = ReadMovie();
  mTrackCount = static_cast<UInt32>(FindMP4AudioTracks(movie.box).size());
  UseAudioTrack(movie.box, 0);
}

MP4AudioFile::Movie MP4AudioFile::ReadMovie() {
  std::vector<UInt8> bytes = mDataSource->ReadBlock(mMovie.position, mMovie.size);
  const auto box = MP4BoxWalk(bytes).Next();
  if (!box) Throw(kFileError_InvalidFile);
  return {std::move(bytes), *box};
}

void MP4AudioFile::FindTopLevelBoxes() {
  const SInt64 fileSize = mDataSource->GetSize();
  bool isReadable = true;
  for (SInt64 position = 0; position < fileSize - 8;) {
    UInt8 bytes[MP4BoxHeader::kMaximumHeaderSize];
    const size_t count = mDataSource->ReadBytes(position, bytes);
    if (count == 0) break;  // where the source does not know its size
    MP4BoxHeader header;
    try {
      header = MP4BoxHeader::Read(std::span(bytes).first(count), static_cast<UInt64>(fileSize - position));
    } catch (OSStatus) {
      isReadable = false;
      break;
    }
    const Place place{position, static_cast<SInt64>(header.size)};
    if (header.type == FourCC("moov") && mMovie.size == 0) mMovie = place;
    if (header.type == FourCC("moof")) mMovieFragments.push_back(place);
    if (header.type == FourCC("mdat") && mData.size == 0) {
      if (!header.isWhole) Throw(kFileError_InvalidFile);
      mData = place;
    }
    position += place.size;
  }
  // Garbage behind the recording does no harm.
  if (mMovie.size == 0 || (!isReadable && mData.size == 0)) Throw(kFileError_InvalidFile);
  mIsOptimized = mData.size != 0 && mData.position + mData.size == fileSize;
}

void MP4AudioFile::UseAudioTrack(const MP4Box& movie, UInt32 index) {
  const std::vector<MP4Box> tracks = FindMP4AudioTracks(movie);
  if (index >= tracks.size()) Throw(kFileError_InvalidFile);
  const auto fileSize = static_cast<UInt64>(mDataSource->GetSize());
  MP4Parser_PacketProvider track(tracks[index], fileSize);
  AddTrackFragments(track);
  if (track.GetNumPackets() > fileSize || track.GetNumBytes() > fileSize) Throw(kFileError_Unspecified);

  std::optional<AudioFilePacketTableInfo> info = FindPacketTableInfo(track, movie);
  // The movie's tags are about its first track.
  if (!info && index == 0) info = PacketTableInfoFromOrbixaUserData(movie);
  if (!info && track.GetASBD().formatID == kFormatID_Lossless) info = ReadLengthOfLastPacket(track);

  SetDataFormat(track.GetASBD());
  mDataOffset = static_cast<SInt64>(track.GetDataOffset());
  mMaximumPacketSize = track.GetMaximumPacketSize();
  mPacketTableInfo = info;
  mTrack = std::move(track);
  mTrackIndex = index;
  mDataSource->ReadBytes(mDataOffset, {});  // only the position counts: nothing is read yet
}

void MP4AudioFile::AddTrackFragments(MP4Parser_PacketProvider& track) {
  std::optional<UInt32> lastNumber;
  for (const Place& place : mMovieFragments) {
    const std::vector<UInt8> bytes = mDataSource->ReadBlock(place.position, place.size);
    const auto box = MP4BoxWalk(bytes).Next();
    if (!box) continue;
    const MP4MovieFragment fragment = MP4MovieFragment::Read(*box);
    if (lastNumber && fragment.sequenceNumber <= *lastNumber) return;
    lastNumber = fragment.sequenceNumber;
    for (const MP4Box& trackFragment : fragment.trackFragments) {
      if (ReadMP4TrackFragmentID(trackFragment) != track.GetTrackID()) continue;
      track.AddTrackFragment(trackFragment, static_cast<UInt64>(place.position));
    }
  }
}

std::optional<AudioFilePacketTableInfo> MP4AudioFile::FindPacketTableInfo(const MP4Parser_PacketProvider& track,
                                                                          const MP4Box& movie) {
  const AudioStreamBasicDescription& format = track.GetASBD();
  const bool isAC3 = format.formatID == kFormatID_AC3;
  if (mMajorBrand == FourCC("M4V ") && (isAC3 || IsFormatAAC(format.formatID))) {
    // Videos have edit lists for other reasons.
    const SInt32 priming = isAC3 ? 1275 : 2112;
    return AudioFilePacketTableInfo{std::max<SInt64>(0, static_cast<SInt64>(track.GetTotalFrames()) - priming), priming,
                                    0};
  }
  constexpr UInt32 kUsualTimeScale = 600;
  const auto header = ReadBox(FindMP4Box(movie.Children(), FourCC("mvhd")), MP4MovieHeaderBox::Read);
  AudioFilePacketTableInfo info;
  if (!track.GetPacketTableInfo(info, header ? header->timeScale : kUsualTimeScale)) return std::nullopt;
  return info;
}

std::optional<AudioFilePacketTableInfo> MP4AudioFile::ReadLengthOfLastPacket(const MP4Parser_PacketProvider& track) {
  const UInt32 framesPerPacket = track.GetASBD().framesPerPacket;
  if (track.GetNumPackets() == 0) return std::nullopt;
  const MP4PacketIndex::Location last = track.Packets().Find(track.GetNumPackets() - 1);
  UInt8 head[7];
  if (last.size < sizeof head || mDataSource->ReadBytes(last.offset, head) < sizeof head) return std::nullopt;
  constexpr UInt8 kHasFrameCount = 0x10;
  if (!(head[2] & kHasFrameCount)) return std::nullopt;
  const UInt32 frames = LoadBig<UInt32>(&head[2]) << 7 | head[6] >> 1;
  if (frames == 0 || frames >= framesPerPacket) return std::nullopt;
  const UInt32 remainder = framesPerPacket - frames;
  return AudioFilePacketTableInfo{static_cast<SInt64>(track.GetTotalFrames() - remainder), 0,
                                  static_cast<SInt32>(remainder)};
}

void MP4AudioFile::SelectAudioTrack(UInt32 index) {
  if (IsNew()) Throw(kFileError_UnsupportedOperation);
  if (index >= mTrackCount) Throw(kFileError_Unspecified);
  if (index == mTrackIndex) return;
  UseAudioTrack(ReadMovie().box, index);
}

void MP4AudioFile::ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions,
                               SInt64 start, UInt32& ioPackets, void* buffer) {
  outBytes = 0;
  const UInt32 wanted = std::exchange(ioPackets, 0);
  if (start < 0 || !buffer) Throw(kParameterError);
  if (start >= GetNumPackets()) return;
  const MP4PacketIndex& index = Packets();
  UInt64 packet = start;
  const UInt64 end = std::min(packet + wanted, index.PacketCount());
  while (packet < end) {
    // One read for all packets that lie back to back. In the buffer they all do.
    const MP4PacketIndex::Run run = index.FindRun(packet, end - packet);
    if (outBytes + run.bytes > UINT32_MAX) return;
    const std::span room(static_cast<UInt8*>(buffer) + outBytes, run.bytes);
    UInt64 left = mDataSource->ReadBytes(static_cast<SInt64>(index.Find(packet).offset), room, useCache);
    for (const UInt64 endOfRun = packet + run.packets; packet < endOfRun; ++packet) {
      const UInt32 size = index.SizeOf(packet);
      if (size > left) return;  // the file became shorter: what is left of a packet is none
      left -= size;
      if (descriptions) descriptions[ioPackets] = {outBytes, 0, size};
      outBytes += size;
      ++ioPackets;
    }
  }
}

void MP4AudioFile::ReadPacketData(bool useCache, UInt32& ioBytes, AudioStreamPacketDescription* descriptions,
                                  SInt64 start, UInt32& ioPackets, void* buffer) {
  const UInt32 room = std::exchange(ioBytes, 0);
  const UInt32 wanted = std::exchange(ioPackets, 0);
  if (start < 0 || !buffer) Throw(kParameterError);
  UInt64 bytes = 0;
  while (ioPackets < wanted && start + ioPackets < GetNumPackets()) {
    bytes += Packets().SizeOf(start + ioPackets);
    if (bytes > room) break;
    ++ioPackets;
  }
  if (ioPackets > 0) ReadPackets(useCache, ioBytes, descriptions, start, ioPackets, buffer);
}

SInt64 MP4AudioFile::GetNumBytes() { return IsNew() ? GetAudioByteCount() : std::max<SInt64>(0, mData.size - 8); }

Float64 MP4AudioFile::GetEstimatedDuration() {
  const Float64 sampleRate = mDataFormat.sampleRate;
  if (!(sampleRate > 0)) return 0;
  if (IsNew()) return static_cast<Float64>(mMovieBox->GetTotalFrames()) / sampleRate;
  return mPacketTableInfo ? static_cast<Float64>(mPacketTableInfo->validFrames) / sampleRate
                          : mTrack->GetDurationInSeconds();
}

UInt32 MP4AudioFile::GetAudioBitRate() {
  const Float64 seconds = IsNew() ? GetEstimatedDuration() : mTrack->GetDurationInSeconds();
  return seconds > 0 ? SaturateTo<UInt32>(8 * static_cast<Float64>(GetAudioByteCount()) / seconds) : 0;
}

UInt32 MP4AudioFile::IsBehindLastPacket() {
  const UInt64 packets = Packets().PacketCount();
  if (packets == 0) return true;
  const MP4PacketIndex::Location last = Packets().Find(packets - 1);
  return static_cast<UInt64>(mDataSource->GetPos()) >= last.offset + last.size;
}

UInt32 MP4AudioFile::GetIsOptimizedFile() {
  if (!IsNew() && mData.size == 0) Throw(kFileError_Unspecified);
  return mIsOptimized;
}

AudioFilePacketTableInfo MP4AudioFile::GetPacketTableInfo() {
  if (mPacketTableInfo) return *mPacketTableInfo;
  const SInt64 frames = GetNumPackets() * mDataFormat.framesPerPacket;
  if (IsNew()) return {frames, 0, 0};
  if (!IsFormatAAC(mDataFormat.formatID)) Throw(kFileError_InvalidChunk);

  // What encoders usually put before the recording.
  UInt32 priming = 0;
  HvBitStreamReader bits(MagicCookie());
  MP4AudioESDS descriptor;
  if (ParseESDSBitStream(bits, descriptor) != kNoError ||
      ACMP4BitStreams::DefaultPrimingFromDecoderConfig(descriptor.decoderConfig, priming) != kNoError) {
    priming = 0;
  }
  return {frames - priming, static_cast<SInt32>(priming), 0};
}

AudioFileValueInfo MP4AudioFile::GetMagicCookieDataSize() {
  return {static_cast<UInt32>(MagicCookie().size()), CanWrite()};
}

void MP4AudioFile::GetMagicCookieData(UInt32& ioSize, void* outData) {
  const std::vector<UInt8>& cookie = MagicCookie();
  if (IsNew() && cookie.empty()) Throw(kFileError_Unspecified);
  GiveBytes(cookie, ioSize, outData);
}

std::vector<AudioFormatListItem> MP4AudioFile::MakeFormatList() {
  const std::vector<UInt8>& cookie = MagicCookie();
  if (IsNew() && cookie.empty()) Throw(kFileError_Unspecified);
  AudioStreamBasicDescription format{};
  format.sampleRate = mDataFormat.sampleRate;
  format.formatID = mDataFormat.formatID;
  format.channelsPerFrame = mDataFormat.channelsPerFrame;
  std::vector<AudioFormatListItem> items;
  CatchStatus(kNoError, kNoError, [&] {
    items = AudioFormatProperty_FormatList({format, cookie.data(), static_cast<UInt32>(cookie.size())});
    return kNoError;
  });
  if (items.empty()) items.push_back({mDataFormat, IsNew() ? 0 : mTrack->GetChannelLayoutTag()});
  return items;
}

AudioFileValueInfo MP4AudioFile::GetFormatListInfo() {
  return {static_cast<UInt32>(MakeFormatList().size() * sizeof(AudioFormatListItem)), false};
}

void MP4AudioFile::GetFormatList(UInt32& ioSize, void* outItems) { GiveRecords(MakeFormatList(), ioSize, outItems); }

AudioFileValueInfo MP4AudioFile::GetChannelLayoutSize() {
  if (!IsNew()) return {mTrack->GetChannelLayoutTag() ? UInt32{sizeof(AudioChannelLayout)} : 0, false};
  if (mMagicCookie.empty()) Throw(kFileError_Unspecified);
  return {MP4SampleEntryType(mDataFormat.formatID) != FourCC("mp4a") ? UInt32{sizeof(AudioChannelLayout)} : 0, false};
}

void MP4AudioFile::GetChannelLayout(UInt32& ioSize, void* outLayout) {
  const UInt32 size = GetChannelLayoutSize().size;
  if (ioSize < size) Throw(kFileError_BadPropertySize);
  ioSize = size;
  if (size == 0) return;
  AudioChannelLayout layout{};
  // The last format of the list is the one without extensions.
  layout.layoutTag = IsNew() ? MakeFormatList().back().channelLayoutTag : mTrack->GetChannelLayoutTag();
  std::memcpy(outLayout, &layout, sizeof layout);
}

std::optional<SInt32> MP4AudioFile::GetSourceBitDepth() {
  return IsNew() ? mSourceBitDepth : mTrack->GetSourceBitDepth();
}

void MP4AudioFile::GetInfoDictionary(HvQLDictionary& dictionary) {
  if (mMetaData.infoDictionary) {
    const auto add = [](const void* key, const void* value, void* copy) {
      static_cast<HvQLDictionary*>(copy)->AddQLType(HvQLKey(static_cast<QLStringRef>(key)), value);
    };
    QLDictionaryApply(mMetaData.infoDictionary, add, &dictionary);
    return;
  }
  if (!IsNew()) FillInfoDictionaryFromOrbixaUserData(ReadMovie().box, dictionary);
  AudioFileObject::GetInfoDictionary(dictionary);
}

AudioFileValueInfo MP4AudioFile::GetSoundCheckDictionarySize() {
  return {sizeof(QLDictionaryRef), IsNew() && mFileType == kFileType_M4A};
}

void MP4AudioFile::GetSoundCheckDictionary(HvQLDictionary& dictionary) {
  if (IsNew()) Throw(kFileError_InvalidFile);
  FillSoundCheckDictionary(ReadMovie().box, mDataFormat.channelsPerFrame, dictionary);
}

QLRef MP4AudioFile::GetAlbumArtwork() {
  QLRef artwork = mMetaData.albumArtwork;
  if (!IsNew()) artwork = CopyAlbumArtFromOrbixaUserData(ReadMovie().box);
  if (!artwork) Throw(kFileError_InvalidChunk);
  return artwork;
}
