#pragma once

#include "music/Sequence.h"

/// Adds what a Standard MIDI File holds to a sequence, whose resolution becomes that of the file. Of a file that ends
/// too soon, what was read stays in the sequence; the failure is thrown all the same.
void ReadMidiFile(Sequence& sequence, ByteSpan file, UInt32 flags);
