#pragma once

#include <atomic>
#include <vector>

#include "Sonorix/AudioQueue.h"
#include "utility/HvStreamBasicDescription.h"
#include "utility/PowerMeter.h"

/// The levels of a queue's channels, for displays.
class LevelMeters {
 public:
  LevelMeters(UInt32 channels, Float64 sampleRate);

  /// For the I/O thread. Null stands for silence.
  void Process(const HvStreamBasicDescription& format, UInt32 frames, const AudioBufferList* audio);
  /// The next cycle begins anew.
  void Reset() { mResets = true; }

  /// Linear, from any thread.
  std::vector<AudioQueueLevelMeterState> Levels() const;

  // Only while no cycle is processed.
  void SetNoSmoothing(bool noSmoothing);
  bool GetNoSmoothing() const { return !mMeters.empty() && mMeters[0].GetNoSmoothing(); }

 private:
  std::vector<PowerMeter> mMeters;
  std::vector<std::atomic<AudioQueueLevelMeterState>> mLevels;
  std::atomic<bool> mResets{false};
};
