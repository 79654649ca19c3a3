#pragma once

#include "music/SequenceDestination.h"

class SequencePlayer;

/// Plays tracks on a MIDI destination: sends the messages ahead, with their times.
class EndpointDestination : public SequenceDestination {
 public:
  EndpointDestination(const SequencePlayer& player, Sequence& sequence, MIDIPortRef port, MIDIEndpointRef endpoint);

  MIDIEndpointRef Endpoint() const { return mEndpoint; }

 private:
  UInt64 TimeOf(Float64 beat) const override;
  UInt64 EndTime() const override { return TimeOf(End()); }
  bool Send(const MIDIChannelMessage& message, UInt64 time) override;
  void SendRawData(const MusicEvent& event, UInt64 time) override;
  bool Send(ByteSpan bytes, UInt64 time);

  const SequencePlayer& mPlayer;
  const MIDIPortRef mPort;
  const MIDIEndpointRef mEndpoint;
};
