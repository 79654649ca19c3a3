#pragma once

#include <pthread.h>

#include <atomic>
#include <mutex>
#include <utility>

#include "platform/threads/SpinLock.h"

/// The one object of a class in this process, made on first use by whichever thread comes first and never
/// destroyed. A forked child, which has none of its parent's threads, makes its own.
template <class Object>
Object& PerProcess() {
  static constinit std::atomic<Object*> sObject = nullptr;
  if (Object* object = sObject.load(std::memory_order_acquire)) return *object;

  static constinit OSSpinLock sMaking;
  const std::lock_guard lock(sMaking);
  static constinit bool sForgetsInChild = false;
  if (!std::exchange(sForgetsInChild, true)) {
    pthread_atfork(nullptr, nullptr, [] {
      sObject.store(nullptr);
      sMaking.unlock();  // a thread that the child lacks may have held it
    });
  }
  Object* object = sObject.load(std::memory_order_relaxed);
  if (!object) sObject.store(object = new Object, std::memory_order_release);
  return *object;
}
