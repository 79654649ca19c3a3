#pragma once

#include "units/dsp/BiquadCoefficients.h"

constexpr UInt32 kPresetFilters = 54;

/// One of the filters that the presets of the equaliser are put together from. Its coefficients have the precision of
/// 8.24 samples, whatever the samples are.
BiquadCoefficients DesignPresetFilter(UInt32 index, Float64 sampleRate);
