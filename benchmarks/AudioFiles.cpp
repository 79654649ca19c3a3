/*
 * Times reading and writing of 16-bit big-endian stereo at 44.1 kHz. The read benchmarks share one
 * five-minute file, which File() writes on first use and deletes when the process exits; every
 * benchmark thread opens its own handle to it and starts over at the end. The write benchmarks
 * create their file anew in each iteration, so creating and closing it are part of the time, and
 * delete it after the loop.
 */
#include <benchmark/benchmark.h>
#include <sndfile.h>

#include <memory>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioFile.h"
#include "platform/runtime/QLRef.h"
#include "utility/Status.h"

// Reading a file of constant packets in blocks and writing one packet by packet, beside libsndfile. The files are in
// the system's cache.

namespace {

// Two channels of two bytes. A packet holds one frame, so packet numbers and frame numbers are the
// same here.
constexpr UInt32 kFrameSize = 4;
// 13,230,000 frames or 52,920,000 bytes, which still fits the UInt32 packet counts below.
constexpr SInt64 kFrames = 44100 * 60 * 5;

AudioFileID Create(QLURLRef url) {
  const UInt32 flags = kStreamFormat_SignedInteger | kStreamFormat_BigEndian | kStreamFormat_Packed;
  const AudioStreamBasicDescription format{44100, kFormatID_LinearPCM, flags, kFrameSize, 1, kFrameSize, 2, 16, 0};
  AudioFileID file = nullptr;
  ThrowIfError(AudioFileCreateWithURL(url, kFileType_NeXT, &format, kNewFile_EraseExisting, &file));
  return file;
}

class TestFile {
 public:
  TestFile() : mURL(QLURLCreateWithFilePath(kPath, false)) {
    AudioFileID file = Create(mURL);
    const std::vector<UInt8> audio(kFrames * kFrameSize, 1);
    // The call takes the count by pointer, so it needs a variable of its own.
    UInt32 packets = kFrames;
    ThrowIfError(AudioFileWritePackets(file, true, audio.size(), nullptr, 0, &packets, audio.data()));
    // Closed before Open() can hand out the file for reading.
    ThrowIfError(AudioFileClose(file));
  }
  ~TestFile() {
    remove(kPath);
    QLRelease(mURL);
  }

  AudioFileID Open() const {
    AudioFileID file = nullptr;
    ThrowIfError(AudioFileOpenURL(mURL, kFilePermission_Read, 0, &file));
    return file;
  }

  static constexpr const char* kPath = "/tmp/sonorix-bench.au";

 private:
  QLURLRef mURL;
};

const TestFile& File() {
  // The initialisation of a local static happens once even when several benchmark threads arrive
  // together; the others wait until the file is written.
  static const TestFile file;
  return file;
}

void ReadPackets(benchmark::State& state) {
  AudioFileID file = File().Open();
  const auto block = static_cast<UInt32>(state.range(0));
  std::vector<UInt8> buffer(block * kFrameSize);
  SInt64 packet = 0;
  for (auto _ : state) {
    // Goes in as the packets wanted and comes back as the packets read, so it is set again each
    // time.
    UInt32 packets = block;
    ThrowIfError(AudioFileReadPackets(file, false, nullptr, nullptr, packet, &packets, buffer.data()));
    // A short read marks the end. With blocks of 65536, 201 are full, the next read brings the
    // last 57,264 packets, and the following one starts at 0.
    packet = packets == block ? packet + block : 0;
  }
  state.SetBytesProcessed(state.iterations() * block * kFrameSize);
  AudioFileClose(file);
}
BENCHMARK(ReadPackets)->Arg(1024)->Arg(65536)->ThreadRange(1, 8)->UseRealTime();

void ReadRawWithSndfile(benchmark::State& state) {
  // Makes sure that the file exists, also when this benchmark runs alone.
  File();
  // libsndfile wants the format field zero when it opens a file for reading, unless the file is
  // raw.
  SF_INFO info{};
  SNDFILE* file = sf_open(TestFile::kPath, SFM_READ, &info);
  const auto size = static_cast<sf_count_t>(state.range(0) * kFrameSize);
  std::vector<UInt8> buffer(size);
  for (auto _ : state) {
    if (sf_read_raw(file, buffer.data(), size) < size) sf_seek(file, 0, SEEK_SET);
  }
  state.SetBytesProcessed(state.iterations() * size);
  sf_close(file);
}
BENCHMARK(ReadRawWithSndfile)->Arg(1024)->Arg(65536)->ThreadRange(1, 8)->UseRealTime();

constexpr SInt64 kSmallPackets = 1'000'000;
constexpr UInt8 kSmallPacket[kFrameSize] = {1, 2, 3, 4};
constexpr const char* kWrittenPath = "/tmp/sonorix-bench-written.au";

void WriteSmallPackets(benchmark::State& state) {
  // Adopt takes over the reference that the Create function returns, so there is no QLRelease
  // here.
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(kWrittenPath, false));
  for (auto _ : state) {
    AudioFileID file = Create(url);
    for (SInt64 packet = 0; packet < kSmallPackets; ++packet) {
      UInt32 packets = 1;
      ThrowIfError(AudioFileWritePackets(file, false, kFrameSize, nullptr, packet, &packets, kSmallPacket));
    }
    ThrowIfError(AudioFileClose(file));
  }
  remove(kWrittenPath);
}
BENCHMARK(WriteSmallPackets)->Unit(benchmark::kMillisecond);

void WriteSmallPacketsWithSndfile(benchmark::State& state) {
  for (auto _ : state) {
    // AU is big-endian by default and sf_write_raw converts nothing, so the same four bytes go out
    // as above.
    SF_INFO info{0, 44100, 2, SF_FORMAT_AU | SF_FORMAT_PCM_16, 0, 0};
    SNDFILE* file = sf_open(kWrittenPath, SFM_WRITE, &info);
    for (SInt64 packet = 0; packet < kSmallPackets; ++packet) sf_write_raw(file, kSmallPacket, kFrameSize);
    sf_close(file);
  }
  remove(kWrittenPath);
}
BENCHMARK(WriteSmallPacketsWithSndfile)->Unit(benchmark::kMillisecond);

}  // namespace
