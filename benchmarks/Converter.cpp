/*
 * Times the conversion of blocks of stereo frames between pairs of sample formats. A Route names
 * such a pair, and Block holds the memory for one side of it. Sonorix has the converter pull its
 * input through GiveBlock, Swresample passes the same kind of blocks to swr_convert, and Memcpy
 * sets the pace that plain copying allows. Items are frames in all three, so their rates compare
 * directly. The formats are constants defined above the macros that use them, since the benchmarks
 * copy them into their routes during static initialisation.
 */
#include <benchmark/benchmark.h>

extern "C" {
#include <libavutil/channel_layout.h>
#include <libswresample/swresample.h>
}

#include <cstring>
#include <vector>

#include "Sonorix/AudioConverter.h"
#include "utility/HvBufferList.h"

// Stereo from one sample format to another, through the public calls, beside libswresample and a plain copy of the
// larger side's bytes.

namespace {

using Format = HvStreamBasicDescription;

// The peer formats must describe the same layout as the first two, with the planar variant for
// split channels.
struct Route {
  Format source;
  Format destination;
  AVSampleFormat peerSource;
  AVSampleFormat peerDestination;
};

const Format kInt16(44100, Format::kInt16, 2, true);
const Format kFloat(44100, Format::kFloat32, 2, true);
// Not interleaved: two buffers of one channel each, where kFloat has one buffer of both.
const Format kSplitFloat(44100, Format::kFloat32, 2, false);
// Spelled out in full: 8 bytes per packet, 1 frame per packet, 8 bytes per frame, 2 channels, 32
// bits.
const Format kInt32(44100, kFormatID_LinearPCM, 8, 1, 8, 2, 32, kStreamFormat_SignedInteger | kStreamFormat_Packed);

/// Buffers with a ramp through the whole range of the format.
struct Block {
  Block(const Format& format, UInt32 frames) : data(format.NumberBuffers()) {
    for (UInt32 i = 0; i < data.size(); ++i) {
      // Bytes per frame count within one buffer. 512 frames of split float take 2048 bytes in each
      // of two buffers, of interleaved float 4096 in one.
      data[i].resize(frames * format.bytesPerFrame);
      for (UInt32 sample = 0; sample < data[i].size() / format.SampleWordSize(); ++sample) {
        // Climbs from -1 at sample 0 through 0 at sample 100 to 0.99 at sample 199, then starts
        // again.
        const Float32 value = static_cast<Float32>(sample % 200) / 100 - 1;
        if (format.IsFloat()) {
          std::memcpy(data[i].data() + sample * sizeof value, &value, sizeof value);
        } else {
          const auto integer = static_cast<SInt16>(value * 32767);
          std::memcpy(data[i].data() + sample * format.SampleWordSize(), &integer, sizeof integer);
        }
      }
      // Taken after the resize, which may move the bytes. Nothing changes the sizes later, so the
      // pointers stay valid as long as the Block does.
      pointers.push_back(data[i].data());
    }
  }
  // Lends the block's memory to a list without copying. The list must not have more buffers than
  // the block.
  void Show(AudioBufferList& shown) const {
    for (UInt32 i = 0; i < shown.numberBuffers; ++i) {
      shown.buffers[i].dataByteSize = data[i].size();
      shown.buffers[i].data = pointers[i];
    }
  }
  // All buffers have the same size, so the first stands for the rest.
  size_t Bytes() const { return data.size() * data[0].size(); }

  std::vector<std::vector<UInt8>> data;
  std::vector<UInt8*> pointers;
};

// Gives the same block at every call and leaves the packet count as requested, which is right as
// long as no request exceeds the frames in the block.
OSStatus GiveBlock(AudioConverterRef, UInt32*, AudioBufferList* data, AudioStreamPacketDescription**, void* block) {
  static_cast<Block*>(block)->Show(*data);
  return 0;
}

void Sonorix(benchmark::State& state, const Route& route) {
  const auto frames = static_cast<UInt32>(state.range(0));
  Block input(route.source, frames);
  Block output(route.destination, frames);
  AudioConverterRef converter;
  if (AudioConverterNew(&route.source, &route.destination, &converter) != 0) return state.SkipWithError("no converter");
  BufferListStorage list(route.destination);
  for (auto _ : state) {
    UInt32 packets = frames;
    // Restores the pointers and full sizes before each call, in case the last one changed the
    // list.
    output.Show(list.List());
    if (AudioConverterFillComplexBuffer(converter, GiveBlock, &input, &packets, &list.List(), nullptr) != 0 ||
        packets != frames) {
      return state.SkipWithError("does not convert");
    }
    // Makes the compiler assume that the memory is read, so it cannot drop the writes.
    benchmark::ClobberMemory();
  }
  AudioConverterDispose(converter);
  state.SetItemsProcessed(state.iterations() * frames);
}

void Swresample(benchmark::State& state, const Route& route) {
  const auto frames = static_cast<int>(state.range(0));
  Block input(route.source, frames);
  Block output(route.destination, frames);
  AVChannelLayout stereo = AV_CHANNEL_LAYOUT_STEREO;
  SwrContext* context = nullptr;
  // Takes the destination before the source, the other way round than Route. Both rates are 44100,
  // so nothing is resampled.
  swr_alloc_set_opts2(&context, &stereo, route.peerDestination, 44100, &stereo, route.peerSource, 44100, 0, nullptr);
  if (swr_init(context) < 0) return state.SkipWithError("no context");
  for (auto _ : state) {
    // Wants one pointer per plane, which is how Block keeps them: two for split float, one for
    // interleaved samples. Without resampling, as many frames come out as go in, so another count
    // is a failure.
    if (swr_convert(context, output.pointers.data(), frames, const_cast<const UInt8**>(input.pointers.data()),
                    frames) != frames) {
      return state.SkipWithError("does not convert");
    }
    benchmark::ClobberMemory();
  }
  swr_free(&context);
  state.SetItemsProcessed(state.iterations() * frames);
}

void Memcpy(benchmark::State& state, const Route& route) {
  const auto frames = static_cast<UInt32>(state.range(0));
  // For 512 frames from 16-bit to split float this is the larger of 2048 and 4096 bytes. The two
  // blocks are made just to ask for their sizes.
  const size_t bytes = std::max(Block(route.source, frames).Bytes(), Block(route.destination, frames).Bytes());
  const std::vector<UInt8> from(bytes);
  std::vector<UInt8> to(bytes);
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), bytes);
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * frames);
}

// Braces do not keep the preprocessor from splitting at commas, so the route's initialiser arrives
// as several arguments and is put together again by __VA_ARGS__.
#define COMPARE(name, ...)                                                               \
  BENCHMARK_CAPTURE(Sonorix, name, Route(__VA_ARGS__))->Arg(64)->Arg(512)->Arg(4096);    \
  BENCHMARK_CAPTURE(Swresample, name, Route(__VA_ARGS__))->Arg(64)->Arg(512)->Arg(4096); \
  BENCHMARK_CAPTURE(Memcpy, name, Route(__VA_ARGS__))->Arg(64)->Arg(512)->Arg(4096)

COMPARE(Int16ToSplitFloat, {kInt16, kSplitFloat, AV_SAMPLE_FMT_S16, AV_SAMPLE_FMT_FLTP});
COMPARE(SplitFloatToInt16, {kSplitFloat, kInt16, AV_SAMPLE_FMT_FLTP, AV_SAMPLE_FMT_S16});
COMPARE(FloatToInt16, {kFloat, kInt16, AV_SAMPLE_FMT_FLT, AV_SAMPLE_FMT_S16});
COMPARE(Int16ToInt32, {kInt16, kInt32, AV_SAMPLE_FMT_S16, AV_SAMPLE_FMT_S32});

// What files hold, beside a plain copy only.
#define MEASURE(name, ...)                                        \
  BENCHMARK_CAPTURE(Sonorix, name, Route(__VA_ARGS__))->Arg(512); \
  BENCHMARK_CAPTURE(Memcpy, name, Route(__VA_ARGS__))->Arg(512)

// For 3 bytes this gives 6 bytes per packet and per frame and 24 bits per channel. Without flags
// the samples are unsigned and little-endian.
Format Integer(UInt32 bytes, UInt32 flags) {
  return {44100, kFormatID_LinearPCM, 2 * bytes, 1, 2 * bytes, 2, 8 * bytes, flags | kStreamFormat_Packed};
}
const Format kUInt8 = Integer(1, 0);
const Format kSwapInt16 = Integer(2, kStreamFormat_SignedInteger | kStreamFormat_BigEndian);
const Format kInt24 = Integer(3, kStreamFormat_SignedInteger);
const Format kSwapInt24 = Integer(3, kStreamFormat_SignedInteger | kStreamFormat_BigEndian);
const Format kSwapInt32 = Integer(4, kStreamFormat_SignedInteger | kStreamFormat_BigEndian);
// Two samples of 8 bytes make 16 bytes per frame.
const Format kFloat64(44100, kFormatID_LinearPCM, 16, 1, 16, 2, 64, kStreamFormat_Float | kStreamFormat_Packed);

// The peer formats are left out here and become zero. Swresample alone reads them, and MEASURE
// does not register it.
MEASURE(UInt8ToFloat, {kUInt8, kFloat});
MEASURE(FloatToUInt8, {kFloat, kUInt8});
MEASURE(SwapInt16ToInt16, {kSwapInt16, kInt16});
MEASURE(SwapInt16ToFloat, {kSwapInt16, kFloat});
MEASURE(FloatToSwapInt16, {kFloat, kSwapInt16});
MEASURE(Int24ToFloat, {kInt24, kFloat});
MEASURE(FloatToInt24, {kFloat, kInt24});
MEASURE(SwapInt24ToFloat, {kSwapInt24, kFloat});
MEASURE(FloatToSwapInt24, {kFloat, kSwapInt24});
MEASURE(SwapInt24ToInt24, {kSwapInt24, kInt24});
MEASURE(Int24ToInt16, {kInt24, kInt16});
MEASURE(Int16ToInt24, {kInt16, kInt24});
MEASURE(Int24ToInt32, {kInt24, kInt32});
MEASURE(Int32ToInt24, {kInt32, kInt24});
MEASURE(Int32ToInt16, {kInt32, kInt16});
MEASURE(SwapInt32ToFloat, {kSwapInt32, kFloat});
MEASURE(FloatToSwapInt32, {kFloat, kSwapInt32});
MEASURE(Float64ToFloat, {kFloat64, kFloat});
MEASURE(FloatToFloat64, {kFloat, kFloat64});

}  // namespace
