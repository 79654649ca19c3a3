#pragma once

#include <array>

#include "units/framework/SynthNote.h"
#include "units/sampler/voice/VoiceZone.h"

class SamplerElement;

/// A key that sounds: all zones that answer it.
class SamplerNote final : public SynthNote {
 public:
  bool Attack(const MusicDeviceNoteParams& parameters) override;
  OSStatus Render(UInt64 absoluteFrame, UInt32 frames, std::span<AudioBufferList* const> outputs) override;
  Float32 Amplitude() override { return mAmplitude; }
  void Release(UInt32 frame) override;
  void FastRelease(UInt32 frame) override;
  void Kill(UInt32 frame) override;

  /// Fades out the voices that the test accepts. Returns whether that ends the whole note.
  template <class Test>
  bool FastReleaseVoices(UInt32 frame, Test&& test) {
    bool isWhole = true, isChanged = false;
    for (VoiceZone* voice : Voices()) {
      if (!voice->IsFastReleased() && test(voice->Zone())) {
        voice->FastRelease(frame);
        isChanged = true;
      }
      isWhole = isWhole && voice->IsFastReleased();
    }
    return isWhole && isChanged;
  }
  /// How many voices of a layer are not fading out.
  UInt32 CountVoices(const LayerState& layer) const;

 private:
  static constexpr UInt32 kMostVoices = 8;

  SamplerElement& Element() const;
  std::span<VoiceZone* const> Voices() const { return {mVoices.data(), mCount}; }
  void Drop();

  std::array<VoiceZone*, kMostVoices> mVoices;
  UInt32 mCount = 0;
  Float32 mAmplitude = 0;
};
