/*
 * Cuts a stream of bare frames into packets. ParseHeader looks for a first frame that enough
 * others follow, takes over its format and announces it, but leaves the frame in the input for
 * GeneratePackets, which hands over runs of adjoining frames. Both go through FindNextFrame, which
 * lets FindFrame search byte by byte and FollowChain test the candidates. mIsLost and
 * mEndOfLastFrame decide how much proof a candidate needs. Where bytes are lacking, a found
 * candidate stays in the input and the next call meets it again.
 */
#include "file/stream/FrameStream.h"

#include <algorithm>

#include "Sonorix/AudioFormat.h"
#include "id3/ID3TagBase.h"
#include "platform/Saturate.h"

namespace {

// Only the rate and the frames per packet count: mono and stereo frames of one rate still match.
bool HaveSameTiming(const AudioStreamBasicDescription& left, const AudioStreamBasicDescription& right) {
  return left.sampleRate == right.sampleRate && left.framesPerPacket == right.framesPerPacket;
}

}  // namespace

bool FrameStream::IsSameStream(const Frame& frame) const { return HaveSameTiming(frame.format, mDataFormat); }

// A size no smaller than the header lets the search move on, and a payload offset below the size
// keeps the packet sizes in GeneratePackets from wrapping. The frame may be overwritten even when
// the result is false.
bool FrameStream::ReadFrame(ByteSpan bytes, Frame& frame) {
  return ReadHeader(bytes, frame) && frame.size >= mTraits.headerSize && frame.size > frame.payloadOffset;
}

/// Moves to the next frame of this stream. What is passed over was junk; the last bytes are kept where a frame may
/// have started in them.
bool FrameStream::FindFrame(Frame& frame) {
  while (Input().Peek(mTraits.headerSize)) {
    const ByteSpan bytes = Input().Available();
    // The number of offsets at which a whole header fits: 10 bytes and a header of 4 give 7, so
    // offsets 0 to 6 are tried and 3 bytes stay.
    const size_t end = bytes.size() - mTraits.headerSize + 1;
    bool tagFound = false;
    for (size_t i = 0; i < end && !tagFound; ++i) {
      if (ReadFrame(bytes.subspan(i), frame) && (!mHasFormat || mAcceptAnyFormat || IsSameStream(frame))) {
        Input().Skip(i);
        return true;
      }
      // AnnounceTag moves the input itself, so bytes no longer starts at the position and must be
      // fetched anew.
      tagFound = AnnounceTag(bytes, i);
    }
    if (!tagFound) Input().Skip(end);
  }
  return false;
}

/// True when there is a tag at the offset and the input has moved past its start. The client may have done more.
bool FrameStream::AnnounceTag(ByteSpan bytes, size_t offset) {
  if (!mHasFormat || !Stream().IsCachedUserProperty(kFileStreamProperty_ID3TagOffset)) return false;
  if (!IsV2Tag(&bytes[offset]) && !IsV1Tag(&bytes[offset])) return false;
  const UInt32 size = GetTagSize(bytes.subspan(offset));
  // Counted from the client's current buffer, hence negative for a tag that began in an earlier
  // one. It must be taken before the skip changes the position.
  mTagOffset = ClipTo<SInt32>(Input().Position() + static_cast<SInt64>(offset) - Input().BufferStart());
  // At least one byte is passed over, or the same tag would be found and announced again.
  Input().Skip(offset + (size != 0 ? size : 1));
  AnnounceEvent(kFileStreamProperty_ID3TagOffset);
  return true;
}

// Goes from header to header by adding up sizes, without moving the input. A tag ends the chain in
// the candidate's favour. When the bytes run out, one follower is proof enough, and none is needed
// while flushing.
FrameStream::Chain FrameStream::FollowChain(const Frame& first, int length) {
  UInt64 offset = first.size;
  for (int followers = 0; followers < length; ++followers) {
    const UInt8* bytes = Input().Peek(offset + mTraits.headerSize);
    if (!bytes) return followers > 0 || mFlushing ? Chain::kHolds : Chain::kEndsEarly;
    const ByteSpan rest = Input().Available().subspan(offset);
    if (IsV1Tag(rest.data()) || IsV2Tag(rest.data())) return Chain::kHolds;
    Frame next;
    if (!ReadFrame(rest, next) || !HaveSameTiming(next.format, first.format)) return Chain::kBroken;
    offset += next.size;
  }
  return Chain::kHolds;
}

/// A frame right behind the last one is believed. Behind junk, which may look like a frame, others must follow it.
bool FrameStream::FindNextFrame(Frame& frame) {
  const int length = mIsLost ? mTraits.followers : std::min(mTraits.followers, 1);
  while (FindFrame(frame)) {
    if (!mIsLost && Input().Position() == mEndOfLastFrame) return true;
    const Chain chain = FollowChain(frame, length);
    if (chain == Chain::kHolds) return true;
    // Nothing is skipped, so the candidate is judged again once more bytes have come.
    if (chain == Chain::kEndsEarly) return false;
    Input().Skip(1);
  }
  return false;
}

bool FrameStream::ParseHeader() {
  while (true) {
    Frame frame;
    if (!FindNextFrame(frame) || !Input().Peek(frame.size)) return false;
    const ByteSpan bytes = Input().Available().first(frame.size);
    // mIsLost stays true here, so the frame behind an information frame needs its followers too.
    if (ReadInformationFrame(frame, bytes)) {
      Input().Skip(frame.size);
      continue;
    }
    mDataFormat = frame.format;
    mHasFormat = true;
    mIsLost = false;
    // The first frame now lies where one is expected, and GeneratePackets takes it without testing
    // the chain again.
    mDataOffset = mEndOfLastFrame = Input().Position();
    AnnounceFormat(frame, bytes);
    return true;
  }
}

void FrameStream::AnnounceFormat(const Frame&, ByteSpan) {
  Announce(kFileProperty_FileType);
  Announce(kFileProperty_DataFormat);
  Announce(kFileProperty_DataOffset);
  Announce(kFileStreamProperty_ReadyToProducePackets);
}

bool FrameStream::GeneratePackets() {
  Frame frame;
  while (FindNextFrame(frame)) {
    if (!Input().Peek(frame.size)) return false;
    mIsLost = false;
    if (!HaveSameTiming(frame.format, mDataFormat)) {
      mDataFormat = frame.format;
      Announce(kFileProperty_DataFormat);
    }

    // Frames that lie back to back go to the client together.
    const ByteSpan bytes = Input().Available();
    mFrames.clear();
    size_t end = 0;
    // Frames of 417 and 418 bytes with no payload offset give packets at 0 and 417, and end
    // becomes 835. Only frames that fit are added, so bytes.size() - end cannot wrap.
    do {
      mFrames.push_back({static_cast<SInt64>(end) + frame.payloadOffset, 0, frame.size - frame.payloadOffset});
      mBitRateSum += frame.bitRate;
      end += frame.size;
    } while (bytes.size() - end >= mTraits.headerSize && ReadFrame(bytes.subspan(end), frame) && IsSameStream(frame) &&
             frame.size <= bytes.size() - end);
    mEndOfLastFrame = Input().Position() + static_cast<SInt64>(end);
    DeliverPackets(static_cast<UInt32>(end), static_cast<UInt32>(mFrames.size()), mFrames.data());
  }
  return false;
}

bool FrameStream::HandleDiscontinuity() {
  // From here a frame needs the full number of followers, even if it lies at mEndOfLastFrame.
  mIsLost = true;
  return true;
}

void FrameStream::Flush() {
  // Lets FollowChain accept a last frame that has nothing behind it.
  mFlushing = true;
  Parse();
  mFlushing = false;
}

std::vector<UInt8> FrameStream::GetFromPackedHeader(UInt32 formatPropertyID) const {
  const std::vector<UInt8>& header = Stream().PackedCodecHeader();
  const auto headerSize = static_cast<UInt32>(header.size());
  UInt32 size = 0;
  ThrowIfError(AudioFormatGetPropertyInfo(formatPropertyID, headerSize, header.data(), &size));
  std::vector<UInt8> value(size);
  ThrowIfError(AudioFormatGetProperty(formatPropertyID, headerSize, header.data(), &size, value.data()));
  value.resize(std::min<size_t>(size, value.size()));
  return value;
}

std::vector<UInt8> FrameStream::GetPackedFormat() const {
  return GetFromPackedHeader(kFormatProperty_FormatFromPackedHeader);
}

const FrameStream::PropertyRow* FrameStream::FindProperty(UInt32 id) const {
  static constexpr PropertyRow kProperties[] = {
      Property<&FrameStream::mTagOffset>(kFileStreamProperty_ID3TagOffset),
  };
  static constexpr PropertyRow kSwitch[] = {
      Property<&FrameStream::GetAcceptAnyFormat, &FrameStream::SetAcceptAnyFormat>(kFileStreamProperty_AcceptAnyFormat),
  };
  static constexpr PropertyRow kFromPackedHeader[] = {
      Property<&FrameStream::GetPackedFormat>(kFileProperty_DataFormat),
  };
  const PropertyRow* property = ::FindProperty(kProperties, id);
  if (!property && mTraits.canChangeFormat) property = ::FindProperty(kSwitch, id);
  // A codec header, such as ID3FileStream keeps from a tag, describes the format in place of the
  // base's answer.
  if (!property && HasPackedHeader()) property = ::FindProperty(kFromPackedHeader, id);
  return property ? property : AudioFileStreamObject::FindProperty(id);
}
