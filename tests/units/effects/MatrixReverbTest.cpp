#include <sys/resource.h>

#include <cmath>

#include "Filtering.h"

namespace {

const std::vector<ParameterSetting> kHall = {{kReverbParameter_DryWetMix, 100},
                                             {kReverbParameter_Gain, 0},
                                             {kReverbParameter_LowDecayTime, 2},
                                             {kReverbParameter_HighDecayTime, 1}};

/// Seconds for 60 dB in the band of a third of an octave, from the slope between 5 and 35 dB down.
Float64 DecayAt(Float64 hertz) {
  Float64 sum = 0;
  constexpr int kRooms = 6;
  for (int room = 1; room <= kRooms; ++room) {
    std::vector<ParameterSetting> settings = kHall;
    settings.push_back({kReverbParameter_RandomizeReflections, Float32(room * 7)});
    const Unit unit = OpenMonoEffect(kUnitSubtype_MatrixReverb, settings);
    std::vector<Float32> click(3 * 44100);
    click[0] = 0.9f;
    const std::string band = "bandpass " + std::to_string(hertz) + " 0.333o ";
    const std::vector<Float32> answer = Sox(ProcessMono(unit, click), band + band + band);

    std::vector<Float64> energy(answer.size() + 1);  // still to come
    for (size_t i = answer.size(); i-- > 0;) energy[i] = energy[i + 1] + Float64{answer[i]} * answer[i];
    const auto fallsBelow = [&](Float64 decibels) {
      size_t i = 0;
      while (energy[i] > energy[0] * std::pow(10, -decibels / 10)) ++i;
      return i / 44100.0;
    };
    sum += 2 * (fallsBelow(35) - fallsBelow(5));
  }
  return sum / kRooms;
}

TEST(MatrixReverb, DiesAwayInTheAskedTimes) {
  struct Case {
    Float64 hertz, seconds;
  };
  for (const auto& [hertz, seconds] : {Case{125, 2.0}, Case{1000, 1.98}, Case{4000, 1.76}, Case{16000, 0.91}}) {
    EXPECT_NEAR(DecayAt(hertz), seconds, 0.05 * seconds) << hertz;
  }
}

TEST(MatrixReverb, AnswersAfterItsShortestDelayAndOnlyWhenAsked) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_MatrixReverb, kHall);
  std::vector<Float32> click(2000);
  click[0] = 1;
  const std::vector<Float32> answer = ProcessMono(unit, click);
  const auto first = std::find_if(answer.begin() + 1, answer.end(), [](Float32 x) { return std::abs(x) > 1e-6f; });
  EXPECT_EQ(first - answer.begin(), 353);

  AudioUnitSetParameter(unit, kReverbParameter_DryWetMix, kUnitScope_Global, 0, 0, 0);
  EXPECT_EQ(ProcessMono(unit, click), click);
}

TEST(MatrixReverb, TakesAnyRoomWhilePlaying) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_MatrixReverb, kHall);
  for (UInt32 id = 2; id < 7; ++id) {
    for (const Float32 wild : {0.0f, -1.0f, 1e30f, INFINITY, 1.0f}) {
      AudioUnitSetParameter(unit, id, kUnitScope_Global, 0, wild, 0);
      const std::vector<Float32> answer = ProcessMono(unit, Noise(4000, 0.1f));
      ASSERT_LT(std::abs(answer.back()), 10) << "parameter " << id << " = " << wild;
    }
  }
}

/// Memory that is touched for the first time costs a render far more than the rest of its work.
TEST(MatrixReverb, HasTheMemoryForALargerRoomAtHand) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_MatrixReverb, kHall, 192000);
  const std::vector<Float32> noise = Noise(1024, 0.1f);
  ProcessMono(unit, noise);
  const auto countNewPages = [] {
    rusage usage;
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_minflt;
  };
  const auto before = countNewPages();
  AudioUnitSetParameter(unit, kReverbParameter_MaxDelayTime, kUnitScope_Global, 0, 1, 0);
  ProcessMono(unit, noise);
  EXPECT_LT(countNewPages() - before, 100);
}

TEST(MatrixReverb, GetsOverWildSamples) {
  const Unit unit = OpenMonoEffect(kUnitSubtype_MatrixReverb, kHall);
  for (const Float32 wild : {1e30f, INFINITY, NAN}) {
    std::vector<Float32> noise = Noise(20000, 0.1f);
    noise[100] = wild;
    ProcessMono(unit, noise);
    EXPECT_LT(std::abs(ProcessMono(unit, Noise(4000, 0.1f)).back()), 1) << wild;
  }
}

}  // namespace
