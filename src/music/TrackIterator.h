#pragma once

#include "music/SequenceTrack.h"

/// An application's place among the events of a track. Once the track is gone every call throws kParameterError.
class TrackIterator : public TOpaqueObject<MusicEventIterator, TrackIterator> {
 public:
  explicit TrackIterator(const SequenceTrack& track) : mTrack(track.GetRef()) {}

  void Seek(Float64 time) { mPosition = PositionOf(Events(), time); }
  /// Also onto the end. False at the end.
  bool NextEvent();
  /// False on the first event.
  bool PreviousEvent();

  bool HasNext() const { return mPosition + 1 < Events().size(); }
  bool HasPrevious() const { return !Events().empty() && mPosition != 0; }
  /// Null at the end.
  const MusicEvent* Current() const { return mPosition < Events().size() ? &Events()[mPosition] : nullptr; }

  // The place stays, whichever event comes to it. At the end the first two do nothing.
  void SetEventTime(Float64 time);
  void DeleteEvent();
  void SetEventInfo(UInt32 kind, const void* data);

  void PrintObject(FILE* file) override { fputs("TrackIterator\n", file); }

 private:
  SequenceTrack& Track() const;
  const MusicEventList& Events() const { return Track().Events(); }

  MusicTrack mTrack;
  size_t mPosition = 0;
};
