#include "units/framework/AUInstrumentBase.h"

#include <algorithm>

#include "platform/Saturate.h"

namespace {

constexpr UInt32 kAnyGroup = 0xFFFFFFFF;
constexpr NoteInstanceID kHighestKey = 128;  // IDs that the unit hands out lie above

}  // namespace

AUInstrumentBase::AUInstrumentBase(AudioComponentInstance instance, UInt32 inputs, UInt32 outputs, UInt32 groups,
                                   UInt32 parts)
    : MusicDeviceBase(instance, inputs, outputs, groups), mInitialParts(parts), mLastNoteID(kHighestKey) {
  SetWantsRenderThreadID(true);
}

void AUInstrumentBase::Initialize() {
  ForgetWaiting();
  mAbsoluteFrame = 0;
  mLastNoteID = kHighestKey;
}

void AUInstrumentBase::Reset(UInt32 scope, UInt32 element) {
  if (scope == kUnitScope_Global) {
    ForgetWaiting();
    for (SynthNote* note : mNotes) {
      if (note->GetState() == SynthNote::kFree) continue;
      note->Kill(0);
      SetState(*note, SynthNote::kFree);
    }
    mAbsoluteFrame = 0;
    for (SynthGroupElement& group : Groups()) {
      group.LiftPedals(0);
      group.Controls().Reset();
    }
  }
  MusicDeviceBase::Reset(scope, element);
}

std::unique_ptr<AUElement> AUInstrumentBase::CreateElement(UInt32 scope, UInt32 element) {
  switch (scope) {
    case kUnitScope_Group:
      return std::make_unique<SynthGroupElement>(*this);
    case kUnitScope_Part:
      return std::make_unique<SynthPartElement>(*this);
    default:
      return MusicDeviceBase::CreateElement(scope, element);
  }
}

bool AUInstrumentBase::ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) {
  return MusicDeviceBase::ValidFormat(scope, element, format) &&
         (!SupportedNumChannels().empty() ||
          format.channelsPerFrame == GetStreamFormat(scope, element).channelsPerFrame);
}

// Voices

void AUInstrumentBase::FreeAllNotes(UInt32 maximumActive) {
  for (SynthGroupElement& group : Groups()) {
    for (SynthNotes& list : group.mNotes) list.clear();
    group.LiftPedals(0);
  }
  mFreeNotes.clear();
  mActiveNotes = 0;
  mMaximumActiveNotes = maximumActive;
  for (SynthNote* note : mNotes) {
    note->Reset();
    note->mState = SynthNote::kFree;
    note->mPlace = mFreeNotes.insert(mFreeNotes.begin(), note);
  }
}

SynthNotes& AUInstrumentBase::NotesIn(SynthNote::State state, SynthGroupElement* group) {
  switch (state) {
    case SynthNote::kFree:
      return mFreeNotes;
    case SynthNote::kStarting:
      return mStartingNotes;
    default:
      return group->mNotes[state];
  }
}

/// Every change of a state goes through here, so that the count of active notes is always right.
void AUInstrumentBase::SetState(SynthNote& note, SynthNote::State state) {
  SynthNotes& to = NotesIn(state, note.mGroup);
  to.splice(to.begin(), NotesIn(note.mState, note.mGroup), note.mPlace);
  if (note.IsActive()) --mActiveNotes;
  note.mState = state;
  if (note.IsActive()) ++mActiveNotes;
}

/// The quietest note in that state, or the next lower one that has notes, of the first group that has any.
SynthNote* AUInstrumentBase::FindNoteToSteal(SynthNote::State from) {
  for (int state = from; state >= SynthNote::kAttacked; --state) {
    for (SynthGroupElement& group : Groups()) {
      const SynthNotes& notes = group.mNotes[state];
      if (notes.empty()) continue;
      return *std::min_element(notes.begin(), notes.end(), [](SynthNote* left, SynthNote* right) {
        const Float32 leftAmplitude = left->Amplitude(), rightAmplitude = right->Amplitude();
        return leftAmplitude < rightAmplitude ||
               (leftAmplitude == rightAmplitude && left->GetAbsoluteStartFrame() < right->GetAbsoluteStartFrame());
      });
    }
  }
  return nullptr;
}

OSStatus AUInstrumentBase::RealTimeStartNote(SynthGroupElement& group, NoteInstanceID id, UInt32 offset,
                                             const MusicDeviceNoteParams& parameters) {
  if (mActiveNotes >= MaximumActiveNotes()) {
    if (SynthNote* quietest = FindNoteToSteal(SynthNote::kReleased)) {
      SetState(*quietest, SynthNote::kFastReleased);
      quietest->FastRelease(offset);
    }
  }
  if (mFreeNotes.empty()) {
    SynthNote* const quietest = FindNoteToSteal(SynthNote::kFastReleased);
    if (!quietest) return -1;
    quietest->Kill(offset);
    SetState(*quietest, SynthNote::kFree);
  }
  SynthNote& note = *mFreeNotes.front();
  SetState(note, SynthNote::kStarting);
  group.NoteOn(note, GetPartElement(0), id, offset, parameters);
  return kNoError;
}

// Groups

SynthGroupElement* AUInstrumentBase::GetElForGroupID(UInt32 id) {
  for (SynthGroupElement& group : Groups()) {
    if (group.HasOrTakesID(id)) return &group;
  }
  return nullptr;
}

SynthGroupElement* AUInstrumentBase::FindGroupOfNote(NoteInstanceID note) {
  for (SynthGroupElement& group : Groups()) {
    if (group.GetNote(note, false)) return &group;
  }
  return nullptr;
}

// Events

OSStatus AUInstrumentBase::StartNote(UInt32, UInt32 group, NoteInstanceID* outNote, UInt32 offset,
                                     const MusicDeviceNoteParams& parameters) {
  if (parameters.argumentCount < 2) return kParameterError;
  const NoteInstanceID note = outNote ? ++mLastNoteID : SaturateTo<UInt32>(parameters.pitch);
  if (outNote) *outNote = note;
  return Send({SynthEvent::kStartNote, group, offset, note, &parameters});
}

OSStatus AUInstrumentBase::StopNote(UInt32 group, NoteInstanceID note, UInt32 offset) {
  return Send({SynthEvent::kStopNote, group, offset, note});
}

/// Acts at once on the render thread, after what waits, unless another thread is changing the unit.
OSStatus AUInstrumentBase::Send(const SynthEvent& event) {
  if (IsRenderThread()) {
    const RenderGate::Pass pass(Gate());
    if (pass == RenderGate::kOpen) {
      PerformWaiting();
      return Perform(event);
    }
  }
  return mEvents.Add(event) ? kNoError : OSStatus{-1};
}

/// What one event runs into does not keep the others from being performed.
void AUInstrumentBase::PerformWaiting() {
  mEvents.TakeAll(
      [this](const SynthEvent& event) { CatchStatus(kMemoryFullError, -1, [&] { return Perform(event); }); });
}

/// While the unit does not render.
void AUInstrumentBase::ForgetWaiting() {
  mEvents.TakeAll([](const SynthEvent&) {});
}

OSStatus AUInstrumentBase::Perform(const SynthEvent& event) {
  const bool isOfAnyGroup = event.kind == SynthEvent::kStopNote && event.group == kAnyGroup;
  SynthGroupElement* const group = isOfAnyGroup ? FindGroupOfNote(event.note) : GetElForGroupID(event.group);
  if (!group) return kUnitError_InvalidElement;
  switch (event.kind) {
    case SynthEvent::kStartNote:
      return RealTimeStartNote(*group, event.note, event.offset, *event.parameters);
    case SynthEvent::kStopNote:
      group->NoteOff(event.note, event.offset);
      break;
    case SynthEvent::kSustainOn:
      group->SustainOn();
      break;
    case SynthEvent::kSustainOff:
      group->SustainOff(event.offset);
      break;
    case SynthEvent::kSostenutoOn:
      group->SostenutoOn();
      break;
    case SynthEvent::kSostenutoOff:
      group->SostenutoOff(event.offset);
      break;
    case SynthEvent::kAllNotesOff:
      group->AllNotesOff(event.offset);
      break;
    case SynthEvent::kAllSoundOff:
      group->AllSoundOff(event.offset);
      break;
    case SynthEvent::kLiftPedals:
      group->LiftPedals(event.offset);
      break;
  }
  return kNoError;
}

template <class Function>
OSStatus AUInstrumentBase::ForControls(UInt8 channel, Function&& change) {
  SynthGroupElement* const group = GetElForGroupID(channel);
  if (!group) return kUnitError_InvalidElement;
  change(group->Controls());
  return kNoError;
}

OSStatus AUInstrumentBase::HandleControlChange(UInt8 channel, UInt8 controller, UInt8 value, UInt32 offset) {
  constexpr UInt8 kFirstChannelMode = 102;  // from here on undefined, or no value to keep
  const bool isDown = value >= 64;
  if (controller == MidiControls::kSustain) {
    return Send({isDown ? SynthEvent::kSustainOn : SynthEvent::kSustainOff, channel, offset});
  }
  if (controller == MidiControls::kSostenuto) {
    return Send({isDown ? SynthEvent::kSostenutoOn : SynthEvent::kSostenutoOff, channel, offset});
  }
  return ForControls(channel, [&](MidiControls& controls) {
    if (controller < kFirstChannelMode) controls.SetController(controller, value);
  });
}

OSStatus AUInstrumentBase::HandlePitchWheel(UInt8 channel, UInt16 position, UInt32) {
  return ForControls(channel, [&](MidiControls& controls) { controls.SetPitchWheel(position); });
}

OSStatus AUInstrumentBase::HandleChannelPressure(UInt8 channel, UInt8 pressure, UInt32) {
  return ForControls(channel, [&](MidiControls& controls) { controls.SetChannelPressure(pressure); });
}

OSStatus AUInstrumentBase::HandlePolyPressure(UInt8 channel, UInt8 key, UInt8 pressure, UInt32) {
  return ForControls(channel, [&](MidiControls& controls) { controls.SetPolyPressure(key, pressure); });
}

OSStatus AUInstrumentBase::HandleProgramChange(UInt8 channel, UInt8 program) {
  return ForControls(channel, [&](MidiControls& controls) { controls.SetProgramChange(program); });
}

/// The controllers are reset at once, as they are set: those that are set next keep their values.
OSStatus AUInstrumentBase::HandleResetAllControllers(UInt8 channel) {
  const OSStatus status = ForControls(channel, [](MidiControls& controls) { controls.Reset(); });
  return status == kNoError ? Send({SynthEvent::kLiftPedals, channel, 0}) : status;
}

OSStatus AUInstrumentBase::HandleAllNotesOff(UInt8 channel) { return Send({SynthEvent::kAllNotesOff, channel, 0}); }

OSStatus AUInstrumentBase::HandleAllSoundOff(UInt8 channel) { return Send({SynthEvent::kAllSoundOff, channel, 0}); }

// Render

OSStatus AUInstrumentBase::Render(UInt32&, const AudioTimeStamp& timeStamp, UInt32 frames) {
  mAbsoluteFrame = SaturateTo<UInt64>(timeStamp.sampleTime);
  PerformWaiting();

  constexpr UInt32 kMaximumOutputs = 16;  // that notes play to
  AudioBufferList* outputs[kMaximumOutputs];
  UInt32 count = 0;
  const bool isPrepared = Outputs().GetNumberOfElements() == 1;  // perhaps with the caller's own buffers
  for (AUElement& element : Outputs().Elements()) {
    AUIOElement& output = *element.AsIOElement();
    if (!output.WillAllocate()) return kUnitError_InvalidPropertyValue;
    AudioBufferList& buffers = isPrepared ? output.GetBufferList() : output.PrepareBuffer(frames);
    FillWithSilence(buffers);
    if (count < kMaximumOutputs) outputs[count++] = &buffers;
  }
  for (SynthGroupElement& group : Groups()) {
    if (const OSStatus status = group.Render(mAbsoluteFrame, frames, {outputs, count})) return status;
  }
  mAbsoluteFrame += frames;
  return kNoError;
}
