#pragma once

#include "queue/protocol/QueueProtocol.h"

/// Takes apart what an AQClientCallbackMessageQueue has handed over.
class AQClientCallbackMessageReader {
 public:
  class Handler {
   public:
    virtual ~Handler() = default;

    virtual void OutputBufferComplete(UInt32 bufferID) = 0;
    /// The descriptions are empty when they lie in the buffer or the format has none.
    virtual void InputBufferComplete(UInt32 bufferID, UInt32 byteSize, const XAudioTimeStamp& startTime, UInt32 packets,
                                     std::span<const AudioStreamPacketDescription> descriptions) = 0;
    virtual void PropertyChanged(UInt32 propertyID) = 0;
  };

  /// In the order in which the server told them. A record that is cut off ends the walk.
  static void DispatchCallbacks(Handler& handler, const AudioQueueIPC::GetPendingCallbackMessages::Out& answer,
                                const MessageMemory& carried);
};
