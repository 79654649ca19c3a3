#pragma once

#include "kernels/MixLoop.h"

/// A gain that is applied in place and moves without a click.
struct Volume {
  void ApplyInPlace(AudioBufferList& list, UInt32 frames);

  MixLoop::Level level{1, 1, MCDezipper()};
  MixLoop::Samples samples = HvStreamBasicDescription::kOther;  // which becomes silence
};
