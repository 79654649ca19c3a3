#pragma once

#include "music/SequenceDestination.h"

class SequencePlayer;

/// Plays tracks on a MIDI destination: sends the messages ahead, with their times.
class EndpointDestination : public SequenceDestination {
 public:
  EndpointDestination(const SequencePlayer& player, Sequence& sequence, MIDIPortRef port, MIDIEndpointRef endpoint);

  MIDIEndpointRef Endpoint() const { return mEndpoint; }
  /// Until then messages are on their way, whatever the tempo has become since they were sent.
  UInt64 EndTime() const override;

 private:
  UInt64 TimeOf(Float64 beat) const override;
  bool Send(const MIDIChannelMessage& message, UInt64 time) override;
  void SendRawData(const MusicEvent& event, UInt64 time) override;
  bool Send(ByteSpan bytes, UInt64 time);

  const SequencePlayer& mPlayer;
  const MIDIPortRef mPort;
  const MIDIEndpointRef mEndpoint;
  UInt64 mLastTime = 0;                        // of all messages
  std::array<UInt64, 16 * 128> mNoteStarts{};  // the last ones, by channel and key
};
