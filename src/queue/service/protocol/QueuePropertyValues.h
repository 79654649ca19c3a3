#pragma once

#include "platform/runtime/QLRef.h"
#include "utility/ByteReader.h"

// Values of queue properties on their way between processes. All throw -66684 for a property that cannot travel, and
// -66683 for a value that is none of it.

/// The value as data to send.
QLRef AQSerializeProperty(UInt32 propertyID, ByteSpan value);
/// Writes as much of the value as there is room for. The objects in a whole value belong to the caller.
void AQDeserializeProperty(UInt32 propertyID, ByteSpan data, void* outValue, UInt32& ioSize);
