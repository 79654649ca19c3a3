/*
 * Turns a channel's messages into numbers that voices read through pointers. Setters scale a value
 * to 14 bits and SetSource divides it by 16384, so sources lie from 0 to just below 1. Data entry
 * goes instead to the registered parameter whose number was sent before it. Pressure on single
 * keys has an array of its own, which GetControlSource picks by the key.
 */
#include "units/sampler/voice/MIDIControlDelegate.h"

namespace {

enum Controller : UInt8 {
  kDataEntry = 6,
  kVolume = 7,
  kDataEntryLow = 38,
  kOtherNumberLow = 98,  // of parameters that are not registered
  kOtherNumberHigh = 99,
  kNumberLow = 100,
  kNumberHigh = 101
};

constexpr UInt32 kMiddle = 8192;

// In 14 bits, as SetSource takes it: volume rests at 100 * 128 = 12800, which a voice reads as
// 0.78125.
UInt32 RestingValue(UInt32 source) {
  switch (source) {
    case kVolume:
      return 100 * 128;
    case MidiControls::kExpression:
      return 127 * 128;
    case MidiControls::kPan:
    case MIDIControlDelegate::kPitchWheel:
    case MIDIControlDelegate::kFineTuning:
    case MIDIControlDelegate::kCoarseTuning:
      return kMiddle;
    case MIDIControlDelegate::kPitchBendRange:
      return 2 * 128;  // semitones
    case MIDIControlDelegate::kModulationDepthRange:
      return 64;
    default:
      return source >= 71 && source <= 78 ? kMiddle : 0;  // the sound controllers
  }
}

}  // namespace

void MIDIControlDelegate::Reset() {
  MidiControls::Reset();
  // Both halves at 127 make 16383, which SetRegisteredParameter does not know, so data entry
  // changes nothing until a number is chosen.
  mParameterNumber.low = mParameterNumber.high = 127;  // none
  mIsRegistered = true;
  // These halves must agree with RestingValue: 0 + 128 * 64 is kMiddle, and the modulation depth's
  // 64 + 0 is its 64.
  mFineTuning.low = 0;
  mFineTuning.high = 64;
  mModulationDepth.low = 64;
  mModulationDepth.high = 0;
  mCoarseTuning = 64;
  for (UInt32 id = 0; id < kSources; ++id) SetSource(id, RestingValue(id));
  for (ControlSource& pressure : mPolyPressures) pressure = 0;
}

bool MIDIControlDelegate::SetController(UInt8 controller, UInt8 value) {
  switch (controller) {
    case kNumberHigh:
      mParameterNumber.high = value;
      mIsRegistered = true;
      return true;
    case kNumberLow:
      mParameterNumber.low = value;
      mIsRegistered = true;
      return true;
    case kDataEntry:
      SetRegisteredParameter(&Halves::high, value);
      return true;
    case kDataEntryLow:
      SetRegisteredParameter(&Halves::low, value);
      return true;
    case kOtherNumberHigh:
    case kOtherNumberLow:
      // The registered number stays as it was. Sending either half of one turns data entry on
      // again, with the other half kept.
      mIsRegistered = false;
      [[fallthrough]];
    default:
      SetSource(controller, value * 128u);
      return true;
  }
}

void MIDIControlDelegate::SetRegisteredParameter(std::atomic<UInt8> Halves::*half, UInt8 value) {
  if (!mIsRegistered) return;
  const bool isHigh = half == &Halves::high;
  switch (mParameterNumber.Value()) {
    case 0:
      // Only whole semitones count here; the low half is dropped.
      if (isHigh) SetSource(kPitchBendRange, value * 128u);
      break;
    case 1:
      // The other half keeps its last value, so the source is right after each message, in
      // whichever order the two come.
      mFineTuning.*half = value;
      SetSource(kFineTuning, mFineTuning.Value());
      break;
    case 2:
      if (!isHigh) break;
      // Kept as a whole number too, for GetCoarseTuning: 66 gives 2 semitones there and 0.515625
      // as a source.
      mCoarseTuning = value;
      SetSource(kCoarseTuning, value * 128u);
      break;
    case 5:
      mModulationDepth.*half = value;
      SetSource(kModulationDepthRange, mModulationDepth.Value());
      break;
    default:
      break;
  }
}

bool MIDIControlDelegate::SetPolyPressure(UInt8 key, UInt8 pressure) {
  if (key >= kKeys) return false;
  mPolyPressures[key] = static_cast<Float32>(pressure) / 128;
  return true;
}

bool MIDIControlDelegate::SetChannelPressure(UInt8 pressure) {
  SetSource(kChannelPressure, pressure * 128u);
  return true;
}

bool MIDIControlDelegate::SetPitchWheel(UInt16 position) {
  SetSource(kPitchWheel, position);
  return true;
}

const ControlSource* MIDIControlDelegate::GetControlSource(UInt32 id, UInt8 key) const {
  if (id >= kSources) return nullptr;
  // The mask keeps the index within the 128 keys.
  return id == kPolyPressure ? &mPolyPressures[key & 127] : &mSources[id];
}
