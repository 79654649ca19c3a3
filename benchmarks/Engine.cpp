// What the engine's I/O thread costs: 64 stereo players of 16 bits on one device, a second of sound at a time, beside
// ffmpeg's amix filter over the same sounds. And how long a cycle takes at most while players start, stop and change:
// as long as anything can hold the I/O thread up.

#include <benchmark/benchmark.h>

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

#include <algorithm>
#include <array>
#include <ctime>
#include <thread>

#include "Sonorix/AudioQueue.h"
#include "platform/hardware/TestDevice.h"
#include "queue/engine/AQMEDevice.h"
#include "queue/engine/HardwareValue.h"

namespace {

constexpr UInt32 kPlayers = 64;
constexpr UInt32 kFrames = 512;
constexpr UInt32 kRate = 44100;
constexpr UInt32 kCyclesASecond = kRate / kFrames;

using Slice = std::array<SInt16, 2 * kFrames>;

const std::vector<Slice>& Sounds() {
  static const std::vector<Slice> sounds = [] {
    std::vector<Slice> made(kPlayers);
    UInt32 random = 1;
    for (Slice& sound : made) {
      for (SInt16& sample : sound) sample = static_cast<SInt16>((random = random * 1664525 + 1013904223) >> 22);
    }
    return made;
  }();
  return sounds;
}

Float64 Seconds(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return static_cast<Float64>(time.tv_sec) + static_cast<Float64>(time.tv_nsec) / 1e9;
}

class Player final : public AQIONodeClient {
 public:
  explicit Player(const Slice& sound) : AQIONodeClient(0, false), mSound(sound) {}

  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription&, bool) override {
    return {kRate, HvStreamBasicDescription::kInt16, 2, true};
  }
  const HvAudioChannelLayout& GetChannelLayout() const override { return mLayout; }
  UInt32 GetTopologyFlags() const override { return 0; }
  UInt32 DequeueOutput(const XAudioTimeStamp&, UInt32, AudioBufferList& buffers, bool, SInt64&) override {
    std::copy(mSound.begin(), mSound.end(), static_cast<SInt16*>(buffers.buffers[0].data));
    return 0;
  }
  bool EnqueueInput(const XAudioTimeStamp&, UInt32, const AudioBufferList&) override { return false; }
  void HardwareFormatChanged(UInt32, UInt32) override {}
  void ApplyParameters(AQIONode*) override {}

 private:
  const Slice& mSound;
  const HvAudioChannelLayout mLayout;
};

/// A device with all players on it, and what each cycle of the engine's takes.
class Stage {
 public:
  Stage() : mDevice("Benchmark"), mNode(mDevice.ID()) {
    mDevice.SetInput([this](SInt64, AudioBufferList&) {
      mStart = Seconds(CLOCK_MONOTONIC);
      mStartOfWork = Seconds(CLOCK_THREAD_CPUTIME_ID);
    });
    SetHardwareValue(mDevice.ID(), kDevice_AddOutputTap, mEnd);
    for (const Slice& sound : Sounds()) {
      mPlayers.push_back(std::make_unique<Player>(sound));
      mNode.AddIOClient(*mPlayers.back());
      mDevice.StepUntilReturned([&] { return mNode.AddRunningClient(*mPlayers.back(), false); });
    }
  }
  ~Stage() {
    SetHardwareValue(mDevice.ID(), kDevice_RemoveOutputTap, mEnd);
    for (const auto& player : mPlayers) mNode.RemoveIOClient(*player);
    mNode.StopFreewheeling();
  }

  TestDevice& Device() { return mDevice; }
  AQMEDevice& Node() { return mNode; }
  Player& Last() { return *mPlayers.back(); }

  void Forget() { work = longest = 0; }
  std::atomic<Float64> work{0};     // seconds of the processor
  std::atomic<Float64> longest{0};  // seconds that a cycle took

 private:
  void EndCycle() {
    work = work + Seconds(CLOCK_THREAD_CPUTIME_ID) - mStartOfWork;
    longest = std::max(longest.load(), Seconds(CLOCK_MONOTONIC) - mStart);
  }

  const OutputTap mEnd{[](AudioDeviceID, const AudioTimeStamp*, const AudioBufferList*, const AudioTimeStamp*,
                          AudioBufferList*, const AudioTimeStamp*, void* self) {
                         static_cast<Stage*>(self)->EndCycle();
                         return OSStatus{0};
                       },
                       this};
  Float64 mStart = 0;
  Float64 mStartOfWork = 0;
  TestDevice mDevice;
  AQMEDevice mNode;
  std::vector<std::unique_ptr<Player>> mPlayers;
};

void Engine(benchmark::State& state) {
  Stage stage;
  for (auto _ : state) {
    stage.Forget();
    stage.Device().Step(kCyclesASecond);
    state.SetIterationTime(stage.work);
    stage.Device().ForgetOutput();
  }
}
BENCHMARK(Engine)->UseManualTime()->Unit(benchmark::kMillisecond);

void EngineAMix(benchmark::State& state) {
  AVFilterGraph* graph = avfilter_graph_alloc();
  AVFilterContext *mix = nullptr, *format = nullptr, *sink = nullptr;
  std::array<AVFilterContext*, kPlayers> sources;
  const auto create = [&](AVFilterContext*& filter, const char* kind, const std::string& name, const char* arguments) {
    return avfilter_graph_create_filter(&filter, avfilter_get_by_name(kind), name.c_str(), arguments, nullptr, graph);
  };
  int status = create(mix, "amix", "mix", ("normalize=0:inputs=" + std::to_string(kPlayers)).c_str());
  status |= create(format, "aformat", "format", "sample_fmts=s16");
  status |= create(sink, "abuffersink", "out", nullptr);
  for (UInt32 i = 0; i < kPlayers; ++i) {
    status |= create(sources[i], "abuffer", "in" + std::to_string(i),
                     "sample_rate=44100:sample_fmt=s16:channel_layout=stereo:time_base=1/44100");
    status |= avfilter_link(sources[i], 0, mix, i);
  }
  status |= avfilter_link(mix, 0, format, 0) | avfilter_link(format, 0, sink, 0);
  status |= avfilter_graph_config(graph, nullptr);

  std::array<AVFrame*, kPlayers> frames;
  for (UInt32 i = 0; i < kPlayers; ++i) {
    AVFrame* frame = frames[i] = av_frame_alloc();
    frame->format = AV_SAMPLE_FMT_S16;
    frame->sample_rate = kRate;
    frame->nb_samples = kFrames;
    frame->pts = 0;
    av_channel_layout_default(&frame->ch_layout, 2);
    status |= av_frame_get_buffer(frame, 0);
    std::copy(Sounds()[i].begin(), Sounds()[i].end(), reinterpret_cast<SInt16*>(frame->data[0]));
  }
  if (status != 0) state.SkipWithError("no filter");

  AVFrame* output = av_frame_alloc();
  for (auto _ : state) {
    const Float64 start = Seconds(CLOCK_PROCESS_CPUTIME_ID);  // amix may have threads
    for (UInt32 cycle = 0; cycle < kCyclesASecond; ++cycle) {
      for (UInt32 i = 0; i < kPlayers; ++i) {
        if (av_buffersrc_add_frame_flags(sources[i], frames[i], AV_BUFFERSRC_FLAG_KEEP_REF) != 0) {
          state.SkipWithError("no input");
        }
        frames[i]->pts += kFrames;
      }
      while (av_buffersink_get_frame(sink, output) >= 0) av_frame_unref(output);
    }
    state.SetIterationTime(Seconds(CLOCK_PROCESS_CPUTIME_ID) - start);
  }
  av_frame_free(&output);
  for (AVFrame*& frame : frames) av_frame_free(&frame);
  avfilter_graph_free(&graph);
}
BENCHMARK(EngineAMix)->UseManualTime()->Unit(benchmark::kMillisecond);

/// The longest cycle while one of the players is started, stopped and changed without pause.
void LongestCycle(benchmark::State& state) {
  Stage stage;
  stage.Device().SetClock(TestDevice::Clock::kHost);
  for (auto _ : state) {
    stage.Forget();
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
    while (std::chrono::steady_clock::now() < end) {
      stage.Node().RemoveRunningClient(stage.Last(), false);
      stage.Node().RemoveAndReAddIOClient(stage.Last());
      const UInt32 volume = kQueueParameter_Volume;
      const Float32 half = 0.5f;
      stage.Node().SetParameters(stage.Last(), nullptr, 1, &volume, &half);
      stage.Node().AddRunningClient(stage.Last(), false);
    }
    state.SetIterationTime(stage.longest);
  }
}
BENCHMARK(LongestCycle)->UseManualTime()->Iterations(1)->Unit(benchmark::kMicrosecond);

}  // namespace
