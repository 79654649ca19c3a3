#pragma once

#include "Sonorix/SonorixBase.h"

// AIFF and HVF files hold channel layouts as this library does, but big-endian. Both functions work in place on a
// layout in size bytes.

/// Afterwards the layout counts no more descriptions than there are.
void AudioChannelLayout_BtoN(AudioChannelLayout* layout, UInt32 size);

/// Throws '!siz', before it changes anything, when the layout is larger.
void AudioChannelLayout_NtoB(AudioChannelLayout* layout, UInt32 size);
