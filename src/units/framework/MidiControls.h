#pragma once

#include <atomic>

#include "Sonorix/SonorixBase.h"

/// What the controllers of one MIDI channel say. Messages set them on any thread, notes read them as they sound.
class MidiControls {
 public:
  enum Controller : UInt8 { kPan = 10, kExpression = 11, kSustain = 64, kSostenuto = 66 };

  MidiControls() { MidiControls::Reset(); }
  virtual ~MidiControls() = default;
  MidiControls(const MidiControls&) = delete;
  MidiControls& operator=(const MidiControls&) = delete;

  virtual void Reset();

  // Each tells whether it took the value.
  virtual bool SetController(UInt8 controller, UInt8 value);
  virtual bool SetPolyPressure(UInt8 key, UInt8 pressure);
  virtual bool SetChannelPressure(UInt8 pressure);
  virtual bool SetProgramChange(UInt16 program);
  /// The position has 14 bits; 8192 is the middle.
  virtual bool SetPitchWheel(UInt16 position);

  /// In semitones.
  virtual Float32 GetPitchBend() const { return mPitchBend; }

  // Controllers and keys below 128.
  UInt8 GetController(UInt8 controller) const { return mControllers[controller]; }
  UInt8 GetPolyPressure(UInt8 key) const { return mPolyPressures[key]; }
  UInt8 GetChannelPressure() const { return mChannelPressure; }
  UInt16 GetProgram() const { return mProgram; }

 private:
  static constexpr UInt8 kNumbers = 128;

  std::atomic<UInt8> mControllers[kNumbers];
  std::atomic<UInt8> mPolyPressures[kNumbers];
  std::atomic<UInt8> mChannelPressure;
  std::atomic<UInt16> mProgram;
  std::atomic<Float32> mPitchBend;
};
