#pragma once

#include "units/sampler/samples/SampleStream.h"
#include "units/sampler/voice/SampleLoops.h"

/// Plays the sample of a zone at any speed: from memory, or through a stream when it is not all there.
class Oscillator {
 public:
  static constexpr Float64 kFastest = 16;  // frames of the sample for each one of the output

  /// False when no stream is free.
  bool Start(const Held<const Sample>& sample, SampleStreams& streams, const SampleStream::Path& path);
  void Stop();
  /// Takes another way from where it is. A streamed sample can only leave its loop. False when the way does not lead
  /// on.
  bool SetPath(const SampleStream::Path& path);
  /// Plays on behind the loop.
  void LeaveLoop();

  UInt32 Channels() const { return mSample->Channels(); }
  void SetIncrement(Float64 increment) { mWalk.increment = increment; }
  /// Goes over to the new increment on the way. Returns how many frames there were before the end. A sample with one
  /// channel leaves the right one alone.
  UInt32 Render(UInt32 frames, Float64 increment, Float32* left, Float32* right);

 private:
  UInt32 RenderPart(UInt32 frames, Float32* left, Float32* right);
  void Read(const Float32* frames, UInt64 first, UInt32 count, Float32* left, Float32* right);

  Held<const Sample> mSample;
  SampleStreams* mStreams = nullptr;
  SampleStream* mStream = nullptr;  // null for a sample in memory
  SampleStream::Path mPath;
  SampleWalk mWalk{};  // over the sample, or over what the stream gives
};
