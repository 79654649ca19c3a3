#pragma once

#include <atomic>
#include <memory>

#include "realtime/GrowingList.h"
#include "utility/HvStreamBasicDescription.h"
#include "utility/PowerMeter.h"

/// Meters of a bus's channels. Any thread may read them.
class MixerMeters {
 public:
  using Samples = HvStreamBasicDescription::CommonPCMFormat;

  /// Linear, with full scale at 1.
  struct Levels {
    Float32 average;
    Float32 peak;
  };

  /// Not during a render of the bus.
  void SetUp(UInt32 channels, Float64 sampleRate);
  void Reset();
  void Process(const AudioBufferList& list, const HvStreamBasicDescription& format, Samples samples, UInt32 frames);

  UInt32 NumberChannels() const { return mChannels; }
  Levels Get(UInt32 channel) const { return mMeters[channel]->levels; }

 private:
  struct Meter {
    PowerMeter power;
    std::atomic<Levels> levels{Levels{}};
  };
  GrowingList<std::unique_ptr<Meter>> mMeters;
  std::atomic<UInt32> mChannels{0};
};
