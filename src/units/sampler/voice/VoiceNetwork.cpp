/*
 * Connects a voice's sources to what they move: its envelopes, its LFOs, other connections and the
 * outputs such as pitch and gain. Configure sets up the modulators and then lets Connect sort the
 * connections, those that move modulators first. In each run, RunModulators clears and sums the
 * inputs and moves envelopes and LFOs, and RunOutputs then adds what goes to the outputs. Runs
 * must be no longer than RunFrames allows.
 */
#include "units/sampler/voice/VoiceNetwork.h"

#include "units/sampler/voice/VoicePool.h"

namespace {

constexpr UInt32 kMostConnections = 256;  // of a layer: as many as have numbers of their own

// The top 4 bits are the kind, the next 8 the parameter. ComponentOf keeps the kind with the low
// 20 bits, so its result can be compared with an element's identifier: 0x20300005 splits into
// 0x20000000, 0x00300000 and 0x20000005.
constexpr UInt32 KindOf(UInt32 elementID) { return elementID & 0xF0000000; }
constexpr UInt32 ParameterOf(UInt32 destination) { return destination & 0x0FF00000; }
constexpr UInt32 ComponentOf(UInt32 destination) { return destination & 0xF00FFFFF; }

// Connections to these must have run before the outputs are summed.
constexpr bool IsModulator(UInt32 destination) {
  const UInt32 kind = KindOf(destination);
  return kind == kSamplerItem_LFO || kind == kSamplerItem_Envelope || kind == kSamplerItem_Connection;
}

/// Which input of its component a destination is.
constexpr UInt32 kNoPlace = 0xFFFFFFFF;
// Places count within one component, so several parameters share a number. For envelopes they must
// keep the order of VoiceEnvelope's inputs, and for LFOs the delay comes before the rate.
constexpr UInt32 PlaceOf(UInt32 destination) {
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

template <class Modulator>
const Modulator* Find(std::span<const Modulator> modulators, UInt32 elementID) {
  const auto found = std::ranges::find(modulators, elementID, &Modulator::ElementID);
  return found == modulators.end() ? nullptr : &*found;
}

}  // namespace

/// Uses all memory once, so that the system has it ready when notes start.
VoiceNetwork::VoiceNetwork()
    : mConnections(kMostConnections + VoicePool::kUnitParameters, Connection(mKey, nullptr, {}, kNone)) {
  // Clearing keeps the memory, so Connect can add a layer's connections and the unit's own without
  // allocating.
  mConnections.clear();
}

void VoiceNetwork::Reset(const VoiceStart& start) {
  // Kept apart from mKey: the pool finds the pressure of a single key by the struck one.
  mStruckKey = start.struckKey;
  // On the scale of the other sources: key 60 is 0.46875.
  mKey = static_cast<Float32>(start.key) / 128;
  mVelocity = static_cast<Float32>(start.velocity) / 128;
  // All of them, not just those in use, since the next Configure may need more.
  for (VoiceEnvelope& envelope : mEnvelopes) envelope.Reset();
  for (VoiceLFO& lfo : mLFOs) lfo.Reset();
}

bool VoiceNetwork::Configure(const ZoneState& zone, const VoicePool& pool) {
  const LayerItems& items = zone.Layer().Items();
  mEnvelopeCount = static_cast<UInt32>(std::min<size_t>(items.envelopes.size(), kMostOfAKind));
  for (UInt32 i = 0; i < mEnvelopeCount; ++i) mEnvelopes[i].Configure(*items.envelopes[i], pool.SampleRate());
  mLFOCount = static_cast<UInt32>(std::min<size_t>(items.lfos.size(), kMostOfAKind));
  for (UInt32 i = 0; i < mLFOCount; ++i) mLFOs[i].Configure(*items.lfos[i], pool.SampleRate());
  // Must come last, because Connect looks up envelopes and LFOs by the identifiers that they have
  // just been given.
  return Connect(zone, pool);
}

/// Null for an identifier that stands for no source.
const ControlSource* VoiceNetwork::FindSource(UInt32 id, const VoicePool& pool) const {
  switch (KindOf(id)) {
    case 0:
      if (id == kSamplerSource_Key) return &mKey;
      if (id == kSamplerSource_Velocity) return &mVelocity;
      return pool.GetControlSource(id, mStruckKey);
    case kSamplerItem_Envelope: {
      const VoiceEnvelope* const envelope = Find(Envelopes(), id);
      return envelope ? &envelope->Output() : nullptr;
    }
    case kSamplerItem_LFO: {
      const VoiceLFO* const lfo = Find(LFOs(), id);
      return lfo ? &lfo->Output() : nullptr;
    }
    default:
      return nullptr;
  }
}

// Finds the index in mInputs that a destination stands for, or kNone. Outputs of one component
// must lie side by side, as the place is added to the first: pan is kGain + 1.
UInt16 VoiceNetwork::FindInput(UInt32 destination, const LayerState& layer) const {
  const UInt32 component = ComponentOf(destination);
  const auto inputOf = [&](size_t first, UInt32 inputs) {
    const UInt32 place = PlaceOf(destination);
    return place < inputs ? static_cast<UInt16>(first + place) : kNone;
  };
  // The kind alone is not enough; the identifier must be that of the layer's own component.
  const auto outputOf = [&](const ComponentState& state, Output first) {
    return state.GetElementID() == component ? inputOf(first, 2) : kNone;
  };
  switch (KindOf(destination)) {
    case kSamplerItem_Oscillator:
      return outputOf(layer.Oscillator(), kPitch);
    case kSamplerItem_Amplifier:
      return outputOf(layer.Amplifier(), kGain);
    case kSamplerItem_Filter:
      return outputOf(layer.Filter(), kCutoff);
    case kSamplerItem_LFO: {
      const VoiceLFO* const lfo = Find(LFOs(), component);
      // Inputs lie in groups, one for each LFO: the rate of the third one is at kLFOs + 2 * 2 + 1.
      return lfo ? inputOf(kLFOs + (lfo - mLFOs.data()) * VoiceLFO::kInputs, VoiceLFO::kInputs) : kNone;
    }
    case kSamplerItem_Envelope: {
      const VoiceEnvelope* const envelope = Find(Envelopes(), component);
      if (!envelope) return kNone;
      return inputOf(kEnvelopes + (envelope - mEnvelopes.data()) * VoiceEnvelope::kInputs, VoiceEnvelope::kInputs);
    }
    case kSamplerItem_Connection:
      return static_cast<UInt16>(kConnections + (component & 0xFF));  // its number, for now
    default:
      return kNone;
  }
}

/// False when a connection leads nowhere.
bool VoiceNetwork::Connect(const ZoneState& zone, const VoicePool& pool) {
  const LayerState& layer = zone.Layer();
  mConnections.clear();
  mLoudness = nullptr;
  mKeyScale = 0;
  bool hasKeyScale = false;

  constexpr UInt32 kNumbers = 256;
  std::array<UInt16, kNumbers> places;  // of the layer's connections, by their numbers
  places.fill(kNone);
  for (const bool areModulating : {true, false}) {
    for (const Held<ConnectionState>& state : layer.Items().connections) {
      const UInt32 sourceID = state->source, controlID = state->control, destination = state->destination;
      if (IsModulator(destination) != areModulating) continue;
      const ControlSource* const source = FindSource(sourceID, pool);
      const ControlSource* const control = controlID != 0 ? FindSource(controlID, pool) : nullptr;
      const UInt16 input = FindInput(destination, layer);
      // Checked before IsEnabled, so a connection that is switched off must lead somewhere, too.
      if (!source || (controlID != 0 && !control) || input == kNone) return false;

      const UInt32 parameter = ParameterOf(destination);
      // The first envelope found that moves a gain. Other sources leave this null and the search
      // goes on.
      if (!mLoudness && parameter == kSamplerDestination_Gain)
        mLoudness = Find(std::as_const(*this).Envelopes(), sourceID);
      if (!hasKeyScale && sourceID == kSamplerSource_Key && parameter == kSamplerDestination_Pitch) {
        // Only the first connection from key to pitch is the key scale. A zone without pitch
        // tracking leaves that one out and keeps the others, and mKeyScale stays 0.
        hasKeyScale = true;
        if (!zone.pitchTracking) continue;
        mKeyScale = state->scale;
      }
      // More than kMostConnections are dropped without failing, which keeps room for the unit's
      // parameters.
      if (!state->IsEnabled() || mConnections.size() == kMostConnections) continue;
      places[state->Number() % kNumbers] = static_cast<UInt16>(mConnections.size());
      mConnections.emplace_back(*source, control,
                                Connection::Shape{.scale = state->scale,
                                                  .curve = static_cast<Connection::Curve>(state->transform - 1),
                                                  .isInverse = state->inverse,
                                                  .isBipolar = state->bipolar},
                                input);
    }
    // Taken after the first pass, when the list holds nothing but connections to modulators.
    if (areModulating) mModulating = static_cast<UInt32>(mConnections.size());
  }
  // Needs both passes done, as the connection that is moved may be in either. If number 7 landed
  // at index 4, kConnections + 7 becomes kConnections + 4. One that was left out gives kNone, and
  // RunModulators passes over it.
  for (Connection& connection : std::span(mConnections).first(mModulating)) {
    if (connection.Input() < kConnections) continue;
    const UInt16 place = places[connection.Input() - kConnections];
    connection.SetInput(place == kNone ? kNone : kConnections + place);
  }

  const auto connectUnit = [&](UInt32 parameter, Output output, const Connection::Shape& shape) {
    // The pool must know these parameters, since the result is used without a check. They are
    // added even when the layer has used all its connections.
    mConnections.emplace_back(*FindSource(parameter, pool), nullptr, shape, output);
  };
  connectUnit(kSamplerParameter_Gain, kGain, {.scale = -96, .isInverse = true});
  connectUnit(kSamplerParameter_FineTuning, kPitch, {.scale = 99, .isBipolar = true});
  connectUnit(kSamplerParameter_CoarseTuning, kPitch, {.scale = 2400, .isBipolar = true});
  connectUnit(kSamplerParameter_Pan, kPan, {.scale = 0.5f, .isBipolar = true});
  return true;
}

void VoiceNetwork::Start(bool opensGates) {
  // Gives the envelopes their modulated times before the gates open, because OpenGate already
  // enters the first stages with them. It also fills the inputs that the LFOs start with.
  RunModulators(0);
  if (opensGates) OpenGates();
  for (UInt32 i = 0; i < mLFOCount; ++i) mLFOs[i].Start(LFOInputs(i));
  // Comes after the gates and LFOs, so that the outputs begin with the values these have just
  // told.
  RunOutputs();
}

void VoiceNetwork::OpenGates() {
  for (VoiceEnvelope& envelope : Envelopes()) envelope.OpenGate();
}

void VoiceNetwork::CloseGates(UInt32 frame) {
  for (VoiceEnvelope& envelope : Envelopes()) envelope.CloseGate(frame);
}

void VoiceNetwork::FastRelease() {
  for (VoiceEnvelope& envelope : Envelopes()) envelope.FastRelease();
}

// Each one shortens what the one before allowed, so the run ends where the first of them needs a
// change: of 512 frames, an envelope with 100 left in its stage allows 100.
UInt32 VoiceNetwork::RunFrames(UInt32 frames) const {
  for (const VoiceEnvelope& envelope : Envelopes()) frames = envelope.RunFrames(frames);
  for (const VoiceLFO& lfo : LFOs()) frames = lfo.RunFrames(frames);
  return frames;
}

void VoiceNetwork::Run(UInt32 frames) {
  RunModulators(frames);
  RunOutputs();
}

// Reads all connections before any envelope or LFO moves. They see each other's values from the
// run before, and their order does not matter.
void VoiceNetwork::RunModulators(UInt32 frames) {
  mInputs.fill(0);
  // Sustain levels are scaled by the product of what comes, all else is a sum.
  for (UInt32 i = 0; i < mEnvelopeCount; ++i) mInputs[InputOfEnvelope(i, VoiceEnvelope::kSustainInput)] = 1;
  // Inputs that begin at 1 and are multiplied: two connections of 0.5 make 0.25 of the sustain
  // level.
  const auto isFactor = [](UInt16 input) {
    return input >= kEnvelopes && (input - kEnvelopes) % VoiceEnvelope::kInputs == VoiceEnvelope::kSustainInput;
  };
  for (UInt32 i = 0; i < mModulating; ++i) {
    const Float32 value = mConnections[i].Get();
    const UInt16 input = mConnections[i].Input();
    // An index into mConnections, no longer a number, since Connect has replaced it.
    if (input >= kConnections) {
      if (input != kNone) mConnections[input - kConnections].Modulate(value);
    } else if (isFactor(input)) {
      mInputs[input] *= value;
    } else {
      mInputs[input] += value;
    }
  }
  for (UInt32 i = 0; i < mEnvelopeCount; ++i) {
    // Before the run, so that new times count for these frames already.
    mEnvelopes[i].Modulate(EnvelopeInputs(i));
    mEnvelopes[i].Run(frames);
  }
  for (UInt32 i = 0; i < mLFOCount; ++i) {
    mLFOs[i].Modulate(LFOInputs(i));
    // An LFO tells its value from before these frames, an envelope its level after them.
    mLFOs[i].Run(frames);
  }
}

// Adds to what RunModulators has cleared, so it must run once after each call of that; a second
// time would count everything double. No input here is kNone, as Connect refuses such connections.
void VoiceNetwork::RunOutputs() {
  for (Connection& connection : std::span(mConnections).subspan(mModulating)) {
    mInputs[connection.Input()] += connection.Get();
  }
}
