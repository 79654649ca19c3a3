#pragma once

#include <span>

#include "queue/protocol/QueueProtocol.h"
#include "utility/HvMutex.h"
#include "utility/ipc/HvSerializer.h"

/// What a queue in the server has to tell its client, until he fetches it. Only the first record sends him a message.
/// Records follow each other, each item at a multiple of its alignment from the start of all:
///
///   kind 0: buffer (4)
///   kind 1: buffer (4), byte size (4), XAudioTimeStamp (8), packets (4), number of descriptions (4), descriptions (8)
///   kind 2: property (4)
///
/// Any thread that may take a lock tells.
class AQClientCallbackMessageQueue {
 public:
  enum Kind : UInt32 { kOutputBufferDone = 0, kInputBufferDone = 1, kPropertyChanged = 2 };

  /// The port stays the client record's.
  AQClientCallbackMessageQueue(UInt32 queueID, mach_port_t callbackPort)
      : mQueueID(queueID), mCallbackPort(callbackPort) {}

  // False when the client does not read his messages now. He hears of the record with the next one, or when Notify is
  // called again.
  bool OutputCallback(UInt32 bufferID);
  /// The descriptions are empty when they lie in the buffer.
  bool InputCallback(UInt32 bufferID, UInt32 byteSize, const XAudioTimeStamp& startTime, UInt32 packets,
                     std::span<const AudioStreamPacketDescription> descriptions);
  bool PropertyChanged(UInt32 propertyID);
  /// Does nothing when the client knows, or when there is nothing to know.
  bool Notify();
  /// False when the client has left so much here that he should not get more to do. Changed properties are then not
  /// told; buffers always are.
  bool HasRoom();

  /// Hands all records over: in the answer, or beside it when they are too many.
  void GetPendingCallbackMessages(AudioQueueIPC::GetPendingCallbackMessages::Out& out, MessageMemory& outCarried);

 private:
  /// One record. Starts where the last one ended.
  template <class... Items>
  bool Append(Kind kind, const Items&... items);

  const UInt32 mQueueID;
  const mach_port_t mCallbackPort;
  HvMutex mMutex;
  HvSerializer mRecords;
  bool mIsNotified = false;
};
