#pragma once

#include <array>
#include <type_traits>
#include <vector>

#include "Sonorix/SonorixBase.h"

/// The smallest prime not below a number.
UInt32 NextPrime(UInt32 number);

/// The echoes of a room: sixteen delay lines, whose ends are damped and mixed back into all their beginnings. Samples
/// are Float32, or SInt32 with 24 bits of fraction.
template <class Sample>
class FeedbackDelayNetwork {
 public:
  static constexpr UInt32 kLines = 16;

  /// Takes the memory for the longest delay times. Without it setting them is not for renders.
  void Reserve(Float64 sampleRate);

  // Times are in seconds and held to what makes sense. Afterwards clear the network.

  /// The shortest and the longest echo. The seed decides about those between.
  void SetDelayTime(Float32 minimum, Float32 maximum, Float64 sampleRate, UInt32 seed);
  /// In which low and high frequencies fall by 60 dB. After the delay times.
  void SetDecayTime(Float32 low, Float32 high);
  void Clear();

  /// False until delay times were set.
  bool IsBuilt() const { return !mLines.ring.empty(); }
  /// Frames of each line.
  const std::array<UInt32, kLines>& Lengths() const { return mLines.lengths; }

  /// Of the echoes.
  void SetGain(Float32 gain);
  /// The share of the echoes in an output that carries the input as well, from 0 to 1.
  void SetMix(Float32 mix) { mMix = mix; }

  /// Adds the echoes of one channel to two others. There are none before the network is built.
  void ProcessMonoInStereoMixOutAllWet(UInt32 frames, const Sample* input, Sample* left, Sample* right);

  // For networks that are built. Input and output may be the same.

  void ProcessStereo(UInt32 frames, const Sample* inputLeft, const Sample* inputRight, Sample* outputLeft,
                     Sample* outputRight) requires std::is_floating_point_v<Sample>;
  void ProcessMono(UInt32 frames, const Sample* input, Sample* output) requires std::is_floating_point_v<Sample>;

  using Values = std::array<Sample, kLines>;
  /// What the innermost loop goes through.
  struct Lines {
    std::array<UInt32, kLines> lengths{};
    std::vector<Values> ring;  // as many frames as a power of two
    UInt32 position = 0;
    Values poles{}, gains{}, states{};
  };

 private:
  template <class Feed, class Give>
  void Process(UInt32 frames, Feed feed, Give give);

  Lines mLines;
  Float64 mSampleRate = 0;
  Float32 mNormalisation = 1, mGain = 1, mMix = 1;
  Sample mOutputGain{}, mToneGain{}, mToneFeedforward{};
  std::array<Sample, 2> mLastTaps{};
};
