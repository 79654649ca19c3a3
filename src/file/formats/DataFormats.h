#pragma once

#include <vector>

#include "utility/ByteReader.h"

// What several file types need to know of data formats.

/// The formats that there are decoders for. Throws a status when nobody can tell.
std::vector<UInt32> GetAllFormatIDs();

/// Completes a description that has its sample rate, format ID, channels and, for linear PCM, bits. Some formats
/// need their magic cookie. Returns the status of whoever should know the format; then the sizes are 0.
OSStatus FillOutAudioDescription(AudioStreamBasicDescription& description, ByteSpan magicCookie, bool isFloat);
