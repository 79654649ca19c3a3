#pragma once

#include "music/Sequence.h"

/// The sequence as a Standard MIDI File with a track for each of its own, after the tempo track. What such files do not
/// have is left out.
std::vector<UInt8> WriteMidiFile(Sequence& sequence, SInt16 resolution);
