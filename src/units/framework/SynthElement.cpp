#include "units/framework/SynthElement.h"

#include "units/framework/AUInstrumentBase.h"

namespace {

constexpr UInt32 kNoID = 0xFFFFFFFF;

constexpr auto kNothing = [](SynthNote&) {};

}  // namespace

SynthGroupElement::SynthGroupElement(AUInstrumentBase& instrument, std::unique_ptr<MidiControls> controls)
    : AUElement(instrument), mInstrument(instrument), mControls(std::move(controls)), mID(kNoID) {}

bool SynthGroupElement::HasOrTakesID(UInt32 id) {
  UInt32 current = kNoID;
  return mID.compare_exchange_strong(current, id) || current == id;
}

/// The note's state is changed first: it may end in the call.
template <class Function>
void SynthGroupElement::MoveAll(SynthNote::State from, SynthNote::State to, Function&& perform) {
  while (!mNotes[from].empty()) {
    SynthNote& note = *mNotes[from].back();
    mInstrument.SetState(note, to);
    perform(note);
  }
}

bool SynthGroupElement::NoteOn(SynthNote& note, SynthPartElement* part, NoteInstanceID id, UInt32 offset,
                               const MusicDeviceNoteParams& parameters) {
  const bool sounds = note.AttackNote(part, *this, id, mInstrument.AbsoluteFrame() + offset, offset, parameters);
  mInstrument.SetState(note, sounds ? SynthNote::kAttacked : SynthNote::kFree);
  return sounds;
}

void SynthGroupElement::NoteOff(NoteInstanceID id, UInt32 offset) {
  SynthNote* const note = GetNote(id, true);
  if (!note) return;
  if (note->GetState() == SynthNote::kHeldBySostenuto) {
    mInstrument.SetState(*note, SynthNote::kReleasedInSostenuto);
  } else if (mSustainIsDown) {
    mInstrument.SetState(*note, SynthNote::kReleasedInSustain);
  } else {
    mInstrument.SetState(*note, SynthNote::kReleased);
    note->Release(offset);
  }
}

void SynthGroupElement::SustainOn() {
  mControls->SetController(MidiControls::kSustain, 127);
  mSustainIsDown = true;
}

void SynthGroupElement::SustainOff(UInt32 offset) {
  mControls->SetController(MidiControls::kSustain, 0);
  mSustainIsDown = false;
  MoveAll(SynthNote::kReleasedInSustain, SynthNote::kReleased, [&](SynthNote& note) { note.Release(offset); });
}

void SynthGroupElement::SostenutoOn() {
  if (mSostenutoIsDown) return;
  mControls->SetController(MidiControls::kSostenuto, 127);
  mSostenutoIsDown = true;
  MoveAll(SynthNote::kAttacked, SynthNote::kHeldBySostenuto, kNothing);
}

void SynthGroupElement::SostenutoOff(UInt32 offset) {
  mControls->SetController(MidiControls::kSostenuto, 0);
  mSostenutoIsDown = false;
  MoveAll(SynthNote::kHeldBySostenuto, SynthNote::kAttacked, kNothing);
  if (mSustainIsDown) {
    MoveAll(SynthNote::kReleasedInSostenuto, SynthNote::kReleasedInSustain, kNothing);
  } else {
    MoveAll(SynthNote::kReleasedInSostenuto, SynthNote::kReleased, [&](SynthNote& note) { note.Release(offset); });
  }
}

void SynthGroupElement::LiftPedals(UInt32 offset) {
  SustainOff(offset);
  SostenutoOff(offset);
}

void SynthGroupElement::AllNotesOff(UInt32 offset) {
  const auto release = [&](SynthNote& note) { note.Release(offset); };
  MoveAll(SynthNote::kAttacked, SynthNote::kReleased, release);
  MoveAll(SynthNote::kHeldBySostenuto, SynthNote::kReleasedInSostenuto, release);
}

void SynthGroupElement::AllSoundOff(UInt32 offset) {
  for (int state = SynthNote::kAttacked; state <= SynthNote::kReleased; ++state) {
    MoveAll(static_cast<SynthNote::State>(state), SynthNote::kFastReleased,
            [&](SynthNote& note) { note.FastRelease(offset); });
  }
}

OSStatus SynthGroupElement::Render(UInt64 absoluteFrame, UInt32 frames, std::span<AudioBufferList* const> outputs) {
  for (SynthNotes& notes : mNotes) {
    for (auto next = notes.begin(); next != notes.end();) {
      SynthNote& note = **next++;  // the note may leave the list
      if (const OSStatus status = note.Render(absoluteFrame, frames, outputs)) return status;
    }
  }
  return kNoError;
}

SynthNote* SynthGroupElement::GetNote(NoteInstanceID id, bool unreleasedOnly) const {
  int last = SynthNote::kReleased;
  if (unreleasedOnly) last = mSostenutoIsDown ? SynthNote::kHeldBySostenuto : SynthNote::kAttacked;
  for (int state = SynthNote::kAttacked; state <= last; ++state) {
    for (SynthNote* note : mNotes[state]) {
      if (note->GetNoteID() == id) return note;
    }
  }
  return nullptr;
}

void SynthGroupElement::NoteFastReleased(SynthNote& note) {
  if (note.IsActive()) mInstrument.SetState(note, SynthNote::kFastReleased);
}

void SynthGroupElement::NoteEnded(SynthNote& note) { mInstrument.SetState(note, SynthNote::kFree); }
