#pragma once

#include "utility/ipc/Marshaller.h"

/// What a client may set: names, layouts and numbers are small. Cookies may be longer, and are counted as his memory.
inline constexpr size_t kMostPropertyBytes = 0x10000;

// Values of queue properties on their way between processes. All throw -66684 for a property that cannot travel, and
// -66683 for a value that is none of it.

/// The value as data to send.
QLRef AQSerializeProperty(UInt32 propertyID, ByteSpan value);
/// The same for a value whose objects belong to the caller, who needs them no more.
QLRef AQSerializeOwnedProperty(UInt32 propertyID, ByteSpan value);

MarshalledValue AQDeserializeProperty(UInt32 propertyID, ByteSpan data);
/// Writes as much of the value as there is room for. The objects in a whole value belong to the caller.
void AQDeserializeProperty(UInt32 propertyID, ByteSpan data, void* outValue, UInt32& ioSize);
