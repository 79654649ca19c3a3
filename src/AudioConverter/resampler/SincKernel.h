#pragma once

#include <memory>
#include <vector>

#include "Sonorix/SonorixBase.h"

/// The taps of a low-pass filter for every place between two samples: a sinc under a Kaiser window.
class SincKernel {
 public:
  /// The cut-off is a part of the bandwidth: 1 keeps all of it.
  SincKernel(Float64 cutoff, UInt32 length, UInt32 phases);

  /// The same kernel for everybody who asks for these numbers, for as long as somebody holds it.
  static std::shared_ptr<const SincKernel> Reference(Float64 cutoff, UInt32 length, UInt32 phases);

  UInt32 Length() const { return mLength; }
  UInt32 Phases() const { return mPhases; }
  /// For each phase a row of taps, and a row with what is missing to the taps of the next phase.
  const Float32* Rows() const { return mRows.data(); }

 private:
  UInt32 mLength;
  UInt32 mPhases;
  std::vector<Float32> mRows;
};

/// A window with the attenuation in dB, below 0. One more value than points: the first one is 0. It stays for the life
/// of the process.
const std::vector<Float32>& GetKaiser(UInt32 points, Float64 attenuation);
