#include "file/FileUndo.h"

#include <algorithm>

#include "utility/Status.h"

namespace {

constexpr SInt64 kLargestBlock = 1 << 20;

}  // namespace

FileUndo::~FileUndo() {
  for (; !mSteps.empty(); mSteps.pop_back()) {
    CatchStatus(0, 0, [&] {
      TakeBack(mSteps.back());
      return OSStatus{kNoError};
    });
  }
}

ByteSpan FileUndo::Keep(SInt64 position, UInt64 size) {
  mSteps.push_back({.position = position, .bytes = mSource.ReadBlock(position, size)});
  return mSteps.back().bytes;
}

void FileUndo::KeepSize() { mSteps.push_back({.fileSize = mSource.GetSize()}); }

void FileUndo::Extend(SInt64 size) {
  KeepSize();
  SInt64 end = mSteps.back().fileSize;
  const std::vector<UInt8> zeros(std::clamp<SInt64>(size - end, 0, kLargestBlock));
  while (end < size) {
    const size_t count = std::min<UInt64>(zeros.size(), size - end);
    mSource.WriteBytes(end, std::span(zeros).first(count));
    end += static_cast<SInt64>(count);
  }
}

void FileUndo::Move(SInt64 from, SInt64 to, SInt64 size) {
  if (from != to) MoveBlocks(from, to, size, mSteps.emplace_back());
}

void FileUndo::MoveBlocks(SInt64 from, SInt64 to, SInt64 size, Step& progress) {
  std::vector<UInt8> block;
  for (SInt64 done = 0; done < size; done = progress.movedSize) {
    const SInt64 count = std::min(kLargestBlock, size - done);
    // What is read next must not be written over: start from the end that the data moves to.
    const SInt64 offset = to < from ? done : size - done - count;
    block.resize(count);
    if (mSource.ReadBytes(from + offset, block) < block.size()) Throw(kFileError_Position);
    progress.position = from + offset;
    progress.bytes.swap(block);  // a write that breaks off may have damaged them where they were
    mSource.WriteBytes(to + offset, progress.bytes);
    progress.bytes.swap(block);
    progress.bytes.clear();
    const SInt64 firstMoved = to < from ? 0 : offset;
    progress.movedFrom = from + firstMoved;
    progress.movedTo = to + firstMoved;
    progress.movedSize = done + count;
  }
}

void FileUndo::TakeBack(const Step& step) {
  if (!step.bytes.empty()) mSource.WriteBytes(step.position, step.bytes);
  Step ignored;
  MoveBlocks(step.movedTo, step.movedFrom, step.movedSize, ignored);
  const bool hasOtherSize = step.fileSize != DataSource::kUnknownSize && mSource.GetSize() != step.fileSize;
  if (hasOtherSize && mSource.CanSetSize()) mSource.SetSize(step.fileSize);
}
