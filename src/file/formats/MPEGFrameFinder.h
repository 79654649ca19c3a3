#pragma once

#include <optional>

#include "bitstreams/MPEGPacketParser.h"
#include "file/formats/FrameWindow.h"

/// One frame of an MPEG audio stream, and where it starts.
struct MPEGFrame : MPEGPacketDesc {
  SInt64 position = 0;

  SInt64 End() const { return position + frameSize; }
  /// Whether both can belong to one stream.
  bool IsLike(const MPEGPacketDesc& other) const {
    return version == other.version && layer == other.layer && format.sampleRate == other.format.sampleRate;
  }
};

/// Finds frames in an MPEG audio stream, which has no index. Tags, junk and damage may lie between them.
class MPEGFrameFinder {
 public:
  explicit MPEGFrameFinder(FrameWindow& stream) : mStream(stream) {}

  /// The first plausible header at or after a position. The frame is whole, else there is none.
  std::optional<MPEGFrame> FindFrame(SInt64 position);
  /// The first frame that others follow. Throws 'dta?' when the first candidates are all false.
  MPEGFrame FindFirstFrame(SInt64 position);
  /// The next frame of a stream of that kind, none at the end. Frames of other kinds end the stream when it went well
  /// for some frames; else they throw 'dta?'.
  std::optional<MPEGFrame> FindNextFrame(const MPEGPacketDesc& kind, SInt64 position, SInt64 framesBefore);
  /// Whether two frames of that kind lie back to back among the first candidates. Foreign tags may come first.
  bool HasStream(const MPEGPacketDesc& kind, SInt64 position);

 private:
  bool StartsStream(const MPEGFrame& candidate);

  FrameWindow& mStream;
};
