#pragma once

#include "platform/runtime/QLRef.h"
#include "utility/ByteReader.h"

/// What the frames of a whole tag say, by their IDs. Frames that may occur several times have a dictionary of their
/// own, by their identifiers. Throws 'what' when there is nothing.
QLRef AudioFormatProperty_ID3TagToDictionary(ByteSpan tag);
