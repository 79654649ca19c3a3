#pragma once

#include "Sonorix/SonorixBase.h"

/// Gives a unit whose input runs at another rate than its output the time stamps for its input.
class AUTimestampGenerator {
 public:
  /// The input's time starts at 0 or at that of the first output.
  explicit AUTimestampGenerator(bool startInputAtZero = true) : mStartInputAtZero(startInputAtZero) {}

  void Reset();
  void SetStartInputAtZero(bool startAtZero) { mStartInputAtZero = startAtZero; }

  /// To be called for each output slice, with the frames until the next one is due. The adjustment is a factor for
  /// the rate scalar.
  void AddOutputTime(const AudioTimeStamp& outputTime, Float64 expectedFrames, Float64 rateScalarAdjustment = 1);
  /// The time of the next input slice, which has that many frames. Valid until the next call.
  const AudioTimeStamp& GenerateInputTime(Float64 frames);

 private:
  AudioTimeStamp mInputTime{};
  AudioTimeStamp mOutputTime{};
  Float64 mNextInputSampleTime = 0;
  Float64 mNextOutputSampleTime = 0;
  Float64 mRateScalarAdjustment = 1;
  Float64 mSkippedFrames = 0;  // by which the output jumped forward
  bool mIsFirstTime = true;
  bool mStartInputAtZero;
};
