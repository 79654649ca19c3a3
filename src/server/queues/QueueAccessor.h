#pragma once

#include "server/common/OpenRecord.h"
#include "server/queues/AQServer.h"

/// A queue that is open for one request of its client: nobody else can work on it meanwhile. Making it throws -66671
/// when the queue has ended and -50 when it is another process's.
class QueueAccessor {
 public:
  template <class Fields>
  QueueAccessor(const MessageSender& sender, const Fields& fields) : QueueAccessor(sender, fields.queue) {}
  QueueAccessor(const MessageSender& sender, UInt32 queueID);

  AudioQueueObject* operator->() const { return mQueue.get(); }
  AudioQueueObject& operator*() const { return *mQueue; }
  AudioQueueOwner& Owner() const { return *mOwner; }
  bool IsForThisProcess() const { return mIsForThisProcess; }

  /// Lets others work on the queue; the accessor is not used any more.
  void Close();

  /// Asks the host whether the queue may change its state, without the lock. Throws when it may not, or when the queue
  /// has ended meanwhile. A stop is never refused.
  void SetSessionPlayState(UInt32 state);

 private:
  void Open();

  OpenRecord<AudioQueueOwner> mOwner;
  const bool mIsForThisProcess;
  std::shared_ptr<AudioQueueObject> mQueue;
};

/// The same for requests that take their time: until the queue is silent, or has decoded or played something.
class PatientQueueAccessor : public QueueAccessor {
 public:
  template <class Fields>
  PatientQueueAccessor(const MessageSender& sender, const Fields& fields)
      : QueueAccessor(sender.WhereItMayWait(), fields) {}
};
