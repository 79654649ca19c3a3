#pragma once

#include "music/Sequence.h"
#include "platform/runtime/QLRef.h"

/// A dictionary of what the sequence says about itself: its title, tempo, key and the like.
QLRef MakeSequenceInfo(const Sequence& sequence);
