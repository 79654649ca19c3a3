#include "file/formats/MPEGFrameFinder.h"

#include <algorithm>

namespace {

constexpr size_t kFrameHeaderSize = 4;
constexpr int kMaximumCandidates = 5;
constexpr int kMaximumMisses = 4;
constexpr int kNeededMatches = 4;

}  // namespace

std::optional<MPEGFrame> MPEGFrameFinder::FindFrame(SInt64 position) {
  while (true) {
    const ByteSpan bytes = mStream.BytesAt(position, kFrameHeaderSize);
    if (bytes.size() < kFrameHeaderSize) return std::nullopt;
    const size_t starts = bytes.size() - kFrameHeaderSize + 1;
    for (size_t i = 0; i < starts; ++i) {
      i = static_cast<size_t>(std::find(bytes.begin() + i, bytes.begin() + starts, 0xFF) - bytes.begin());
      MPEGFrame frame;
      if (i < starts && ParseMPEGSyncWord(LoadBig<UInt32>(&bytes[i]), frame)) {
        frame.position = position + static_cast<SInt64>(i);
        return frame.End() <= mStream.End() ? std::optional(frame) : std::nullopt;
      }
    }
    position += static_cast<SInt64>(starts);
  }
}

MPEGFrame MPEGFrameFinder::FindFirstFrame(SInt64 position) {
  for (int i = 0; i < kMaximumCandidates; ++i) {
    const auto candidate = FindFrame(position);
    if (!candidate) break;
    if (StartsStream(*candidate)) return *candidate;
    position = candidate->position + 1;
  }
  Throw(kFileError_InvalidFile);
}

/// Whether more frames of the kind follow, or the data ends without a contradiction.
bool MPEGFrameFinder::StartsStream(const MPEGFrame& candidate) {
  SInt64 next = candidate.End();
  int misses = 0;
  int matches = 0;
  while (matches < kNeededMatches) {
    const auto frame = FindFrame(next);
    if (!frame) return true;
    // Junk that looks like a frame seldom has the channels of those that follow.
    const bool isLike = frame->IsLike(candidate) && frame->format.channelsPerFrame == candidate.format.channelsPerFrame;
    misses += (frame->position != next) + !isLike;
    if (misses >= kMaximumMisses) return false;
    matches += isLike;
    next = isLike ? frame->End() : frame->position + 1;
  }
  return true;
}

std::optional<MPEGFrame> MPEGFrameFinder::FindNextFrame(const MPEGPacketDesc& kind, SInt64 position,
                                                        SInt64 framesBefore) {
  for (int i = 0; i < kMaximumCandidates; ++i) {
    const auto frame = FindFrame(position);
    if (!frame || frame->IsLike(kind)) return frame;
    position = frame->position + 1;
  }
  if (framesBefore < kMaximumCandidates) Throw(kFileError_InvalidFile);
  return std::nullopt;
}

bool MPEGFrameFinder::HasStream(const MPEGPacketDesc& kind, SInt64 position) {
  for (int i = 0; i < kMaximumCandidates; ++i) {
    const auto frame = FindFrame(position);
    const auto next = frame ? FindFrame(frame->End()) : std::nullopt;
    if (!next) return false;
    if (next->position == frame->End() && frame->IsLike(kind) && next->IsLike(kind)) return true;
    position = frame->position + 1;
  }
  return false;
}
