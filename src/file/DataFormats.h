#pragma once

#include <vector>

#include "utility/ByteReader.h"

// What several file types need to know of data formats.

/// The formats that there are decoders for. Throws a status when nobody can tell.
std::vector<UInt32> GetAllFormatIDs();

/// Completes a description that has its sample rate, format ID, channels and, for linear PCM, bits. Some formats
/// need their magic cookie. Returns the status of whoever should know the format; then the sizes are 0.
OSStatus FillOutAudioDescription(AudioStreamBasicDescription& description, ByteSpan magicCookie, bool isFloat);

// Data formats as file types list them: with 0 in the fields that may have any value.

/// A format of which only the ID is fixed, alone in the list. Throws 'fmt?' unless its ID is among those given.
std::vector<AudioStreamBasicDescription> FormatToList(std::span<const UInt32> formatIDs, UInt32 formatID);
AudioStreamBasicDescription LinearPCMToList(UInt32 flags, UInt32 bits);
/// A compressed format as the format information describes it. Throws its status.
AudioStreamBasicDescription CompressedFormatToList(UInt32 formatID);
