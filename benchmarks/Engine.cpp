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
#include <mutex>
#include <thread>

#include "Quillon/QLString.h"
#include "Sonorix/AudioQueue.h"
#include "Sonorix/AudioQueueServer.h"
#include "platform/runtime/QLRef.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/HardwareValue.h"
#include "support/TestDevice.h"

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
  Player(const Slice& sound, Float64 rate) : AQIONodeClient(0, false), mSound(sound), mRate(rate) {}

  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription&, bool) override {
    return {mRate, HvStreamBasicDescription::kInt16, 2, true};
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
  const Float64 mRate;
  const HvAudioChannelLayout mLayout;
};

/// A device with all players on it, and what each cycle of the engine's takes.
class Stage {
 public:
  /// The players' sample rate is the device's or a higher one.
  explicit Stage(Float64 rate = kRate) : mDevice("Benchmark"), mNode(mDevice.ID()) {
    mDevice.SetInput([this](SInt64, AudioBufferList&) {
      mStart = Seconds(CLOCK_MONOTONIC);
      mStartOfWork = Seconds(CLOCK_THREAD_CPUTIME_ID);
    });
    SetHardwareValue(mDevice.ID(), kDevice_AddOutputTap, mEnd);
    for (const Slice& sound : Sounds()) {
      mPlayers.push_back(std::make_unique<Player>(sound, rate));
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
  Stage stage(static_cast<Float64>(state.range(0)));
  for (auto _ : state) {
    stage.Forget();
    stage.Device().Step(kCyclesASecond);
    state.SetIterationTime(stage.work);
    stage.Device().ForgetOutput();
  }
}
BENCHMARK(Engine)->Arg(kRate)->Arg(48000)->UseManualTime()->Unit(benchmark::kMillisecond);

AudioQueueRef NewQueue(const char* device, AudioQueueOutputCallback callback, void* userData) {
  const AudioStreamBasicDescription format = TestDevice::PCMFormat();
  AudioQueueRef queue = nullptr;
  AudioQueueNewOutput(&format, callback, userData, nullptr, nullptr, 0, &queue);
  const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8(device));
  const QLStringRef uid = name;
  AudioQueueSetProperty(queue, kQueueProperty_CurrentDevice, &uid, sizeof uid);
  return queue;
}

std::atomic<Float64> sCallbackWork{0};  // seconds of the processor that the callbacks' thread has had

/// The same sounds from audio queues: what they cost the server, with its decoding thread, but without the application.
void Queues(benchmark::State& state) {
  TestDevice device("Queues");
  AudioQueueServerInit(nullptr, nullptr);
  const auto playAgain = [](void*, AudioQueueRef queue, AudioQueueBufferRef buffer) {
    AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
    sCallbackWork = Seconds(CLOCK_THREAD_CPUTIME_ID);
  };
  std::array<AudioQueueRef, kPlayers> queues;
  for (UInt32 i = 0; i < kPlayers; ++i) {
    queues[i] = NewQueue("Queues", playAgain, nullptr);
    for (int count = 0; count < 3; ++count) {
      AudioQueueBufferRef buffer = nullptr;
      AudioQueueAllocateBuffer(queues[i], 16 * sizeof(Slice), &buffer);
      for (int slice = 0; slice < 16; ++slice) {
        std::copy(Sounds()[i].begin(), Sounds()[i].end(), static_cast<SInt16*>(buffer->data) + slice * 2 * kFrames);
      }
      buffer->byteSize = buffer->capacity;
      AudioQueueEnqueueBuffer(queues[i], buffer, 0, nullptr);
    }
    const OSStatus status = device.StepUntilReturned([&] { return AudioQueueStart(queues[i], nullptr); });
    if (status != 0) state.SkipWithError("no queue");
  }
  for (auto _ : state) {
    const auto serverWork = [] {
      return Seconds(CLOCK_PROCESS_CPUTIME_ID) - Seconds(CLOCK_THREAD_CPUTIME_ID) - sCallbackWork;
    };
    const Float64 start = serverWork();
    for (UInt32 cycle = 0; cycle < kCyclesASecond; ++cycle) {
      device.Step();
      usleep(200);  // for the callbacks, which have a whole cycle in life
    }
    state.SetIterationTime(serverWork() - start);
    device.ForgetOutput();
  }
  device.StepUntilReturned([&] {
    for (const AudioQueueRef queue : queues) AudioQueueDispose(queue, true);
    AudioQueueServerTeardown();
    return 0;
  });
}
BENCHMARK(Queues)->UseManualTime()->Unit(benchmark::kMillisecond);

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

/// From the end of the cycle in which a buffer was played to the application's callback: the median, and what one of a
/// thousand takes longer.
void Callback(benchmark::State& state) {
  struct Measurement {
    std::atomic<Float64> endOfCycle{0};
    std::mutex lock;
    std::vector<Float64> delays;
  } measurement;
  TestDevice device("Callback");
  AudioQueueServerInit(nullptr, nullptr);
  const OutputTap tap{[](AudioDeviceID, const AudioTimeStamp*, const AudioBufferList*, const AudioTimeStamp*,
                         AudioBufferList*, const AudioTimeStamp*, void* self) {
                        static_cast<Measurement*>(self)->endOfCycle = Seconds(CLOCK_MONOTONIC);
                        return OSStatus{0};
                      },
                      &measurement};
  SetHardwareValue(device.ID(), kDevice_AddOutputTap, tap);
  const auto playAgain = [](void* self, AudioQueueRef queue, AudioQueueBufferRef buffer) {
    auto& measured = *static_cast<Measurement*>(self);
    const Float64 delay = Seconds(CLOCK_MONOTONIC) - measured.endOfCycle;
    AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
    const std::lock_guard lock(measured.lock);
    measured.delays.push_back(delay);
  };
  const AudioQueueRef queue = NewQueue("Callback", playAgain, &measurement);
  for (int count = 0; count < 8; ++count) {
    AudioQueueBufferRef buffer = nullptr;
    AudioQueueAllocateBuffer(queue, sizeof(Slice), &buffer);
    buffer->byteSize = buffer->capacity;
    AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
  }
  device.SetClock(TestDevice::Clock::kHost);
  if (AudioQueueStart(queue, nullptr) != 0) state.SkipWithError("no queue");
  for (auto _ : state) {
    std::this_thread::sleep_for(std::chrono::seconds(20));
    const std::lock_guard lock(measurement.lock);
    std::ranges::sort(measurement.delays);
    const size_t count = measurement.delays.size();
    if (count == 0) break;
    state.SetIterationTime(measurement.delays[count / 2]);
    state.counters["99.9% us"] = 1e6 * measurement.delays[count * 999 / 1000];
  }
  AudioQueueDispose(queue, true);
  AudioQueueServerTeardown();
  SetHardwareValue(device.ID(), kDevice_RemoveOutputTap, tap);
}
BENCHMARK(Callback)->UseManualTime()->Iterations(1)->Unit(benchmark::kMicrosecond);

}  // namespace
