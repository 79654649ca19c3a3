#pragma once

#include "units/framework/MusicDeviceBase.h"
#include "units/framework/SynthElement.h"
#include "units/framework/SynthEventQueue.h"

/// Base of the instruments that play a fixed number of voices. The subclass brings the notes; the base starts and
/// stops them as notes, pedals and other messages ask for, on the render thread, and renders those that sound.
/// Messages from other threads wait for the next render.
class AUInstrumentBase : public MusicDeviceBase {
 public:
  AUInstrumentBase(AudioComponentInstance instance, UInt32 inputs, UInt32 outputs, UInt32 groups = 16,
                   UInt32 parts = 1);

  void Initialize() override;
  void Reset(UInt32 scope, UInt32 element) override;
  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override;

  OSStatus StartNote(UInt32 instrument, UInt32 group, NoteInstanceID* outNote, UInt32 offset,
                     const MusicDeviceNoteParams& parameters) override;
  OSStatus StopNote(UInt32 group, NoteInstanceID note, UInt32 offset) override;

  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override;
  std::unique_ptr<AUElement> CreateElement(UInt32 scope, UInt32 element) override;
  void CreateExtendedElements() override { mParts.SetNumberOfElements(mInitialParts); }
  AUScope* GetScopeExtended(UInt32 scope) override { return scope == kUnitScope_Part ? &mParts : nullptr; }

  /// Notes that are not free and not being faded out to make room.
  UInt32 ActiveNotes() const { return mActiveNotes; }
  /// The sample time at which the current slice, or between renders the next one, starts.
  UInt64 AbsoluteFrame() const { return mAbsoluteFrame; }

 protected:
  /// The notes are the subclass's own. To be called while the unit does not render.
  template <class Notes>
  void SetNotes(Notes& notes, UInt32 maximumActive) {
    mNotes.clear();
    for (SynthNote& note : notes) mNotes.push_back(&note);
    FreeAllNotes(maximumActive);
  }
  SynthNote& GetNote(UInt32 index) const { return *mNotes.at(index); }
  SynthPartElement* GetPartElement(UInt32 part) const {
    return static_cast<SynthPartElement*>(mParts.GetElement(part));
  }

  /// On the render thread: takes a voice and lets it play. By default all notes have the first part's sound.
  virtual OSStatus RealTimeStartNote(SynthGroupElement& group, NoteInstanceID note, UInt32 offset,
                                     const MusicDeviceNoteParams& parameters);
  /// How many notes may be active, at most as many as were set.
  virtual UInt32 MaximumActiveNotes() const { return mMaximumActiveNotes; }
  /// The element that plays a MIDI channel; null when all are taken. Called on any thread.
  virtual SynthGroupElement* GetElForGroupID(UInt32 group);

  OSStatus HandleControlChange(UInt8 channel, UInt8 controller, UInt8 value, UInt32 offset) override;
  OSStatus HandlePitchWheel(UInt8 channel, UInt16 position, UInt32 offset) override;
  OSStatus HandleChannelPressure(UInt8 channel, UInt8 pressure, UInt32 offset) override;
  OSStatus HandlePolyPressure(UInt8 channel, UInt8 key, UInt8 pressure, UInt32 offset) override;
  OSStatus HandleProgramChange(UInt8 channel, UInt8 program) override;
  OSStatus HandleResetAllControllers(UInt8 channel) override;
  OSStatus HandleAllNotesOff(UInt8 channel) override;
  OSStatus HandleAllSoundOff(UInt8 channel) override;

 private:
  friend SynthGroupElement;

  auto Groups() {
    return GetScope(kUnitScope_Group).Elements() | std::views::transform([](AUElement& element) -> SynthGroupElement& {
             return static_cast<SynthGroupElement&>(element);
           });
  }
  SynthGroupElement* FindGroupOfNote(NoteInstanceID note);

  void FreeAllNotes(UInt32 maximumActive);
  SynthNotes& NotesIn(SynthNote::State state, SynthGroupElement* group);
  void SetState(SynthNote& note, SynthNote::State state);
  SynthNote* FindNoteToSteal(SynthNote::State from);

  OSStatus Send(const SynthEvent& event);
  void PerformWaiting();
  void ForgetWaiting();
  OSStatus Perform(const SynthEvent& event);
  template <class Function>
  OSStatus ForControls(UInt8 channel, Function&& change);

  const UInt32 mInitialParts;
  AUScope mParts{*this, kUnitScope_Part};

  std::vector<SynthNote*> mNotes;
  SynthNotes mFreeNotes;
  SynthNotes mStartingNotes;
  std::atomic<UInt32> mActiveNotes{0};
  UInt32 mMaximumActiveNotes = 0;

  SynthEventQueue mEvents;
  std::atomic<NoteInstanceID> mLastNoteID;
  UInt64 mAbsoluteFrame = 0;
};
