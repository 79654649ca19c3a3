#include "file/formats/MPEGFrameFinder.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

constexpr size_t kBufferSize = 1 << 16;
constexpr size_t kHeaderSize = 4;
constexpr UInt64 kTrailingTagSize = 128;

constexpr int kMaximumCandidates = 5;
constexpr int kMaximumMisses = 4;
constexpr int kNeededMatches = 4;

}  // namespace

MPEGFrameFinder::MPEGFrameFinder(Reader reader, UInt64 size)
    : mReader(std::move(reader)), mAudioEnd(size), mBuffer(std::min<UInt64>(size, kBufferSize)) {
  if (size < kTrailingTagSize || size == kUnknownSize) return;
  std::array<UInt8, 3> start = {};
  mReader(size - kTrailingTagSize, start);
  mHasTrailingTag = std::ranges::equal(start, std::string_view("TAG"));
  if (mHasTrailingTag) mAudioEnd -= kTrailingTagSize;
}

/// The buffered bytes from a position on: at least a header, unless the data ends there.
ByteSpan MPEGFrameFinder::BytesAt(UInt64 position) {
  const bool isBuffered = position >= mBufferPosition && position + kHeaderSize <= mBufferPosition + mBufferFill;
  if (!isBuffered) {
    mBufferFill = 0;
    if (position >= mAudioEnd) return {};
    const std::span buffer = std::span(mBuffer).first(std::min<UInt64>(mBuffer.size(), mAudioEnd - position));
    mBufferFill = std::min(mReader(position, buffer), buffer.size());
    mBufferPosition = position;
  }
  return ByteSpan(mBuffer).first(mBufferFill).subspan(position - mBufferPosition);
}

std::optional<MPEGFrame> MPEGFrameFinder::FindHeader(UInt64 position) {
  while (true) {
    const ByteSpan bytes = BytesAt(position);
    if (bytes.size() < kHeaderSize) return std::nullopt;
    const size_t starts = bytes.size() - kHeaderSize + 1;
    for (size_t i = 0; i < starts; ++i) {
      i = static_cast<size_t>(std::find(bytes.begin() + i, bytes.begin() + starts, 0xFF) - bytes.begin());
      MPEGFrame frame;
      if (i < starts && ParseMPEGSyncWord(LoadBig<UInt32>(&bytes[i]), frame)) {
        frame.position = position + i;
        return frame.End() <= mAudioEnd ? std::optional(frame) : std::nullopt;
      }
    }
    position += starts;
  }
}

MPEGFrame MPEGFrameFinder::FindFirstFrame(UInt64 position) {
  for (int i = 0; i < kMaximumCandidates; ++i) {
    const auto candidate = FindHeader(position);
    if (!candidate) break;
    if (StartsStream(*candidate)) return *candidate;
    position = candidate->position + 1;
  }
  throw StatusCC("dta?");
}

/// Whether more frames of the kind follow, or the data ends without a contradiction.
bool MPEGFrameFinder::StartsStream(const MPEGFrame& candidate) {
  UInt64 next = candidate.End();
  int misses = 0;
  int matches = 0;
  while (matches < kNeededMatches) {
    const auto frame = FindHeader(next);
    if (!frame) return true;
    const bool isLike = frame->IsLike(candidate);
    misses += (frame->position != next) + !isLike;
    if (misses >= kMaximumMisses) return false;
    matches += isLike;
    next = isLike ? frame->End() : frame->position + 1;
  }
  return true;
}

std::optional<MPEGFrame> MPEGPacketScan::Next() {
  const auto frame = mNext;
  if (frame) {
    ++mFrameCount;
    mNext = FindNext(frame->End());
  }
  return frame;
}

std::optional<MPEGFrame> MPEGPacketScan::FindNext(UInt64 position) {
  for (int i = 0; i < kMaximumCandidates; ++i) {
    const auto frame = mFinder.FindHeader(position);
    if (!frame || frame->IsLike(mKind)) return frame;
    position = frame->position + 1;
  }
  // Foreign frames only: the end of a stream that went well so far.
  if (mFrameCount < kMaximumCandidates) throw StatusCC("dta?");
  return std::nullopt;
}
