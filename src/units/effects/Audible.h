#pragma once

#include "utility/HvBufferList.h"
#include "utility/HvStreamBasicDescription.h"

/// What is no louder counts as silence. Full scale is 1.
inline constexpr Float32 kAudible = 1e-6f;

/// Filters ring on after their input: takes back that the output is silent while there is sound in it.
void TakeBackSilence(UInt32& ioActionFlags, const AudioBufferList& output,
                     HvStreamBasicDescription::CommonPCMFormat samples);
