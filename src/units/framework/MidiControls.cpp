#include "units/framework/MidiControls.h"

void MidiControls::Reset() {
  for (auto& value : mControllers) value = 0;
  for (auto& value : mPolyPressures) value = 0;
  mControllers[kPan] = 64;
  mControllers[kExpression] = 127;
  mChannelPressure = 0;
  mProgram = 0;
  mPitchBend = 0;
}

bool MidiControls::SetController(UInt8 controller, UInt8 value) {
  if (controller >= kNumbers) return false;
  mControllers[controller] = value;
  return true;
}

bool MidiControls::SetPolyPressure(UInt8 key, UInt8 pressure) {
  if (key >= kNumbers) return false;
  mPolyPressures[key] = pressure;
  return true;
}

bool MidiControls::SetChannelPressure(UInt8 pressure) {
  mChannelPressure = pressure;
  return true;
}

bool MidiControls::SetProgramChange(UInt16 program) {
  mProgram = program;
  return true;
}

bool MidiControls::SetPitchWheel(UInt16 position) {
  constexpr Float32 kRange = 24;  // semitones
  constexpr Float32 kMiddle = 8192;
  mPitchBend = (position - kMiddle) / kMiddle * kRange;
  return true;
}
