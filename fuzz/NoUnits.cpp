#include "units/framework/BuiltInUnits.h"

// The readers look for codecs among the components; the units of the system are not needed for that.
std::span<const BuiltInUnit* const> BuiltInUnits() { return {}; }
