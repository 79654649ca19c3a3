#include <benchmark/benchmark.h>
#include <samplerate.h>
#include <soxr.h>

extern "C" {
#include <libavutil/channel_layout.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}

#include <algorithm>
#include <functional>
#include <vector>

#include "AudioConverter/resampler/Resampler2.h"
#include "Sonorix/AudioConverter.h"
#include "tests/support/Sine.h"
#include "utility/HvBufferList.h"

// Stereo from 44100 to 48000 Hz in blocks of 512 frames, beside other libraries. A speed means something only next to
// the signal-to-noise ratio: that of a sine of 1 kHz and of one of 10 kHz. Some also go down to 24000 Hz.

namespace {

constexpr double kInputRate = 44100;
constexpr int kOutputRate = 48000;
constexpr int kLowRate = 24000;
constexpr UInt32 kBlockFrames = 512;

/// Converts interleaved stereo to as many frames as fit. Takes all input.
template <class Sample>
using Resample = std::function<size_t(const Sample* input, size_t frames, Sample* output, size_t room)>;

template <class Sample>
double MeasureNoise(const Resample<Sample>& resample, double hertz, int outputRate) {
  const double fullScale = std::is_integral_v<Sample> ? 32767 : 1;
  const std::vector<double> sine = Sine(40 * kBlockFrames, hertz / kInputRate, 0.9 * fullScale);
  std::vector<Sample> input;
  for (const double value : sine) {
    input.insert(input.end(), 2, static_cast<Sample>(std::is_integral_v<Sample> ? std::lrint(value) : value));
  }
  std::vector<double> left;
  std::vector<Sample> output(8 * kBlockFrames);
  for (size_t i = 0; i < sine.size(); i += kBlockFrames) {
    const size_t frames = resample(&input[2 * i], kBlockFrames, output.data(), output.size() / 2);
    for (size_t j = 0; j < frames; ++j) left.push_back(output[2 * j]);
  }
  left.erase(left.begin(), left.begin() + left.size() / 2);
  return SignalToNoise(left, hertz / outputRate);
}

template <class Sample>
void Run(benchmark::State& state, const Resample<Sample>& resample, int outputRate = kOutputRate) {
  state.counters["dB_1k"] = MeasureNoise(resample, 1000, outputRate);
  state.counters["dB_10k"] = MeasureNoise(resample, 10000, outputRate);
  std::vector<Sample> input(2 * kBlockFrames);
  std::vector<Sample> output(8 * kBlockFrames);
  for (size_t i = 0; i < input.size(); ++i) {
    input[i] = static_cast<Sample>(std::is_integral_v<Sample> ? (i * 7919) % 20000 : 0.01 * (i % 100));
  }
  for (auto _ : state) {
    benchmark::DoNotOptimize(resample(input.data(), kBlockFrames, output.data(), output.size() / 2));
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kBlockFrames);
}

struct Block {
  const void* data;
  UInt32 frames;
  UInt32 frameBytes;
};

/// After the block the procedure has nothing for now, which is not the end.
constexpr OSStatus kNoMoreNow = 1;
OSStatus GiveBlock(AudioConverterRef, UInt32* ioPackets, AudioBufferList* data, AudioStreamPacketDescription**,
                   void* client) {
  auto& block = *static_cast<Block*>(client);
  *ioPackets = block.frames;
  data->buffers[0] = {2, block.frames * block.frameBytes, const_cast<void*>(block.data)};
  return std::exchange(block.frames, 0) != 0 ? 0 : kNoMoreNow;
}

template <class Sample, int kRate = kOutputRate>
void Sonorix(benchmark::State& state) {
  using Format = HvStreamBasicDescription;
  const auto samples = std::is_integral_v<Sample> ? Format::kInt16 : Format::kFloat32;
  const Format source(kInputRate, samples, 2, true);
  const Format destination(kRate, samples, 2, true);
  AudioConverterRef converter;
  if (AudioConverterNew(&source, &destination, &converter) != 0) return state.SkipWithError("no converter");
  const auto quality = static_cast<UInt32>(state.range(0));
  AudioConverterSetProperty(converter, kConverterProperty_SampleRateQuality, sizeof quality, &quality);
  Run<Sample>(
      state,
      [=](const Sample* input, size_t frames, Sample* output, size_t room) {
        Block block{input, static_cast<UInt32>(frames), 2 * sizeof(Sample)};
        auto packets = static_cast<UInt32>(room);
        AudioBufferList list{1, {{2, static_cast<UInt32>(room * 2 * sizeof(Sample)), output}}};
        AudioConverterFillComplexBuffer(converter, GiveBlock, &block, &packets, &list, nullptr);
        return packets;
      },
      kRate);
  AudioConverterDispose(converter);
}
BENCHMARK(Sonorix<SInt16>)->Arg(0)->Arg(64)->Arg(96)->Arg(127);
BENCHMARK(Sonorix<Float32>)->Arg(0)->Arg(64)->Arg(96)->Arg(127);
BENCHMARK(Sonorix<SInt16, kLowRate>)->Arg(0)->Arg(64)->Arg(96)->Arg(127);
BENCHMARK(Sonorix<Float32, kLowRate>)->Arg(0)->Arg(64)->Arg(96)->Arg(127);

/// What plays at varying speeds: it asks for its input.
void VaryingSpeed(benchmark::State& state) {
  Resampler2 resampler(kInputRate, kOutputRate, FourCC("norm"), static_cast<SInt32>(state.range(0)),
                       kConverterPrimeMethod_Normal, 0);
  const Float32* source;
  resampler.SetInputProc(
      [](Float32* left, Float32* right, UInt32 frames, void* client) {
        const Float32*& next = *static_cast<const Float32**>(client);
        for (; frames != 0; --frames, next += 2) *left++ = next[0], *right++ = next[1];
      },
      &source);
  Run<Float32>(state, [&](const Float32* input, size_t frames, Float32* output, size_t) {
    source = input;
    auto count = static_cast<UInt32>(frames * kOutputRate / kInputRate) + 2;  // the most that use up the input
    while (resampler.GetNumberOfSourceFrames(count) > frames) --count;
    resampler.Process2(output, output + 1, count, 2);
    return size_t{count};
  });
}
BENCHMARK(VaryingSpeed)->Arg(0)->Arg(64)->Arg(96)->Arg(127);

/// The argument is the filter's length; the library's own choice is 32.
template <class Sample, int kRate = kOutputRate>
void Swresample(benchmark::State& state) {
  constexpr AVSampleFormat kFormat = std::is_integral_v<Sample> ? AV_SAMPLE_FMT_S16 : AV_SAMPLE_FMT_FLT;
  AVChannelLayout stereo = AV_CHANNEL_LAYOUT_STEREO;
  SwrContext* context = nullptr;
  swr_alloc_set_opts2(&context, &stereo, kFormat, kRate, &stereo, kFormat, kInputRate, 0, nullptr);
  av_opt_set_int(context, "filter_size", state.range(0), 0);
  if (swr_init(context) < 0) return state.SkipWithError("no context");
  Run<Sample>(
      state,
      [=](const Sample* input, size_t frames, Sample* output, size_t room) {
        const auto* from = reinterpret_cast<const UInt8*>(input);
        auto* to = reinterpret_cast<UInt8*>(output);
        return static_cast<size_t>(swr_convert(context, &to, static_cast<int>(room), &from, static_cast<int>(frames)));
      },
      kRate);
  swr_free(&context);
}
BENCHMARK(Swresample<SInt16>)->Arg(4)->Arg(8)->Arg(16)->Arg(32);
BENCHMARK(Swresample<Float32>)->Arg(4)->Arg(8)->Arg(16)->Arg(32);
BENCHMARK(Swresample<SInt16, kLowRate>)->Arg(16)->Arg(32);
BENCHMARK(Swresample<Float32, kLowRate>)->Arg(16)->Arg(32);

/// The argument is a quality recipe.
template <class Sample>
void Soxr(benchmark::State& state) {
  const soxr_datatype_t type = std::is_integral_v<Sample> ? SOXR_INT16_I : SOXR_FLOAT32_I;
  const soxr_io_spec_t io = soxr_io_spec(type, type);
  const soxr_quality_spec_t quality = soxr_quality_spec(state.range(0), 0);
  soxr_t resampler = soxr_create(kInputRate, kOutputRate, 2, nullptr, &io, &quality, nullptr);
  Run<Sample>(state, [=](const Sample* input, size_t frames, Sample* output, size_t room) {
    size_t done;
    soxr_process(resampler, input, frames, nullptr, output, room, &done);
    return done;
  });
  soxr_delete(resampler);
}
BENCHMARK(Soxr<SInt16>)->Arg(SOXR_QQ)->Arg(SOXR_LQ)->Arg(SOXR_MQ)->Arg(SOXR_HQ);
BENCHMARK(Soxr<Float32>)->Arg(SOXR_QQ)->Arg(SOXR_LQ)->Arg(SOXR_MQ)->Arg(SOXR_HQ);

/// The argument is a converter type.
void Samplerate(benchmark::State& state) {
  int error;
  SRC_STATE* resampler = src_new(static_cast<int>(state.range(0)), 2, &error);
  Run<Float32>(state, [=](const Float32* input, size_t frames, Float32* output, size_t room) {
    SRC_DATA data{input, output, static_cast<long>(frames), static_cast<long>(room), 0, 0, 0, kOutputRate / kInputRate};
    src_process(resampler, &data);
    return static_cast<size_t>(data.output_frames_gen);
  });
  src_delete(resampler);
}
BENCHMARK(Samplerate)->Arg(SRC_LINEAR)->Arg(SRC_SINC_FASTEST)->Arg(SRC_SINC_MEDIUM_QUALITY)->Arg(SRC_SINC_BEST_QUALITY);

}  // namespace
