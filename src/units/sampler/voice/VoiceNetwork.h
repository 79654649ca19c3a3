#pragma once

#include <vector>

#include "units/sampler/state/LayerState.h"
#include "units/sampler/voice/Connection.h"
#include "units/sampler/voice/VoiceEnvelope.h"
#include "units/sampler/voice/VoiceLFO.h"

class VoicePool;

struct VoiceStart {
  UInt8 struckKey;
  UInt8 key;  // that sounds
  UInt8 velocity;
  UInt32 frame;  // of the next slice
};

/// What moves a voice: its envelopes and LFOs, and the connections by which these, the key, controllers and parameters
/// reach what is heard, or each other.
class VoiceNetwork {
 public:
  /// What connections move for the ear, in the units of their destinations.
  enum Output : UInt16 { kPitch, kSampleStart, kGain, kPan, kCutoff, kResonance, kOutputs };

  VoiceNetwork();

  /// Before a new note.
  void Reset(const VoiceStart& start);
  /// Takes over what the zone's layer has, also while it sounds. False when a connection leads nowhere.
  bool Configure(const ZoneState& zone, const VoicePool& pool);
  /// Brings everything to where the note begins.
  void Start(bool opensGates);

  void OpenGates();
  /// The frame counts from the next run.
  void CloseGates(UInt32 frame);
  void FastRelease();

  /// How far the next run may go.
  UInt32 RunFrames(UInt32 frames) const;
  void Run(UInt32 frames);
  Float32 operator[](Output output) const { return mInputs[output]; }

  /// How much 128 keys change the pitch, in cents. 0 when the zone does not follow the key.
  Float32 KeyScale() const { return mKeyScale; }
  /// The envelope with which the note ends. Null when none moves the gain.
  const VoiceEnvelope* Loudness() const { return mLoudness; }

 private:
  static constexpr UInt32 kMostOfAKind = 5;  // envelopes, and LFOs

  // Connections add up at inputs. Those behind the outputs belong to LFOs, then to envelopes, then to connections.
  static constexpr UInt16 kLFOs = kOutputs;
  static constexpr UInt16 kEnvelopes = kLFOs + kMostOfAKind * VoiceLFO::kInputs;
  static constexpr UInt16 kConnections = kEnvelopes + kMostOfAKind * VoiceEnvelope::kInputs;
  static constexpr UInt16 kNone = 0xFFFF;

  const ControlSource* FindSource(UInt32 id, const VoicePool& pool) const;
  UInt16 FindInput(UInt32 destination, const LayerState& layer) const;
  bool Connect(const ZoneState& zone, const VoicePool& pool);
  void RunModulators(UInt32 frames);
  void RunOutputs();

  std::span<const VoiceEnvelope> Envelopes() const { return {mEnvelopes.data(), mEnvelopeCount}; }
  std::span<VoiceEnvelope> Envelopes() { return {mEnvelopes.data(), mEnvelopeCount}; }
  std::span<const VoiceLFO> LFOs() const { return {mLFOs.data(), mLFOCount}; }

  static constexpr UInt16 InputOfEnvelope(UInt32 envelope, UInt32 input) {
    return static_cast<UInt16>(kEnvelopes + envelope * VoiceEnvelope::kInputs + input);
  }
  VoiceEnvelope::Inputs EnvelopeInputs(UInt32 envelope) const {
    return VoiceEnvelope::Inputs(&mInputs[InputOfEnvelope(envelope, 0)], VoiceEnvelope::kInputs);
  }
  VoiceLFO::Inputs LFOInputs(UInt32 lfo) const {
    return VoiceLFO::Inputs(&mInputs[kLFOs + lfo * VoiceLFO::kInputs], VoiceLFO::kInputs);
  }

  UInt8 mStruckKey = 0;
  ControlSource mKey{0};
  ControlSource mVelocity{0};
  std::array<VoiceEnvelope, kMostOfAKind> mEnvelopes;
  std::array<VoiceLFO, kMostOfAKind> mLFOs;
  UInt32 mEnvelopeCount = 0;
  UInt32 mLFOCount = 0;
  std::vector<Connection> mConnections;  // first those that do not lead to outputs
  UInt32 mModulating = 0;                // how many these are
  std::array<Float32, kConnections> mInputs = {};

  Float32 mKeyScale = 0;
  const VoiceEnvelope* mLoudness = nullptr;
};
