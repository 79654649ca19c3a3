#include "units/sampler/voice/VoiceZone.h"

#include <cmath>

#include "platform/Saturate.h"
#include "units/sampler/state/GlobalState.h"
#include "units/sampler/voice/VoicePool.h"

namespace {

constexpr UInt32 kMostConnections = 120;  // of a layer
constexpr UInt32 kUnitParameters = 4;     // which move every voice
constexpr UInt32 kMovingFilterFrames = 64;

constexpr UInt32 KindOf(UInt32 elementID) { return elementID & 0xF0000000; }
constexpr UInt32 ParameterOf(UInt32 destination) { return destination & 0x0FF00000; }
constexpr UInt32 ComponentOf(UInt32 destination) { return destination & 0xF00FFFFF; }

bool MovesModulator(const ConnectionState& connection) {
  const UInt32 kind = KindOf(connection.destination);
  return kind == kSamplerItem_LFO || kind == kSamplerItem_Envelope || kind == kSamplerItem_Connection;
}

/// Which input of its component a destination is.
constexpr UInt32 kNoPlace = 0xFFFFFFFF;
UInt32 PlaceOf(UInt32 destination) {
  switch (ParameterOf(destination)) {
    case kSamplerDestination_Gain:
    case kSamplerDestination_Pitch:
    case kSamplerDestination_Cutoff:
    case kSamplerDestination_DelayTime:
    case kSamplerDestination_Delay:
      return 0;
    case kSamplerDestination_Pan:
    case kSamplerDestination_SampleStart:
    case kSamplerDestination_Resonance:
    case kSamplerDestination_AttackTime:
    case kSamplerDestination_Rate:
      return 1;
    case kSamplerDestination_HoldTime:
      return 2;
    case kSamplerDestination_DecayTime:
      return 3;
    case kSamplerDestination_SustainLevel:
      return 4;
    case kSamplerDestination_ReleaseTime:
      return 5;
    default:
      return kNoPlace;
  }
}

}  // namespace

/// Uses all memory once, so that the system has it ready when notes start.
VoiceZone::VoiceZone() : mConnections(kMostConnections + kUnitParameters, Connection(mKey, nullptr, {}, kNone)) {
  mConnections.clear();
}

bool VoiceZone::Start(ZoneState& zone, const VoicePool& pool, const VoiceStart& start) {
  mSample = zone.GetSample();
  if (!mSample) return false;
  mZone = &zone;
  mPool = &pool;
  mChanges = 0;
  zone.AddView(*this);

  mStruckKey = start.struckKey;
  mKey = static_cast<Float32>(start.key) / 128;
  mVelocity = static_cast<Float32>(start.velocity) / 128;
  for (VoiceEnvelope& envelope : mEnvelopes) envelope.Reset();
  for (VoiceLFO& lfo : mLFOs) lfo.Reset();
  mFilter.ClearHistory();
  mStartIn = start.frame;
  mReleaseIn = kNever;
  mIsReleased = mIsFastReleased = false;

  const bool canPlay = ReadSettings() && StartSample();
  if (!canPlay) End();
  return canPlay;
}

/// Brings the network to where the note begins, then the sample to where the network wants it.
bool VoiceZone::StartSample() {
  RunModulators(0);
  if (mGateMode != kSamplerGate_FromRelease) {
    for (VoiceEnvelope& envelope : Envelopes()) envelope.OpenGate();
  }
  for (UInt32 i = 0; i < mLFOCount; ++i) mLFOs[i].Start(LFOInputs(i));
  RunSound();
  for (UInt32 side = 0; side < 2; ++side) mGains[side] = mFixedGain * mAmplifier.Gain(side);

  SampleStream::Path path = ReadPath();
  const Float64 offset = mInputs[kSampleStart] / 1000 * mSample->SampleRate();
  path.start = SaturateTo<UInt64>(std::min(path.start + offset, static_cast<Float64>(path.end - 1)));
  if (!mOscillator.Start(mSample, mPool->Streams(), path)) return false;
  mOscillator.SetIncrement(mIncrement);
  return true;
}

void VoiceZone::End() {
  mOscillator.Stop();
  mSample = {};
  std::exchange(mZone, nullptr)->RemoveView(*this);
}

// Settings

void VoiceZone::Update(UInt32 property) {
  const bool isOtherSound = property == kSamplerProperty_Sample || property == kUnitProperty_ClassInfo;
  mChanges.fetch_or(isOtherSound ? kSound : kSettings);
}

/// False when the note cannot go on.
bool VoiceZone::ApplyChanges() {
  if (mChanges.load(std::memory_order_relaxed) == 0) return true;
  if (mChanges.exchange(0) & kSound) return false;
  if (!mZone->IsEnabled() && !mIsFastReleased) FastRelease();
  return ReadSettings() && mOscillator.SetPath(ReadPath());
}

/// Adds up what the zone, its layer, the instrument and the unit say. False when one of the layer's connections leads
/// nowhere.
bool VoiceZone::ReadSettings() {
  const ZoneState& zone = *mZone;
  const LayerState& layer = zone.Layer();
  const InstrumentState& instrument = layer.Instrument();
  const GlobalState& global = instrument.Global();
  const LayerItems& items = layer.Items();
  const Float32 sampleRate = mPool->SampleRate();

  mEnvelopeCount = static_cast<UInt32>(std::min<size_t>(items.envelopes.size(), kModulators));
  for (UInt32 i = 0; i < mEnvelopeCount; ++i) mEnvelopes[i].Configure(*items.envelopes[i], sampleRate);
  mLFOCount = static_cast<UInt32>(std::min<size_t>(items.lfos.size(), kModulators));
  for (UInt32 i = 0; i < mLFOCount; ++i) mLFOs[i].Configure(*items.lfos[i], sampleRate);
  if (!Connect()) return false;

  const SampleInfo& info = mSample->GetInfo();
  mFixedCents =
      zone.fineTune + layer.fineTune + instrument.fineTune + global.fineTune + info.detune +
      100.0f * static_cast<Float32>(zone.coarseTune + layer.coarseTune + instrument.coarseTune + global.coarseTune) -
      mKeyScale * static_cast<Float32>(zone.rootKey) / 128;  // that key plays the sample as it is
  mRateRatio = mSample->SampleRate() / sampleRate;
  mIncrement = 0;  // to be worked out anew
  const Float32 decibels = zone.gain + layer.gain + instrument.gain + global.gain + info.gain;
  mFixedGain = std::pow(10.0f, decibels / 20);
  mDecibels = layer.Amplifier().gain;
  mFixedPan = (zone.pan + layer.pan + instrument.pan + global.pan + layer.Amplifier().pan) / 200;
  if (std::exchange(mIsFiltered, layer.Filter().IsEnabled()) != mIsFiltered) mFilter.ClearHistory();
  mCutoff = layer.Filter().cutoff;
  mResonance = layer.Filter().resonance;

  mGateMode = layer.gateMode;
  mLeavesLoop = zone.loopingMode == kSamplerLooping_UntilRelease;
  mOutput = 0;
  for (const UInt32 output : {zone.output.Get(), layer.output.Get(), instrument.output.Get(), global.output.Get()}) {
    if (output == kSampler_Unset) continue;
    mOutput = output;
    break;
  }
  return true;
}

SampleStream::Path VoiceZone::ReadPath() const {
  const ZoneState& zone = *mZone;
  const UInt64 end = std::clamp<UInt64>(zone.sampleEnd + 1, 1, mSample->FrameCount());
  SampleStream::Path path{.start = std::min(zone.sampleStart.Get(), end - 1), .end = end};
  path.loopStart = zone.loopStart;
  path.loopEnd = std::min(zone.loopEnd.Get(), end - 1);
  path.isLooping = zone.loopEnabled && zone.loopType != kSamplerLoop_Backward && path.loopStart < path.loopEnd &&
                   !(mLeavesLoop && mIsReleased);
  return path;
}

// Network

/// Null for an identifier that stands for no source.
const ControlSource* VoiceZone::FindSource(UInt32 id) const {
  switch (KindOf(id)) {
    case 0:
      if (id == kSamplerSource_Key) return &mKey;
      if (id == kSamplerSource_Velocity) return &mVelocity;
      return mPool->GetControlSource(id, mStruckKey);
    case kSamplerItem_Envelope:
      for (UInt32 i = 0; i < mEnvelopeCount; ++i) {
        if (mEnvelopes[i].ElementID() == id) return &mEnvelopes[i].Output();
      }
      return nullptr;
    case kSamplerItem_LFO:
      for (UInt32 i = 0; i < mLFOCount; ++i) {
        if (mLFOs[i].ElementID() == id) return &mLFOs[i].Output();
      }
      return nullptr;
    default:
      return nullptr;
  }
}

UInt16 VoiceZone::FindInput(UInt32 destination) const {
  const LayerState& layer = mZone->Layer();
  const UInt32 component = ComponentOf(destination);
  const UInt32 place = PlaceOf(destination);
  const auto input = [&](UInt32 first, UInt32 count) {
    return static_cast<UInt16>(place < count ? first + place : UInt32{kNone});
  };
  switch (KindOf(destination)) {
    case kSamplerItem_Oscillator:
      return component == layer.Oscillator().GetElementID() ? input(kPitch, 2) : kNone;
    case kSamplerItem_Amplifier:
      return component == layer.Amplifier().GetElementID() ? input(kGain, 2) : kNone;
    case kSamplerItem_Filter:
      return component == layer.Filter().GetElementID() ? input(kCutoff, 2) : kNone;
    case kSamplerItem_LFO:
      for (UInt32 i = 0; i < mLFOCount; ++i) {
        if (mLFOs[i].ElementID() == component) return input(kLFOs + i * VoiceLFO::kInputs, VoiceLFO::kInputs);
      }
      return kNone;
    case kSamplerItem_Envelope:
      for (UInt32 i = 0; i < mEnvelopeCount; ++i) {
        if (mEnvelopes[i].ElementID() == component) {
          return input(kEnvelopes + i * VoiceEnvelope::kInputs, VoiceEnvelope::kInputs);
        }
      }
      return kNone;
    case kSamplerItem_Connection:
      return static_cast<UInt16>(kConnections + (component & 0xFF));
    default:
      return kNone;
  }
}

/// False when one of the layer's connections leads nowhere.
bool VoiceZone::Connect() {
  const LayerState& layer = mZone->Layer();
  const StateList<ConnectionState>& states = layer.Items().connections;
  mConnections.clear();
  mModulating = 0;
  mLoudness = nullptr;
  mKeyScale = 0;
  bool hasKeyScale = false;

  constexpr UInt32 kNumbers = 256;
  std::array<UInt16, kNumbers> places;  // of the layer's connections, by their numbers
  places.fill(kNone);
  for (const bool areModulating : {true, false}) {
    for (const Held<ConnectionState>& state : states) {
      if (MovesModulator(*state) != areModulating) continue;
      const UInt32 sourceID = state->source, controlID = state->control, destination = state->destination;
      const ControlSource* const source = FindSource(sourceID);
      const ControlSource* const control = controlID != 0 ? FindSource(controlID) : nullptr;
      const UInt16 input = FindInput(destination);
      if (!source || (controlID != 0 && !control) || input == kNone) return false;

      if (!mLoudness && ParameterOf(destination) == kSamplerDestination_Gain) {
        for (const VoiceEnvelope& envelope : Envelopes()) {
          if (source == &envelope.Output()) mLoudness = &envelope;
        }
      }
      if (!hasKeyScale && sourceID == kSamplerSource_Key && ParameterOf(destination) == kSamplerDestination_Pitch) {
        hasKeyScale = true;
        if (!mZone->pitchTracking) continue;
        mKeyScale = state->scale;
      }
      if (!state->IsEnabled() || mConnections.size() == kMostConnections) continue;
      places[state->Number() % kNumbers] = static_cast<UInt16>(mConnections.size());
      mConnections.emplace_back(*source, control,
                                Connection::Shape{.scale = state->scale,
                                                  .curve = static_cast<Connection::Curve>(state->transform - 1),
                                                  .isInverse = state->inverse,
                                                  .isBipolar = state->bipolar},
                                input);
    }
    if (areModulating) mModulating = static_cast<UInt32>(mConnections.size());
  }
  for (Connection& connection : std::span(mConnections).first(mModulating)) {
    if (connection.Input() < kConnections) continue;
    const UInt16 place = places[connection.Input() - kConnections];
    connection.SetInput(place == kNone ? kNone : kConnections + place);
  }

  const auto connectUnit = [this](UInt32 parameter, Input input, const Connection::Shape& shape) {
    mConnections.emplace_back(*FindSource(parameter), nullptr, shape, input);
  };
  connectUnit(kSamplerParameter_Gain, kGain, {.scale = -96, .isInverse = true});
  connectUnit(kSamplerParameter_FineTuning, kPitch, {.scale = 99, .isBipolar = true});
  connectUnit(kSamplerParameter_CoarseTuning, kPitch, {.scale = 2400, .isBipolar = true});
  connectUnit(kSamplerParameter_Pan, kPan, {.scale = 0.5f, .isBipolar = true});
  return true;
}

void VoiceZone::RunModulators(UInt32 frames) {
  mInputs.fill(0);
  for (UInt32 i = 0; i < mEnvelopeCount; ++i)
    mInputs[kEnvelopes + i * VoiceEnvelope::kInputs + VoiceEnvelope::kSustainInput] = 1;
  for (UInt32 i = 0; i < mModulating; ++i) {
    const Float32 value = mConnections[i].Get();
    const UInt16 input = mConnections[i].Input();
    if (input >= kConnections) {
      if (input != kNone) mConnections[input - kConnections].Modulate(value);
    } else if (input >= kEnvelopes && (input - kEnvelopes) % VoiceEnvelope::kInputs == VoiceEnvelope::kSustainInput) {
      mInputs[input] *= value;
    } else {
      mInputs[input] += value;
    }
  }
  for (UInt32 i = 0; i < mEnvelopeCount; ++i) {
    mEnvelopes[i].Modulate(EnvelopeInputs(i));
    mEnvelopes[i].Run(frames);
  }
  for (UInt32 i = 0; i < mLFOCount; ++i) {
    mLFOs[i].Modulate(LFOInputs(i));
    mLFOs[i].Run(frames);
  }
}

/// What the connections come to for the ear.
void VoiceZone::RunSound() {
  for (Connection& connection : std::span(mConnections).subspan(mModulating)) {
    mInputs[connection.Input()] += connection.Get();
  }
  const Float32 cents = mFixedCents + mInputs[kPitch];
  if (cents != mCents || mIncrement == 0) {
    mCents = cents;
    mIncrement = std::min(std::exp2(cents / 1200.0) * mRateRatio, Oscillator::kFastest);
  }
  mAmplifier.Set(mDecibels + mInputs[kGain], mFixedPan + mInputs[kPan]);
  if (mIsFiltered) mFilter.Set(mCutoff * std::exp2(mInputs[kCutoff] / 1200), mResonance + mInputs[kResonance]);
}

// Sound

UInt32 VoiceZone::RunFrames(UInt32 frames) const {
  frames = std::min(frames, mIsFiltered && mFilter.IsMoving() ? kMovingFilterFrames : kLongestRun);
  for (UInt32 i = 0; i < mEnvelopeCount; ++i) frames = mEnvelopes[i].RunFrames(frames);
  for (UInt32 i = 0; i < mLFOCount; ++i) frames = mLFOs[i].RunFrames(frames);
  return frames;
}

void VoiceZone::FastRelease() {
  mIsFastReleased = true;
  for (VoiceEnvelope& envelope : Envelopes()) envelope.FastRelease();
}

/// Whether the envelopes, or what stands for them, have brought the note to its end.
bool VoiceZone::IsOver() const {
  if (mLoudness) return mLoudness->IsOff();
  return mIsFastReleased || (mIsReleased && mGateMode == kSamplerGate_UntilRelease);
}

bool VoiceZone::Process(UInt32 frames, std::span<AudioBufferList* const> outputs) {
  if (!ApplyChanges() || mOutput >= outputs.size()) return false;
  UInt32 done = std::min(mStartIn, frames);
  mStartIn -= done;
  if (mReleaseIn < frames) {
    const UInt32 release = std::max(std::exchange(mReleaseIn, kNever), done);
    mIsReleased = true;
    for (VoiceEnvelope& envelope : Envelopes()) {
      if (mGateMode == kSamplerGate_UntilRelease) envelope.CloseGate(release - done);
      if (mGateMode == kSamplerGate_FromRelease) envelope.OpenGate();
    }
    if (mGateMode == kSamplerGate_FromRelease) done = release;
  } else if (mReleaseIn != kNever) {
    mReleaseIn -= frames;
  }
  if (mGateMode == kSamplerGate_FromRelease && !mIsReleased) return true;

  while (done < frames) {
    const UInt32 count = RunFrames(frames - done);
    RunModulators(count);
    RunSound();
    if (mLeavesLoop && mIsReleased && !(mLoudness && mLoudness->IsHeld())) mOscillator.LeaveLoop();
    if (!Render(*outputs[mOutput], done, count) || IsOver()) return false;
    done += count;
  }
  return true;
}

/// False when the sample has ended.
bool VoiceZone::Render(const AudioBufferList& output, UInt32 first, UInt32 frames) {
  Float32 samples[2][kLongestRun];
  const UInt32 count = mOscillator.Render(frames, mIncrement, samples[0], samples[1]);
  const UInt32 channels = mSample->Channels();
  if (mIsFiltered) {
    for (UInt32 i = 0; i < channels; ++i) mFilter.Process(samples[i], count, i);
  }
  const bool isStereo = output.numberBuffers > 1;
  for (UInt32 side = 0; side < 2; ++side) {
    const Float32 start = std::exchange(mGains[side], mFixedGain * mAmplifier.Gain(side));
    const Float32 slope = (mGains[side] - start) / static_cast<Float32>(frames);
    if (side > 0 && !isStereo && channels == 1) break;
    auto* const sum = static_cast<Float32*>(output.buffers[isStereo ? side : 0].data) + first;
    SampleLoops::Get().mix(samples[side % channels], count, start, slope, sum);
  }
  return count == frames;
}
