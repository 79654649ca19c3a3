#pragma once

#include "Sonorix/AudioFile.h"
#include "units/sampler/samples/Sample.h"

/// What a sound file says of how to play it on keys. Its loop lies within the frames, or there is none.
SampleInfo ReadSampleInfo(AudioFileID file, UInt64 frames);
