#include "units/framework/SynthNote.h"

#include <cmath>

#include "units/framework/AUInstrumentBase.h"

void SynthNote::Reset() {
  mPart = nullptr;
  mGroup = nullptr;
  mNoteID = kNever;
  mAbsoluteStartFrame = 0;
  mRelativeStartFrame = 0;
  mReleaseFrame = kNever;
  mKillFrame = kNever;
}

bool SynthNote::AttackNote(SynthPartElement* part, SynthGroupElement& group, NoteInstanceID note, UInt64 absoluteStart,
                           UInt32 relativeStart, const MusicDeviceNoteParams& parameters) {
  mPart = part;
  mGroup = &group;
  mNoteID = note;
  mAbsoluteStartFrame = absoluteStart;
  mRelativeStartFrame = relativeStart;
  mReleaseFrame = kNever;
  mKillFrame = kNever;
  mPitch = parameters.pitch;
  mVelocity = parameters.velocity;
  return Attack(parameters);
}

void SynthNote::NoteEnded(UInt32) {
  mGroup->NoteEnded(*this);
  mNoteID = kNever;
}

Float64 SynthNote::Frequency() const {
  return 440 * std::exp2((Float64{mPitch} + mGroup->Controls().GetPitchBend() - 69) / 12);
}

Float64 SynthNote::SampleRate() const { return mGroup->Instrument().Output(0).GetStreamFormat().sampleRate; }
