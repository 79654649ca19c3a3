#pragma once

#include <span>

#include "platform/runtime/QLRef.h"
#include "realtime/RefCounted.h"
#include "utility/HvStreamBasicDescription.h"

/// How a sample wants to be played, as its file says.
struct SampleInfo {
  UInt8 rootKey = 60;  // the key that plays it at its own pitch
  UInt8 lowKey = 0;
  UInt8 highKey = 127;
  UInt8 lowVelocity = 0;
  UInt8 highVelocity = 127;
  Float32 detune = 0;   // cents
  Float32 gain = 0;     // dB
  UInt32 loopType = 0;  // kSamplerLoop_..., or 0 for none
  UInt64 loopStart = 0;
  UInt64 loopEnd = 0;  // the last frame of the loop
};

/// Recorded sound for zones to play. Once made it does not change, so that any thread can read it.
class Sample : public RefCounted {
 public:
  /// Frames of silence in memory behind the last one, for those who interpolate.
  static constexpr UInt32 kSpareFrames = 32;

  const SampleInfo& GetInfo() const { return mInfo; }
  Float64 SampleRate() const { return mFormat.sampleRate; }
  UInt32 Channels() const { return mFormat.channelsPerFrame; }  // 1 or 2, interleaved
  UInt64 FrameCount() const { return mFrameCount; }
  const HvStreamBasicDescription& GetFormat() const { return mFormat; }

  /// The frames that are in memory, from the first one on. When these are not all, a SampleStream reads the others.
  std::span<const Float32> Frames() const { return mFrames; }
  UInt64 ResidentFrames() const { return mFrames.size() / Channels(); }
  bool IsStreamed() const { return ResidentFrames() < mFrameCount; }

  /// Reads frames from wherever they are. Returns how many there were. Not for renders.
  virtual UInt32 Read(UInt64 first, UInt32 count, Float32* outFrames) const;

  QLURLRef GetURL() const { return mURL; }
  QLStringRef GetName() const { return mName; }            // may be null
  QLStringRef GetCopyright() const { return mCopyright; }  // may be null

 protected:
  Sample() = default;

  // What a subclass fills in its constructor.
  QLRef mURL;
  QLRef mName;
  QLRef mCopyright;
  SampleInfo mInfo;
  HvStreamBasicDescription mFormat;
  UInt64 mFrameCount = 0;
  std::span<const Float32> mFrames;  // the spare ones lie behind them
};
