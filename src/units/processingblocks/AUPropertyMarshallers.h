#pragma once

#include "utility/ipc/Marshaller.h"

/// For the properties of audio units. Null for one that means nothing in another process.
const Marshaller* AUPropertyMarshaller(UInt32 propertyID);
