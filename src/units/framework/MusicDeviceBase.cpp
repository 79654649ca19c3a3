#include "units/framework/MusicDeviceBase.h"

OSStatus MusicDeviceBase::MIDIEvent(UInt32 status, UInt32 data1, UInt32 data2, UInt32 offset) {
  if (!IsInitialized()) return kUnitError_Uninitialized;
  const auto channel = static_cast<UInt8>(status & 0x0F);
  const auto first = static_cast<UInt8>(data1);
  const auto second = static_cast<UInt8>(data2);
  switch (status & 0xF0) {
    case 0x80:
      return HandleNoteOff(channel, first, second, offset);
    case 0x90:
      return second == 0 ? HandleNoteOff(channel, first, second, offset) : HandleNoteOn(channel, first, second, offset);
    case 0xA0:
      return HandlePolyPressure(channel, first, second, offset);
    case 0xB0:
      return HandleController(channel, first, second, offset);
    case 0xC0:
      return HandleProgramChange(channel, first);
    case 0xD0:
      return HandleChannelPressure(channel, first, offset);
    case 0xE0:
      return HandlePitchWheel(channel, static_cast<UInt16>((first & 0x7F) | (second & 0x7F) << 7), offset);
    default:
      return kNoError;
  }
}

OSStatus MusicDeviceBase::HandleController(UInt8 channel, UInt8 controller, UInt8 value, UInt32 offset) {
  switch (controller) {
    case 120:
      return HandleAllSoundOff(channel);
    case 121:
      return HandleResetAllControllers(channel);
    case 123:
      return HandleAllNotesOff(channel);
    default:
      return HandleControlChange(channel, controller, value, offset);
  }
}

OSStatus MusicDeviceBase::SysEx(std::span<const UInt8> message) {
  return IsInitialized() ? HandleSysEx(message) : OSStatus{kUnitError_Uninitialized};
}

OSStatus MusicDeviceBase::HandleNoteOn(UInt8 channel, UInt8 key, UInt8 velocity, UInt32 offset) {
  const MusicDeviceNoteParams parameters{2, static_cast<Float32>(key), static_cast<Float32>(velocity), {}};
  return StartNote(~UInt32{0}, channel, nullptr, offset, parameters);
}

OSStatus MusicDeviceBase::HandleNoteOff(UInt8 channel, UInt8 key, UInt8, UInt32 offset) {
  return StopNote(channel, key, offset);
}
