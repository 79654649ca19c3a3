#include "file/DataSource.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "utility/Status.h"

namespace {

/// Memory for a block of unknown length grows by so many bytes.
constexpr UInt64 kBlockStep = 1 << 20;

/// Whoever jumps so far may want a header or a single packet, and gets little more. Reading on fills a whole window.
constexpr SInt64 kShortestJump = 2048;

/// Calls once more when a signal came between.
template <class Call>
auto Uninterrupted(Call&& call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

UInt32 CallbackCount(size_t count) { return static_cast<UInt32>(std::min<size_t>(count, UINT32_MAX)); }

}  // namespace

size_t DataSource::ReadBytes(SInt64 position, std::span<UInt8> buffer, bool useCache) {
  if (position < 0) Throw(kFileError_Position);
  const size_t count = buffer.empty() ? 0 : Read(position, buffer, useCache);
  mPosition = position + static_cast<SInt64>(count);
  return count;
}

size_t DataSource::PeekBytes(SInt64 position, std::span<UInt8> buffer) {
  const SInt64 before = mPosition;
  const size_t count = ReadBytes(position, buffer);
  mPosition = before;
  return count;
}

std::vector<UInt8> DataSource::ReadBlock(SInt64 position, UInt64 size) {
  std::vector<UInt8> block;
  while (block.size() < size) {
    const size_t have = block.size();
    block.resize(have + std::min(size - have, kBlockStep));
    const size_t count = PeekBytes(position + static_cast<SInt64>(have), std::span(block).subspan(have));
    if (have + count < block.size()) {
      block.resize(have + count);
      break;
    }
  }
  return block;
}

bool DataSource::Reaches(SInt64 end) {
  const SInt64 size = GetSize();
  if (size != kUnknownSize || end <= 0) return end <= size;
  size_t count = 0;
  CatchStatus(0, 0, [&] {
    UInt8 last[1];
    count = PeekBytes(end - 1, last);
    return OSStatus{kNoError};
  });
  return count > 0;
}

void DataSource::WriteBytes(SInt64 position, ByteSpan bytes, bool useCache) {
  if (position < 0) Throw(kFileError_Position);
  mPosition = position;
  while (!bytes.empty()) {
    const size_t count = Write(mPosition, bytes, useCache);
    if (count == 0) Throw(kFileError_Position);
    mPosition += static_cast<SInt64>(count);
    bytes = bytes.subspan(count);
  }
}

UnixFile_DataSource::~UnixFile_DataSource() { close(mDescriptor); }

SInt64 UnixFile_DataSource::GetSize() {
  struct stat status;
  if (fstat(mDescriptor, &status) != 0) Throw(kFileError_FileNotFound);
  return status.st_size;
}

void UnixFile_DataSource::SetSize(SInt64 size) {
  if (Uninterrupted([&] { return ftruncate(mDescriptor, size); }) != 0) Throw(kFileError_Permissions);
}

void UnixFile_DataSource::TellCaching(bool useCache) {
  if (useCache == mUsesCache) return;
  posix_fadvise(mDescriptor, 0, 0, useCache ? POSIX_FADV_NORMAL : POSIX_FADV_NOREUSE);
  mUsesCache = useCache;
}

size_t UnixFile_DataSource::Read(SInt64 position, std::span<UInt8> buffer, bool useCache) {
  TellCaching(useCache);
  size_t total = 0;
  while (total < buffer.size()) {
    const ssize_t count = Uninterrupted([&] {
      return pread(mDescriptor, buffer.data() + total, buffer.size() - total, position + static_cast<SInt64>(total));
    });
    if (count < 0) Throw(kFileError_Position);
    if (count == 0) break;
    total += static_cast<size_t>(count);
  }
  return total;
}

size_t UnixFile_DataSource::Write(SInt64 position, ByteSpan bytes, bool useCache) {
  TellCaching(useCache);
  return static_cast<size_t>(
      std::max<ssize_t>(0, Uninterrupted([&] { return pwrite(mDescriptor, bytes.data(), bytes.size(), position); })));
}

SInt64 Seekable_DataSource::GetSize() {
  return mCallbacks.getSize ? std::max<SInt64>(0, mCallbacks.getSize(mCallbacks.clientData)) : kUnknownSize;
}

void Seekable_DataSource::SetSize(SInt64 size) {
  if (!mCallbacks.setSize) Throw(kFileError_UnsupportedOperation);
  ThrowIfError(mCallbacks.setSize(mCallbacks.clientData, size));
}

size_t Seekable_DataSource::Read(SInt64 position, std::span<UInt8> buffer, bool) {
  if (!mCallbacks.read) Throw(kFileError_UnsupportedOperation);
  const SInt64 left = GetSize() - position;
  if (left <= 0) return 0;
  buffer = buffer.first(std::min<UInt64>(buffer.size(), left));
  // An application may have less at hand than it was asked for.
  size_t total = 0;
  while (total < buffer.size()) {
    const UInt32 request = CallbackCount(buffer.size() - total);
    UInt32 count = 0;
    const OSStatus status = mCallbacks.read(mCallbacks.clientData, position + static_cast<SInt64>(total), request,
                                            buffer.data() + total, &count);
    // A failure behind good bytes is told to whoever asks for those that failed.
    if (total == 0 && status != kFileError_EndOfFile) ThrowIfError(status);
    if (status != kNoError && status != kFileError_EndOfFile) break;
    total += std::min(count, request);
    if (count == 0 || status == kFileError_EndOfFile) break;
  }
  return total;
}

size_t Seekable_DataSource::Write(SInt64 position, ByteSpan bytes, bool) {
  if (!mCallbacks.write) Throw(kFileError_UnsupportedOperation);
  const UInt32 request = CallbackCount(bytes.size());
  UInt32 count = request;  // an application that wrote all need not say so
  ThrowIfError(mCallbacks.write(mCallbacks.clientData, position, request, bytes.data(), &count));
  return std::min(count, request);
}

void Buffer_DataSource::SetSize(SInt64) { Throw(kFileError_Permissions); }

size_t Buffer_DataSource::Read(SInt64 position, std::span<UInt8> buffer, bool) {
  if (position < mStart) Throw(kFileError_Position);
  const UInt64 offset = position - mStart;
  if (offset >= mBytes.size()) return 0;
  const size_t count = std::min(buffer.size(), mBytes.size() - offset);
  std::copy_n(mBytes.begin() + offset, count, buffer.begin());
  return count;
}

size_t Buffer_DataSource::Write(SInt64, ByteSpan, bool) { Throw(kFileError_Permissions); }

Cached_DataSource::Cached_DataSource(std::unique_ptr<DataSource> source) : mSource(std::move(source)) {}

void Cached_DataSource::Window::Fill(DataSource& source, SInt64 position, size_t needed) {
  const bool isJump = position < End() || position - End() >= kShortestJump;
  const size_t wanted = isJump ? std::max<size_t>(needed, kShortestJump) : capacity;
  count = 0;
  bytes.resize(capacity);
  start = position;
  count = source.ReadBytes(position, std::span(bytes).first(std::min(wanted, capacity)));
}

size_t Cached_DataSource::Window::CopyFrom(SInt64 position, std::span<UInt8> buffer) const {
  if (position < start || position >= End()) return 0;
  const size_t copied = std::min<size_t>(buffer.size(), End() - position);
  std::copy_n(bytes.begin() + (position - start), copied, buffer.begin());
  return copied;
}

void Cached_DataSource::Window::Update(SInt64 position, ByteSpan written) {
  const SInt64 from = std::max(position, start);
  const SInt64 to = std::min(position + static_cast<SInt64>(written.size()), End());
  if (from < to)
    std::copy(written.begin() + (from - position), written.begin() + (to - position), bytes.begin() + (from - start));
}

void Cached_DataSource::Window::CutAt(SInt64 size) {
  if (size < End()) count = static_cast<size_t>(std::max<SInt64>(0, size - start));
}

void Cached_DataSource::SetSize(SInt64 size) {
  mSource->SetSize(size);
  mHeader.CutAt(size);
  mBody.CutAt(size);
}

size_t Cached_DataSource::Read(SInt64 position, std::span<UInt8> buffer, bool useCache) {
  size_t total = 0;
  while (total < buffer.size()) {
    const SInt64 next = position + static_cast<SInt64>(total);
    const std::span<UInt8> rest = buffer.subspan(total);
    size_t count = mHeader.CopyFrom(next, rest);
    if (count == 0) count = mBody.CopyFrom(next, rest);
    if (count == 0) {
      // Large reads go past the cache, so that it never costs them a copy.
      if (rest.size() >= mBody.capacity) return total + mSource->ReadBytes(next, rest, useCache);
      const bool isHeader = next < static_cast<SInt64>(mHeader.capacity) && mHeader.count == 0;
      Window& window = isHeader ? mHeader : mBody;
      window.Fill(*mSource, isHeader ? 0 : next, rest.size());
      count = window.CopyFrom(next, rest);
      if (count == 0) break;
    }
    total += count;
  }
  return total;
}

size_t Cached_DataSource::Write(SInt64 position, ByteSpan bytes, bool useCache) {
  const size_t count = mSource->Write(position, bytes, useCache);
  mHeader.Update(position, bytes.first(count));
  mBody.Update(position, bytes.first(count));
  return count;
}
