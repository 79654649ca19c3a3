#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <random>
#include <thread>

#include "SineBank.h"
#include "Sonorix/AUSampler.h"
#include "support/Files.h"
#include "support/RealTime.h"
#include "support/Units.h"
#include "utility/HvQLCollections.h"

using testing::ElementsAre;

namespace {

constexpr Float64 kRate = 44100;
constexpr Float32 kFullLevel = 0.4183f;  // of the default instrument at the highest velocity

using Signal = std::vector<Float32>;

Float32 Peak(std::span<const Float32> signal) {
  Float32 peak = 0;
  for (const Float32 sample : signal) peak = std::max(peak, std::abs(sample));
  return peak;
}

Float64 Decibels(Float64 ratio) { return 20 * std::log10(ratio); }

/// Of a sine, by the time between the first and the last rise through 0.
Float64 Frequency(std::span<const Float32> signal) {
  Float64 first = -1, last = -1;
  int periods = -1;
  for (size_t i = 1; i < signal.size(); ++i) {
    if (signal[i - 1] >= 0 || signal[i] < 0) continue;
    last = i - signal[i] / (signal[i] - signal[i - 1]);
    if (periods++ < 0) first = last;
  }
  return periods * kRate / (last - first);
}

Float64 Cents(Float64 frequency, Float64 reference) { return 1200 * std::log2(frequency / reference); }

class SamplerTest : public testing::Test {
 protected:
  SamplerTest() { EXPECT_EQ(AudioUnitInitialize(mUnit), 0); }

  static Unit Open() { return OpenBuiltInUnit(kComponentType_MusicDevice, kUnitSubtype_Sampler); }

  /// The left channel.
  Signal Render(UInt32 frames, UInt32 slice = 512) { return Render(mUnit, frames, slice); }
  Signal Render(AudioUnit unit, UInt32 frames, UInt32 slice = 512) {
    Signal signal;
    while (signal.size() < frames) {
      ChannelSamples samples(2, slice);
      AudioBufferList& data = samples.Prepare();
      const AudioTimeStamp time = SampleTime(mTime);
      {
        const RealTime realTime;
        EXPECT_EQ(AudioUnitRender(unit, nullptr, &time, 0, slice, &data), 0);
      }
      mTime += slice;
      signal.insert(signal.end(), samples[0].begin(), samples[0].end());
      mRight = std::move(samples[1]);
    }
    signal.resize(frames);
    return signal;
  }
  void Send(UInt32 status, UInt32 data1, UInt32 data2, UInt32 offset = 0) {
    EXPECT_EQ(MusicDeviceMIDIEvent(mUnit, status, data1, data2, offset), 0);
  }
  void Controller(UInt32 number, UInt32 value) { Send(0xB0, number, value); }
  void Silence() {
    Controller(120, 0);
    Render(1024);
  }
  UInt32 SoundingNotes() { return mUnit.Get<UInt32>(kSamplerProperty_SoundingNotes); }

  const Unit mUnit = Open();
  Float64 mTime = 0;
  Signal mRight;  // of the last slice
};

TEST_F(SamplerTest, AFreshUnitPlaysASine) {
  EXPECT_EQ(Peak(Render(512)), 0);
  EXPECT_EQ(mUnit.Parameter(kSamplerParameter_OutputLevel), -120);
  Send(0x90, 69, 127);
  const Signal signal = Render(2 * 44100);
  EXPECT_NEAR(Frequency(signal), 440.008, 0.01);
  EXPECT_NEAR(Peak(signal), kFullLevel, 0.005 * kFullLevel);
  EXPECT_NEAR(Peak(mRight), kFullLevel, 0.005 * kFullLevel);
  EXPECT_NEAR(mUnit.Parameter(kSamplerParameter_OutputLevel + 1), Decibels(kFullLevel), 0.1);
  // The sample's loop has no seam.
  for (size_t i = 2; i < signal.size(); ++i) ASSERT_LT(std::abs(signal[i] - 2 * signal[i - 1] + signal[i - 2]), 0.002);
}

TEST_F(SamplerTest, VelocitiesAndTheVolumeControllerHaveTheSameCurve) {
  const auto measure = [&](UInt32 velocity, UInt32 volume) {
    Silence();
    Controller(7, volume);
    Send(0x90, 69, velocity);
    return Decibels(Peak(Render(22'050)));
  };
  constexpr Float64 kHighest = -0.136;
  const Float64 loudest = measure(127, 127) - kHighest;
  const struct {
    UInt32 value;
    Float64 decibels;
  } cases[] = {{127, kHighest}, {96, -4.998}, {64, -12.041}, {32, -24.082}};
  for (const auto& [value, decibels] : cases) {
    EXPECT_NEAR(measure(value, 127) - loudest, decibels, 0.02) << "velocity " << value;
    EXPECT_NEAR(measure(127, value) - loudest, decibels, 0.02) << "volume " << value;
  }
}

TEST_F(SamplerTest, PitchFollowsTheWheelAndTunings) {
  const auto setParameter = [&](UInt32 numberHigh, UInt32 parameter, UInt32 high) {
    Controller(numberHigh, 0);
    Controller(numberHigh - 1, parameter);
    Controller(6, high);
  };
  const auto setRegistered = [&](UInt32 parameter, UInt32 high) { setParameter(101, parameter, high); };
  const struct {
    const char* name;
    std::function<void()> change;
    Float64 cents;
  } cases[] = {
      {"wheel down", [&] { Send(0xE0, 0, 0); }, -200.0},
      {"wheel up", [&] { Send(0xE0, 127, 127); }, 199.98},
      {"an octave of range", [&] { setRegistered(0, 12), Send(0xE0, 0, 0); }, -1200.0},
      {"a parameter that is not registered", [&] { setParameter(99, 0, 64); }, -1200.0},
      {"the registered one again", [&] { Controller(101, 0), Controller(6, 7); }, -700.0},
      {"fine tuning", [&] { setRegistered(1, 96), Send(0xE0, 0, 64); }, 50.0},
      {"the unit's tuning",
       [&] {
         AudioUnitSetParameter(mUnit, kSamplerParameter_CoarseTuning, kUnitScope_Global, 0, 7.9f, 0);
         AudioUnitSetParameter(mUnit, kSamplerParameter_FineTuning, kUnitScope_Global, 0, -25, 0);
       },
       50 + 700 - 25},
      {"a message as a parameter", [&] { AudioUnitSetParameter(mUnit, 0xE0, kUnitScope_Group, 0, 0, 0); },
       50 + 700 - 25 - 700},
  };
  Send(0x90, 69, 127);
  const Float64 reference = Frequency(Render(44100));
  for (const auto& test : cases) {
    test.change();
    Render(512);
    EXPECT_NEAR(Cents(Frequency(Render(44100)), reference), test.cents, 0.02) << test.name;
  }
}

TEST_F(SamplerTest, OneChannelHasTheSoundOfBothSides) {
  const Unit mono = Open();
  auto format = mono.Get<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, kUnitScope_Output);
  format.channelsPerFrame = 1;
  ASSERT_EQ(mono.Set(kUnitProperty_StreamFormat, format, kUnitScope_Output), 0);
  ASSERT_EQ(AudioUnitInitialize(mono), 0);
  ChannelSamples samples(1, 512);
  for (const UInt32 pan : {0, 64, 127}) {
    EXPECT_EQ(MusicDeviceMIDIEvent(mono, 0xB0, 10, pan, 0), 0);
    EXPECT_EQ(MusicDeviceMIDIEvent(mono, 0x90, 69, 127, 0), 0);
    const AudioTimeStamp time = SampleTime(0);
    EXPECT_EQ(AudioUnitRender(mono, nullptr, &time, 0, 512, &samples.Prepare()), 0);
    EXPECT_NEAR(Peak(samples[0]), kFullLevel, 0.005 * kFullLevel) << pan;
    EXPECT_EQ(AudioUnitReset(mono, kUnitScope_Global, 0), 0);
  }
}

TEST_F(SamplerTest, ABankNoteFadesAfterItsKey) {
  const TemporaryFolder folder;
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(WriteSineBank(folder).c_str(), false));
  Send(0x90, 50, 127);
  Render(512);
  EXPECT_EQ(mUnit.Set(kSamplerProperty_BankPreset, AUSamplerBankPreset{url, 0x79, 0, 0}), 0);
  Render(512);
  EXPECT_EQ(Peak(Render(512)), 0);  // the old instrument's note has faded

  Send(0x90, 69, 127);
  const Signal held = Render(44'544);
  EXPECT_NEAR(Frequency(held), 441, 0.01);
  Send(0x80, 69, 0);
  const Signal released = Render(44'544, 64);
  const auto levelAt = [&](UInt32 frame) {
    return Decibels(Peak(std::span(released).subspan(frame - 50, 100)) / Peak(held));
  };
  EXPECT_NEAR(levelAt(11'025), -24, 0.5);
  EXPECT_NEAR(levelAt(22'050), -48, 0.5);
  EXPECT_EQ(SoundingNotes(), 0u);
}

/// Longer than what is in memory, so that it comes from the disk.
TEST_F(SamplerTest, LongFilesPlayWithoutAGap) {
  const TemporaryFolder folder;
  RunTool("sox -n -r 44100 -b 16 -c 2 " + folder / "long.wav" + " synth 60 sine 440 vol 0.9");
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath((folder / "long.wav").c_str(), false));
  HvQLArray urls;
  urls.AppendQLType(url);
  EXPECT_EQ(mUnit.Set(kSamplerProperty_SampleFiles, urls.Get()), 0);
  Send(0x90, 60, 127);
  const Signal signal = Render(60 * 44'100 - 1000);
  EXPECT_NEAR(Frequency(signal), 440, 0.001);
  const Float32 level = Peak(signal);
  for (size_t i = 441; i + 441 < signal.size(); i += 441) {
    ASSERT_GT(Peak(std::span(signal).subspan(i, 441)), 0.99 * level) << "frame " << i;
  }
  Render(4096);
  EXPECT_EQ(SoundingNotes(), 0u);  // the file has ended
}

TEST_F(SamplerTest, StatesBringTheSameSamplesBack) {
  const auto play = [&](AudioUnit unit) {
    EXPECT_EQ(MusicDeviceMIDIEvent(unit, 0x90, 60, 100, 0), 0);
    return Render(unit, 20'000);
  };
  const AUSamplerRange keys{0, 96};
  EXPECT_EQ(mUnit.Set(kSamplerProperty_KeyRange, keys, kSamplerScope_Layer), 0);
  EXPECT_EQ(mUnit.Set(kSamplerProperty_ReleaseTime, 0.5f, kSamplerScope_LayerItem, kSamplerItem_Envelope), 0);
  const Signal first = play(mUnit);

  const Unit other = Open();
  const auto state = mUnit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
  EXPECT_EQ(other.Set(kUnitProperty_ClassInfo, state), 0);
  QLRelease(state);
  ASSERT_EQ(AudioUnitInitialize(other), 0);
  EXPECT_EQ(play(other), first);

  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(AudioUnitUninitialize(mUnit), 0);
    ASSERT_EQ(AudioUnitInitialize(mUnit), 0);
    EXPECT_EQ(play(mUnit), first);
  }
}

TEST_F(SamplerTest, StopsGiveAllVoicesBack) {
  Signal first;
  for (int i = 0; i < 200; ++i) {
    Controller(1, 127);  // the notes tremble
    for (UInt32 key = 60; key < 64; ++key) Send(0x90, key, 100);
    const Signal signal = Render(1024);
    if (i == 0) first = signal;
    ASSERT_EQ(signal, first) << i;
    EXPECT_EQ(SoundingNotes(), 4u);
    ASSERT_EQ(AudioUnitReset(mUnit, kUnitScope_Global, 0), 0);
    EXPECT_EQ(SoundingNotes(), 0u);
  }
}

TEST_F(SamplerTest, NotesMakeRoomForOthers) {
  struct Case {
    const char* name;
    std::function<void()> prepare;
    std::vector<std::vector<UInt32>> chords;
    std::vector<UInt32> sounding;
  };
  const auto setZone = [&](UInt32 property, UInt32 value, UInt32 zone = 0) {
    EXPECT_EQ(mUnit.Set(property, value, kSamplerScope_LayerItem, kSamplerItem_Zone + zone), 0);
  };
  const auto setLayer = [&](UInt32 property, UInt32 value) {
    EXPECT_EQ(mUnit.Set(property, value, kSamplerScope_Layer), 0);
  };
  const Case cases[] = {
      {"the same key", [] {}, {{60}, {62}, {60}}, {60, 62}},
      {"as many as the unit may have",
       [&] { EXPECT_EQ(mUnit.Set(kSamplerProperty_VoiceCount, 3u), 0); },
       {{60, 61, 62}, {63, 64, 65}},
       {63, 64, 65}},
      {"as many as the layer may have",
       [&] {
         EXPECT_EQ(mUnit.Set(kSamplerProperty_VoiceCount, 32u), 0);
         setLayer(kSamplerProperty_VoiceCount, 2);
       },
       {{60}, {61}, {62}},
       {61, 62}},
      {"an exclusive group",
       [&] {
         setLayer(kSamplerProperty_VoiceCount, kSampler_Unset);
         setZone(kSamplerProperty_KeyGroup, 5);
       },
       {{60}, {61}},
       {61}},
  };
  for (const auto& [name, prepare, chords, sounding] : cases) {
    Silence();
    prepare();
    for (const auto& chord : chords) {
      for (const UInt32 key : chord) Send(0x90, key, 100);
      Render(1024);
    }
    const auto velocities = mUnit.Get<std::array<UInt32, 128>>(kSamplerProperty_KeyVelocities);
    std::vector<UInt32> found;
    for (UInt32 key = 0; key < 128; ++key) {
      if (velocities[key] != 0) found.push_back(key);
    }
    EXPECT_EQ(found, sounding) << name;
    EXPECT_EQ(SoundingNotes(), sounding.size()) << name;
  }
}

TEST_F(SamplerTest, NotesThatStartTogetherTakeOnlyTheVoicesTheyNeed) {
  constexpr UInt32 kZones = 8, kMostVoices = 120;
  for (UInt32 i = 1; i < kZones; ++i) {
    AUSamplerNewElement zone{};
    zone.from.sample = kSampler_DefaultSample;
    ASSERT_EQ(mUnit.Set(kSamplerProperty_AddZone, zone, kSamplerScope_Layer), 0);
  }
  for (UInt32 key = 40; key < 72; ++key) Send(0x90, key, 100);
  Render(1024);
  EXPECT_EQ(SoundingNotes(), kMostVoices / kZones);
}

/// However long the slice is.
TEST_F(SamplerTest, AKeyStruckAgainLeavesNoGap) {
  Send(0x90, 69, 127);
  Render(1024, 1024);
  Send(0x90, 69, 127, 700);
  const Signal signal = Render(1024, 1024);
  for (size_t i = 0; i + 100 < signal.size(); i += 50) EXPECT_GT(Peak(std::span(signal).subspan(i, 100)), 0.2f) << i;
}

TEST_F(SamplerTest, KeysGateNotesAsTheLayerSays) {
  const struct {
    UInt32 gate;
    bool soundsBefore, soundsAfter;  // the key is released
  } cases[] = {{kSamplerGate_UntilRelease, true, false},
               {kSamplerGate_Always, true, true},
               {kSamplerGate_FromRelease, false, true}};
  for (const auto& [gate, soundsBefore, soundsAfter] : cases) {
    EXPECT_EQ(mUnit.Set(kSamplerProperty_GateMode, gate, kSamplerScope_Layer), 0);
    Send(0x90, 69, 127);
    EXPECT_EQ(Peak(Render(1024)) > 0.1f, soundsBefore) << gate;
    Send(0x80, 69, 0, 256);
    const Signal released = Render(512);
    EXPECT_EQ(Peak(std::span(released).first(256)) > 0.1f, soundsBefore) << gate;
    EXPECT_EQ(Peak(std::span(released).subspan(320)) > 0.1f, soundsAfter) << gate;
    Silence();
    EXPECT_EQ(SoundingNotes(), 0u) << gate;
  }
}

TEST_F(SamplerTest, BriefNotesAreHeardForTenMilliseconds) {
  constexpr UInt32 kShortest = 441;
  const auto play = [&](UInt32 start, UInt32 frames) {
    Send(0x90, 69, 127, start);
    Send(0x80, 69, 0, start + frames);
    return Render(2048, 1024);
  };
  const Signal expected = play(0, kShortest);
  EXPECT_GT(Peak(expected), 0.3f);
  for (const UInt32 frames : {0, 1, 440}) EXPECT_EQ(play(0, frames), expected) << frames;
  EXPECT_NE(play(0, kShortest + 1), expected);
  const Signal late = play(1000, 10);  // over the end of the slice
  EXPECT_GT(Peak(std::span(late).subspan(1000 + kShortest - 110, 110)), 0.3f);
  EXPECT_EQ(SoundingNotes(), 0u);
}

TEST_F(SamplerTest, LoopsCanEndWithTheKey) {
  constexpr UInt32 kSampleFrames = 12'000;
  const auto setItem = [&](UInt32 item, UInt32 property, auto value) {
    EXPECT_EQ(mUnit.Set(property, value, kSamplerScope_LayerItem, item), 0);
  };
  setItem(kSamplerItem_Zone, kSamplerProperty_LoopingMode, UInt32{kSamplerLooping_UntilRelease});
  setItem(kSamplerItem_Envelope, kSamplerProperty_ReleaseTime, 60.0f);
  Send(0x90, 69, 127);
  Render(3 * kSampleFrames);
  EXPECT_GT(Peak(Render(512)), 0.1f);
  Send(0x80, 69, 0);
  Render(kSampleFrames / 2);
  EXPECT_GT(Peak(Render(512)), 0.1f);
  Render(kSampleFrames);
  EXPECT_EQ(SoundingNotes(), 0u);
}

TEST_F(SamplerTest, SoundingNotesFollowChanges) {
  const auto setItem = [&](UInt32 item, UInt32 property, auto value) {
    EXPECT_EQ(mUnit.Set(property, value, kSamplerScope_LayerItem, item), 0);
    Render(512);
    return Render(22'050);
  };
  Send(0x90, 69, 127);
  const Signal before = Render(22'050);
  Signal signal = setItem(kSamplerItem_Zone, kSamplerProperty_Gain, -6.0f);
  EXPECT_NEAR(Decibels(Peak(signal) / Peak(before)), -6, 0.01);
  signal = setItem(kSamplerItem_Zone, kSamplerProperty_CoarseTune, SInt32{12});
  EXPECT_NEAR(Cents(Frequency(signal), Frequency(before)), 1200, 0.1);
  // The connection from the volume controller: 4.3 dB louder without it.
  signal = setItem(kSamplerItem_Connection + 2, kSamplerProperty_Enabled, 0u);
  EXPECT_NEAR(Decibels(Peak(signal) / Peak(before)), -6 + 4.288, 0.01);
  EXPECT_EQ(mUnit.Set(kUnitProperty_SampleRate, 88200.0, kUnitScope_Output), 0);
  Render(512);
  EXPECT_NEAR(Cents(Frequency(Render(44'100)), Frequency(before)), 0, 0.1);  // of twice the rate
  signal = setItem(kSamplerItem_Zone, kSamplerProperty_Enabled, 0u);
  EXPECT_EQ(Peak(signal), 0);
}

/// A soft note does not become a loud one on its way out.
TEST_F(SamplerTest, NotesFadeAsTheyAreWhenTheirSoundGoes) {
  const QLRef state = QLRef::Adopt(mUnit.Get<QLTypeRef>(kUnitProperty_ClassInfo));
  const std::function<OSStatus(const Unit&)> changes[] = {
      [&](const Unit& unit) { return unit.Set(kSamplerProperty_Enabled, 0u, kSamplerScope_Layer); },
      [&](const Unit& unit) { return unit.Set(kSamplerProperty_Remove, 0u, kSamplerScope_Instrument); },
      [&](const Unit& unit) { return unit.Set(kUnitProperty_ClassInfo, state.Get()); }};
  for (const auto& change : changes) {
    SCOPED_TRACE(&change - changes);
    const Unit unit = Open();
    ASSERT_EQ(AudioUnitInitialize(unit), 0);
    Render(unit, 512);
    ASSERT_EQ(MusicDeviceMIDIEvent(unit, 0x90, 69, 10, 0), 0);
    const Float32 level = Peak(Render(unit, 5120));
    ASSERT_EQ(change(unit), 0);
    EXPECT_LE(Peak(Render(unit, 5120)), 1.01f * level);
    EXPECT_EQ(Peak(Render(unit, 512)), 0);
  }
}

/// A music player starts it at the beginning of the first render.
TEST_F(SamplerTest, TheFirstNoteSoundsAsAnyOther) {
  const auto play = [](void* unit, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) -> OSStatus {
    return *flags & kRenderAction_PreRender ? MusicDeviceMIDIEvent(static_cast<AudioUnit>(unit), 0x90, 69, 127, 0) : 0;
  };
  ASSERT_EQ(AudioUnitAddRenderNotify(mUnit, play, mUnit), 0);
  const Signal first = Render(512);
  const Unit other = Open();
  ASSERT_EQ(AudioUnitInitialize(other), 0);
  Render(other, 512);
  ASSERT_EQ(AudioUnitAddRenderNotify(other, play, other), 0);
  EXPECT_EQ(Render(other, 512), first);
}

TEST_F(SamplerTest, ControllersCanBeSetAfterTheirReset) {
  Render(512);
  std::thread([&] {
    Controller(121, 0);
    Controller(7, 40);
    Send(0x90, 69, 127);
  }).join();
  EXPECT_LT(Peak(Render(5120)), kFullLevel / 4);
}

/// Presets come from anywhere.
TEST_F(SamplerTest, HugeScalesAreHarmless) {
  EXPECT_EQ(mUnit.Set(kSamplerProperty_Enabled, 1u, kSamplerScope_LayerItem, kSamplerItem_Filter), 0);
  const UInt32 destinations[] = {kSamplerItem_Filter | kSamplerDestination_Cutoff,
                                 kSamplerItem_Filter | kSamplerDestination_Resonance,
                                 kSamplerItem_LFO | kSamplerDestination_Rate,
                                 kSamplerItem_LFO | kSamplerDestination_Delay,
                                 kSamplerItem_Envelope | kSamplerDestination_AttackTime,
                                 kSamplerItem_Envelope | kSamplerDestination_SustainLevel,
                                 kSamplerItem_Oscillator | kSamplerDestination_SampleStart,
                                 kSamplerItem_Oscillator | kSamplerDestination_Pitch,
                                 kSamplerItem_Amplifier | kSamplerDestination_Pan,
                                 kSamplerItem_Amplifier | kSamplerDestination_Gain};
  for (const UInt32 destination : destinations) {
    for (const Float32 scale : {3e38f, 3e38f, -3e38f, -3e38f}) {
      const AUSamplerConnectionData data{
          kSamplerSource_Velocity, destination, scale, kSamplerTransform_Linear, 0, 0, 0};
      const AUSamplerNewElement connection{.from = {.connection = &data}, .identifier = 0};
      ASSERT_EQ(mUnit.Set(kSamplerProperty_AddConnection, connection, kSamplerScope_Layer), 0);
    }
    Send(0x90, 69, 127);
    for (const Float32 sample : Render(2048)) ASSERT_LE(std::abs(sample), 2) << std::hex << destination;
    Silence();
  }
}

/// As a sequence does when it comes to a preset.
TEST_F(SamplerTest, StatesCanBeRestoredInsideARender) {
  const Unit other = Open();
  EXPECT_EQ(other.Set(kSamplerProperty_Gain, -20.0f), 0);
  EXPECT_EQ(other.Set(kSamplerProperty_CoarseTune, SInt32{12}, kSamplerScope_Instrument), 0);
  struct Preset {
    QLPropertyListRef state;
    int renders = 0;
    static OSStatus Restore(void* self, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) {
      auto& preset = *static_cast<Preset*>(self);
      const bool isBefore = *flags & kRenderAction_PreRender;
      return isBefore && preset.renders++ == 0 ? preset.unit->Set(kUnitProperty_ClassInfo, preset.state) : 0;
    }
    const Unit* unit;
  } preset{other.Get<QLPropertyListRef>(kUnitProperty_ClassInfo), 0, &mUnit};
  ASSERT_EQ(AudioUnitAddRenderNotify(mUnit, Preset::Restore, &preset), 0);
  for (int tries = 0; mUnit.Get<SInt32>(kSamplerProperty_CoarseTune, kSamplerScope_Instrument) != 12; ++tries) {
    ASSERT_LT(tries, 10'000);
    Render(512);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_EQ(AudioUnitRemoveRenderNotify(mUnit, Preset::Restore, &preset), 0);
  // A unit that goes at once waits for what it was asked.
  preset.renders = 0;
  const Unit brief = Open();
  preset.unit = &brief;
  ASSERT_EQ(AudioUnitInitialize(brief), 0);
  ASSERT_EQ(AudioUnitAddRenderNotify(brief, Preset::Restore, &preset), 0);
  Render(brief, 512);
  QLRelease(preset.state);
}

TEST_F(SamplerTest, SaysWhatIsWrongWithABank) {
  const TemporaryFolder folder;
  const Bytes wave = Form("WAVE", {});
  WriteWholeFile(folder / "wave.sf2", wave);
  WriteWholeFile(folder / "wave.dls", wave);
  WriteWholeFile(folder / "wave.wav", wave);
  constexpr struct {
    const char* name;
    OSStatus status;
  } kCases[] = {{"missing.sf2", kFileError_FileNotFound},
                {"wave.sf2", kUnitError_InvalidFile},
                {"wave.dls", kUnitError_InvalidFile},
                {"wave.wav", kUnitError_InvalidFile}};
  for (const auto& [name, status] : kCases) {
    const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath((folder / name).c_str(), false));
    EXPECT_EQ(mUnit.Set(kSamplerProperty_BankPreset, AUSamplerBankPreset{url, 0x79, 0, 0}), status) << name;
  }
}

TEST_F(SamplerTest, PresetFilesAndTheirFailures) {
  const TemporaryFolder folder;
  const auto load = [&](const std::string& file) {
    const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(file.c_str(), false));
    return mUnit.Set<QLURLRef>(kSamplerProperty_PresetFile, url);
  };
  EXPECT_EQ(mUnit.Set(kSamplerProperty_CoarseTune, SInt32{12}, kSamplerScope_Instrument), 0);
  const auto state = mUnit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
  const QLRef data = QLRef::Adopt(QLPropertyListCreateData(state, kQLPropertyList_XML, 0));
  QLRelease(state);
  const Bytes file(QLDataGetBytePtr(data), QLDataGetBytePtr(data) + QLDataGetLength(data));
  WriteWholeFile(folder / "good", file);
  const std::string text(file.begin(), file.end());
  const size_t subtype = text.find(std::to_string(kUnitSubtype_Sampler));
  ASSERT_NE(subtype, std::string::npos);
  WriteWholeFile(folder / "other", Text(std::string(text).replace(subtype, 4, "1111")));

  EXPECT_EQ(mUnit.Set(kSamplerProperty_CoarseTune, SInt32{0}, kSamplerScope_Instrument), 0);
  EXPECT_EQ(load(folder / "missing"), kUnitError_InvalidFile);
  EXPECT_EQ(load(folder / "other"), kUnitError_InvalidPropertyValue);
  EXPECT_EQ(mUnit.Get<SInt32>(kSamplerProperty_CoarseTune, kSamplerScope_Instrument), 0);
  Send(0x90, 69, 127);
  EXPECT_GT(Peak(Render(1024)), 0.1f);  // the instrument that there was
  EXPECT_EQ(load(folder / "good"), 0);
  EXPECT_EQ(mUnit.Get<SInt32>(kSamplerProperty_CoarseTune, kSamplerScope_Instrument), 12);
}

TEST_F(SamplerTest, PresetsWithOtherNumbersDoNoHarm) {
  const auto state = mUnit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
  const QLRef data = QLRef::Adopt(QLPropertyListCreateData(state, kQLPropertyList_XML, 0));
  QLRelease(state);
  const std::string good(reinterpret_cast<const char*>(QLDataGetBytePtr(data)), QLDataGetLength(data));
  std::mt19937 random(1);
  int played = 0;
  for (int i = 0; i < 1000; ++i) {
    std::string text = good;
    for (int changes = 5; changes > 0;) {
      char& character = text[random() % text.size()];
      if (!std::isdigit(character)) continue;
      character = static_cast<char>('0' + random() % 10);
      --changes;
    }
    const QLRef bytes = QLRef::Adopt(QLDataCreate(text.data(), text.size()));
    const QLRef preset = QLRef::Adopt(QLPropertyListCreateWithData(bytes, 0, nullptr));
    if (!preset || mUnit.Set<QLPropertyListRef>(kUnitProperty_ClassInfo, preset) != 0) continue;
    Send(0x90, 69, 127);
    for (const Float32 sample : Render(1024)) ASSERT_LT(std::abs(sample), 1000);  // four gains of 12 dB add up
    ++played;
  }
  EXPECT_GT(played, 50);
}

TEST_F(SamplerTest, TellsWhatItHas) {
  EXPECT_EQ(mUnit.Get<UInt32>(kSamplerProperty_MaximumNotes), 32u);
  const auto infoOf = [&](UInt32 parameter) {
    const auto info = mUnit.Get<AudioUnitParameterInfo>(kUnitProperty_ParameterInfo, kUnitScope_Global, parameter);
    const std::string name = HvQLString::GetText(info.nameString, kQLEncoding_UTF8);
    if (*info.name) {
      EXPECT_EQ(info.name, name);
    }
    if (info.flags & kParameterFlag_ReleaseName) QLRelease(info.nameString);
    return name;
  };
  const auto list = Open().Get<std::array<UInt32, 14>>(kUnitProperty_ParameterList);  // also before it is initialized
  EXPECT_EQ(list.back(), kSamplerParameter_OutputLevel + 1u);
  EXPECT_EQ(infoOf(kSamplerParameter_OutputLevel + 1), "Output Amp 1");
  EXPECT_EQ(infoOf(kSamplerParameter_Performance), "Performance Parameter 01");

  const AUSamplerParameterMapping mapping{kSamplerParameter_Performance,
                                          kSamplerItem_Amplifier | kSamplerDestination_Gain, -20, 0, nullptr};
  EXPECT_EQ(mUnit.Set(kSamplerProperty_AddParameterMap, mapping), 0);
  EXPECT_EQ(infoOf(kSamplerParameter_Performance), "Lyr 0  0 Volume");
  Send(0x90, 69, 127);
  const Float32 full = Peak(Render(1024));
  EXPECT_EQ(AudioUnitSetParameter(mUnit, kSamplerParameter_Performance, kUnitScope_Global, 0, 0.5f, 0), 0);
  Render(512);
  EXPECT_NEAR(Decibels(Peak(Render(1024)) / full), -10, 0.01);

  const struct {
    UInt32 property, scope, element;
    OSStatus status;
  } refused[] = {
      {kSamplerProperty_SoundingNotes, kUnitScope_Global, 0, kUnitError_PropertyNotWritable},
      {kSamplerProperty_Gain, kUnitScope_Global, 1, kUnitError_InvalidElement},
      {kSamplerProperty_Gain, kSamplerScope_Instrument, 1, kUnitError_InvalidElement},
      {kSamplerProperty_Gain, kSamplerScope_Layer, 1, kUnitError_InvalidElement},
      {kSamplerProperty_Cutoff, kSamplerScope_LayerItem, kSamplerItem_Envelope, kUnitError_InvalidProperty},
  };
  for (const auto& [property, scope, element, status] : refused) {
    EXPECT_EQ(mUnit.Set(property, 0u, scope, element), status) << property;
  }
  EXPECT_EQ(mUnit.Set(kSamplerProperty_Gain, UInt8{0}), kUnitError_InvalidPropertyValue);
}

}  // namespace
