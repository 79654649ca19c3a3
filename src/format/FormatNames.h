#pragma once

#include <string>

#include "Sonorix/AudioFormat.h"

/// "Linear PCM, 16 bit little-endian signed integer, 2 channels, 44100 Hz", localized, in UTF-8. Fields of 0 are left
/// out. Throws 'fmt?' for a format that has no name.
std::string AudioFormatProperty_FormatName(const AudioStreamBasicDescription& format);
