#pragma once

#include <list>
#include <span>

#include "Sonorix/AudioUnit.h"

class SynthGroupElement;
class SynthNote;
class SynthPartElement;

/// Notes in one state, the latest first. They move between lists without taking memory.
using SynthNotes = std::list<SynthNote*>;

/// One voice of an instrument. It plays one note after another, on the render thread only.
class SynthNote {
 public:
  enum State : UInt8 {
    kAttacked,
    kHeldBySostenuto,
    kReleasedInSostenuto,  // sounds on until the sostenuto pedal is up
    kReleasedInSustain,    // sounds on until the sustain pedal is up
    kReleased,
    kFastReleased,
    kFree,
    kStarting
  };
  static constexpr UInt32 kNever = 0xFFFFFFFF;

  SynthNote() = default;
  virtual ~SynthNote() = default;
  SynthNote(const SynthNote&) = delete;
  SynthNote& operator=(const SynthNote&) = delete;

  /// Begins to sound. False when there is nothing to hear: then the note is free again.
  virtual bool Attack(const MusicDeviceNoteParams& parameters) = 0;
  /// Adds the next frames to the buffers of the output buses.
  virtual OSStatus Render(UInt64 absoluteFrame, UInt32 frames, std::span<AudioBufferList* const> outputs) = 0;
  /// How loud the note is now: the quietest goes first when there are too many.
  virtual Float32 Amplitude() = 0;

  // The frames count from the start of the next or, inside a render, the current slice.

  virtual void Release(UInt32 frame) { mReleaseFrame = frame; }
  /// Fades out at once, to make room for others.
  virtual void FastRelease(UInt32 frame) { mReleaseFrame = frame; }
  /// The voice is taken for another note or stopped, without a fade.
  virtual void Kill(UInt32 frame) { mKillFrame = frame; }
  /// To be called by the note when it has faded out: it is free then.
  virtual void NoteEnded(UInt32 frame);

  virtual void Reset();

  /// Of its pitch and the pitch wheel, in Hz.
  virtual Float64 Frequency() const;
  virtual Float64 SampleRate() const;

  State GetState() const { return mState; }
  bool IsActive() const { return mState <= kReleased; }
  NoteInstanceID GetNoteID() const { return mNoteID; }
  Float32 GetPitch() const { return mPitch; }  // MIDI key number with fraction
  Float32 GetVelocity() const { return mVelocity; }
  UInt64 GetAbsoluteStartFrame() const { return mAbsoluteStartFrame; }
  UInt32 GetRelativeStartFrame() const { return mRelativeStartFrame; }
  UInt32 GetReleaseFrame() const { return mReleaseFrame; }
  UInt32 GetKillFrame() const { return mKillFrame; }
  SynthPartElement* GetPart() const { return mPart; }
  SynthGroupElement* GetGroup() const { return mGroup; }

 private:
  friend class AUInstrumentBase;
  friend class SynthGroupElement;

  bool AttackNote(SynthPartElement* part, SynthGroupElement& group, NoteInstanceID note, UInt64 absoluteStart,
                  UInt32 relativeStart, const MusicDeviceNoteParams& parameters);

  SynthPartElement* mPart = nullptr;
  SynthGroupElement* mGroup = nullptr;
  NoteInstanceID mNoteID = kNever;
  State mState = kFree;
  SynthNotes::iterator mPlace;  // in the list of that state
  UInt64 mAbsoluteStartFrame = 0;
  UInt32 mRelativeStartFrame = 0;
  UInt32 mReleaseFrame = kNever;
  UInt32 mKillFrame = kNever;
  Float32 mPitch = 0;
  Float32 mVelocity = 0;
};
