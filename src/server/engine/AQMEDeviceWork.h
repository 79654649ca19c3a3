#pragma once

#include <mutex>

#include "platform/dispatch/DispatchQueue.h"
#include "server/engine/AQMEDevice.h"

/// Lets the I/O thread have something done with the device's lock, without taking memory or a lock itself.
struct AQMEDevice::DeferredWork : WorkItem, std::enable_shared_from_this<DeferredWork> {
  explicit DeferredWork(AQMEDevice& owner) : WorkItem{Run}, device(&owner) {
    // Where no thread has served the queue yet, the I/O thread would have to make one.
    dispatch_async(HvListenerProxy::GetSerialHighPriorityQueue(), [] {});
  }

  void DoSoon() {
    if (isWaiting.exchange(true)) return;
    waitingSelf = shared_from_this();
    HvListenerProxy::GetSerialHighPriorityQueue()->Push(this);
  }
  /// The device is going.
  void Forget() {
    const std::lock_guard guard(lock);
    device = nullptr;
  }

  static void Run(WorkItem* item) {
    const auto self = std::move(static_cast<DeferredWork*>(item)->waitingSelf);
    self->isWaiting = false;
    const std::lock_guard guard(self->lock);
    if (self->device) self->device->ApplyDeferredParameters();
  }

  std::mutex lock;
  AQMEDevice* device;
  std::atomic<bool> isWaiting{false};
  std::shared_ptr<DeferredWork> waitingSelf;
};
