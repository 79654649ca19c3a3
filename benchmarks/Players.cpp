#include <benchmark/benchmark.h>
#include <samplerate.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <thread>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioUnit.h"
#include "platform/runtime/QLRef.h"
#include "utility/HvBufferList.h"

// Units that play: varispeed beside another library's resampler of the same quality, in stereo and blocks of 512
// frames; and many files at once, as long as they last.

namespace {

constexpr UInt32 kBlockFrames = 512;
constexpr Float64 kSampleRate = 44100;

AudioUnit OpenUnit(OSType type, OSType subtype) {
  const AudioComponentDescription description{type, subtype, kComponentManufacturer_Quorvel, 0, 0};
  AudioUnit unit = nullptr;
  AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &description), &unit);
  return unit;
}

template <class Value>
OSStatus Set(AudioUnit unit, UInt32 property, const Value& value, UInt32 scope = kUnitScope_Global) {
  return AudioUnitSetProperty(unit, property, scope, 0, &value, sizeof value);
}

/// Stereo in two buffers.
struct Block {
  Float32 samples[2][kBlockFrames];
  BufferListStorage storage{2};

  OSStatus Render(AudioUnit unit, Float64 time) {
    for (UInt32 i : {0, 1}) storage[i] = {1, sizeof samples[i], samples[i]};
    AudioTimeStamp stamp{};
    stamp.sampleTime = time;
    stamp.flags = kAudioTimeStamp_SampleTimeValid;
    return AudioUnitRender(unit, nullptr, &stamp, 0, kBlockFrames, &storage.List());
  }
};

/// The argument is the speed in percent.
void Varispeed(benchmark::State& state) {
  const AudioUnit unit = OpenUnit(kComponentType_FormatConverterUnit, kUnitSubtype_Varispeed);
  const auto source = [](void*, UInt32*, const AudioTimeStamp* time, UInt32, UInt32 frames,
                         AudioBufferList* data) -> OSStatus {
    const auto start = static_cast<UInt64>(time->sampleTime);
    for (AudioBuffer& buffer : Buffers(*data)) {
      for (UInt32 i = 0; i < frames; ++i) static_cast<Float32*>(buffer.data)[i] = 0.01f * ((start + i) % 100);
    }
    return 0;
  };
  Set(unit, kUnitProperty_RenderCallback, AURenderCallbackRecord{source, nullptr}, kUnitScope_Input);
  AudioUnitSetParameter(unit, kVarispeedParameter_PlaybackRate, kUnitScope_Global, 0, state.range(0) / 100.0f, 0);
  if (AudioUnitInitialize(unit) != 0) return state.SkipWithError("no unit");
  Block block;
  Float64 time = 0;
  for (auto _ : state) {
    if (block.Render(unit, time) != 0) return state.SkipWithError("no sound");
    time += kBlockFrames;
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kBlockFrames);
  AudioComponentInstanceDispose(unit);
}
BENCHMARK(Varispeed)->Arg(80)->Arg(137)->Arg(200);

void SamplerateFastestSinc(benchmark::State& state) {
  struct Source {
    UInt64 frame = 0;
    Float32 samples[2 * kBlockFrames];
  } source;
  const auto read = [](void* client, Float32** data) -> long {
    auto& from = *static_cast<Source*>(client);
    for (UInt32 i = 0; i < kBlockFrames; ++i, ++from.frame) {
      from.samples[2 * i] = from.samples[2 * i + 1] = 0.01f * (from.frame % 100);
    }
    *data = from.samples;
    return kBlockFrames;
  };
  int error;
  SRC_STATE* const resampler = src_callback_new(read, SRC_SINC_FASTEST, 2, &error, &source);
  Float32 output[2 * kBlockFrames];
  for (auto _ : state) {
    src_callback_read(resampler, 100.0 / state.range(0), kBlockFrames, output);
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kBlockFrames);
  src_delete(resampler);
}
BENCHMARK(SamplerateFastestSinc)->Arg(80)->Arg(137)->Arg(200);

/// The argument is the number of players, each with a file of a minute. "late" should be 0.
void FilesAtOnce(benchmark::State& state) {
  constexpr UInt32 kFrames = 60 * 44100;
  const std::string path = std::filesystem::temp_directory_path() / ("players" + std::to_string(getpid()) + ".wav");
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false));
  const AudioStreamBasicDescription format{
      kSampleRate, kFormatID_LinearPCM, kStreamFormat_SignedInteger | kStreamFormat_Packed, 4, 1, 4, 2, 16, 0};
  AudioFileID file;
  if (AudioFileCreateWithURL(url, kFileType_WAVE, &format, kNewFile_EraseExisting, &file) != 0) {
    return state.SkipWithError("no file");
  }
  const std::vector<SInt16> samples(2 * kFrames, 1000);
  UInt32 packets = kFrames;
  AudioFileWritePackets(file, false, 4 * kFrames, nullptr, 0, &packets, samples.data());
  AudioFileClose(file);

  std::atomic<int> late{0};
  for (auto _ : state) {
    std::vector<AudioFileID> files(state.range(0));
    std::vector<AudioUnit> units;
    for (AudioFileID& each : files) {
      AudioFileOpenURL(url, kFilePermission_Read, 0, &each);
      const AudioUnit unit = units.emplace_back(OpenUnit(kComponentType_GeneratorUnit, kUnitSubtype_AudioFilePlayer));
      Set(unit, kUnitProperty_FilesToPlay, each);
      AudioUnitInitialize(unit);
      ScheduledAudioFileRegion region{};
      region.timeStamp.flags = kAudioTimeStamp_SampleTimeValid;
      region.completion = [](void* count, ScheduledAudioFileRegion*, OSStatus status) {
        *static_cast<std::atomic<int>*>(count) += status != 0;
      };
      region.completionClientData = &late;
      region.file = each;
      region.framesToPlay = UINT32_MAX;
      Set(unit, kUnitProperty_FileRegion, region);
      Set<UInt32>(unit, kUnitProperty_FramesReadAhead, 0);
      AudioTimeStamp start{};
      start.flags = kAudioTimeStamp_SampleTimeValid;
      Set(unit, kUnitProperty_StartTime, start);
    }
    Block block;
    const auto start = std::chrono::steady_clock::now();
    for (UInt32 time = 0; time < kFrames + kBlockFrames; time += kBlockFrames) {
      for (const AudioUnit unit : units) block.Render(unit, time);
      std::this_thread::sleep_until(start + std::chrono::duration<double>(time / kSampleRate));
    }
    for (const AudioUnit unit : units) AudioComponentInstanceDispose(unit);
    for (const AudioFileID each : files) AudioFileClose(each);
  }
  state.counters["late"] = late.load();
  std::filesystem::remove(path);
}
BENCHMARK(FilesAtOnce)->Arg(50)->Iterations(1)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
