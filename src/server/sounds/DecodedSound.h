#pragma once

#include <memory>
#include <vector>

#include "utility/ByteReader.h"
#include "utility/HvStreamBasicDescription.h"

/// A system sound as it is played: 16-bit samples, interleaved, in mono or stereo.
struct DecodedSound {
  /// At the sample rate of the device that will play it: there is time for a better conversion now than in the cycles.
  /// Throws when the file is damaged or plays too long.
  static std::shared_ptr<const DecodedSound> FromFile(ByteSpan file, Float64 sampleRate);

  size_t ByteSize() const { return samples.size() * sizeof(SInt16); }

  HvStreamBasicDescription format;
  std::vector<SInt16> samples;
};
