#pragma once

#include "realtime/Latest.h"

namespace engine {

/// A player's volume: the product of five gains, each of which glides in its own time. Whoever renders the player moves
/// them; other threads leave new targets.
class GainStages {
 public:
  static constexpr UInt32 kStages = 5;

  // For control threads, one at a time.

  /// The frames are how long the change is to take.
  void Set(UInt32 stage, Float32 gain, UInt32 frames);

  // For the I/O thread, or while nothing is rendered.

  void SetNow(UInt32 stage, Float32 gain, UInt32 frames);
  /// Takes over what control threads have left. False when there is nothing new.
  bool TakeChanges();
  /// Moves the gains on by one cycle that begins at that time.
  void Advance(SInt64 sampleTime, UInt32 frames);
  bool IsRamping() const;
  Float32 Product() const;

 private:
  /// From where, when that is not simply the last target, to where, and in how many frames.
  struct Change {
    Float32 from;
    Float32 to;
    UInt32 frames;
    UInt32 hasFrom;
    UInt64 serial;  // 0 for none yet
  };
  struct Changes {
    Change stages[kStages];
  };
  struct Stage {
    Float32 current = 1;
    Float32 target = 1;
    Float32 position = 1;  // of the ramp
    Float32 step = 0;      // a cycle
    UInt32 frames = 0;
    SInt64 start = 0;
    enum { kSteady, kStarting, kRamping } state = kSteady;
  };

  Changes mLastChanges{};  // the control threads' copy
  Latest<Changes> mChanges;
  std::atomic<UInt64> mTaken[kStages] = {};  // serials

  Stage mStages[kStages];
  UInt32 mTakenVersion = 0;
};

}  // namespace engine
