#pragma once

#include <memory>
#include <vector>

#include "AudioConverter/resampler/SincKernel.h"
#include "Sonorix/AudioConverter.h"

/// Changes the sample rate of one or two channels of floats, by a rate that may change from call to call. It asks for
/// input as it needs it. One thread at a time uses it.
class Resampler2 {
 public:
  /// Writes exactly that many samples. The second destination is null when one channel is wanted.
  using InputProc = void (*)(Float32* destination, UInt32 frames, void* client);
  using InputProc2 = void (*)(Float32* destination1, Float32* destination2, UInt32 frames, void* client);

  /// The complexity is 'line' (straight lines between samples), 'norm' or 'bats' (the longest filters). A quality is 0
  /// to 127. A rate that is not above 0 is logged and taken as 1.
  Resampler2(Float64 inputRate, Float64 outputRate, UInt32 complexity, SInt32 quality, UInt32 primeMethod,
             Float64 initialPhase);

  void SetInputProc(InputProc proc, void* client);
  void SetInputProc(InputProc2 proc, void* client);
  /// Copies input samples in place of what would lie between them.
  void SetBypass(bool bypass) { mBypass = bypass; }

  void SetPrimeMethod(UInt32 primeMethod);
  AudioConverterPrimeInfo GetPrimeInfo() const;
  void Reset();

  /// The input that so many output frames will ask for.
  UInt32 GetNumberOfSourceFrames(UInt32 frames) const;
  /// The stride is the distance from frame to frame, in samples. The second output may be null.
  void Process(Float32* output, UInt32 frames, ptrdiff_t stride) { Process2(output, nullptr, frames, stride); }
  void Process2(Float32* output1, Float32* output2, UInt32 frames, ptrdiff_t stride);

  /// The number of the input sample that the next output frame lies at.
  Float64 GetCurrentInputSampleNumber() const { return mInputSampleNumber + mPosition + HalfLength(); }
  void SetInputSampleNumberOfNextWrite(Float64 number) { mInputSampleNumber = number - mBuffered; }

  /// Filters for any rate, shared by all resamplers of a quality. They must be there while rates are set.
  static void InitializeVarispeedMode(SInt32 quality);
  static void ShutdownVarispeedMode(SInt32 quality);
  /// Input frames for each output frame.
  void SetVarispeedRate(Float64 rate);

 private:
  UInt32 Length() const { return mKernel ? mKernel->Length() : 2; }
  UInt32 HalfLength() const { return Length() / 2; }
  void SetRate(Float64 rate);
  void ReadInput(UInt32 frames, bool isStereo);
  void Interpolate(Float32* output1, Float32* output2, UInt32 frames, ptrdiff_t stride) const;
  void Consume(UInt32 outputFrames);

  InputProc mInputProc = nullptr;
  InputProc2 mInputProc2 = nullptr;
  void* mClient = nullptr;
  bool mBypass = false;

  std::shared_ptr<const SincKernel> mBaseKernel;  // none: straight lines
  const SincKernel* mKernel = nullptr;            // that one, or one of the shared ones
  SInt32 mQuality;
  UInt32 mPrimeMethod;
  Float64 mInitialPhase;

  Float64 mRate;
  Float64 mPosition = 0;           // of the next output frame, from the start of the samples
  Float64 mInputSampleNumber = 0;  // of the first one
  UInt32 mBuffered = 0;
  std::vector<Float32> mSamples[2];
};
