#pragma once

#include <mutex>

#include "queue/protocol/AQClientCallbackMessageQueue.h"
#include "server/queues/AQRemoteClient.h"
#include "server/queues/AudioQueueObject.h"
#include "utility/ipc/PortReference.h"

class AQOfflineMixer;

/// A queue as its client knows it, by the serial number. Whoever works on the queue holds the owner's lock.
class AudioQueueOwner final : public OpaqueObject,
                              public AudioQueueKeeper,
                              public std::enable_shared_from_this<AudioQueueOwner> {
 public:
  /// Throws -108 when the client has too many.
  explicit AudioQueueOwner(std::shared_ptr<AQRemoteClient> client)
      : mClient(std::move(client)), mPlace(mClient->limits->queues, 1), mOutbox(SerialNumber(), mClient->GetPort()) {}

  /// Throws when there can be no such queue.
  void MakeQueue(bool isInput, const AudioStreamBasicDescription& format, UInt32 flags);
  /// Ends the queue. With the lock.
  void EndQueue();

  HvMutex& GetMutex() { return mMutex; }
  const std::shared_ptr<AQRemoteClient>& GetClient() const { return mClient; }
  AQClientCallbackMessageQueue& GetOutbox() { return mOutbox; }

  // With the lock.
  /// Null when it has ended.
  const std::shared_ptr<AudioQueueObject>& GetQueue() const { return mQueue; }
  std::weak_ptr<AQOfflineMixer> mixer;  // that pulls the queue
  UInt32 playState = 0;                 // kClientPlayState_..., as the host knows it
  /// Tells the port, with the token, when the queue has ended: again and again while it is full. Throws -108 when there
  /// are too many.
  void AddDisposalListener(mach_port_t port, UInt32 token);

  /// Says that the queue has stopped, later and on a thread that can wait for the host.
  void ReportStopLater(bool tellClient);

  // The queue's keeper
  SInt32 ClientProcess() const override { return mClient->GetProcessID(); }
  uid_t ClientUser() const override { return mClient->GetUserID(); }
  std::shared_ptr<ClientAllowance> ClientMemory() const override { return mClient->limits->memory; }
  void OutputBufferDone(UInt32 bufferID) override { SeeDelivered(mOutbox.OutputCallback(bufferID)); }
  void InputBufferDone(UInt32 bufferID, UInt32 byteSize, const XAudioTimeStamp& start, UInt32 packets,
                       std::span<const AudioStreamPacketDescription> descriptions) override {
    SeeDelivered(mOutbox.InputCallback(bufferID, byteSize, start, packets, descriptions));
  }
  void PropertyChanged(UInt32 propertyID) override { SeeDelivered(mOutbox.PropertyChanged(propertyID)); }
  void Disposed() override;
  bool StopNow(AudioQueueObject& queue) override;
  bool DisposeNow(AudioQueueObject& queue) override;
  void RunLater(Float64 seconds, Work work) override;

  void PrintObject(FILE* file) override;

 private:
  /// A client that does not read his messages hears of them when he does.
  void SeeDelivered(bool isDelivered);
  bool IsStoppedForHost();

  struct DisposalListener {
    PortReference port;
    UInt32 token;
  };

  const std::shared_ptr<AQRemoteClient> mClient;
  const ClientAllowance::Share mPlace;
  HvMutex mMutex;
  std::shared_ptr<AudioQueueObject> mQueue;
  AQClientCallbackMessageQueue mOutbox;
  std::atomic<bool> mNotifiesLater{false};
  std::vector<DisposalListener> mDisposalListeners;
};
