#pragma once

#include <array>
#include <map>
#include <vector>

#include "Sonorix/MusicPlayer.h"

/// What messages have made of a MIDI channel, apart from its notes.
class MIDIChannelState {
 public:
  MIDIChannelState();

  void Update(const MIDIChannelMessage& message);
  /// Adds the messages that bring another device into the same state.
  void Replay(UInt8 channel, std::vector<MIDIChannelMessage>& outMessages) const;

 private:
  static constexpr SInt8 kUnset = -1;

  /// A registered or other parameter, chosen by its number.
  struct Parameter {
    SInt8 high = kUnset;
    SInt8 low = 0;
  };

  void SetController(UInt8 controller, SInt8 value);
  void EnterData(UInt8 controller, SInt8 value);
  UInt16 ChosenParameter() const;
  void ResetControllers();

  std::array<SInt8, 128> mControllers;
  std::array<SInt8, 128> mKeyPressures;
  std::map<UInt16, Parameter> mParameters;  // by the number, with a bit for its kind
  UInt16 mParameterKind = 0;                // that is chosen; 0 for none
  SInt8 mPressure = kUnset;
  SInt8 mProgram = kUnset;
  std::array<SInt8, 2> mPitchBend{kUnset, kUnset};
};

/// All sixteen channels.
class MIDIState {
 public:
  void Update(const MIDIChannelMessage& message) { mChannels[message.status & 0x0F].Update(message); }
  std::vector<MIDIChannelMessage> Messages() const;

 private:
  std::array<MIDIChannelState, 16> mChannels;
};
