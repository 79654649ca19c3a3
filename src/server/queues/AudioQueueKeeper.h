#pragma once

#include <sys/types.h>

#include <functional>
#include <memory>
#include <span>

#include "server/common/ClientAllowance.h"
#include "utility/XAudioTimeStamp.h"

class AudioQueueObject;

/// Whoever keeps a queue for its client: passes news on to him, and does with the queue's lock what the queue's other
/// threads cannot do without. Any thread but an I/O thread may call.
class AudioQueueKeeper {
 public:
  virtual ~AudioQueueKeeper() = default;

  virtual SInt32 ClientProcess() const = 0;
  virtual uid_t ClientUser() const = 0;
  virtual std::shared_ptr<ClientAllowance> ClientMemory() const = 0;

  virtual void OutputBufferDone(UInt32 bufferID) = 0;
  /// The descriptions are empty when they lie in the buffer.
  virtual void InputBufferDone(UInt32 bufferID, UInt32 byteSize, const XAudioTimeStamp& start, UInt32 packets,
                               std::span<const AudioStreamPacketDescription> descriptions) = 0;
  virtual void PropertyChanged(UInt32 propertyID) = 0;
  /// The queue has ended: nothing more comes of it.
  virtual void Disposed() = 0;

  // Everything has been played. These never wait: false while somebody else holds the queue's lock.
  virtual bool StopNow(AudioQueueObject& queue) = 0;
  virtual bool DisposeNow(AudioQueueObject& queue) = 0;

  /// Later, on a thread of the keeper's own, with the queue's lock held; never when the queue has gone by then.
  using Work = std::function<void(AudioQueueObject&)>;
  virtual void RunLater(Float64 seconds, Work work) = 0;
};
