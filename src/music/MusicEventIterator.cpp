#include "music/MusicCall.h"

OSStatus NewMusicEventIterator(MusicTrack track, MusicEventIterator* outIterator) {
  return MusicAnswer(track, outIterator, [](SequenceTrack& found) { return (new TrackIterator(found))->GetRef(); });
}

OSStatus DisposeMusicEventIterator(MusicEventIterator iterator) {
  return MusicCall(iterator, [](TrackIterator& found) { delete &found; });
}

OSStatus MusicEventIteratorSeek(MusicEventIterator iterator, Float64 time) {
  return MusicCall(iterator, [&](TrackIterator& found) { found.Seek(time); });
}

OSStatus MusicEventIteratorNextEvent(MusicEventIterator iterator) {
  return MusicCall(iterator, [](TrackIterator& found) -> OSStatus {
    return found.NextEvent() ? OSStatus{kNoError} : OSStatus{kMusicError_EndOfTrack};
  });
}

OSStatus MusicEventIteratorPreviousEvent(MusicEventIterator iterator) {
  return MusicCall(iterator, [](TrackIterator& found) -> OSStatus {
    return found.PreviousEvent() ? OSStatus{kNoError} : OSStatus{kMusicError_StartOfTrack};
  });
}

OSStatus MusicEventIteratorHasNextEvent(MusicEventIterator iterator, UInt8* outHasNextEvent) {
  return MusicAnswer(iterator, outHasNextEvent, [](TrackIterator& found) { return found.HasNext(); });
}

OSStatus MusicEventIteratorHasPreviousEvent(MusicEventIterator iterator, UInt8* outHasPreviousEvent) {
  return MusicAnswer(iterator, outHasPreviousEvent, [](TrackIterator& found) { return found.HasPrevious(); });
}

OSStatus MusicEventIteratorHasCurrentEvent(MusicEventIterator iterator, UInt8* outHasCurrentEvent) {
  return MusicAnswer(iterator, outHasCurrentEvent, [](TrackIterator& found) { return found.Current() != nullptr; });
}

OSStatus MusicEventIteratorGetEventInfo(MusicEventIterator iterator, Float64* outTime, UInt32* outKind,
                                        const void** outData, UInt32* outDataSize) {
  return MusicCall(iterator, [&](TrackIterator& found) {
    const MusicEvent* event = found.Current();
    if (!event) Throw(kMusicError_EndOfTrack);
    if (outTime) *outTime = event->Time();
    if (outKind) *outKind = event->Kind();
    if (outData) *outData = event->Data();
    if (outDataSize) *outDataSize = event->DataSize();
  });
}

OSStatus MusicEventIteratorSetEventInfo(MusicEventIterator iterator, UInt32 kind, const void* data) {
  return MusicCall(iterator, [&](TrackIterator& found) { found.SetEventInfo(kind, data); });
}

OSStatus MusicEventIteratorSetEventTime(MusicEventIterator iterator, Float64 time) {
  return MusicCall(iterator, [&](TrackIterator& found) { found.SetEventTime(time); });
}

OSStatus MusicEventIteratorDeleteEvent(MusicEventIterator iterator) {
  return MusicCall(iterator, [](TrackIterator& found) { found.DeleteEvent(); });
}
