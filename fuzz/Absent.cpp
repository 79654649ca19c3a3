#include "Sonorix/AudioSession.h"
#include "units/framework/BuiltInUnits.h"

// The readers look for codecs among the components; neither the units of the system nor its services are needed for
// that.
std::span<const BuiltInUnit* const> BuiltInUnits() { return {}; }
OSStatus AudioSessionCreateForPID() { return 0; }
