// Parsing whole streams beside libavformat's demuxers on the same bytes, and reading and writing a 16-bit WAVE file as
// floats beside libsndfile.

#include <benchmark/benchmark.h>
#include <sndfile.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioFileStream.h"
#include "Sonorix/ExtAudioFile.h"
#include "platform/runtime/QLRef.h"
#include "support/Files.h"
#include "utility/Status.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace {

constexpr UInt32 kBlock = 32 * 1024;

// Makes a recording at the first request for its name and keeps the bytes for later runs. The
// reference lasts only until another new name is added, as the vector may then move its elements.
const std::vector<UInt8>& Recording(const std::string& name) {
  static std::vector<std::pair<std::string, std::vector<UInt8>>> recordings;
  for (const auto& [known, bytes] : recordings) {
    if (known == name) return bytes;
  }
  const TemporaryFolder folder;
  // Five minutes of stereo noise, whose format ffmpeg takes from the file extension. The faststart
  // flag puts the index of an M4A file before its audio, so that it can be parsed from front to
  // back.
  RunTool("ffmpeg -v error -f lavfi -i anoisesrc=d=300:r=44100:a=0.3 -ac 2 -b:a 128k -movflags +faststart " +
          folder / name);
  return recordings.emplace_back(name, ReadWholeFile(folder / name)).second;
}

void ParseStream(benchmark::State& state, const char* name) {
  const std::vector<UInt8>& bytes = Recording(name);
  // Set back to zero in each pass, so the counter shows the packets of one stream and not the sum
  // of all passes.
  UInt64 packets = 0;
  const auto take = [](void* sum, UInt32, UInt32 count, const void*, AudioStreamPacketDescription*) {
    *static_cast<UInt64*>(sum) += count;
  };
  for (auto _ : state) {
    packets = 0;
    AudioFileStreamID stream = nullptr;
    // The zero gives no hint of the file type: the parser has to recognise it from the bytes.
    ThrowIfError(AudioFileStreamOpen(&packets, nullptr, take, 0, &stream));
    for (size_t i = 0; i < bytes.size(); i += kBlock) {
      // The last block takes what is left: 70000 bytes would go in as 32768, 32768 and 4464.
      // Blocks pay no heed to packet borders, so the parser must carry partial packets from call
      // to call.
      const auto size = static_cast<UInt32>(std::min<size_t>(kBlock, bytes.size() - i));
      ThrowIfError(AudioFileStreamParseBytes(stream, size, &bytes[i], 0));
    }
    AudioFileStreamClose(stream);
  }
  state.counters["packets"] = static_cast<double>(packets);
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * bytes.size()));
}

// Feeds libavformat from memory. It only refers to the bytes, which must outlive it, and its
// position never goes back, so each pass needs a new one.
struct MemoryStream {
  const std::vector<UInt8>& bytes;
  size_t position = 0;

  static int Read(void* self, uint8_t* buffer, int size) {
    auto& stream = *static_cast<MemoryStream*>(self);
    const size_t count = std::min<size_t>(size, stream.bytes.size() - stream.position);
    std::memcpy(buffer, stream.bytes.data() + stream.position, count);
    stream.position += count;
    // The end has to be reported as AVERROR_EOF, since libavformat doesn't take a count of zero
    // for it.
    return count == 0 ? AVERROR_EOF : static_cast<int>(count);
  }
};

void ParseStreamWithPeer(benchmark::State& state, const char* name) {
  const std::vector<UInt8>& bytes = Recording(name);
  AVPacket* packet = av_packet_alloc();
  UInt64 packets = 0;
  for (auto _ : state) {
    packets = 0;
    MemoryStream stream{bytes};
    AVFormatContext* context = avformat_alloc_context();
    // The buffer must come from av_malloc, because libavformat may free it and put another in its
    // place. There is no seek function, so the demuxer reads forward only, like the parser it is
    // compared with.
    context->pb = avio_alloc_context(static_cast<UInt8*>(av_malloc(kBlock)), kBlock, 0, &stream, MemoryStream::Read,
                                     nullptr, nullptr);
    // Closing the format context leaves an input supplied by the caller alone, so the pointer is
    // kept to free it afterwards, along with whatever buffer it holds by then.
    AVIOContext* input = context->pb;
    if (avformat_open_input(&context, nullptr, nullptr, nullptr) != 0) std::abort();
    // Each packet gives up its data before the next one is read into the same structure.
    for (; av_read_frame(context, packet) >= 0; av_packet_unref(packet)) ++packets;
    avformat_close_input(&context);
    av_freep(&input->buffer);
    avio_context_free(&input);
  }
  av_packet_free(&packet);
  state.counters["packets"] = static_cast<double>(packets);
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * bytes.size()));
}

// Registers the parser and its peer under one name. The last line has no semicolon, as the use of
// the macro brings it.
#define STREAM(name, file)                                                   \
  BENCHMARK_CAPTURE(ParseStream, name, file)->Unit(benchmark::kMicrosecond); \
  BENCHMARK_CAPTURE(ParseStreamWithPeer, name, file)->Unit(benchmark::kMicrosecond)
STREAM(MP3, "a.mp3");
STREAM(AAC, "a.aac");
STREAM(AC3, "a.ac3");
STREAM(M4A, "a.m4a");
STREAM(WAVE, "a.wav");
#undef STREAM

// Extended files

constexpr UInt32 kFramesAtOnce = 4096;
// The division rounds down: 2646000 / 4096 gives 645 blocks, or 2641920 frames, a little less than
// a minute.
constexpr int kBlocks = 44100 * 60 / kFramesAtOnce;
// Interleaved stereo: two floats make a frame of 8 bytes, and a packet is one frame.
constexpr AudioStreamBasicDescription kFloats = {
    44100, kFormatID_LinearPCM, kStreamFormat_Float | kStreamFormat_Packed, 8, 1, 8, 2, 32, 0};
constexpr AudioStreamBasicDescription kSamples = {
    44100, kFormatID_LinearPCM, kStreamFormat_SignedInteger | kStreamFormat_Packed, 4, 1, 4, 2, 16, 0};

// A ramp from -0.5 to 0.49 that starts again after 199 samples, well inside full scale, so nothing
// clips in 16 bits.
std::vector<Float32> Sound() {
  std::vector<Float32> samples(2 * kFramesAtOnce);
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<Float32>(i % 199) / 200 - 0.5f;
  return samples;
}

// From here on the caller deals in floats, and the file object converts from or to the 16-bit
// samples on disk. That conversion is part of what is measured.
void SetFloats(ExtAudioFileRef file) {
  ThrowIfError(ExtAudioFileSetProperty(file, kExtFileProperty_ClientDataFormat, sizeof kFloats, &kFloats));
}

void WriteFile(const std::string& path) {
  std::vector<Float32> samples = Sound();
  const AudioBufferList list = {1, {{2, static_cast<UInt32>(4 * samples.size()), samples.data()}}};
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false));
  ExtAudioFileRef file = nullptr;
  ThrowIfError(ExtAudioFileCreateWithURL(url, kFileType_WAVE, &kSamples, nullptr, kNewFile_EraseExisting, &file));
  SetFloats(file);
  for (int i = 0; i < kBlocks; ++i) ThrowIfError(ExtAudioFileWrite(file, kFramesAtOnce, &list));
  // Closing finishes the file, so its status matters as much as that of a write.
  ThrowIfError(ExtAudioFileDispose(file));
}

void WriteFloats(benchmark::State& state) {
  const TemporaryFolder folder;
  // Creating and closing the file are timed too. Later passes replace the file of the first.
  for (auto _ : state) WriteFile(folder / "a.wav");
  state.SetItemsProcessed(state.iterations() * kBlocks * kFramesAtOnce);
}
BENCHMARK(WriteFloats)->Unit(benchmark::kMillisecond);

void WriteFloatsWithSndfile(benchmark::State& state) {
  const TemporaryFolder folder;
  const std::string path = folder / "a.wav";
  const std::vector<Float32> samples = Sound();
  for (auto _ : state) {
    // For a new file, libsndfile takes rate, channels and sample type from here.
    SF_INFO info{0, 44100, 2, SF_FORMAT_WAV | SF_FORMAT_PCM_16, 0, 0};
    SNDFILE* file = sf_open(path.c_str(), SFM_WRITE, &info);
    for (int i = 0; i < kBlocks; ++i) sf_writef_float(file, samples.data(), kFramesAtOnce);
    sf_close(file);
  }
  state.SetItemsProcessed(state.iterations() * kBlocks * kFramesAtOnce);
}
BENCHMARK(WriteFloatsWithSndfile)->Unit(benchmark::kMillisecond);

void ReadFloats(benchmark::State& state) {
  const TemporaryFolder folder;
  WriteFile(folder / "a.wav");
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath((folder / "a.wav").c_str(), false));
  ExtAudioFileRef file = nullptr;
  ThrowIfError(ExtAudioFileOpenURL(url, &file));
  SetFloats(file);
  std::vector<Float32> samples(2 * kFramesAtOnce);
  for (auto _ : state) {
    // The count goes in as the room and comes back as the frames read, so it is reset before each
    // call. Zero marks the end: 645 full blocks, then one empty read.
    for (UInt32 frames = kFramesAtOnce; frames != 0;) {
      frames = kFramesAtOnce;
      AudioBufferList list = {1, {{2, static_cast<UInt32>(4 * samples.size()), samples.data()}}};
      ThrowIfError(ExtAudioFileRead(file, &frames, &list));
    }
    // Without this, the next pass would begin at the end and read nothing.
    ThrowIfError(ExtAudioFileSeek(file, 0));
  }
  ExtAudioFileDispose(file);
  state.SetItemsProcessed(state.iterations() * kBlocks * kFramesAtOnce);
}
BENCHMARK(ReadFloats)->Unit(benchmark::kMillisecond);

void ReadFloatsWithSndfile(benchmark::State& state) {
  const TemporaryFolder folder;
  WriteFile(folder / "a.wav");
  // Zeroed, because libsndfile fills it in from the file when reading.
  SF_INFO info{};
  SNDFILE* file = sf_open((folder / "a.wav").c_str(), SFM_READ, &info);
  std::vector<Float32> samples(2 * kFramesAtOnce);
  for (auto _ : state) {
    while (sf_readf_float(file, samples.data(), kFramesAtOnce) != 0) {
    }
    sf_seek(file, 0, SEEK_SET);
  }
  sf_close(file);
  state.SetItemsProcessed(state.iterations() * kBlocks * kFramesAtOnce);
}
BENCHMARK(ReadFloatsWithSndfile)->Unit(benchmark::kMillisecond);

}  // namespace
