#include "platform/hardware/WaveFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <system_error>

#include "platform/ByteOrder.h"
#include "platform/hardware/DeviceSetup.h"

namespace {

enum SampleKind : UInt16 { kIntegers = 1, kFloats = 3, kTellsBelow = 0xFFFE };

constexpr UInt32 kHeaderSize = 44;
constexpr UInt64 kMostDataSize = 0xFFFFFFFF - kHeaderSize;

[[noreturn]] void ThrowError(int error, const char* what) {
  throw std::system_error(error, std::generic_category(), what);
}

int OpenFile(const std::string& path, int flags) {
  const int file = open(path.c_str(), flags | O_CLOEXEC, 0666);
  if (file < 0) ThrowError(errno, path.c_str());
  return file;
}

/// Fewer bytes than wanted only at the end of the file.
size_t ReadAt(int file, UInt64 position, void* bytes, size_t size) {
  size_t count = 0;
  while (count < size) {
    const ssize_t read =
        pread(file, static_cast<std::byte*>(bytes) + count, size - count, static_cast<off_t>(position + count));
    if (read < 0 && errno == EINTR) continue;
    if (read <= 0) break;
    count += static_cast<size_t>(read);
  }
  return count;
}

void WriteAt(int file, UInt64 position, const void* bytes, size_t size) {
  for (size_t count = 0; count < size;) {
    const ssize_t written =
        pwrite(file, static_cast<const std::byte*>(bytes) + count, size - count, static_cast<off_t>(position + count));
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) ThrowError(written < 0 ? errno : ENOSPC, "the sound file is cut short");
    count += static_cast<size_t>(written);
  }
}

}  // namespace

WaveWriter::WaveWriter(const std::string& path, const AudioStreamBasicDescription& format)
    : mFormat(format), mFile(OpenFile(path, O_WRONLY | O_CREAT | O_TRUNC)) {
  WriteHeader();
}

void WaveWriter::WriteHeader() {
  const auto dataSize = static_cast<UInt32>(mDataSize);
  const auto rate = static_cast<UInt32>(mFormat.sampleRate);
  std::array<std::byte, kHeaderSize> header;
  std::byte* next = header.data();
  const auto add = [&]<class T>(T value) {
    StoreLittle<T>(next, value);
    next += sizeof value;
  };
  const auto addCode = [&](UInt32 code) {
    StoreBig<UInt32>(next, code);
    next += sizeof code;
  };
  addCode(SONORIX_4CC("RIFF"));
  add(dataSize + kHeaderSize - 8);
  addCode(SONORIX_4CC("WAVE"));
  addCode(SONORIX_4CC("fmt "));
  add(UInt32{16});
  add(static_cast<UInt16>(mFormat.formatFlags & kStreamFormat_Float ? kFloats : kIntegers));
  add(static_cast<UInt16>(mFormat.channelsPerFrame));
  add(rate);
  add(rate * mFormat.bytesPerFrame);
  add(static_cast<UInt16>(mFormat.bytesPerFrame));
  add(static_cast<UInt16>(mFormat.bitsPerChannel));
  addCode(SONORIX_4CC("data"));
  add(dataSize);
  WriteAt(mFile.Get(), 0, header.data(), header.size());
}

void WaveWriter::Write(const void* samples, size_t size) {
  if (mDataSize + size > kMostDataSize) ThrowError(EFBIG, "the sound file is cut short");
  WriteAt(mFile.Get(), kHeaderSize + mDataSize, samples, size);
  mDataSize += size;
  WriteHeader();
}

WaveReader::WaveReader(const std::string& path) : mFile(OpenFile(path, O_RDONLY)) {
  if (!FindSamples()) ThrowError(EILSEQ, (path + " is no plain WAVE file").c_str());
}

bool WaveReader::FindSamples() {
  std::array<std::byte, 40> bytes = {};
  const auto little16 = [&](size_t offset) { return LoadLittle<UInt16>(bytes.data() + offset); };
  const auto little32 = [&](size_t offset) { return LoadLittle<UInt32>(bytes.data() + offset); };
  const auto code = [&](size_t offset) { return LoadBig<UInt32>(bytes.data() + offset); };

  const size_t count = ReadAt(mFile.Get(), 0, bytes.data(), 12);
  if (count < 12 || code(0) != SONORIX_4CC("RIFF") || code(8) != SONORIX_4CC("WAVE")) return false;
  UInt64 position = 12;
  while (ReadAt(mFile.Get(), position, bytes.data(), 8) == 8) {
    const UInt32 kind = code(0);
    const UInt64 size = little32(4);
    position += 8;
    if (kind == SONORIX_4CC("data")) {
      mNext = position;
      mEnd = position + size;
      return mFormat.bytesPerFrame > 0;
    }
    if (kind == SONORIX_4CC("fmt ")) {
      if (ReadAt(mFile.Get(), position, bytes.data(), std::min<UInt64>(size, bytes.size())) < 16) return false;
      const UInt16 sampleKind = little16(0) == kTellsBelow ? little16(24) : little16(0);
      const UInt16 bits = little16(14);
      const UInt32 rate = little32(4);
      const bool isKnown = sampleKind == kFloats ? bits == 32 : sampleKind == kIntegers && bits % 8 == 0 && bits <= 32;
      if (!isKnown || bits == 0 || rate == 0) return false;
      mFormat = PCMStreamFormat(rate, little16(2), bits, sampleKind == kFloats);
      if (mFormat.bytesPerFrame != little16(12)) return false;
    }
    position += size + size % 2;
  }
  return false;
}

size_t WaveReader::Read(void* samples, size_t size) {
  const size_t count = ReadAt(mFile.Get(), mNext, samples, std::min<UInt64>(size, mEnd - mNext));
  mNext += count;
  return count;
}
