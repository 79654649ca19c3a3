#pragma once

#include "music/SequenceTrack.h"

struct ChaseOptions {
  bool hasParameters;  // parameters and presets matter to whatever plays the track
  bool hasUserEvents;  // somebody wants to hear of them
};

/// What somebody who plays a track from a beat on has to do first, so that it sounds as if played from the start: the
/// last of each setting before the beat, and the programs that are chosen at it.
MusicEventList ChaseTrack(const TrackPicture& track, Float64 beat, const ChaseOptions& options);
