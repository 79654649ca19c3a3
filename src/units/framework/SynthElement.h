#pragma once

#include <array>

#include "units/framework/AUElement.h"
#include "units/framework/MidiControls.h"
#include "units/framework/SynthNote.h"

class AUInstrumentBase;

/// A part of an instrument: what its notes sound like.
class SynthPartElement : public AUElement {
 public:
  using AUElement::AUElement;
};

/// The notes, pedals and controllers of one MIDI channel. All but the controllers belongs to the render thread.
class SynthGroupElement : public AUElement {
 public:
  explicit SynthGroupElement(AUInstrumentBase& instrument,
                             std::unique_ptr<MidiControls> controls = std::make_unique<MidiControls>());

  AUInstrumentBase& Instrument() const { return mInstrument; }
  MidiControls& Controls() const { return *mControls; }

  /// Whether the group is this one's. The first that asks gets a group without an ID, on any thread.
  bool HasOrTakesID(UInt32 id);

  /// False when the note does not sound.
  bool NoteOn(SynthNote& note, SynthPartElement* part, NoteInstanceID id, UInt32 offset,
              const MusicDeviceNoteParams& parameters);
  void NoteOff(NoteInstanceID id, UInt32 offset);
  void SustainOn();
  void SustainOff(UInt32 offset);
  void SostenutoOn();
  void SostenutoOff(UInt32 offset);
  void LiftPedals(UInt32 offset);
  void AllNotesOff(UInt32 offset);
  void AllSoundOff(UInt32 offset);

  OSStatus Render(UInt64 absoluteFrame, UInt32 frames, std::span<AudioBufferList* const> outputs);

  /// Looks among all active notes, or only among those that a note-off can release.
  SynthNote* GetNote(NoteInstanceID id, bool unreleasedOnly) const;
  /// Those in one of the states up to kFastReleased.
  const SynthNotes& Notes(SynthNote::State state) const { return mNotes[state]; }

  /// From a note that fades out by itself.
  void NoteFastReleased(SynthNote& note);
  void NoteEnded(SynthNote& note);

 private:
  friend AUInstrumentBase;

  template <class Function>
  void MoveAll(SynthNote::State from, SynthNote::State to, Function&& perform);

  AUInstrumentBase& mInstrument;
  const std::unique_ptr<MidiControls> mControls;
  std::atomic<UInt32> mID;
  std::array<SynthNotes, SynthNote::kFree> mNotes;
  bool mSustainIsDown = false;
  bool mSostenutoIsDown = false;
};
