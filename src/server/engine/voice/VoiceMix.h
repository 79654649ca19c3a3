#pragma once

#include <atomic>
#include <vector>

#include "platform/hardware/AudioHardware.h"
#include "utility/HvStreamBasicDescription.h"

/// Lays the voice over all other sound of a device, which steps back for it. Whatever changes, both glide.
class VoiceMix {
 public:
  /// One cycle's.
  struct Voice {
    const Float32* samples;
    Float32 gain;
    Float32 othersGain;  // when they step back
  };

  VoiceMix();

  // For control threads.

  /// Another player will speak, for whom nothing is set yet.
  void Reset();
  /// What the system and the application decide: mute, fades, and whether the others step back.
  OSStatus SetParameter(UInt32 id, Float32 value);
  /// Has the voice fade out until it begins anew. False when it is not heard any more.
  bool FadeOut();

  // For the I/O thread.

  void Begin() { mIsEnding = false; }
  /// Without a voice there is nothing left to do.
  bool IsAtRest() const { return mOthersGain == 1 && mVoiceGain == 0; }
  /// Null: nobody speaks.
  void Apply(const Voice* voice, AudioBufferList& mix, const HvStreamBasicDescription& mixFormat, UInt32 frames);

 private:
  void MoveFade(Float64 sampleRate, bool isHeard);

  std::atomic<bool> mDucksOthers{true};
  std::atomic<bool> mIsMuted{false};
  std::atomic<bool> mIsEnding{false};
  std::atomic<Float32> mFadeVolume{1};
  std::atomic<Float32> mFadeSeconds{0};
  std::atomic<Float32> mVoiceGain{0};  // only the I/O thread moves it

  // The I/O thread's own.
  Float32 mOthersGain = 1;
  Float32 mFade = 1;  // on its way to the end
  Float32 mFadeEnd = 1;
  Float32 mFadeStep = 0;          // a frame
  std::vector<Float32> mSamples;  // of this cycle
  std::vector<Float32> mLevels;   // of the others, frame by frame
};
