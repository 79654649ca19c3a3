/*
 * Parses an MPEG-4 file that arrives in pieces. ParseHeader checks the 'ftyp' box, FindMediaData
 * walks the top-level boxes, ReadMovie takes the first usable sound track from 'moov', and an
 * 'mdat' then opens packet production. GeneratePackets alternates between handing out packets and
 * looking for further fragments. A step that returns false for want of bytes is simply called
 * again, so progress lives in members such as mNextBox, mMovieEnd and mTrack. Offsets inside the
 * file become stream positions by adding mStart.
 */
#include "file/mp4/MP4AudioStream.h"

#include <algorithm>
#include <limits>

#include "bitstreams/DecoderConfigDescr.h"
#include "file/mp4/MP4AudioFormat.h"
#include "file/mp4/MP4MetaData.h"
#include "format/FormatInformation.h"

namespace {

constexpr SInt64 kEndOfStream = std::numeric_limits<SInt64>::max();
constexpr UInt32 kLargestFileTypeBox = 256;
constexpr UInt32 kLargestMovieHeader = 120;

}  // namespace

// Boxes

/// The box at the input's position, or nothing while its header has not come.
std::optional<MP4AudioStream::Box> MP4AudioStream::PeekBox() {
  const UInt8* header = Input().Peek(8);
  if (!header) return std::nullopt;
  Box box = {LoadBig<UInt32>(header + 4), 8, 0};
  // A size of 1 says that the real size follows the type as 64 bits, which makes the header 16
  // bytes long. A size of 0 means that the box runs to the end of the stream.
  UInt64 size = LoadBig<UInt32>(header);
  if (size == 1) {
    header = Input().Peek(16);
    if (!header) return std::nullopt;
    size = LoadBig<UInt64>(header + 8);
    box.headerSize = 16;
  }
  const SInt64 position = Input().Position();
  if (size == 0) {
    box.end = kEndOfStream;
  } else if (size < box.headerSize || size > static_cast<UInt64>(kEndOfStream - position)) {
    Throw(kFileStreamError_InvalidFile);
  } else {
    box.end = position + static_cast<SInt64>(size);
  }
  return box;
}

/// The same with all its content.
std::optional<MP4Box> MP4AudioStream::PeekWhole(const Box& box) {
  // The input must still stand at the start of the box, since the size is measured from there. An
  // empty result means either that bytes are lacking or that the box is unreadable; callers tell
  // the two apart by peeking at the same range themselves.
  const UInt64 size = box.end - Input().Position();
  const UInt8* bytes = Input().Peek(size);
  return bytes ? MP4BoxWalk({bytes, size}).Next() : std::nullopt;
}

void MP4AudioStream::MoveTo(SInt64 position) {
  // The input only moves forward, so a place already passed cannot be read again.
  if (position < Input().Position()) Throw(kFileStreamError_NotOptimized);
  Input().Skip(position - Input().Position());
}

// The way to the audio

bool MP4AudioStream::ParseHeader() {
  // mStart is negative only before the first call, so this runs once however often parsing is
  // resumed.
  if (mStart < 0) {
    mStart = mNextBox = Input().Position();
    Announce(kFileProperty_FileType);
  }
  // A major brand other than 0 doubles as the mark that the 'ftyp' box is done; ReadFileType
  // throws on 0.
  return (mMajorBrand != 0 || ReadFileType()) && FindMediaData();
}

bool MP4AudioStream::ReadFileType() {
  const auto box = PeekBox();
  if (!box) return false;
  // The limit is tested on the header alone, before the whole box is asked for. A huge or
  // open-ended box is thus refused at once instead of being waited for.
  if (box->type != FourCC("ftyp") || box->end - mStart > kLargestFileTypeBox) {
    Throw(kFileStreamError_InvalidFile);
  }
  const UInt8* bytes = Input().Peek(box->end - mStart);
  if (!bytes) return false;
  const ByteSpan whole(bytes, box->end - mStart);
  mMajorBrand = GetMajorBrand(whole);
  if (mMajorBrand == 0 || !IsValidDataForMP4FileType(whole, FileType())) Throw(kFileStreamError_InvalidFile);
  mNextBox = box->end;
  return true;
}

/// Reads boxes up to the next one with media data, and enters it. False while there is more to come.
bool MP4AudioStream::FindMediaData() {
  while (true) {
    // While mMovieEnd is set, the input stands between the children of 'moov'. They have to be
    // finished first, because MoveTo would skip those still unread.
    if (mMovieEnd != 0 && !ReadMovie()) return false;
    MoveTo(mNextBox);
    const auto box = PeekBox();
    if (!box) return false;

    if (box->type == FourCC("moov") && !mTrack) {
      mMovieEnd = box->end;
      Input().Skip(box->headerSize);
    } else if (box->type == FourCC("moof") && mTrack) {
      const auto whole = PeekWhole(*box);
      // Only missing bytes make the parser wait. A fragment that is all there but unreadable is
      // passed over.
      if (!whole && !Input().Peek(box->end - Input().Position())) return false;
      if (whole) ReadFragment(*whole);
    } else if (box->type == FourCC("mdat")) {
      // The packets must be known before their bytes come.
      if (!mTrack) Throw(kFileStreamError_NotOptimized);
      // The start value UINT64_MAX lets the first 'mdat' in. Later ones are entered only if
      // fragments have added packets since: after 500 packets, a fragment with 40 more makes 540
      // and opens the next 'mdat', while another one behind it finds 540 again and is skipped.
      if (mTrack->GetNumPackets() == mPacketsBeforeData) {  // it is another track's
        mNextBox = box->end;
        continue;
      }
      mPacketsBeforeData = mTrack->GetNumPackets();
      mNextBox = box->end;
      mInMediaData = true;
      if (mGapless) {
        mPacketTableInfo = *mGapless;
        Announce(kFileProperty_PacketTableInfo);
      }
      Announce(kFileStreamProperty_ReadyToProducePackets);
      return true;
    }
    mNextBox = box->end;
  }
}

bool MP4AudioStream::ReadMovie() {
  // The input moves on only after a child has been dealt with, so returning false leaves it at
  // that child's start and the next call repeats it.
  while (Input().Position() < mMovieEnd) {
    const auto box = PeekBox();
    if (!box) return false;
    if (box->end > mMovieEnd) Throw(kFileStreamError_InvalidFile);

    if (box->type == FourCC("mvhd")) {
      if (box->end - Input().Position() > kLargestMovieHeader) Throw(kFileStreamError_InvalidFile);
      if (!Input().Peek(box->end - Input().Position())) return false;
      if (const auto header = ReadBox(PeekWhole(*box), MP4MovieHeaderBox::Read)) mMovieTimeScale = header->timeScale;
    } else if (box->type == FourCC("trak") && !mTrack) {
      if (!ReadTrack(*box)) return false;
    } else if (box->type == FourCC("udta") && FileType() == kFileType_M4A && !mGapless) {
      const UInt64 size = box->end - Input().Position();
      const UInt8* bytes = Input().Peek(size);
      if (!bytes) return false;
      // PacketTableInfoFromOrbixaUserData looks for 'udta' among the children of a movie, and the
      // real 'moov' is read child by child, so one is built around these bytes.
      MP4Box movie;  // with nothing in it but these tags
      movie.type = FourCC("moov");
      movie.bytes = {bytes, size};
      mGapless = PacketTableInfoFromOrbixaUserData(movie);
    }
    MoveTo(box->end);
  }
  mMovieEnd = 0;
  FinishMovie();
  return true;
}

/// Takes the first sound track. Others, and damaged ones, are passed over.
bool MP4AudioStream::ReadTrack(const Box& box) {
  if (!Input().Peek(box.end - Input().Position())) return false;
  const auto whole = PeekWhole(box);
  // True means that this box is dealt with, even when no track was taken from it; false is kept
  // for missing bytes.
  if (!whole) return true;
  // The try block covers only the building and moving of the track. Announcing stays outside it,
  // so an error thrown there is not mistaken for a damaged track.
  try {
    MP4Parser_PacketProvider track(*whole);
    if (track.GetTrackType() != FourCC("soun") || track.GetASBD().formatID == 0) return true;
    mTrack.emplace(std::move(track));
  } catch (OSStatus) {
    return true;
  }
  AnnounceTrack();
  return true;
}

void MP4AudioStream::AnnounceTrack() {
  mDataFormat = mTrack->GetASBD();
  Announce(kFileProperty_DataFormat);
  mSourceBitDepth = mTrack->GetSourceBitDepth();
  if (mSourceBitDepth != 0 && Stream().IsCachedUserProperty(kFileProperty_SourceBitDepth)) {
    Announce(kFileProperty_SourceBitDepth);
  }
  mMagicCookie = mTrack->GetMagicCookie();
  Announce(kFileProperty_MagicCookie);
  try {
    mFormatList =
        AudioFormatProperty_FormatList({mDataFormat, mMagicCookie.data(), static_cast<UInt32>(mMagicCookie.size())});
    if (!mFormatList.empty()) Announce(kFileProperty_FormatList);
  } catch (OSStatus) {
    // Without a decoder there is no list.
  }
  UpdateCounts();
  if (FileType() == kFileType_M4A) {
    Announce(kFileProperty_NumberBytes);
    Announce(kFileProperty_NumberPackets);
  } else {
    // Fragments may bring larger packets than the track has yet.
    const UInt32 usual = mDataFormat.formatID == kFormatID_AMR ? 480 : 768 * mDataFormat.channelsPerFrame;
    mMaximumPacketSize = std::max(mMaximumPacketSize, usual);
  }
  Announce(kFileProperty_MaximumPacketSize);
  AnnounceDataOffset();
}

void MP4AudioStream::UpdateCounts() {
  mMaximumPacketSize = std::max(mMaximumPacketSize, mTrack->GetMaximumPacketSize());
  if (FileType() == kFileType_M4A) {
    mNumBytes = static_cast<SInt64>(mTrack->GetNumBytes());
    mNumPackets = static_cast<SInt64>(mTrack->GetNumPackets());
  }
}

/// Known once there is a packet.
void MP4AudioStream::AnnounceDataOffset() {
  // Runs again after each fragment that adds to the track, because 'moov' may describe a track
  // without packets. Once set, the offset stays.
  if (mDataOffset >= 0 || mTrack->GetNumPackets() == 0) return;
  mDataOffset = mStart + static_cast<SInt64>(mTrack->GetDataOffset());
  Announce(kFileProperty_DataOffset);
}

void MP4AudioStream::FinishMovie() {
  // This can be judged only after all children of 'moov' are read, as their order is not fixed.
  // The time scale is also needed for the packet table below.
  if (!mTrack || mMovieTimeScale == 0) Throw(kFileStreamError_InvalidFile);
  AudioFilePacketTableInfo info;
  // What the track itself tells replaces gapless information found in 'udta'.
  if (mTrack->GetPacketTableInfo(info, mMovieTimeScale)) {
    mGapless = info;
  } else if (mMajorBrand == FourCC("M4V ")) {
    // The usual delay of the encoders behind such files.
    const SInt32 priming = mDataFormat.formatID == kFormatID_AC3 ? 1275 : IsFormatAAC(mDataFormat.formatID) ? 2112 : 0;
    // With 102400 frames in all and a priming of 2112, 100288 frames are valid and the remainder
    // is 0.
    if (priming != 0) mGapless = {static_cast<SInt64>(mTrack->GetTotalFrames()) - priming, priming, 0};
  }
}

void MP4AudioStream::ReadFragment(const MP4Box& box) {
  const auto fragment = ReadBox(box, MP4MovieFragment::Read);
  // Sequence numbers must rise, so a fragment that was already read cannot add its packets twice.
  // 0 in mLastFragment means that none was read yet.
  if (!fragment || (mLastFragment != 0 && fragment->sequenceNumber <= mLastFragment)) return;
  mLastFragment = fragment->sequenceNumber;
  for (const MP4Box& track : fragment->trackFragments) {
    if (ReadMP4TrackFragmentID(track) != mTrack->GetTrackID()) continue;
    // The fragment was only peeked at, so the position is still the start of 'moof', here made
    // relative to the file.
    mTrack->AddTrackFragment(track, Input().Position() - mStart);
    UpdateCounts();
    AnnounceDataOffset();
    return;
  }
}

// Packets

std::optional<AudioFileStreamObject::PacketInfo> MP4AudioStream::GetPacketInfo(SInt64 packet) const {
  if (!mTrack || packet < 0 || static_cast<UInt64>(packet) >= mTrack->GetNumPackets()) return std::nullopt;
  const auto place = mTrack->Packets().Find(packet);
  // The track counts offsets from the start of the file, PacketInfo from the first data. With
  // mStart 0 and a data offset of 4096, a packet at 5000 gets 904.
  return PacketInfo{mStart + static_cast<SInt64>(place.offset) - mDataOffset, place.size, 0};
}

bool MP4AudioStream::GeneratePackets() {
  // Never returns true: running out of known packets is not the end, as another fragment may
  // follow.
  while (mInMediaData || FindMediaData()) {
    if (!AudioFileStreamObject::GeneratePackets()) return false;
    mInMediaData = false;  // all known packets are out: what follows may tell of more
  }
  return false;
}

OSStatus MP4AudioStream::Seek(SInt64 packet, SInt64& outByteOffset, UInt32& outFlags) {
  if (!WasAnnounced(kFileStreamProperty_ReadyToProducePackets)) return kFileStreamError_MoreDataNeeded;
  if (packet < 0) return kEndOfDataError;
  // A later fragment may still bring this packet, so it is not reported as the end of the data.
  if (static_cast<UInt64>(packet) >= mTrack->GetNumPackets()) return kFileStreamError_MoreDataNeeded;
  // GeneratePackets then starts with packets instead of searching for the next box.
  mInMediaData = true;
  return AudioFileStreamObject::Seek(packet, outByteOffset, outFlags);
}

bool MP4AudioStream::HandleDiscontinuity() {
  if (mTrack) {
    // After a gap the current packet is found anew from the place where the buffer now starts,
    // counted from the start of the file. Without a track there is nothing to map it to.
    const SInt64 position = std::max<SInt64>(0, Input().BufferStart() - mStart);
    mCurrentPacket = static_cast<SInt64>(mTrack->Packets().FindOffset(0, position));
  }
  return true;
}
