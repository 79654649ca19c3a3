#pragma once

#include "Sonorix/SonorixBase.h"

// Interleaved stereo from single channels. Source and destination do not overlap.

/// Both channels of a frame are the mono sample.
void UpmixMonoToStereoInterleaved16_ARM(const SInt16* mono, SInt16* stereo, UInt32 frames);
/// The same for integers, fixed-point numbers and floats of 32 bits.
void UpmixMonoToStereoInterleaved32_ARM(const void* mono, void* stereo, UInt32 frames);

void StereoInterleave16_ARM(const SInt16* left, const SInt16* right, SInt16* stereo, UInt32 frames);
