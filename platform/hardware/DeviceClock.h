#pragma once

#include <atomic>

#include "platform/threads/HostClock.h"
#include "platform/threads/SpinLock.h"

/// How the sample times of a device and host times belong together. Any thread asks without waiting.
class DeviceClock {
 public:
  /// Sample time 0 belongs to the host time. Rates are in frames a second.
  DeviceClock(double sampleRate, uint64_t hostTime) { Write({0, hostTime, TicksPerFrame(sampleRate)}); }

  /// From now on the sample time belongs to the host time.
  void Set(double sampleTime, uint64_t hostTime, double sampleRate);
  /// The sample time goes on from where it is at the host time.
  void SetRate(double sampleRate, uint64_t hostTime);
  /// All sample times grow by the frames.
  void Shift(int64_t frames);

  uint64_t HostTime(double sampleTime) const { return Read().HostTime(sampleTime); }
  /// Whole where a whole sample time belongs to the host time.
  double SampleTime(uint64_t hostTime) const;
  /// How much longer a frame lasts than at the rate, as a factor.
  double RateScalar(double sampleRate) const { return Read().ticksPerFrame / TicksPerFrame(sampleRate); }

 private:
  static double TicksPerFrame(double sampleRate) {
    return 1e9 * kHostTimeBase.denominator / kHostTimeBase.numerator / sampleRate;
  }

  struct Line {
    double sampleTime;
    uint64_t hostTime;
    double ticksPerFrame;

    uint64_t HostTime(double wantedSampleTime) const;
  };
  Line Read() const;
  void Write(const Line& line);

  struct SharedLine {
    std::atomic<double> sampleTime;
    std::atomic<uint64_t> hostTime;
    std::atomic<double> ticksPerFrame;
  };

  OSSpinLock mWriting;
  std::atomic<uint32_t> mVersion{0};  // its lowest bit tells which line is valid; the next one is written to the other
  SharedLine mLines[2];
};
