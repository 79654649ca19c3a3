#pragma once

#include <array>
#include <span>

#include "Sonorix/SonorixBase.h"

/// Changes the rate of 16-bit sound by drawing lines between its samples. It is one sample late.
class LinearConverterInt32 {
 public:
  /// The converter writes so many samples of earlier input in front of each channel that it is given.
  static constexpr UInt32 kHistory = 2;

  void Reset();
  /// Input frames for an output frame. Not above 0: there is no output.
  void SetRate(Float64 rate);
  UInt32 InputFramesFor(UInt32 outputFrames) const;

  /// Takes all input. Gives the number of output frames, up to what is asked for.
  UInt32 Convert(std::span<SInt16* const> input, UInt32 inputFrames, std::span<SInt16* const> output,
                 UInt32 outputFrames);
  /// Notes input that is heard as it is: conversion goes on behind it.
  void Pass(std::span<SInt16* const> input, UInt32 frames);

 private:
  SInt64 mPosition = 0;  // in the next input, with 24 bits of fraction
  SInt64 mStep = 0;
  std::array<std::array<SInt16, kHistory>, 2> mHistory{};
};
