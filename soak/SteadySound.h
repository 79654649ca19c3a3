#pragma once

#include <atomic>
#include <string>

#include "platform/hardware/AudioHardware.h"

/// A sound in which every frame is missed: it goes up and down by one, and is never silent.
struct SteadySound {
  static constexpr SInt32 kLowest = 1000;
  static constexpr SInt32 kHighest = 31000;
  static constexpr UInt32 kPeriod = 2 * (kHighest - kLowest);  // frames
  static constexpr Float64 kSampleRate = 44100;

  static SInt16 At(UInt32 frame);
};

/// Hears whether the left side of a device plays the steady sound and nothing else.
class SteadyListener {
 public:
  explicit SteadyListener(AudioDeviceID device);
  ~SteadyListener();
  SteadyListener(const SteadyListener&) = delete;
  SteadyListener& operator=(const SteadyListener&) = delete;

  /// The sound may be interrupted from now on.
  void LookAway() { mIsWatching = false; }
  /// Waits for half a second without a fault, from when on there must be none. False when that does not come.
  bool Watch();

  /// What was heard, in words, with each fault.
  std::string Report() const;
  bool HasFault() const { return mFaults != 0; }

 private:
  static OSStatus Hear(AudioDeviceID device, const AudioTimeStamp* now, const AudioBufferList* played,
                       const AudioTimeStamp*, AudioBufferList*, const AudioTimeStamp*, void* self);
  void Hear(const AudioBuffer& played, SInt32 mostStep);

  const AudioDeviceID mDevice;
  const OutputTap mTap{Hear, this};
  std::atomic<bool> mIsWatching{false};
  std::atomic<UInt64> mFrames{0};     // since the device plays
  std::atomic<UInt64> mFaultless{0};  // in a row
  std::atomic<UInt64> mWatched{0};
  std::atomic<UInt32> mFaults{0};
  std::atomic<UInt64> mFirstFault{0};  // its frame
  std::atomic<SInt32> mBefore{0};      // the samples around it
  std::atomic<SInt32> mAfter{0};
  SInt32 mLast = 0;  // sample; of the device's thread
};
