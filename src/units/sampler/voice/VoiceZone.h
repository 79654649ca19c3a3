#pragma once

#include "units/sampler/voice/Amplifier.h"
#include "units/sampler/voice/LPFilter.h"
#include "units/sampler/voice/Oscillator.h"
#include "units/sampler/voice/VoiceNetwork.h"

/// A zone that sounds for one note. It follows the changes of the zone, its layer and what stands above, from the next
/// slice on. All but Update belongs to the render thread.
class VoiceZone final : StateView {
 public:
  /// False when the zone has no sound, or its layer has a connection that leads nowhere.
  bool Start(ZoneState& zone, const VoicePool& pool, const VoiceStart& start);
  void End();

  // The frames count from the next slice.

  /// A key that was struck briefly is heard all the same.
  void Release(UInt32 frame) { mReleaseIn = std::max(frame, mShortestIn); }
  /// Fades out within milliseconds.
  void FastRelease(UInt32 frame);

  /// Adds the next frames to the zone's output. Returns whether there will be more.
  bool Process(UInt32 frames, std::span<AudioBufferList* const> outputs);

  ZoneState& Zone() const { return *mZone; }
  bool IsFastReleased() const { return mIsFastReleased; }
  Float32 Level() const { return (mGains[0] + mGains[1]) / 2; }

 private:
  static constexpr UInt32 kNever = 0xFFFFFFFF;
  static constexpr UInt32 kLongestRun = 256;

  enum Change : UInt8 { kSettings = 1, kSound = 2 };
  void Update(UInt32 property) override;
  bool ApplyChanges();
  bool ReadSettings();
  SampleStream::Path ReadPath() const;

  bool StartSample();
  UInt32 BeginRelease(UInt32 start);
  void FollowNetwork();
  UInt32 RunFrames(UInt32 frames) const;
  bool Render(const AudioBufferList& output, UInt32 first, UInt32 frames);
  bool IsHeld() const;
  bool IsOver() const;

  ZoneState* mZone = nullptr;  // kept by the view
  const VoicePool* mPool = nullptr;
  std::atomic<UInt8> mChanges{0};

  VoiceNetwork mNetwork;
  Held<const Sample> mSample;
  Oscillator mOscillator;
  LPFilter mFilter;
  Amplifier mAmplifier;

  // What the settings of all levels come to.
  Float32 mFixedCents = 0;
  Float64 mRateRatio = 1;
  Float32 mFixedGain = 0;
  Float32 mDecibels = 0;  // without the fixed gain
  Float32 mFixedPan = 0;
  bool mIsFiltered = false;
  Float32 mCutoff = 0;
  Float32 mResonance = 0;
  UInt32 mGateMode = kSamplerGate_UntilRelease;
  bool mLeavesLoop = false;
  UInt32 mOutput = 0;

  Float32 mCents = 0;
  Float64 mIncrement = 0;
  Float32 mGains[2] = {};  // at the end of what has been rendered
  UInt32 mStartIn = 0;     // frames, as the next one
  UInt32 mShortestIn = 0;  // until the note has been heard for long enough
  UInt32 mReleaseIn = kNever;
  UInt32 mFadeIn = kNever;
  bool mIsReleased = false;
  bool mIsFastReleased = false;
};
