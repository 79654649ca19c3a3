/*
 * Derives time stamps for a unit's input from those of its output when the two advance at
 * different rates. AddOutputTime records an output slice and measures any gap before it.
 * GenerateInputTime then copies that stamp, puts in its own running sample time and moves past the
 * gap once. Reset clears both timelines but keeps the choice of where the input starts.
 */
#include "units/framework/AUTimestampGenerator.h"

#include <algorithm>
#include <cmath>

void AUTimestampGenerator::Reset() {
  mInputTime = {};
  mOutputTime = {};
  mNextInputSampleTime = 0;
  mNextOutputSampleTime = 0;
  mRateScalarAdjustment = 1;
  mSkippedFrames = 0;
  mIsFirstTime = true;
}

void AUTimestampGenerator::AddOutputTime(const AudioTimeStamp& outputTime, Float64 expectedFrames,
                                         Float64 rateScalarAdjustment) {
  mRateScalarAdjustment = rateScalarAdjustment;
  mOutputTime = outputTime;
  if (rateScalarAdjustment != 1) {
    if (!(mOutputTime.flags & kAudioTimeStamp_RateScalarValid)) mOutputTime.rateScalar = 1;
    mOutputTime.rateScalar *= rateScalarAdjustment;
    mOutputTime.flags |= kAudioTimeStamp_RateScalarValid;
  }
  if (mIsFirstTime) {
    mIsFirstTime = false;
    mSkippedFrames = 0;
    if (!mStartInputAtZero) mNextInputSampleTime = outputTime.sampleTime;
  } else {
    // A slice due at 512 that comes at 1024 leaves a gap of 512; one that comes early counts as 0.
    mSkippedFrames = std::max(outputTime.sampleTime - mNextOutputSampleTime, 0.0);
  }
  mNextOutputSampleTime = outputTime.sampleTime + expectedFrames;
}

const AudioTimeStamp& AUTimestampGenerator::GenerateInputTime(Float64 frames) {
  // All other times are those of the output.
  mInputTime = mOutputTime;
  mInputTime.flags |= kAudioTimeStamp_SampleTimeValid;
  mInputTime.sampleTime = mNextInputSampleTime;
  // With an adjustment of 0 the division is left out, and the gap waits until the next
  // AddOutputTime replaces it.
  if (mSkippedFrames != 0 && mRateScalarAdjustment != 0) {
    // Turns the gap into whole input frames: 512 skipped at an adjustment of 2 moves the input by
    // 256.
    mInputTime.sampleTime += std::floor(mSkippedFrames / mRateScalarAdjustment + 0.5);
    mSkippedFrames = 0;
  }
  mNextInputSampleTime = mInputTime.sampleTime + frames;
  return mInputTime;
}
