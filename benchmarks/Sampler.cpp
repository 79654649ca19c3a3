// Three minutes of General MIDI through a large bank, rendered as fast as it goes: by a graph with a sampler for each
// channel, and by fluidsynth -F. Then opening the bank for one preset. Then the slices of one sampler while 120 zones
// sound: the slow ones count, but not the one in a hundred that the machine holds up.

#include <benchmark/benchmark.h>
#include <fluidsynth.h>
#include <sys/resource.h>
#include <time.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <stdexcept>
#include <thread>

#include "Quillon/Quillon.h"
#include "Sonorix/AUGraph.h"
#include "Sonorix/AUSampler.h"
#include "Sonorix/MusicPlayer.h"
#include "platform/runtime/QLRef.h"
#include "tests/support/Files.h"
#include "tests/support/Units.h"

namespace {

constexpr const char* kBank = "/usr/share/sounds/sf2/FluidR3_GM.sf2";
constexpr UInt32 kRate = 44100;
constexpr UInt32 kSeconds = 180;
constexpr UInt8 kDrums = 9;

void Check(OSStatus status) {
  if (status != 0) throw std::runtime_error("status " + std::to_string(status));
}

QLRef URLOf(const std::string& path) { return QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false)); }

/// Chords of twelve instruments and a drum kit, at two beats a second.
std::vector<UInt8> Song() {
  constexpr UInt8 kPrograms[] = {0, 24, 33, 48, 52, 56, 61, 66, 73, kDrums, 80, 88, 11};
  constexpr UInt8 kChord[] = {48, 55, 60, 64};
  std::vector<UInt8> events;
  const auto add = [&](std::initializer_list<int> bytes) {
    for (const int byte : bytes) events.push_back(static_cast<UInt8>(byte));
  };
  for (int channel = 0; channel < static_cast<int>(std::size(kPrograms)); ++channel) {
    if (channel != kDrums) add({0, 0xC0 | channel, kPrograms[channel]});
  }
  for (UInt32 beat = 0; beat < 2 * kSeconds; ++beat) {
    for (const int on : {1, 0}) {
      bool isFirst = true;
      for (int channel = 0; channel < static_cast<int>(std::size(kPrograms)); ++channel) {
        if ((beat + channel) % 3 == 0) continue;
        for (const UInt8 key : kChord) {
          add({isFirst ? 48 : 0, 0x90 | channel, static_cast<int>(key + beat % 5), on * (60 + channel * 5)});
          isFirst = false;
        }
      }
    }
  }
  add({0, 0xFF, 0x2F, 0});
  const auto length = static_cast<UInt32>(events.size());
  std::vector<UInt8> file = {'M', 'T', 'h', 'd', 0, 0, 0, 6, 0, 0, 0, 1, 0, 96, 'M', 'T', 'r', 'k'};
  for (const int shift : {24, 16, 8, 0}) file.push_back(static_cast<UInt8>(length >> shift));
  file.insert(file.end(), events.begin(), events.end());
  return file;
}

/// A sequence whose tracks play through samplers into a mixer that the caller renders.
class Band {
 public:
  explicit Band(const std::string& song) {
    Check(NewAUGraph(&mGraph));
    const AUNode output = Add(kComponentType_OutputUnit, kUnitSubtype_GenericOutput);
    const AUNode mixer = Add(kComponentType_MixerUnit, kUnitSubtype_MultiChannelMixer);
    Check(AUGraphConnectNodeInput(mGraph, mixer, 0, output, 0));
    Check(AUGraphOpen(mGraph));

    Check(NewMusicSequence(&mSequence));
    Check(MusicSequenceSetAUGraph(mSequence, mGraph));
    Check(MusicSequenceFileLoad(mSequence, URLOf(song), kMusicFile_MIDI, kMusicFileLoad_ChannelsToTracks));
    UInt32 tracks;
    Check(MusicSequenceGetTrackCount(mSequence, &tracks));
    SetValue(UnitOf(mixer), kUnitProperty_ElementCount, kUnitScope_Input, tracks);
    const QLRef bank = URLOf(kBank);
    for (UInt32 i = 0; i < tracks; ++i) {
      MusicTrack track;
      Check(MusicSequenceGetIndTrack(mSequence, i, &track));
      const AUNode sampler = Add(kComponentType_MusicDevice, kUnitSubtype_Sampler);
      Check(AUGraphConnectNodeInput(mGraph, sampler, 0, mixer, i));
      Check(MusicTrackSetDestNode(track, sampler));
      SetValue(UnitOf(sampler), kSamplerProperty_BankPreset, kUnitScope_Global, PresetOf(track, bank));
    }
    mOutput = UnitOf(output);
    Check(AUGraphInitialize(mGraph));
    Check(NewMusicPlayer(&mPlayer));
    Check(MusicPlayerSetSequence(mPlayer, mSequence));
    Check(MusicPlayerPreroll(mPlayer));
  }
  ~Band() {
    MusicPlayerStop(mPlayer);
    DisposeMusicPlayer(mPlayer);
    DisposeMusicSequence(mSequence);
    DisposeAUGraph(mGraph);
  }
  Band(const Band&) = delete;
  Band& operator=(const Band&) = delete;

  /// Returns the loudest sample.
  Float32 Render(UInt32 frames) {
    constexpr UInt32 kSlice = 512;
    std::thread starter([this] { Check(MusicPlayerStart(mPlayer)); });  // returns when the graph renders
    while (!IsRunning()) std::this_thread::yield();
    ChannelSamples samples(2, kSlice);
    Float32 peak = 0;
    for (UInt32 done = 0; done < frames; done += kSlice) {
      AudioTimeStamp time = SampleTime(done);
      time.flags |= kAudioTimeStamp_HostTimeValid;
      time.hostTime = 1 + UInt64{done} * 1'000'000'000 / kRate;
      Check(AudioUnitRender(mOutput, nullptr, &time, 0, kSlice, &samples.Prepare()));
      for (const Float32 sample : samples[0]) {
        peak = std::max(peak, std::abs(static_cast<Float32>(std::bit_cast<SInt32>(sample)) * 0x1p-24f));  // fixed point
      }
    }
    starter.join();
    return peak;
  }

 private:
  AUNode Add(OSType type, OSType subtype) {
    const AudioComponentDescription description{type, subtype, kComponentManufacturer_Quorvel, 0, 0};
    AUNode node;
    Check(AUGraphAddNode(mGraph, &description, &node));
    return node;
  }
  AudioUnit UnitOf(AUNode node) {
    AudioUnit unit;
    Check(AUGraphNodeInfo(mGraph, node, nullptr, &unit));
    return unit;
  }
  bool IsRunning() const {
    UInt32 isRunning = 0, size = sizeof isRunning;
    Check(AudioUnitGetProperty(mOutput, kUnitProperty_IsRunning, kUnitScope_Global, 0, &isRunning, &size));
    return isRunning != 0;
  }
  template <class Value>
  static void SetValue(AudioUnit unit, UInt32 property, UInt32 scope, const Value& value) {
    Check(AudioUnitSetProperty(unit, property, scope, 0, &value, sizeof value));
  }

  /// The track's first program, in the melodic or the percussion bank.
  static AUSamplerBankPreset PresetOf(MusicTrack track, QLURLRef bank) {
    AUSamplerBankPreset preset{bank, 0x79, 0, 0};
    MusicEventIterator events;
    Check(NewMusicEventIterator(track, &events));
    Float64 time;
    UInt32 kind, size;
    const void* data;
    while (MusicEventIteratorGetEventInfo(events, &time, &kind, &data, &size) == 0) {
      if (kind == kMusicEvent_MIDINote && static_cast<const MIDINoteMessage*>(data)->channel == kDrums) {
        preset.bankMSB = 0x78;
        break;
      }
      const auto* const message = static_cast<const MIDIChannelMessage*>(data);
      if (kind == kMusicEvent_MIDIChannel && message->status >> 4 == 0xC) {
        preset.program = message->data1;
        break;
      }
      Check(MusicEventIteratorNextEvent(events));
    }
    Check(DisposeMusicEventIterator(events));
    return preset;
  }

  AUGraph mGraph = nullptr;
  MusicSequence mSequence = nullptr;
  MusicPlayer mPlayer = nullptr;
  AudioUnit mOutput = nullptr;
};

/// Of this process, or of those that it has started.
void TellUsage(benchmark::State& state, int who) {
  rusage usage;
  getrusage(who, &usage);
  state.counters["MB"] = static_cast<Float64>(usage.ru_maxrss) / 1024;
  state.counters["processor seconds"] = static_cast<Float64>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec);
}

void GeneralMIDI_Samplers(benchmark::State& state) {
  const TemporaryFolder folder;
  WriteWholeFile(folder / "song.mid", Song());
  for (auto _ : state) {
    Band band(folder / "song.mid");
    state.counters["peak"] = band.Render(kSeconds * kRate);
  }
  TellUsage(state, RUSAGE_SELF);
}
BENCHMARK(GeneralMIDI_Samplers)->Unit(benchmark::kSecond)->Iterations(1)->UseRealTime();

void GeneralMIDI_FluidSynth(benchmark::State& state) {
  const TemporaryFolder folder;
  WriteWholeFile(folder / "song.mid", Song());
  const std::string command = "fluidsynth -ni -r " + std::to_string(kRate) + " -F " + folder / "song.wav" + " " +
                              kBank + " " + folder / "song.mid" + " >/dev/null 2>&1";
  for (auto _ : state) {
    if (std::system(command.c_str()) != 0) state.SkipWithError("fluidsynth fails");
  }
  TellUsage(state, RUSAGE_CHILDREN);
}
BENCHMARK(GeneralMIDI_FluidSynth)->Unit(benchmark::kSecond)->Iterations(1)->UseRealTime();

void OpenBank(benchmark::State& state) {
  const QLRef bank = URLOf(kBank);
  for (auto _ : state) {
    const Unit unit = OpenBuiltInUnit(kComponentType_MusicDevice, kUnitSubtype_Sampler);
    Check(AudioUnitInitialize(unit));
    Check(unit.Set(kSamplerProperty_BankPreset, AUSamplerBankPreset{bank, 0x79, 0, 0}));
  }
}
BENCHMARK(OpenBank)->Unit(benchmark::kMillisecond)->UseRealTime();

void OpenBankWithFluidSynth(benchmark::State& state) {
  fluid_settings_t* const settings = new_fluid_settings();
  for (auto _ : state) {
    fluid_synth_t* const synth = new_fluid_synth(settings);
    const int bank = fluid_synth_sfload(synth, kBank, true);
    if (fluid_synth_program_select(synth, 0, bank, 0, 0) != FLUID_OK) state.SkipWithError("no preset");
    delete_fluid_synth(synth);
  }
  delete_fluid_settings(settings);
}
BENCHMARK(OpenBankWithFluidSynth)->Unit(benchmark::kMillisecond)->UseRealTime();

/// Without what other programs take of the time.
Float64 ThreadSeconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<Float64>(time.tv_sec) + static_cast<Float64>(time.tv_nsec) * 1e-9;
}

/// 30 notes of four zones each.
void HeldNotes(benchmark::State& state) {
  constexpr UInt32 kSlice = 64;
  const Unit unit = OpenBuiltInUnit(kComponentType_MusicDevice, kUnitSubtype_Sampler);
  Check(AudioUnitInitialize(unit));
  AUSamplerNewElement zone{.from = {.sample = kSampler_DefaultSample}, .identifier = 0};
  for (int i = 0; i < 3; ++i) Check(unit.Set(kSamplerProperty_AddZone, zone, kSamplerScope_Layer));
  for (UInt32 key = 40; key < 70; ++key) Check(MusicDeviceMIDIEvent(unit, 0x90, key, 100, 0));

  ChannelSamples samples(2, kSlice);
  std::vector<Float64> taken;
  for (auto _ : state) {
    const AudioTimeStamp time = SampleTime(static_cast<Float64>(taken.size() * kSlice));
    const Float64 start = ThreadSeconds();
    Check(AudioUnitRender(unit, nullptr, &time, 0, kSlice, &samples.Prepare()));
    taken.push_back(ThreadSeconds() - start);
  }
  constexpr Float64 kSliceSeconds = static_cast<Float64>(kSlice) / kRate;
  state.counters["first slice"] = taken[0] / kSliceSeconds;  // starts the notes
  std::ranges::sort(taken);
  state.counters["slow slice"] = taken[taken.size() * 99 / 100] / kSliceSeconds;
}
BENCHMARK(HeldNotes)->Unit(benchmark::kMicrosecond)->Iterations(20'000);

}  // namespace
