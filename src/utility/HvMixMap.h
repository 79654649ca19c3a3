#pragma once

#include <vector>

#include "Sonorix/SonorixBase.h"

/// A mix matrix: how much of each input channel (row) goes into each output channel (column).
struct HvMixMap {
  HvMixMap() = default;
  HvMixMap(UInt32 inputs, UInt32 outputs) : rows(inputs), columns(outputs), levels(size_t{inputs} * outputs) {}

  Float32& At(UInt32 input, UInt32 output) { return levels[size_t{input} * columns + output]; }
  Float32 At(UInt32 input, UInt32 output) const { return levels[size_t{input} * columns + output]; }

  UInt32 rows = 0;
  UInt32 columns = 0;
  std::vector<Float32> levels;
};
