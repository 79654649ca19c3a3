#pragma once

#include "Sonorix/SonorixBase.h"

/// For tests of what depends on the version that a program was built against. Call it before anything asks.
void SetVersionOfLinkTimeLibrary(SInt32 version);
