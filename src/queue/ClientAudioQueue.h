#pragma once

#include <atomic>
#include <functional>
#include <vector>

#include "Sonorix/AudioQueue.h"
#include "platform/threads/ListenerList.h"
#include "queue/AQClient.h"
#include "queue/protocol/AQClientCallbackMessageReader.h"
#include "utility/HvGuard.h"
#include "utility/OpaqueObject.h"

/// An application's end of a queue in the server.
class ClientAudioQueue final : public TOpaqueObject<AudioQueueRef, ClientAudioQueue>,
                               public AQClientCallbackMessageReader::Handler,
                               public std::enable_shared_from_this<ClientAudioQueue> {
 public:
  /// One of the procedures.
  struct Callback {
    AudioQueueOutputCallback output;
    AudioQueueInputCallback input;
    void* userData;
    UInt32 packetBytes;  // at least
  };

  ClientAudioQueue(std::shared_ptr<AQClient> client, UInt32 queueID, SInt32 serverProcessID, const Callback& callback)
      : mClient(std::move(client)), mQueueID(queueID), mServerProcessID(serverProcessID), mCallback(callback) {}

  UInt32 QueueID() const { return mQueueID; }
  SInt32 ServerProcessID() const { return mServerProcessID; }
  mach_port_t CallbackPort() const { return mClient->GetMachPort(); }

  /// Sends the server a request about this queue. The name is that of the public function, for time-outs. -66671 when
  /// the queue's server has gone, even if there is another one.
  template <class Message, class... Arguments>
  OSStatus Send(const char* function, typename Message::In in, Arguments&&... arguments) {
    const MessageTarget server = FindServer();
    if (mIsGone) return kQueueError_Gone;
    in.queue = mQueueID;
    return CheckRPCTimeout(SendRequest<Message>(server, in, arguments...), function, server.processID);
  }

  /// The server has gone, and all that it had of this queue. Its listeners will hear that it does not run any more.
  void Invalidate();
  bool IsGone() const { return mIsGone; }
  /// The application has let go of the queue: it is not called any more.
  void EndCallbacks();
  /// Then it may free what its callbacks use. Returns when no other thread is in one; or soon, as that one may want a
  /// lock of the caller's.
  void AwaitCallbacks();

  // Buffers. The request has the capacities, and handles of the caller's own memory, if it is to be used.
  OSStatus AllocateBuffer(const AudioQueueIPC::AllocateBuffer::In& request, AudioQueueBufferRef& outBuffer);
  OSStatus FreeBuffer(AudioQueueBufferRef buffer);
  /// -50 for a buffer that is not this queue's.
  OSStatus GetBufferID(AudioQueueBufferRef buffer, UInt32& outID) const;
  OSStatus EnqueueBuffer(const AudioQueueIPC::EnqueueBuffer::In& request, ByteSpan carried,
                         XAudioTimeStamp& outStartTime);
  /// Hands back what the application rendered to the ends itself.
  void CompleteOutput(std::span<const UInt32> bufferIDs);

  /// Does what makes the server hand all buffers back, and has them delivered before it returns. Nothing can be
  /// enqueued meanwhile.
  OSStatus HandBackDuring(const std::function<OSStatus()>& request);

  // The application renders it, alone or in a mixer: then callbacks come from there only.
  std::atomic<bool> rendersOffline{false};
  std::atomic<bool> isInMixer{false};

  OSStatus AddPropertyListener(UInt32 propertyID, AudioQueuePropertyListenerProc procedure, void* userData);
  OSStatus RemovePropertyListener(UInt32 propertyID, AudioQueuePropertyListenerProc procedure, void* userData);

  // From the server.
  void OutputBufferComplete(UInt32 bufferID) override;
  void InputBufferComplete(UInt32 bufferID, UInt32 byteSize, const XAudioTimeStamp& startTime, UInt32 packets,
                           std::span<const AudioStreamPacketDescription> descriptions) override;
  void PropertyChanged(UInt32 propertyID) override;

  void PrintObject(FILE* file) override;

 private:
  struct Buffer : AudioQueueBuffer {
    UInt32 id;
    SharableMemoryBlock memory;
  };
  struct PropertyListener {
    UInt32 propertyID;
    AudioQueuePropertyListenerProc procedure;
    void* userData;

    bool operator==(const PropertyListener&) const = default;
  };

  MessageTarget FindServer();
  Buffer* FindBuffer(UInt32 id) const;
  template <class Call>
  void HandBack(Call&& call);
  void BufferCameBack();
  void ExpectNoBuffers();
  void ServicePendingCallbacks();
  bool HasListener(UInt32 propertyID) const;
  RemovedListeners TakeOff(const PropertyListener& listener);
  RemovedListeners RemoveAllListeners();

  const std::shared_ptr<AQClient> mClient;
  const UInt32 mQueueID;
  const SInt32 mServerProcessID;
  const Callback mCallback;
  std::atomic<bool> mIsGone{false};
  ListenerCalls mBufferCallbacks;
  std::atomic<ThreadID> mInCallback{0};  // the thread that calls the application

  HvMutex mListenerCalls{"ClientAudioQueue.mListenerCalls"};  // to the server, one after the other
  ListenerList<PropertyListener> mListeners;
  mutable HvMutex mLock{"ClientAudioQueue.mLock"};
  std::vector<std::unique_ptr<Buffer>> mBuffers;

  HvGuard mBufferCountGuard{"mBufferCountGuard"};
  SInt32 mEnqueuedBuffers = 0;  // that have not been handed back
  int mEnqueueCalls = 0;        // that the server has not answered yet
  int mHandBackCalls = 0;
};
