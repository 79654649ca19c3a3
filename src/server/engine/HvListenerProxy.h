#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "platform/dispatch/Dispatch.h"
#include "platform/hardware/AudioHardware.h"
#include "utility/HvMutex.h"

/// Brings notices of the hardware, which come on its own threads, to objects that a lock guards and that control
/// threads may have locked for long. Whoever holds the lock hears of no notice meanwhile.
class HvListenerProxy : public std::enable_shared_from_this<HvListenerProxy> {
 public:
  enum Delivery : UInt32 {
    kHasLock = 1,  // the calling thread holds the lock
    kDeferred = 2  // this is the second delivery, with the lock
  };
  /// Gets Delivery bits and the addresses that changed. False: to be delivered again, with the lock. Without the lock
  /// it must not wait for it.
  using Procedure = std::function<bool(UInt32 delivery, std::span<const AudioObjectPropertyAddress> changed)>;

  /// The name is the lock's and not copied.
  explicit HvListenerProxy(const char* name) : mMutex(name) {}
  ~HvListenerProxy();
  HvListenerProxy(const HvListenerProxy&) = delete;
  HvListenerProxy& operator=(const HvListenerProxy&) = delete;

  HvMutex& Mutex() { return mMutex; }

  /// Delivered at once, with the lock when it is free.
  void AddHALListener(const void* owner, HardwareObject object, std::vector<AudioObjectPropertyAddress> addresses,
                      Procedure procedure);
  /// Delivered with the lock, later when it is busy.
  void AddRouteChangeListener(const void* owner, Procedure procedure);
  /// Takes back all that an owner added. When this returns, its procedures are not called again, nor being called by
  /// another thread.
  void RemoveListeners(const void* owner);

  /// The engine's own queue, for work that notices bring about: one after the other, and urgent. Nothing on it calls
  /// application code.
  static const dispatch_queue_t& GetSerialHighPriorityQueue();

 private:
  class Listener;

  void Add(std::shared_ptr<Listener> listener);
  void Deliver(const std::shared_ptr<Listener>& listener, bool needsLock,
               std::span<const AudioObjectPropertyAddress> changed);

  HvMutex mMutex;
  std::vector<std::shared_ptr<Listener>> mListeners;
};
