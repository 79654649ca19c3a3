#include "file/mp4/MP4AudioFileReader.h"

#include <algorithm>

#include "bitstreams/ACMP4BitStreams.h"
#include "file/mp4/MP4AudioFormat.h"
#include "file/mp4/MP4MetaData.h"
#include "file/mp4/boxes/MP4HeaderBoxes.h"
#include "file/mp4/boxes/MP4SampleDescription.h"

const AudioFileProperty* MP4AudioFileReader::FindProperty(UInt32 id) {
  using Self = MP4AudioFileReader;
  static constexpr AudioFileProperty kProperties[] = {
      Property<&Self::GetIsOptimizedFile>(kFileProperty_IsOptimized),
      Property<&Self::GetPacketTableInfo>(kFileProperty_PacketTableInfo),
      Property<&Self::GetAlbumArtwork>(kFileProperty_AlbumArtwork),
      Property<&Self::mTrackCount>(kFileProperty_AudioTrackCount),
      Property<&Self::mTrackIndex, &Self::SelectAudioTrack>(kFileProperty_UseAudioTrack,
                                                            {.settableWhenReadOnly = true}),
      MakePropertyRow<PropertyRow, nullptr, nullptr, &Self::DescribeReserveDuration>(kFileProperty_ReserveDuration),
  };
  const AudioFileProperty* property = ::FindProperty(kProperties, id);
  return property ? property : MP4AudioFile::FindProperty(id);
}

void MP4AudioFileReader::OpenFromDataSource() {
  if (CanWrite()) Throw(kFileError_Permissions);
  const std::vector<UInt8> start = mDataSource->ReadBlock(0, kMaximumMP4FileTypeSize);
  if (!IsValidDataForMP4FileType(start, mFileType)) Throw(kFileError_InvalidFile);
  mMajorBrand = GetMajorBrand(start);
  FindTopLevelBoxes();

  const Movie movie = ReadMovie();
  mTrackCount = static_cast<UInt32>(FindMP4AudioTracks(movie.box).size());
  UseAudioTrack(movie.box, 0);
}

MP4AudioFileReader::Movie MP4AudioFileReader::ReadMovie() {
  std::vector<UInt8> bytes = mDataSource->ReadBlock(mMovie.position, mMovie.size);
  const auto box = MP4BoxWalk(bytes).Next();
  if (!box) Throw(kFileError_InvalidFile);
  return {std::move(bytes), *box};
}

void MP4AudioFileReader::FindTopLevelBoxes() {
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

void MP4AudioFileReader::UseAudioTrack(const MP4Box& movie, UInt32 index) {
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
  mLayoutTag = track.GetChannelLayoutTag();
  mPacketTableInfo = info;
  mTrack = std::move(track);
  mTrackIndex = index;
  mDataSource->ReadBytes(mDataOffset, {});  // only the position counts: nothing is read yet
}

void MP4AudioFileReader::AddTrackFragments(MP4Parser_PacketProvider& track) {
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

std::optional<AudioFilePacketTableInfo> MP4AudioFileReader::FindPacketTableInfo(const MP4Parser_PacketProvider& track,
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

std::optional<AudioFilePacketTableInfo> MP4AudioFileReader::ReadLengthOfLastPacket(
    const MP4Parser_PacketProvider& track) {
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

void MP4AudioFileReader::SelectAudioTrack(UInt32 index) {
  if (index >= mTrackCount) Throw(kFileError_Unspecified);
  if (index == mTrackIndex) return;
  UseAudioTrack(ReadMovie().box, index);
}

SInt64 MP4AudioFileReader::GetNumBytes() { return std::max<SInt64>(0, mData.size - 8); }

Float64 MP4AudioFileReader::GetEstimatedDuration() {
  if (!mPacketTableInfo) return GetSeconds();
  const Float64 sampleRate = mDataFormat.sampleRate;
  return sampleRate > 0 ? static_cast<Float64>(mPacketTableInfo->validFrames) / sampleRate : 0;
}

UInt32 MP4AudioFileReader::GetIsOptimizedFile() {
  if (mData.size == 0) Throw(kFileError_Unspecified);
  return mIsOptimized;
}

AudioFilePacketTableInfo MP4AudioFileReader::GetPacketTableInfo() {
  if (mPacketTableInfo) return *mPacketTableInfo;
  if (!IsFormatAAC(mDataFormat.formatID)) Throw(kFileError_InvalidChunk);

  // What encoders usually put before the recording.
  UInt32 priming = 0;
  HvBitStreamReader bits(MagicCookie());
  MP4AudioESDS descriptor;
  if (ParseESDSBitStream(bits, descriptor) != kNoError ||
      ACMP4BitStreams::DefaultPrimingFromDecoderConfig(descriptor.decoderConfig, priming) != kNoError) {
    priming = 0;
  }
  const SInt64 frames = GetNumPackets() * mDataFormat.framesPerPacket;
  if (frames <= priming) priming = 0;  // then it cannot be so much
  return {frames - priming, static_cast<SInt32>(priming), 0};
}

AudioFileValueInfo MP4AudioFileReader::GetChannelLayoutSize() {
  return {mLayoutTag != 0 ? UInt32{sizeof(AudioChannelLayout)} : 0, false};
}

void MP4AudioFileReader::GetInfoDictionary(HvQLDictionary& dictionary) {
  FillInfoDictionaryFromOrbixaUserData(ReadMovie().box, dictionary);
  AudioFileObject::GetInfoDictionary(dictionary);
}

void MP4AudioFileReader::GetSoundCheckDictionary(HvQLDictionary& dictionary) {
  FillSoundCheckDictionary(ReadMovie().box, mDataFormat.channelsPerFrame, dictionary);
}

QLRef MP4AudioFileReader::GetAlbumArtwork() {
  QLRef artwork = CopyAlbumArtFromOrbixaUserData(ReadMovie().box);
  if (!artwork) Throw(kFileError_InvalidChunk);
  return artwork;
}
