#pragma once

#include "utility/HvBufferList.h"
#include "utility/HvStreamBasicDescription.h"

/// What is no louder counts as silence. Full scale is 1.
inline constexpr Float32 kAudible = 1e-6f;

/// Whether there is sound in a list: effects ring on after their input. For linear PCM of the usual kinds.
bool IsAudible(const AudioBufferList& list, HvStreamBasicDescription::CommonPCMFormat samples);
