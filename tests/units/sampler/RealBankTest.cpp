#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstring>
#include <fstream>
#include <numbers>

#include "Sonorix/AUSampler.h"
#include "platform/runtime/QLRef.h"
#include "support/Files.h"
#include "support/Units.h"
#include "units/sampler/banks/BankFiles.h"

namespace {

constexpr const char* kBank = "/usr/share/sounds/sf2/TimGM6mb.sf2";
constexpr UInt8 kKey = 60;
constexpr size_t kSampleRate = 44100;
using Signal = std::vector<Float32>;

/// Of the strongest tone near the key's own frequency.
Float64 Pitch(std::span<const Float32> signal) {
  const auto strength = [&](Float64 frequency) {
    const std::complex<Float64> step = std::polar(1.0, -2 * std::numbers::pi * frequency / kSampleRate);
    std::complex<Float64> sum = 0, turn = 1;
    for (size_t i = 0; i < signal.size(); ++i, turn *= step) {
      const Float64 window = 1 - std::cos(2 * std::numbers::pi * static_cast<Float64>(i) / signal.size());
      sum += window * signal[i] * turn;
    }
    return std::abs(sum);
  };
  Float64 best = 261.63;
  for (const Float64 step : {1.0, 0.1, 0.01}) {
    Float64 strongest = 0;
    const Float64 middle = best;
    for (int i = -10; i <= 10; ++i) {
      const Float64 found = strength(middle + i * step);
      if (found > strongest) best = middle + i * step;
      strongest = std::max(strongest, found);
    }
  }
  return best;
}

/// The left channel of a second of that instrument, by another player.
Signal PlayElsewhere(const TemporaryFolder& folder, UInt8 program, UInt8 key = kKey) {
  const Bytes track = {0, 0xC0, program, 0, 0x90, key, 100, 0x83, 0x40, 0x80, key, 0, 0, 0xFF, 0x2F, 0};
  const Bytes file = Join({Text("MThd"),
                           {0, 0, 0, 6, 0, 0, 0, 1, 0, 96},
                           Text("MTrk"),
                           {0, 0, 0, static_cast<UInt8>(track.size())},
                           track});
  WriteWholeFile(folder / "note.mid", file);
  RunTool("fluidsynth -ni -R 0 -C 0 -r 44100 -T raw -O float -F " + folder / "note.raw" + " " + kBank + " " +
          folder / "note.mid");
  const std::vector<UInt8> bytes = ReadWholeFile(folder / "note.raw");
  Signal samples(bytes.size() / sizeof(Float32)), left;
  std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(Float32));
  for (size_t i = 0; i < std::min(samples.size(), 2 * kSampleRate); i += 2) left.push_back(samples[i]);
  return left;
}

Signal Play(AudioUnit unit, UInt8 key = kKey) {
  EXPECT_EQ(MusicDeviceMIDIEvent(unit, 0x90, key, 100, 0), 0);
  ChannelSamples samples(2, kSampleRate);
  const AudioTimeStamp time = SampleTime(0);
  EXPECT_EQ(AudioUnitRender(unit, nullptr, &time, 0, kSampleRate, &samples.Prepare()), 0);
  EXPECT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
  return std::move(samples[0]);
}

Float64 Decibels(std::span<const Float32> signal) {
  Float64 sum = 0;
  for (const Float32 sample : signal) sum += sample * sample;
  return 10 * std::log10(sum / static_cast<Float64>(signal.size()));
}

TEST(RealBankTest, InstrumentsAreAsHighAsElsewhere) {
  const TemporaryFolder folder;
  const QLRef bank = QLRef::Adopt(QLURLCreateWithFilePath(kBank, false));
  const Unit unit = OpenBuiltInUnit(kComponentType_MusicDevice, kUnitSubtype_Sampler);
  ASSERT_EQ(unit.Set(kUnitProperty_MaximumFramesPerSlice, UInt32{kSampleRate}), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  for (const UInt8 program : {0, 16, 24, 40, 56, 68, 73, 110}) {
    ASSERT_EQ(unit.Set(kSamplerProperty_BankPreset, AUSamplerBankPreset{bank, 0x79, 0, program}), 0);
    const Signal ours = Play(unit), theirs = PlayElsewhere(folder, program);
    const auto steady = [](const Signal& signal) {
      return std::span(signal).subspan(kSampleRate / 4, kSampleRate / 2);
    };
    EXPECT_NEAR(1200 * std::log2(Pitch(steady(ours)) / Pitch(steady(theirs))), 0, 5) << "program " << int{program};
  }
}

/// Organ, strings, brass, saxophone, clarinet, flute, and a low and a high plucked string, 0.8 s into a note. One
/// player may be louder throughout.
TEST(RealBankTest, HeldNotesAreAsLoudAsElsewhere) {
  const TemporaryFolder folder;
  const QLRef bank = QLRef::Adopt(QLURLCreateWithFilePath(kBank, false));
  const Unit unit = OpenBuiltInUnit(kComponentType_MusicDevice, kUnitSubtype_Sampler);
  ASSERT_EQ(unit.Set(kUnitProperty_MaximumFramesPerSlice, UInt32{kSampleRate}), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  std::vector<Float64> differences;
  const struct { UInt8 program, key = kKey; } notes[] = {{16}, {48}, {61}, {66}, {71}, {73}, {45, 48}, {45, 72}};
  for (const auto& [program, key] : notes) {
    ASSERT_EQ(unit.Set(kSamplerProperty_BankPreset, AUSamplerBankPreset{bank, 0x79, 0, program}), 0);
    const auto late = [](const Signal& signal) {
      return std::span(signal).subspan(kSampleRate * 7 / 10, kSampleRate / 5);
    };
    differences.push_back(Decibels(late(Play(unit, key))) - Decibels(late(PlayElsewhere(folder, program, key))));
  }
  const auto [least, most] = std::ranges::minmax(differences);
  EXPECT_LT(most - least, 2) << testing::PrintToString(differences);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which have a memory of their own
/// There are banks of hundreds of megabytes.
TEST(RealBankTest, LeavesNoMemoryBehind) {
  const auto memory = [] {
    SInt64 total, resident, shared;
    std::ifstream("/proc/self/statm") >> total >> resident >> shared;
    return resident - shared;
  };
  const QLRef bank = QLRef::Adopt(QLURLCreateWithFilePath(kBank, false));
  const SInt64 before = memory();
  SInt64 most = 0;
  for (int round = 0; round < 2; ++round) {
    const Unit unit = OpenBuiltInUnit(kComponentType_MusicDevice, kUnitSubtype_Sampler);
    for (UInt8 program = 0; program < 100; ++program) {
      ASSERT_EQ(unit.Set(kSamplerProperty_BankPreset, AUSamplerBankPreset{bank, 0x79, 0, program}), 0);
    }
    most = memory() - before;
  }
  EXPECT_LT(memory() - before, most / 3);
}
#endif

}  // namespace
