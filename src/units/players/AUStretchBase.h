#pragma once

#include "units/framework/AUBase.h"
#include "units/framework/AUTimestampGenerator.h"

/// Base of the units that play faster or slower at the same pitch. They pull their input in a rhythm of their own.
/// Samples are Float32 or 8.24, in one or two channels.
class AUStretchBase : public AUBase {
 public:
  explicit AUStretchBase(AudioComponentInstance instance);

  void Initialize() override;
  void Reset(UInt32 scope, UInt32 element) override;

  bool SupportsTail() override { return true; }
  std::span<const AUChannelInfo> SupportedNumChannels() override;
  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override;

 protected:
  /// To be called first in a render.
  void BeginOutput(const AudioTimeStamp& timeStamp, UInt32 frames, Float64 rate) {
    mTimestamps.AddOutputTime(timeStamp, frames, 1 / rate);
  }

  /// Fetches input in pieces that the source can give, and hands over each with the frames that came before it.
  template <class Take>
  OSStatus PullFrames(UInt32 frames, Take&& take) {
    for (UInt32 done = 0; done < frames;) {
      const UInt32 piece = std::min(frames - done, GetMaxFramesPerSlice());
      if (const OSStatus status = PullPiece(piece)) return status;
      take(Input(0).GetBufferList(), done, piece);
      done += piece;
    }
    return kNoError;
  }

  bool IsBypassed() const { return mBypass != 0; }
  /// Whether the last input said that it was silent.
  bool IsInputSilent() const { return mInputIsSilent; }

 private:
  OSStatus PullPiece(UInt32 frames);

  UInt32 GetBypass() const { return mBypass; }
  void SetBypass(UInt32 bypass) { mBypass = bypass; }

  AUTimestampGenerator mTimestamps{false};
  std::atomic<UInt32> mBypass{0};
  bool mInputIsSilent = false;
};
