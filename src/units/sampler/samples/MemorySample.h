#pragma once

#include <vector>

#include "units/sampler/samples/Sample.h"

/// A waveform that is made, not read: 120 periods of a sine, or silence.
class MemorySample final : public Sample {
 public:
  enum Waveform { kSilence, kSine };
  MemorySample(QLURLRef url, Waveform waveform);

 private:
  std::vector<Float32> mWave;
};
