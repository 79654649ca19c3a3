#pragma once

#include "music/Sequence.h"
#include "music/TrackIterator.h"

inline Sequence* MusicObject(MusicSequence ref) { return Sequence::FromRef(ref); }
inline SequenceTrack* MusicObject(MusicTrack ref) { return SequenceTrack::FromRef(ref); }
inline TrackIterator* MusicObject(MusicEventIterator ref) { return TrackIterator::FromRef(ref); }

/// Runs a call on the object of a reference. What the body returns or throws is the status.
template <class Ref, class Body>
OSStatus MusicCall(Ref ref, Body&& body) {
  constexpr OSStatus kUnknownFailure = -1;
  return CatchStatus(kMemoryFullError, kUnknownFailure, [&]() -> OSStatus {
    auto* const object = MusicObject(ref);
    if (!object) return kParameterError;
    if constexpr (std::is_void_v<decltype(body(*object))>) {
      body(*object);
      return kNoError;
    } else {
      return body(*object);
    }
  });
}

/// Gives the caller what the body returns.
template <class Ref, class Value, class Body>
OSStatus MusicAnswer(Ref ref, Value* outValue, Body&& body) {
  if (!outValue) return kParameterError;
  return MusicCall(ref, [&](auto& object) { *outValue = body(object); });
}
