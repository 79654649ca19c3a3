#include "units/framework/BuiltInUnits.h"

std::span<const BuiltInUnit* const> BuiltInUnits() { return {}; }
