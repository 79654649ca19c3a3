#pragma once

#include "Sonorix/SonorixBase.h"

// 16-bit sound at gains that move evenly from start to end.

/// Adds it to a sum with 24 bits of fraction.
void Sum16(const SInt16* input, UInt32 frames, Float32 start, Float32 end, SInt32* sum);
/// In place, at gains up to 1.
void Scale16(SInt16* samples, UInt32 frames, Float32 start, Float32 end);
