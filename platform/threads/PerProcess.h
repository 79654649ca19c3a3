#pragma once

#include <pthread.h>

#include <atomic>
#include <memory>
#include <mutex>

/// The one object of a class in this process, made on first use and never destroyed. A forked child, which
/// has none of its parent's threads, makes its own.
template <class Object>
Object& PerProcess() {
  static constinit std::atomic<Object*> sObject = nullptr;
  if (Object* object = sObject.load(std::memory_order_acquire)) return *object;

  static std::once_flag forkHandler;
  std::call_once(forkHandler, [] { pthread_atfork(nullptr, nullptr, [] { sObject.store(nullptr); }); });
  auto made = std::make_unique<Object>();
  Object* first = nullptr;
  return sObject.compare_exchange_strong(first, made.get()) ? *made.release() : *first;
}
