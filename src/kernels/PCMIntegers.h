#pragma once

#include "kernels/PCMKernels.h"

/// Rows of PCMKernels::toInteger. They take long to compile, so there are two files of them.
namespace PCMIntegers {

using Rows = std::array<std::array<PCMKernels::Shifted, kPCMSamples>, 4>;

Rows FromNarrow();  // 8 and 16 bits
Rows FromWide();    // 24 and 32 bits

}  // namespace PCMIntegers
