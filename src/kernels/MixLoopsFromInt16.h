#pragma once

#include "kernels/MixLoop.h"

/// Those of MixLoop that take 16-bit samples. They take long to compile, so they have a file of their own.
struct MixLoopsFromInt16 {
  MixLoop toInt16, toFixed824;

  static MixLoopsFromInt16 Find();
};
