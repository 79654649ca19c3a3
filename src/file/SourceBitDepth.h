#pragma once

#include <string>
#include <string_view>

#include "Sonorix/SonorixBase.h"

// The depth of the samples that a compressed recording was made from: positive for integers, negative for
// floating point, 0 when not known. Metadata holds it as text: I24, F32.

SInt32 GetSourceBitDepthFromASBD(const AudioStreamBasicDescription& description);

SInt32 SourceBitDepthFromText(std::string_view text);
/// Empty for 0.
std::string TextOfSourceBitDepth(SInt32 depth);
