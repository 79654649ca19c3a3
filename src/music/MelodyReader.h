#pragma once

#include "music/Sequence.h"

/// Adds an iMelody ringtone to a sequence: a track for the melody and one for each part of it that is repeated. Where a
/// text cannot be understood the melody ends; one that ends too soon is also thrown as a failure.
void ReadMelody(Sequence& sequence, ByteSpan text);
