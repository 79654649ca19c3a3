#pragma once

#include <algorithm>

#include "support/Units.h"
#include "units/framework/AUInstrumentBase.h"

/// An instrument whose notes are constant signals as high as their velocity, so that the sum tells who sounds.
/// Key 127 has no sound. Notes that fade out are heard at a sixteenth for good. The parameter changes nothing.
class Organ : public AUInstrumentBase {
 public:
  explicit Organ(AudioComponentInstance instance) : AUInstrumentBase(instance, 0, 1, kGroups) {
    UseSamples(HvStreamBasicDescription::kFloat32);
    UseParameters(kParameters);
  }
  void Initialize() override {
    AUInstrumentBase::Initialize();
    SetNotes(mPipes, 3);
  }

  static constexpr UInt32 kGroups = 2;
  static constexpr AUParameterRow kParameters[] = {{0, "organ stop", kParameterUnit_Generic, 0, 1, 0}};

 private:
  class Pipe : public SynthNote {
   public:
    bool Attack(const MusicDeviceNoteParams& parameters) override {
      mTuning = 0;
      for (UInt32 i = 2; i < parameters.argumentCount; ++i) mTuning += parameters.controls[i - 2].value;
      return GetPitch() != 127;
    }
    Float32 Amplitude() override { return GetVelocity(); }
    OSStatus Render(UInt64 absoluteFrame, UInt32 frames, std::span<AudioBufferList* const> outputs) override {
      const UInt32 start = std::max(GetAbsoluteStartFrame(), absoluteFrame) - absoluteFrame;
      const UInt32 end = GetState() == kReleased ? GetReleaseFrame() : frames;
      const Float32 level = (GetVelocity() + mTuning) / (GetState() == kFastReleased ? 16 : 1);
      for (AudioBuffer& buffer : Buffers(*outputs[0])) {
        for (UInt32 i = start; i < end; ++i) static_cast<Float32*>(buffer.data)[i] += level;
      }
      if (end < frames) NoteEnded(end);
      return 0;
    }

   private:
    Float32 mTuning = 0;
  };

  Pipe mPipes[4];
};
