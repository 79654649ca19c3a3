// 32 stereo sounds at 48 kHz summed into one: by the mixer unit, by ffmpeg's amix filter and by sox -m. Starting the
// program and reading its files is little of the last one's time.

#include <benchmark/benchmark.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "Sonorix/AudioUnit.h"
#include "tests/support/Files.h"
#include "units/framework/HvComponent.h"
#include "utility/HvBufferList.h"

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

namespace {

constexpr UInt32 kSounds = 32;
constexpr UInt32 kFrames = 512;
constexpr UInt32 kRate = 48000;

/// A slice of each sound, which is played again and again.
using Slice = std::array<std::array<Float32, kFrames>, 2>;
const std::vector<Slice>& Sounds() {
  static const std::vector<Slice> sounds = [] {
    std::vector<Slice> noise(kSounds);
    for (Slice& slice : noise) {
      for (auto& channel : slice) {
        for (Float32& sample : channel) sample = static_cast<Float32>(std::rand()) / RAND_MAX - 0.5f;
      }
    }
    return noise;
  }();
  return sounds;
}

// The mixer unit

OSStatus Play(void* sound, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  for (UInt32 i = 0; i < data->numberBuffers; ++i) {
    std::memcpy(data->buffers[i].data, static_cast<const Slice*>(sound)->at(i).data(), data->buffers[i].dataByteSize);
  }
  return 0;
}

void MixerUnit(benchmark::State& state, HvStreamBasicDescription::CommonPCMFormat samples, bool isInterleaved,
               bool gainsMove) {
  const AudioStreamBasicDescription format = HvStreamBasicDescription(kRate, samples, 2, isInterleaved);
  AudioUnit unit;
  AudioComponentInstanceNew(
      HvComponent(kComponentType_MixerUnit, kUnitSubtype_MultiChannelMixer, kComponentManufacturer_Quorvel).Component(),
      &unit);
  const auto set = [&](UInt32 property, UInt32 scope, UInt32 element, const auto& value) {
    if (AudioUnitSetProperty(unit, property, scope, element, &value, sizeof value)) state.SkipWithError("not set up");
  };
  set(kUnitProperty_ElementCount, kUnitScope_Input, 0, kSounds);
  set(kUnitProperty_StreamFormat, kUnitScope_Output, 0, format);
  for (UInt32 bus = 0; bus < kSounds; ++bus) {
    set(kUnitProperty_StreamFormat, kUnitScope_Input, bus, format);
    set(kUnitProperty_RenderCallback, kUnitScope_Input, bus,
        AURenderCallbackRecord{Play, const_cast<Slice*>(&Sounds()[bus])});
    AudioUnitSetParameter(unit, kMixerParameter_Gain, kUnitScope_Input, bus, 0.7f, 0);
  }
  AudioUnitInitialize(unit);

  Slice output;
  AudioTimeStamp time{};
  Float32 gain = 0.2f;
  for (auto _ : state) {
    if (gainsMove) {
      gain = 1 - gain;
      for (UInt32 bus = 0; bus < kSounds; ++bus) {
        AudioUnitSetParameter(unit, kMixerParameter_Gain, kUnitScope_Input, bus, gain, 0);
      }
    }
    BufferListStorage list{HvStreamBasicDescription(format)};
    for (UInt32 i = 0; i < list.List().numberBuffers; ++i) {
      list[i].data = output[i].data();
      list[i].dataByteSize = kFrames * format.bytesPerFrame;
    }
    if (AudioUnitRender(unit, nullptr, &time, 0, kFrames, &list.List())) state.SkipWithError("no sound");
    time.sampleTime += kFrames;
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kFrames);
  AudioComponentInstanceDispose(unit);
}
BENCHMARK_CAPTURE(MixerUnit, SteadyGains, HvStreamBasicDescription::kFloat32, false, false);
BENCHMARK_CAPTURE(MixerUnit, MovingGains, HvStreamBasicDescription::kFloat32, false, true);
BENCHMARK_CAPTURE(MixerUnit, SteadyGains_Fixed824, HvStreamBasicDescription::kFixed824, true, false);
BENCHMARK_CAPTURE(MixerUnit, MovingGains_Fixed824, HvStreamBasicDescription::kFixed824, true, true);
BENCHMARK_CAPTURE(MixerUnit, SteadyGains_Int16, HvStreamBasicDescription::kInt16, true, false);
BENCHMARK_CAPTURE(MixerUnit, MovingGains_Int16, HvStreamBasicDescription::kInt16, true, true);

// Peers

void AMixFilter(benchmark::State& state) {
  AVFilterGraph* graph = avfilter_graph_alloc();
  AVFilterContext *mix = nullptr, *sink = nullptr;
  std::array<AVFilterContext*, kSounds> sources;
  std::string weights;
  for (UInt32 i = 0; i < kSounds; ++i) weights += "0.7 ";
  int status = avfilter_graph_create_filter(
      &mix, avfilter_get_by_name("amix"), "mix",
      ("inputs=" + std::to_string(kSounds) + ":normalize=0:weights=" + weights).c_str(), nullptr, graph);
  status |= avfilter_graph_create_filter(&sink, avfilter_get_by_name("abuffersink"), "out", nullptr, nullptr, graph);
  for (UInt32 i = 0; i < kSounds; ++i) {
    status |= avfilter_graph_create_filter(
        &sources[i], avfilter_get_by_name("abuffer"), ("in" + std::to_string(i)).c_str(),
        "sample_rate=48000:sample_fmt=fltp:channel_layout=stereo:time_base=1/48000", nullptr, graph);
    status |= avfilter_link(sources[i], 0, mix, i);
  }
  status |= avfilter_link(mix, 0, sink, 0);
  status |= avfilter_graph_config(graph, nullptr);

  std::array<AVFrame*, kSounds> frames;
  for (UInt32 i = 0; i < kSounds; ++i) {
    AVFrame* frame = frames[i] = av_frame_alloc();
    frame->format = AV_SAMPLE_FMT_FLTP;
    frame->sample_rate = kRate;
    frame->nb_samples = kFrames;
    frame->pts = 0;
    av_channel_layout_default(&frame->ch_layout, 2);
    status |= av_frame_get_buffer(frame, 0);
    for (int channel = 0; channel < 2; ++channel) {
      std::memcpy(frame->data[channel], Sounds()[i][channel].data(), kFrames * sizeof(Float32));
    }
  }
  if (status != 0) state.SkipWithError("no filter");

  AVFrame* output = av_frame_alloc();
  SInt64 summed = 0;
  for (auto _ : state) {
    for (UInt32 i = 0; i < kSounds; ++i) {
      if (av_buffersrc_add_frame_flags(sources[i], frames[i], AV_BUFFERSRC_FLAG_KEEP_REF))
        state.SkipWithError("no input");
      frames[i]->pts += kFrames;
    }
    while (av_buffersink_get_frame(sink, output) >= 0) {
      summed += output->nb_samples;
      av_frame_unref(output);
    }
  }
  state.SetItemsProcessed(summed);
  av_frame_free(&output);
  for (AVFrame*& frame : frames) av_frame_free(&frame);
  avfilter_graph_free(&graph);
}
BENCHMARK(AMixFilter);

void SoxMix(benchmark::State& state) {
  constexpr UInt32 kSlices = 500;
  const TemporaryFolder folder;
  std::string command = "sox -m";
  for (UInt32 i = 0; i < kSounds; ++i) {
    std::vector<Float32> samples;
    for (UInt32 frame = 0; frame < kSlices * kFrames; ++frame) {
      for (const auto& channel : Sounds()[i]) samples.push_back(channel[frame % kFrames]);
    }
    const std::string path = folder / std::to_string(i) + ".f32";
    WriteWholeFile(path, {reinterpret_cast<const UInt8*>(samples.data()), samples.size() * sizeof(Float32)});
    command += " -v 0.02 -r 48000 -c 2 " + path;
  }
  for (auto _ : state) RunTool(command + " -n");
  state.SetItemsProcessed(state.iterations() * kSlices * kFrames);
}
BENCHMARK(SoxMix)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
