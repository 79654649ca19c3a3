// Finding the packets of long compressed recordings, beside libavformat.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <random>
#include <string>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioFile.h"
#include "bitstreams/MP4ESDStream.h"
#include "bitstreams/MPEGPacketParser.h"
#include "file/mp4/MP4AudioFormat.h"
#include "file/mp4/MP4SampleEntry.h"
#include "file/mp4/boxes/MP4BoxWriter.h"
#include "file/mp4/boxes/NUMovieBox.h"
#include "platform/runtime/QLRef.h"
#include "utility/ByteWriter.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace {

/// A temporary file that starts with some bytes. The rest are zeros.
class Recording {
 public:
  // mkstemp writes the final name over the X's in mPath, so mPath must be declared, and thus
  // initialised, before mFile.
  Recording(ByteSpan start, UInt64 size) : mPath("/tmp/sonorix-bench-XXXXXX"), mFile(mkstemp(mPath.data())) {
    // Growing the file this way fills it with zeros and, where the file system supports holes,
    // takes no disk space for them.
    if (ftruncate(mFile, static_cast<off_t>(size)) != 0) std::abort();
    if (pwrite(mFile, start.data(), start.size(), 0) != static_cast<ssize_t>(start.size())) std::abort();
  }
  // The object owns the descriptor and the file. A copy would close and delete them a second time,
  // so the Make functions return a temporary, which is built directly in its final place.
  ~Recording() {
    close(mFile);
    unlink(mPath.c_str());
  }

  UInt64 Size() const { return static_cast<UInt64>(lseek(mFile, 0, SEEK_END)); }
  // Returns fewer bytes than asked near the end of the file, and 0 at the end or on an error,
  // whose -1 is raised to 0. The position is given with each call, so the seek in Size() does not
  // disturb it.
  size_t Read(UInt64 position, std::span<UInt8> buffer) const {
    return static_cast<size_t>(std::max<ssize_t>(pread(mFile, buffer.data(), buffer.size(), position), 0));
  }
  // The caller closes the file. Every call gives a new handle, so opening can be timed again and
  // again.
  AudioFileID Open() const {
    const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(mPath.c_str(), false));
    AudioFileID file = nullptr;
    if (AudioFileOpenURL(url, kFilePermission_Read, 0, &file) != kNoError) std::abort();
    return file;
  }
  // The caller releases the context with avformat_close_input. Starting from null makes
  // libavformat allocate it.
  AVFormatContext* OpenWithPeer() const {
    AVFormatContext* context = nullptr;
    if (avformat_open_input(&context, mPath.c_str(), nullptr, nullptr) != 0) std::abort();
    return context;
  }

 private:
  std::string mPath;
  int mFile;
};

Recording MakeTwoHoursOfMP3() {
  // The generator's sequence is fixed by the C++ standard, so a fixed seed gives the same
  // recording on every run.
  std::mt19937 random(1);
  ByteWriter stream;
  // 317,520,000 samples in frames of 1152 make 275,625 frames.
  for (int frame = 0; frame < 2 * 3600 * 44100 / 1152; ++frame) {
    // Bits 12 to 15 hold the index of the bit rate. A draw of 0 gives 9 << 12 = 0x9000 and the
    // header 0xFFFB9064. Since the rate changes from frame to frame, the size of one frame does
    // not tell where later ones start.
    const UInt32 header = 0xFFFB0064 | (9 + random() % 4) << 12;  // 128 to 224 kbit/s
    MPEGPacketDesc desc;
    ParseMPEGSyncWord(header, desc);
    stream.Be32(header);
    // The frame size includes the header's four bytes. At 128 kbit/s a frame is 417 bytes, so 413
    // zeros follow.
    stream.Zeros(desc.frameSize - 4);
  }
  return Recording(stream.Span(), stream.Size());
}

// 1,550,390 packets of 1024 frames, rounded down. The product 1,587,600,000 still fits an int; 14
// hours would not.
constexpr UInt32 kTenHoursOfPackets = 10 * 3600 * 44100 / 1024;

// Describes stereo AAC at 44.1 kHz once for both MP4 recordings. The elementary stream descriptor
// is written first, because the sample entry encloses it.
std::vector<UInt8> MakeAACEntry() {
  std::vector<UInt8> esds;
  MP4ESDStream::writeESDS({.objectTypeIndication = DecoderConfigDescr::kMPEG4Audio,
                           .streamType = DecoderConfigDescr::kAudioStream,
                           .audioObjectType = {MP4AudioObjectType::kAACLC},
                           .samplingFrequency = MP4SampleRate(44100),
                           .channelConfiguration = 2},
                          esds);
  return MakeMP4SampleEntry({.sampleRate = 44100, .formatID = kFormatID_AAC, .channelsPerFrame = 2}, esds, 0);
}

Recording MakeTenHoursOfM4A() {
  const std::vector<UInt8> entry = MakeAACEntry();
  // The packets' offsets must be known before the movie box is serialised, but its size only shows
  // afterwards. Starting the audio at 16 MiB leaves room for the box, which must stay smaller than
  // that.
  constexpr UInt64 kDataOffset = 16 << 20;
  std::mt19937 random(1);
  NUMovieBox movie(0);
  UInt64 end = kDataOffset;
  for (UInt32 packet = 0; packet < kTenHoursOfPackets; ++packet) {
    // 200 to 499 bytes. Varying sizes mean that a packet's place cannot be had by multiplication.
    const UInt32 size = 200 + random() % 300;
    movie.AddPacket(end, size, 1024);
    end += size;
  }
  ByteWriter file;
  file.Bytes(MakeMP4FileTypeBox(kFileType_M4A));
  file.Bytes(movie.Serialize({.timeScale = 44100,
                              .duration = movie.GetTotalFrames(),
                              .sampleRate = 44100,
                              .packetsPerChunk = 22,
                              .sampleEntry = entry}));
  // The size is taken before these four bytes are appended, so it counts from the box's own header
  // to the end of the file. The box thereby also covers the unused gap before the first packet.
  file.Be32(static_cast<UInt32>(end - file.Size()));
  file.Be32(FourCC("mdat"));
  // Just the boxes are held in memory and written. The roughly 540 MB of audio are the zeros that
  // the constructor adds.
  return Recording(file.Span(), end);
}

/// As a recorder or a server writes it: a fragment for each second.
Recording MakeTenHoursOfFragments() {
  // 43 * 1024 = 44,032 frames, just under a second. The ten hours give 36,055 whole fragments; the
  // 25 packets left over are dropped.
  constexpr UInt32 kPacketsPerFragment = 43;
  constexpr UInt32 kPacketSize = 20;
  const std::vector<UInt8> entry = MakeAACEntry();
  ByteWriter file;
  file.Bytes(MakeMP4FileTypeBox(kFileType_M4A));
  // No packet is added to this movie box: it describes the track, and the fragments bring the
  // packets.
  file.Bytes(
      NUMovieBox(0).Serialize({.timeScale = 44100, .sampleRate = 44100, .packetsPerChunk = 1, .sampleEntry = entry}));
  for (UInt32 fragment = 1; fragment <= kTenHoursOfPackets / kPacketsPerFragment; ++fragment) {
    WriteMP4Box(file, FourCC("moof"), [&] {
      WriteMP4FullBox(file, FourCC("mfhd"), 0, 0, [&] { file.Be32(fragment); });
      WriteMP4Box(file, FourCC("traf"), [&] {
        // The track's number. With no flags there is no base offset, so the offset in 'trun'
        // counts from the start of 'moof'.
        WriteMP4FullBox(file, FourCC("tfhd"), 0, 0, [&] { file.Be32(1); });
        // Flag 0x001 says that a data offset follows, 0x200 that each packet has its size.
        // Durations are not written here and come from the track's defaults.
        WriteMP4FullBox(file, FourCC("trun"), 0, 0x201, [&] {
          file.Be32(kPacketsPerFragment);
          // The terms are the headers of 'moof', 'mfhd', 'traf', 'tfhd' and 'trun' with their
          // fixed fields, the 43 sizes, and the header of 'mdat': 68 + 172 + 8 = 248. A field
          // added to one of these boxes must be added here too.
          file.Be32(8 + 16 + 8 + 16 + 20 + 4 * kPacketsPerFragment + 8);  // from 'moof' to the audio
          for (UInt32 packet = 0; packet < kPacketsPerFragment; ++packet) file.Be32(kPacketSize);
        });
      });
    });
    WriteMP4Box(file, FourCC("mdat"), [&] { file.Zeros(kPacketsPerFragment * kPacketSize); });
  }
  return Recording(file.Span(), file.Size());
}

// Made on first use and then kept. The benchmarks call this before their loops, so making the
// recording is not timed.
const Recording& TwoHoursOfMP3() {
  static const Recording recording = MakeTwoHoursOfMP3();
  return recording;
}
const Recording& TenHoursOfM4A() {
  static const Recording recording = MakeTenHoursOfM4A();
  return recording;
}

void CountMP3Packets(benchmark::State& state) {
  const Recording& recording = TwoHoursOfMP3();
  for (auto _ : state) {
    AudioFileID file = recording.Open();
    SInt64 packets = 0;
    // Tells the call how much room the answer has. It is passed by pointer, so each iteration sets
    // it again.
    UInt32 size = sizeof packets;
    if (AudioFileGetProperty(file, kFileProperty_NumberPackets, &size, &packets) != kNoError) std::abort();
    // Shown beside the time, so that the count can be compared with the peer's.
    state.counters["packets"] = static_cast<double>(packets);
    AudioFileClose(file);
  }
}
BENCHMARK(CountMP3Packets)->Unit(benchmark::kMillisecond);

void CountMP3PacketsWithPeer(benchmark::State& state) {
  const Recording& recording = TwoHoursOfMP3();
  AVPacket* packet = av_packet_alloc();
  for (auto _ : state) {
    AVFormatContext* context = recording.OpenWithPeer();
    UInt64 packets = 0;
    // Counts by reading the file through. Each packet read holds a reference to its data, which
    // has to be dropped before the next read.
    for (; av_read_frame(context, packet) >= 0; av_packet_unref(packet)) ++packets;
    state.counters["packets"] = static_cast<double>(packets);
    avformat_close_input(&context);
  }
  av_packet_free(&packet);
}
BENCHMARK(CountMP3PacketsWithPeer)->Unit(benchmark::kMillisecond);

// Opening and asking for the count are timed together, so work that is put off until the question
// is still included.
void OpenAndCount(benchmark::State& state, const Recording& recording) {
  for (auto _ : state) {
    AudioFileID file = recording.Open();
    SInt64 packets = 0;
    UInt32 size = sizeof packets;
    ThrowIfError(AudioFileGetProperty(file, kFileProperty_NumberPackets, &size, &packets));
    state.counters["packets"] = static_cast<double>(packets);
    AudioFileClose(file);
  }
}

void OpenTenHoursOfM4A(benchmark::State& state) { OpenAndCount(state, TenHoursOfM4A()); }
BENCHMARK(OpenTenHoursOfM4A)->Unit(benchmark::kMillisecond);

void OpenTenHoursOfFragments(benchmark::State& state) {
  static const Recording recording = MakeTenHoursOfFragments();
  OpenAndCount(state, recording);
}
BENCHMARK(OpenTenHoursOfFragments)->Unit(benchmark::kMillisecond);

void OpenTenHoursOfM4AWithPeer(benchmark::State& state) {
  const Recording& recording = TenHoursOfM4A();
  for (auto _ : state) {
    AVFormatContext* context = recording.OpenWithPeer();
    // The demuxer takes this number from the movie box while opening, so no packet is read.
    state.counters["packets"] = static_cast<double>(context->streams[0]->nb_frames);
    avformat_close_input(&context);
  }
}
BENCHMARK(OpenTenHoursOfM4AWithPeer)->Unit(benchmark::kMillisecond);

void ReadEightPacketsAnywhere(benchmark::State& state) {
  AudioFileID file = TenHoursOfM4A().Open();
  std::mt19937 random(1);
  // Packets have at most 499 bytes, so eight always fit into 4000.
  std::vector<UInt8> buffer(8 * 500);
  std::vector<AudioStreamPacketDescription> descriptions(8);
  for (auto _ : state) {
    UInt32 packets = 8;
    UInt32 bytes = 0;
    // Draws from the first 1,548,000 packets. There are 1,550,390, so eight can be read from any
    // start drawn.
    ThrowIfError(AudioFileReadPackets(file, true, &bytes, descriptions.data(), random() % (10 * 3600 * 43), &packets,
                                      buffer.data()));
  }
  AudioFileClose(file);
}
BENCHMARK(ReadEightPacketsAnywhere);

void ReadEightPacketsAnywhereWithPeer(benchmark::State& state) {
  const Recording& recording = TenHoursOfM4A();
  AVFormatContext* context = recording.OpenWithPeer();
  AVPacket* packet = av_packet_alloc();
  // The same seed and the same range as above, so both sides visit the same packets in the same
  // order.
  std::mt19937 random(1);
  for (auto _ : state) {
    // Timestamps count in units of 1/44100 s, so packet n starts at n * 1024. The flag makes the
    // seek land on that packet or before it, not after.
    av_seek_frame(context, 0, static_cast<SInt64>(random() % (10 * 3600 * 43)) * 1024, AVSEEK_FLAG_BACKWARD);
    for (int i = 0; i < 8 && av_read_frame(context, packet) >= 0; ++i) av_packet_unref(packet);
  }
  av_packet_free(&packet);
  avformat_close_input(&context);
}
BENCHMARK(ReadEightPacketsAnywhereWithPeer);

/// Writes packets one by one, as a recorder gets them.
void RecordHVF(QLURLRef url, SInt64 packets) {
  // Zero bytes per packet means that sizes vary, which is why each packet below comes with a
  // description.
  const AudioStreamBasicDescription format{44100, kFormatID_AAC, 0, 0, 1024, 0, 2, 0, 0};
  AudioFileID file = nullptr;
  ThrowIfError(AudioFileCreateWithURL(url, kFileType_HVF, &format, kNewFile_EraseExisting, &file));
  std::mt19937 random(1);
  // Zeros will do, as nothing is decoded. 500 bytes cover the largest packet of 499.
  const std::vector<UInt8> buffer(500);
  for (SInt64 packet = 0; packet < packets; ++packet) {
    const auto size = static_cast<UInt32>(200 + random() % 300);
    // The offset is 0 because every packet is taken from the start of the buffer.
    const AudioStreamPacketDescription description{0, 0, size};
    UInt32 count = 1;
    ThrowIfError(AudioFileWritePackets(file, false, size, &description, packet, &count, buffer.data()));
  }
  ThrowIfError(AudioFileClose(file));
}

constexpr const char* kHVFPath = "/tmp/sonorix-bench.hvf";

/// Nanoseconds a packet must not grow with the number of packets.
void RecordPacketsInHVF(benchmark::State& state) {
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(kHVFPath, false));
  for (auto _ : state) RecordHVF(url, state.range(0));
  // Items are packets, so the rates for 10,000 and 1,000,000 can be compared directly.
  state.SetItemsProcessed(state.iterations() * state.range(0));
  unlink(kHVFPath);
}
BENCHMARK(RecordPacketsInHVF)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void OpenTenHoursOfHVF(benchmark::State& state) {
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(kHVFPath, false));
  // Recorded once ahead of the loop; the time covers opening and closing alone.
  RecordHVF(url, 10 * 3600 * 44100 / 1024);
  for (auto _ : state) {
    AudioFileID file = nullptr;
    ThrowIfError(AudioFileOpenURL(url, kFilePermission_Read, 0, &file));
    AudioFileClose(file);
  }
  unlink(kHVFPath);
}
BENCHMARK(OpenTenHoursOfHVF)->Unit(benchmark::kMillisecond);

}  // namespace
