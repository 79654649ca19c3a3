#include "music/NodeDestination.h"

#include <utility>

#include "music/SequencePlayer.h"
#include "platform/Saturate.h"

NodeDestination::NodeDestination(const SequencePlayer& player, Sequence& sequence, AUNode node)
    : SequenceDestination(sequence), mPlayer(player), mNode(node) {
  AudioComponentDescription description{};
  if (AUGraphNodeInfo(sequence.GetGraph(), node, &description, &mUnit) != kNoError) return;
  mIsInstrument = description.type == kComponentType_MusicDevice;
  mTakesMIDI = mIsInstrument || description.type == kComponentType_MusicEffect;
}

void NodeDestination::AddTrack(std::shared_ptr<SequenceTrack> track) {
  if (track->IsAutomation()) {
    mRamps.push_back({std::move(track), {}});
  } else {
    SequenceDestination::AddTrack(std::move(track));
  }
}

void NodeDestination::Chase(Float64 beat) {
  SequenceDestination::Chase(beat);
  mTempo = GetSequence().Maps()->tempo.TempoAt(beat);
  for (Ramps& ramps : mRamps) ramps.start.SeekLastUntil(*ramps.track->Picture(), beat);
}

bool NodeDestination::CheckUnit() {
  AudioUnit unit = nullptr;
  const OSStatus status = AUGraphNodeInfo(GetSequence().GetGraph(), mNode, nullptr, &unit);
  if (unit == mUnit || status == kUnitError_CannotDoInCurrentContext) return true;
  mUnit = nullptr;
  mIsHooked = mTakesMIDI = mIsInstrument = false;
  return false;
}

void NodeDestination::Hook() {
  CheckUnit();
  if (!mUnit) return;
  mIsHooked = true;
  const AUHostCallbacks callbacks{this, GetBeatAndTempo, nullptr, nullptr};
  AudioUnitSetProperty(mUnit, kUnitProperty_HostCallbacks, kUnitScope_Global, 0, &callbacks, sizeof callbacks);
  UInt32 size = sizeof mSampleRate;
  ThrowIfError(AudioUnitGetProperty(mUnit, kUnitProperty_SampleRate, kUnitScope_Output, 0, &mSampleRate, &size));
  ThrowIfError(AudioUnitAddRenderNotify(mUnit, Notify, this));
}

void NodeDestination::Unhook() {
  CheckUnit();
  if (!std::exchange(mIsHooked, false)) return;
  constexpr AUHostCallbacks kNone{};
  AudioUnitSetProperty(mUnit, kUnitProperty_HostCallbacks, kUnitScope_Global, 0, &kNone, sizeof kNone);
  AudioUnitRemoveRenderNotify(mUnit, Notify, this);
}

OSStatus NodeDestination::GetBeatAndTempo(void* client, Float64* outBeat, Float64* outTempo) {
  if (!client) return kParameterError;
  const auto& destination = *static_cast<const NodeDestination*>(client);
  if (outBeat) *outBeat = destination.Start();
  if (outTempo) *outTempo = destination.mTempo;
  return kNoError;
}

// Slices

OSStatus NodeDestination::Notify(void* destination, UInt32* ioActionFlags, const AudioTimeStamp*, UInt32, UInt32 frames,
                                 AudioBufferList*) {
  if (*ioActionFlags & kRenderAction_PreRender) static_cast<NodeDestination*>(destination)->PlaySlice(frames);
  return kNoError;
}

void NodeDestination::PlaySlice(UInt32 frames) {
  const RenderGate::Pass pass(GetSequence().Gate());
  const Float64 end = mPlayer.SliceEnd();
  // A unit may be rendered several times in a slice of the output.
  if (pass != RenderGate::kOpen || mPlayer.IsMoving() || !(end > End())) return;
  mSliceStart = mPlayer.SliceStart();
  const TempoMap& tempo = GetSequence().PlayedMaps()->tempo;
  mStartSeconds = tempo.SecondsOf(mSliceStart);
  mFramesPerSecond = frames / (tempo.SecondsOf(end) - mStartSeconds);
  mTempo = tempo.TempoAt(mSliceStart);
  SkipTo(mSliceStart, mPlayer.PlayRate());
  PlayTo(end);
  for (Ramps& ramps : mRamps) PlayRamps(ramps);
}

/// From the start of the slice, in which the tempo may change.
Float64 NodeDestination::FramesUntil(Float64 beat) const {
  return (GetSequence().PlayedMaps()->tempo.SecondsOf(beat) - mStartSeconds) * mFramesPerSecond;
}

/// A frame of the slice.
UInt64 NodeDestination::TimeOf(Float64 beat) const {
  constexpr Float64 kRounding = 1e-6;
  return SaturateTo<UInt32>(FramesUntil(beat) + kRounding);
}

void NodeDestination::PlayRamps(Ramps& ramps) {
  const TrackPicture& track = *ramps.track->Picture();
  if (ramps.start.IsOutdated(track)) ramps.start.SeekLastUntil(track, Start());
  constexpr int kMostRamps = 100;  // the others come with the next slice
  for (int i = 0; i < kMostRamps; ++i) {
    PlaybackIterator next = ramps.start;
    const MusicEvent* const start = next.Current(track);
    if (!start) return;
    const Float64 startBeat = next.BeatOf(track, *start);
    next.Advance(track);
    const MusicEvent* const end = next.Current(track);
    if (!end || startBeat >= End()) return;
    const Float64 endBeat = next.BeatOf(track, *end);
    if (ramps.track->IsHeard()) PlayRamp(*start, startBeat, *end, endBeat);
    if (endBeat > End()) return;
    ramps.start = next;
  }
}

/// Ramps that are longer than a slice are told again in each.
void NodeDestination::PlayRamp(const MusicEvent& start, Float64 startBeat, const MusicEvent& end, Float64 endBeat) {
  if (start.Kind() != kMusicEvent_Parameter || end.Kind() != kMusicEvent_Parameter) return;
  const auto& from = start.As<ParameterEvent>();
  const auto& to = end.As<ParameterEvent>();
  const bool isSame = from.parameterID == to.parameterID && from.scope == to.scope && from.element == to.element;
  if (!isSame || from.value == to.value) return;
  const TempoMap& tempo = GetSequence().PlayedMaps()->tempo;
  const Float64 seconds = (tempo.SecondsOf(endBeat) - tempo.SecondsOf(startBeat)) / mPlayer.PlayRate();
  AudioUnitParameterEvent ramp{from.scope, from.element, from.parameterID, kParameterEvent_Ramped, {}};
  ramp.eventValues.ramp = {SaturateTo<SInt32>(FramesUntil(startBeat)), SaturateTo<UInt32>(seconds * mSampleRate),
                           from.value, to.value};
  AudioUnitScheduleParameters(mUnit, &ramp, 1);
}

// Events

bool NodeDestination::Send(const MIDIChannelMessage& message, UInt64 time) {
  if (mTakesMIDI) {
    MusicDeviceMIDIEvent(mUnit, message.status, message.data1, message.data2, static_cast<UInt32>(time));
  }
  return true;
}

void NodeDestination::SendRawData(const MusicEvent& event, UInt64) {
  const ByteSpan bytes = event.Bytes();
  if (mTakesMIDI) MusicDeviceSysEx(mUnit, bytes.data(), static_cast<UInt32>(bytes.size()));
}

bool NodeDestination::StartNote(const ExtendedNoteOnEvent& note, UInt64 time, NoteInstanceID& outInstance) {
  return mIsInstrument && MusicDeviceStartNote(mUnit, note.instrumentID, note.groupID, &outInstance,
                                               static_cast<UInt32>(time), &note.extendedParams) == kNoError;
}

void NodeDestination::StopNote(UInt32 group, NoteInstanceID instance, UInt64 time) {
  MusicDeviceStopNote(mUnit, group, instance, static_cast<UInt32>(time));
}

void NodeDestination::SetParameter(const ParameterEvent& parameter, UInt64 time) {
  if (!mUnit) return;
  AudioUnitParameterEvent event{
      parameter.scope, parameter.element, parameter.parameterID, kParameterEvent_Immediate, {}};
  event.eventValues.immediate = {static_cast<UInt32>(time), parameter.value};
  AudioUnitScheduleParameters(mUnit, &event, 1);
}

void NodeDestination::SetPreset(const AUPresetEvent& preset) {
  if (!mUnit) return;
  AudioUnitSetProperty(mUnit, kUnitProperty_ClassInfo, preset.scope, preset.element, &preset.preset,
                       sizeof preset.preset);
}
