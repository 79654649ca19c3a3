/*
 * Times three ways to decode the same AAC and MP3 recordings: a converter that pulls packets
 * through a callback, libavcodec fed directly, and an audio queue primed with everything at once.
 * MediaOf makes the recordings, and each benchmark calls it before its timed loop. The unit of
 * comparison is 4096 frames. The converter delivers exactly that per iteration, libavcodec runs to
 * the end of the packet that reaches it, and the queue decodes the whole recording and scales its
 * time down.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "codecs/Handles.h"
#include "codecs/Media.h"

// Decoding through a converter, beside libavcodec alone on the same packets. Both go round and round a recording.

namespace {

// Ten seconds at 44.1 kHz.
constexpr UInt32 kFrames = 441000;
constexpr UInt32 kFramesAtOnce = 4096;

struct Kind {
  const char* formatID;
  const char* file;
  const char* command;
};
constexpr Kind kAAC = {"aac ", "out.m4a", ""};
constexpr Kind kMP3 = {".mp3", "out.mp3", "lame --quiet -b 128 in.wav out.mp3"};

const Media& MediaOf(const Kind& kind) {
  // Both recordings are made on the first call, whichever kind is asked for, and kept until the
  // process exits.
  static const Media aac = MakeMedia(kAAC.formatID, kAAC.file, kFrames);
  static const Media mp3 = MakeMedia(kMP3.formatID, kMP3.file, kFrames, 44100, 2, kMP3.command);
  // Compares addresses, not text. Copies of kAAC carry the same pointer and match; a Kind with
  // another string would get the MP3.
  return kind.formatID == kAAC.formatID ? aac : mp3;
}

// What the input callback needs between calls. It must outlive the converter's use of it, since
// Read hands out a pointer to the description inside.
struct Loop {
  const Media& media;
  size_t next = 0;
  AudioStreamPacketDescription description{};

  static OSStatus Read(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                       AudioStreamPacketDescription** outDescriptions, void* self) {
    auto& loop = *static_cast<Loop*>(self);
    // The counter runs on and the remainder wraps it: with 400 packets, call 400 gets packet 0
    // again. The converter therefore never meets an end of input.
    const Bytes& packet = loop.media.packets[loop.next++ % loop.media.packets.size()];
    *ioPackets = 1;
    // The packet's bytes are lent, not copied. The cast is there because the buffer's pointer is
    // not const.
    ioData->buffers[0].data = const_cast<UInt8*>(packet.data());
    // The size belongs in the buffer and in the description. The description's offset stays 0, as
    // each packet starts its own buffer.
    loop.description.dataByteSize = ioData->buffers[0].dataByteSize = static_cast<UInt32>(packet.size());
    *outDescriptions = &loop.description;
    return 0;
  }
};

void Sonorix(benchmark::State& state, const Kind& kind, bool isFloat) {
  Loop loop{MediaOf(kind)};
  const auto samples = isFloat ? LinearPCM(44100, 2, 32, true, false) : LinearPCM(44100, 2, 16, false, true);
  const AudioConverterRef converter = NewDecoder(loop.media, samples);
  // 16,384 bytes each: 4096 floats of one channel, or 4096 frames of two interleaved 16-bit
  // samples.
  std::vector<Bytes> room(2, Bytes(kFramesAtOnce * 4));
  // A buffer list is a count followed by its buffers. Room for three AudioBuffers holds the count
  // and the two that split float needs, suitably aligned.
  std::vector<AudioBuffer> storage(3);
  auto& list = *reinterpret_cast<AudioBufferList*>(storage.data());
  list.numberBuffers = isFloat ? 2 : 1;
  for (auto _ : state) {
    UInt32 frames = kFramesAtOnce;
    for (UInt32 i = 0; i < list.numberBuffers; ++i) {
      // Set for every call, so that each starts with the full room whatever the last one left in
      // the list.
      list.buffers[i] = {1, static_cast<UInt32>(room[i].size()), room[i].data()};
    }
    if (AudioConverterFillComplexBuffer(converter, Loop::Read, &loop, &frames, &list, nullptr) != 0 ||
        frames != kFramesAtOnce) {
      return state.SkipWithError("does not decode");
    }
  }
  AudioConverterDispose(converter);
  state.SetItemsProcessed(state.iterations() * kFramesAtOnce);
}

void Libavcodec(benchmark::State& state, const Kind& kind) {
  const Media& media = MediaOf(kind);
  const Context context(avcodec_alloc_context3(avcodec_find_decoder(RowOf(kind.formatID).codecID)));
  // libavcodec frees this together with the context, so it must come from its own allocator, and
  // it wants zeroed padding behind the data. It has to be in place before avcodec_open2.
  context->extradata = static_cast<UInt8*>(av_mallocz(media.extra.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  context->extradata_size = static_cast<int>(media.extra.size());
  std::ranges::copy(media.extra, context->extradata);
  if (avcodec_open2(context.get(), nullptr, nullptr) < 0) return state.SkipWithError("no decoder");
  std::vector<Packet> packets;
  // The packets are copied ahead of the loop, which keeps allocation and copying out of the time.
  for (const Bytes& bytes : media.packets) {
    packets.emplace_back(av_packet_alloc());
    av_new_packet(packets.back().get(), static_cast<int>(bytes.size()));
    std::ranges::copy(bytes, packets.back()->data);
  }
  const Frame frame(av_frame_alloc());
  size_t next = 0;
  SInt64 frames = 0;
  for (auto _ : state) {
    // The end counts from where the last iteration stopped. With packets of 1152 frames, four are
    // decoded and frames grows by 4608, not 4096.
    for (const SInt64 end = frames + kFramesAtOnce; frames < end;) {
      avcodec_send_packet(context.get(), packets[next++ % packets.size()].get());
      while (avcodec_receive_frame(context.get(), frame.get()) >= 0) frames += frame->nb_samples;
    }
  }
  // Counts the frames that really came out, so going past the end of an iteration does not distort
  // the rate.
  state.SetItemsProcessed(frames);
}

// Adds up the processor time of all threads in the process, so decoding counts on whichever thread
// it happens.
Float64 ProcessorSeconds() {
  timespec time;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return static_cast<Float64>(time.tv_sec) + static_cast<Float64>(time.tv_nsec) / 1e9;
}

/// An audio queue decodes the whole recording ahead. An iteration is that of the others, so that the times compare.
void Queue(benchmark::State& state, const Kind& kind) {
  // Comes before the server starts, so that the variable is already in the environment then.
  setenv("SONORIX_DEVICE", "null", 1);
  AudioQueueServerInit(nullptr, nullptr);
  const Media& media = MediaOf(kind);
  AudioQueueRef queue = nullptr;
  // Nothing to do when a buffer comes back: the loop below enqueues the same one again itself.
  const auto ignore = [](void*, AudioQueueRef, AudioQueueBufferRef) {};
  AudioQueueNewOutput(&media.format, ignore, nullptr, nullptr, nullptr, 0, &queue);
  if (!media.cookie.empty()) {
    AudioQueueSetProperty(queue, kQueueProperty_MagicCookie, media.cookie.data(), media.cookie.size());
  }
  // One second more than the recording, 485,100 frames, so that all of it can be decoded ahead.
  const UInt32 room = kFrames + 44100;
  AudioQueueSetProperty(queue, kQueueProperty_DecodeBufferFrames, &room, sizeof room);
  Bytes bytes;
  std::vector<AudioStreamPacketDescription> packets;
  for (const Bytes& packet : media.packets) {
    // The offset is the size so far, so this must come before the insertion: the first packet is
    // at 0, the second at the size of the first.
    packets.push_back({static_cast<SInt64>(bytes.size()), 0, static_cast<UInt32>(packet.size())});
    bytes.insert(bytes.end(), packet.begin(), packet.end());
  }
  AudioQueueBufferRef buffer = nullptr;
  AudioQueueAllocateBuffer(queue, bytes.size(), &buffer);
  std::ranges::copy(bytes, static_cast<UInt8*>(buffer->data));
  buffer->byteSize = buffer->capacity;
  for (auto _ : state) {
    AudioQueueEnqueueBuffer(queue, buffer, packets.size(), packets.data());
    const Float64 start = ProcessorSeconds();
    UInt32 frames = 0;
    if (AudioQueuePrime(queue, kFrames, &frames) != 0 || frames < kFrames) state.SkipWithError("does not decode");
    // Scales the time to 4096 frames. If 441,000 frames took 100 ms, about 0.93 ms is reported.
    state.SetIterationTime((ProcessorSeconds() - start) * kFramesAtOnce / frames);
    // Stops at once rather than after playing, so that the next iteration can enqueue the buffer
    // again.
    AudioQueueStop(queue, true);
  }
  AudioQueueDispose(queue, true);
  AudioQueueServerTeardown();
}

// The reported time is about a hundredth of the work done, so a fixed number of iterations keeps
// the library from running very many to fill its minimum time.
BENCHMARK_CAPTURE(Queue, AACToInt16, kAAC)->UseManualTime()->Iterations(20);
BENCHMARK_CAPTURE(Queue, MP3ToInt16, kMP3)->UseManualTime()->Iterations(20);
BENCHMARK_CAPTURE(Sonorix, AAC, kAAC, true);
BENCHMARK_CAPTURE(Libavcodec, AAC, kAAC);
BENCHMARK_CAPTURE(Sonorix, AACToInt16, kAAC, false);
BENCHMARK_CAPTURE(Sonorix, MP3, kMP3, true);
BENCHMARK_CAPTURE(Libavcodec, MP3, kMP3);
BENCHMARK_CAPTURE(Sonorix, MP3ToInt16, kMP3, false);

}  // namespace
