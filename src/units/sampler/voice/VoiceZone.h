#pragma once

#include <vector>

#include "units/sampler/state/LayerState.h"
#include "units/sampler/voice/Amplifier.h"
#include "units/sampler/voice/Connection.h"
#include "units/sampler/voice/LPFilter.h"
#include "units/sampler/voice/Oscillator.h"
#include "units/sampler/voice/VoiceEnvelope.h"
#include "units/sampler/voice/VoiceLFO.h"

class VoicePool;

struct VoiceStart {
  UInt8 struckKey;
  UInt8 key;  // that sounds
  UInt8 velocity;
  UInt32 frame;  // of the next slice
};

/// A zone that sounds for one note. It follows the changes of the zone, its layer and what stands above, from the next
/// slice on. All but Update belongs to the render thread.
class VoiceZone final : StateView {
 public:
  VoiceZone();

  /// False when the zone has no sound, or its layer has a connection that leads nowhere.
  bool Start(ZoneState& zone, const VoicePool& pool, const VoiceStart& start);
  void End();

  /// The frame counts from the next slice.
  void Release(UInt32 frame) { mReleaseIn = frame; }
  /// Fades out within milliseconds.
  void FastRelease();

  /// Adds the next frames to the zone's output. Returns whether there will be more.
  bool Process(UInt32 frames, std::span<AudioBufferList* const> outputs);

  ZoneState& Zone() const { return *mZone; }
  bool IsFastReleased() const { return mIsFastReleased; }
  Float32 Level() const { return (mGains[0] + mGains[1]) / 2; }

 private:
  static constexpr UInt32 kModulators = 5;  // envelopes, and as many LFOs
  static constexpr UInt32 kNever = 0xFFFFFFFF;
  static constexpr UInt32 kLongestRun = 256;

  enum Change : UInt8 { kSettings = 1, kSound = 2 };
  void Update(UInt32 property) override;
  bool ApplyChanges();
  bool ReadSettings();
  SampleStream::Path ReadPath() const;

  /// What connections move.
  enum Input : UInt16 {
    kPitch,
    kSampleStart,
    kGain,
    kPan,
    kCutoff,
    kResonance,
    kLFOs,
    kEnvelopes = kLFOs + kModulators * VoiceLFO::kInputs,
    kConnections = kEnvelopes + kModulators * VoiceEnvelope::kInputs  // from here on, by their places
  };
  static constexpr UInt16 kNone = 0xFFFF;
  bool Connect();
  const ControlSource* FindSource(UInt32 id) const;
  UInt16 FindInput(UInt32 destination) const;

  bool StartSample();
  void RunModulators(UInt32 frames);
  void RunSound();
  UInt32 RunFrames(UInt32 frames) const;
  bool Render(const AudioBufferList& output, UInt32 first, UInt32 frames);
  bool IsOver() const;

  std::span<VoiceEnvelope> Envelopes() { return {mEnvelopes.data(), mEnvelopeCount}; }
  VoiceEnvelope::Inputs EnvelopeInputs(UInt32 place) const {
    return VoiceEnvelope::Inputs(&mInputs[kEnvelopes + place * VoiceEnvelope::kInputs], VoiceEnvelope::kInputs);
  }
  VoiceLFO::Inputs LFOInputs(UInt32 place) const {
    return VoiceLFO::Inputs(&mInputs[kLFOs + place * VoiceLFO::kInputs], VoiceLFO::kInputs);
  }

  ZoneState* mZone = nullptr;        // kept by the view
  const VoicePool* mPool = nullptr;  // where it comes from
  std::atomic<UInt8> mChanges{0};

  // The network: sources, connections, and what these add up to.
  UInt8 mStruckKey = 0;
  ControlSource mKey{0};
  ControlSource mVelocity{0};
  std::array<VoiceEnvelope, kModulators> mEnvelopes;
  std::array<VoiceLFO, kModulators> mLFOs;
  UInt32 mEnvelopeCount = 0;
  UInt32 mLFOCount = 0;
  std::vector<Connection> mConnections;  // first those that move envelopes, LFOs and other connections
  UInt32 mModulating = 0;                // how many these are
  std::array<Float32, kConnections> mInputs;
  const VoiceEnvelope* mLoudness = nullptr;  // the note ends with it; null when none moves the gain

  Held<const Sample> mSample;
  Oscillator mOscillator;
  LPFilter mFilter;
  Amplifier mAmplifier;

  // What the settings come to.
  Float32 mKeyScale = 0;  // cents of 128 keys; 0 when the key does not change the pitch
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
  UInt32 mReleaseIn = kNever;
  bool mIsReleased = false;
  bool mIsFastReleased = false;
};
