#pragma once

#include "utility/ByteReader.h"

/// Whether the synthesizer is one that a part of a DLS bank is meant for.
bool IsConditionMet(ByteReader expression);
