#pragma once

#include <functional>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "file/formats/MPEGPacketParser.h"
#include "utility/ByteReader.h"

/// One frame of an MPEG audio stream, and where it starts.
struct MPEGFrame : MPEGPacketDesc {
  UInt64 position = 0;

  UInt64 End() const { return position + frameSize; }
  /// Whether both can belong to one stream.
  bool IsLike(const MPEGPacketDesc& other) const {
    return version == other.version && layer == other.layer && format.sampleRate == other.format.sampleRate;
  }
};

/// Finds frames in an MPEG audio stream, which has no index. Tags, junk and damage may lie between them.
class MPEGFrameFinder {
 public:
  static constexpr UInt64 kUnknownSize = std::numeric_limits<SInt64>::max();

  /// Fills the buffer from a position on, as far as there are bytes, and says how many there were. May throw a status.
  using Reader = std::function<size_t(UInt64 position, std::span<UInt8> buffer)>;

  MPEGFrameFinder(Reader reader, UInt64 size);

  /// The stream ends in an ID3 tag of version 1.
  bool HasTrailingTag() const { return mHasTrailingTag; }
  /// Where the stream ends, without that tag.
  UInt64 AudioEnd() const { return mAudioEnd; }

  /// The first plausible header at or after a position. The frame is whole, else there is none.
  std::optional<MPEGFrame> FindHeader(UInt64 position);
  /// The first frame that others follow. Throws 'dta?' when the first candidates are all false.
  MPEGFrame FindFirstFrame(UInt64 position);

 private:
  bool StartsStream(const MPEGFrame& candidate);
  ByteSpan BytesAt(UInt64 position);

  Reader mReader;
  UInt64 mAudioEnd;
  bool mHasTrailingTag = false;
  std::vector<UInt8> mBuffer;
  UInt64 mBufferPosition = 0;
  size_t mBufferFill = 0;
};

/// Goes through the frames of a stream one by one. Can stop anywhere and go on later.
class MPEGPacketScan {
 public:
  /// Starts with the first frame like that one at or after a position.
  MPEGPacketScan(MPEGFrameFinder& finder, const MPEGPacketDesc& kind, UInt64 position)
      : mFinder(finder), mKind(kind), mNext(FindNext(position)) {}

  /// The next whole frame, or none at the end. Throws 'dta?' for data that is no stream after all.
  std::optional<MPEGFrame> Next();

 private:
  std::optional<MPEGFrame> FindNext(UInt64 position);

  MPEGFrameFinder& mFinder;
  MPEGPacketDesc mKind;
  UInt64 mFrameCount = 0;
  std::optional<MPEGFrame> mNext;
};
