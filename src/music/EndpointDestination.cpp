#include "music/EndpointDestination.h"

#include <algorithm>
#include <optional>

#include "music/SequencePlayer.h"
#include "platform/threads/PerProcess.h"

namespace {

/// System-exclusive messages on their way. They may outlive the player and the track.
class LongMessages {
 public:
  /// False when too many are on their way.
  bool Send(MIDIEndpointRef endpoint, const MusicEvent& event) {
    for (Message& message : mMessages) {
      if (message.isInUse.exchange(true)) continue;
      message.event = event;  // holds the bytes
      const ByteSpan bytes = message.event->Bytes();
      message.request = {endpoint, bytes.data(), static_cast<UInt32>(bytes.size()), 0, {}, Finish, &message};
      if (MIDISendSysex(&message.request) == kNoError) return true;
      Finish(&message.request);
      return false;
    }
    return false;
  }

 private:
  struct Message {
    std::atomic<bool> isInUse{false};
    std::optional<MusicEvent> event;
    MIDISysexSendRequest request;
  };

  static void Finish(MIDISysexSendRequest* request) {
    auto& message = *static_cast<Message*>(request->clientData);
    message.event.reset();
    message.isInUse = false;
  }

  std::array<Message, 128> mMessages;
};

}  // namespace

EndpointDestination::EndpointDestination(const SequencePlayer& player, Sequence& sequence, MIDIPortRef port,
                                         MIDIEndpointRef endpoint)
    : SequenceDestination(sequence), mPlayer(player), mPort(port), mEndpoint(endpoint) {
  PerProcess<LongMessages>();  // before a render needs them
}

UInt64 EndpointDestination::TimeOf(Float64 beat) const { return mPlayer.HostTimeOf(beat); }

UInt64 EndpointDestination::EndTime() const { return std::max(mPlayer.SentTo(), mLastTime); }

bool EndpointDestination::Send(const MIDIChannelMessage& message, UInt64 time) {
  const UInt8 bytes[] = {message.status, message.data1, message.data2};
  const UInt8 kind = message.status & 0xF0;
  if (kind == 0x80 || kind == 0x90) {
    // A faster tempo must not bring the end of a note before its start, which was sent earlier.
    UInt64& start = mNoteStarts[(message.status & 0x0F) << 7 | (message.data1 & 0x7F)];
    const bool isStart = kind == 0x90 && message.data2 != 0;
    isStart ? start = time : time = std::max(time, start);
  }
  return Send(ByteSpan(bytes).first(kind == 0xC0 || kind == 0xD0 ? 2 : 3), time);
}

void EndpointDestination::SendRawData(const MusicEvent& event, UInt64 time) {
  const ByteSpan bytes = event.Bytes();
  // What is too long for a packet goes at once. All others keep their place: a reset must not come behind the programs.
  if (Send(bytes, time) || bytes.empty() || bytes[0] != 0xF0) return;
  PerProcess<LongMessages>().Send(mEndpoint, event);
}

bool EndpointDestination::Send(ByteSpan bytes, UInt64 time) {
  mLastTime = std::max(mLastTime, time);
  alignas(MIDIPacketList) UInt8 storage[1024];
  auto* const list = reinterpret_cast<MIDIPacketList*>(storage);
  MIDIPacket* const packet = MIDIPacketListInit(list);
  return MIDIPacketListAdd(list, sizeof storage, packet, time, bytes.size(), bytes.data()) &&
         MIDISend(mPort, mEndpoint, list) == kNoError;
}
