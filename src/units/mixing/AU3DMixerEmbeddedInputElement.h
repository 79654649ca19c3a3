#pragma once

#include "units/framework/AUBase.h"
#include "units/framework/AUTimestampGenerator.h"
#include "units/mixing/LinearConverterInt32.h"
#include "units/mixing/OcclusionFilter.h"
#include "units/mixing/SpatialGains.h"
#include "units/mixing/SphericalHead.h"

/// What the inputs of a 3D mixer share during a render. Sums have 24 bits of fraction.
struct SpatialMix {
  using Stereo = std::array<SInt16*, 2>;

  Float64 sampleRate;
  UInt32 maximumFrames;
  Float32 gain;       // of the output
  Float32 smoothing;  // what a slice leaves of a gain's way to its target
  std::array<SInt32*, 2> output;
  SInt32* echoes;  // null without reverb

  // Room for the channels of an input as they come, with the converter's history before them, and at the output's rate.
  Stereo pulled, converted;
};

inline constexpr Float32 kHighestPlaybackRate = 8;

/// A sound of one channel that has its place round the listener, or a stereo sound that has none.
class AU3DMixerEmbeddedInputElement : public AUInputElement {
 public:
  explicit AU3DMixerEmbeddedInputElement(AUBase& mixer);

  // Not during a render.

  void Initialize();
  void Reset();
  void SetStreamFormat(const HvStreamBasicDescription& format) override;
  void SetPanningAlgorithm(UInt32 algorithm);

  // At any time.

  UInt32 GetPanningAlgorithm() const { return mPanningAlgorithm; }
  AUDistanceParameters GetDistanceParameters() const { return mDistanceLaw.Get()->Parameters(); }
  void SetDistanceParameters(const AUDistanceParameters& parameters);
  UInt32 GetDistanceModel() const { return mDistanceModel; }
  void SetDistanceModel(UInt32 model) { mDistanceModel = model; }
  /// The next slice does not glide to its gains.
  void BeginSource() { mIsFirstRender = true; }

  /// Adds the next frames.
  void Render(UInt32 bus, UInt32 actionFlags, const AudioTimeStamp& timeStamp, UInt32 frames, const SpatialMix& mix);

 private:
  /// A gain during a slice.
  struct Way {
    Float32 start, end;
    bool moves = false;
  };
  /// The factor for a number of dB, which takes long to find.
  struct Decibels {
    Float32 FactorOf(Float32 newValue);
    Float32 value = 0, factor = 1;
  };

  bool Pull(UInt32 bus, UInt32 actionFlags, UInt32 frames, const SpatialMix& mix);
  void MainSignalChain(const SpatialMix::Stereo& input, UInt32 frames, UInt32 offset, const SpatialMix& mix);
  void SumMono(SInt16* samples, UInt32 frames, UInt32 offset, const SpatialMix& mix);
  void ProcessReverbBlend(SInt16* input, UInt32 frames, SInt32* echoes);
  void SumStereo(const SpatialMix::Stereo& input, UInt32 frames, UInt32 offset, const SpatialMix& mix);
  void SumEqualPower(const SInt16* input, UInt32 frames, UInt32 offset, const SpatialMix& mix);
  void SumSphericalHead(const SInt16* input, UInt32 frames, UInt32 offset, const SpatialMix& mix);
  DistanceLaw::Effect EffectOfDistance() const;
  Float32 LevelAt(Float32 distanceGain);
  Way Approach(UInt32 side, Float32 target, const SpatialMix& mix);

  std::atomic<UInt32> mPanningAlgorithm{kPanningAlgorithm_EqualPower};
  std::atomic<UInt32> mDistanceModel{kDistanceModel_Inverse};
  Published<DistanceLaw> mDistanceLaw;
  std::atomic<bool> mIsFirstRender{true};

  AUTimestampGenerator mTimes{false};
  LinearConverterInt32 mConverter;
  OcclusionFilter mOcclusion, mObstruction;
  SphericalHead mHead;

  bool mIsEnabled = true, mWasEnabled = true;  // in this and in the last render
  std::array<Float32, 2> mGains{};             // reached so far
  bool mHasGains = false;
  Float32 mReverbBlend = 0;
  Float32 mSent = 0;  // to the echoes, as a gain
  Decibels mGain;
  struct {
    Float32 azimuth;
    std::array<Float32, 2> gains;
  } mPan{0, EqualPowerGains(0)};
  std::array<Float32, 2> mDirection{};  // of the head's filters
  bool mHasDirection = false;
};
