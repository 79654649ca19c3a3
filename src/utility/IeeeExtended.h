#pragma once

#include "Sonorix/SonorixBase.h"

/// Numbers in the 80-bit form of AIFF files, big-endian: sign and exponent in two bytes, then a mantissa of
/// eight with its integer bit.
void ConvertToIeeeExtended(Float64 number, UInt8* tenBytes);
Float64 ConvertFromIeeeExtended(const UInt8* tenBytes);
