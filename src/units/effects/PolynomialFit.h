#pragma once

#include <span>

#include "Sonorix/SonorixBase.h"

/// The polynomial that comes closest to the points, by least squares. Its highest power comes first; there are as many
/// coefficients as there is room for. Points that do not determine it give their mean.
void polyfit(std::span<const Float32> x, std::span<const Float32> y, std::span<Float32> coeffs);
