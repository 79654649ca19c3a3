#pragma once

#include "units/framework/SynthElement.h"
#include "units/sampler/SamplerNote.h"
#include "units/sampler/voice/VoicePool.h"

/// The only channel of a sampler: decides which notes give way to others.
class SamplerElement final : public SynthGroupElement {
 public:
  SamplerElement(AUInstrumentBase& unit, const InstrumentState& instrument)
      : SynthGroupElement(unit, std::make_unique<MIDIControlDelegate>()), mInstrument(instrument) {}

  const InstrumentState& GetInstrument() const { return mInstrument; }
  MIDIControlDelegate& Sources() const { return static_cast<MIDIControlDelegate&>(Controls()); }

  /// While the unit is initialized; otherwise null.
  VoicePool* Voices() const { return mVoices; }
  void SetVoices(VoicePool* voices) { mVoices = voices; }

  // What fades out does so from where the new note starts, a frame of the next slice.

  /// Before a note starts on the same key.
  void HandleSelfExclusive(UInt32 key, UInt32 frame);
  /// Before a zone starts that belongs to an exclusive group.
  void HandleKeyExclusive(const ZoneState& zone, UInt32 frame);
  /// Before a layer that has as many voices as it may gets more.
  void HandleLayerStealing(const LayerState& layer, UInt32 frame);
  /// Before a note starts that needs so many voices.
  void MakeRoom(UInt32 voices, UInt32 frame);

  UInt32 CountVoices(const LayerState& layer) const;

 private:
  template <class Function>
  void ForNotes(SynthNote::State last, Function&& function) const;
  template <class Test>
  SamplerNote* FindNoteToSteal(Test&& test) const;
  template <class Test>
  void FadeOut(SamplerNote& note, UInt32 frame, Test&& test);

  const InstrumentState& mInstrument;
  VoicePool* mVoices = nullptr;
};
