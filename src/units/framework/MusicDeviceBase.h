#pragma once

#include "units/framework/AUBase.h"

/// Base of the units that take MIDI messages: takes them apart. The handlers come on the thread of the call.
class MusicDeviceBase : public AUBase {
 public:
  using AUBase::AUBase;

  OSStatus MIDIEvent(UInt32 status, UInt32 data1, UInt32 data2, UInt32 offset) override;
  OSStatus SysEx(std::span<const UInt8> message) override;

 protected:
  /// By default notes are started and stopped by their key.
  virtual OSStatus HandleNoteOn(UInt8 channel, UInt8 key, UInt8 velocity, UInt32 offset);
  virtual OSStatus HandleNoteOff(UInt8 channel, UInt8 key, UInt8 velocity, UInt32 offset);

  virtual OSStatus HandleControlChange(UInt8, UInt8 /*controller*/, UInt8 /*value*/, UInt32) { return 0; }
  virtual OSStatus HandlePitchWheel(UInt8, UInt16 /*position*/, UInt32) { return 0; }
  virtual OSStatus HandleChannelPressure(UInt8, UInt8 /*pressure*/, UInt32) { return 0; }
  virtual OSStatus HandlePolyPressure(UInt8, UInt8 /*key*/, UInt8 /*pressure*/, UInt32) { return 0; }
  virtual OSStatus HandleProgramChange(UInt8, UInt8 /*program*/) { return 0; }
  virtual OSStatus HandleResetAllControllers(UInt8) { return 0; }
  virtual OSStatus HandleAllNotesOff(UInt8) { return 0; }
  virtual OSStatus HandleAllSoundOff(UInt8) { return 0; }
  virtual OSStatus HandleSysEx(std::span<const UInt8>) { return 0; }

 private:
  OSStatus HandleController(UInt8 channel, UInt8 controller, UInt8 value, UInt32 offset);
};
