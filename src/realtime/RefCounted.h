#pragma once

#include <atomic>
#include <utility>

#include "platform/dispatch/DispatchQueue.h"
#include "realtime/RenderGate.h"

/// Base of objects that renders and other threads hold together. Whoever lets go last deletes the object; a render
/// leaves that to the dispatch queue.
class RefCounted : WorkItem {
 public:
  RefCounted(const RefCounted&) = delete;
  RefCounted& operator=(const RefCounted&) = delete;

 protected:
  RefCounted() : WorkItem{[](WorkItem* item) { delete static_cast<RefCounted*>(item); }} {}
  virtual ~RefCounted() = default;

  void Ref() const { mReferences.fetch_add(1, std::memory_order_relaxed); }
  void Unref() const {
    if (mReferences.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    auto* const self = const_cast<RefCounted*>(this);
    if (RenderGate::IsInsideAnyRender()) {
      dispatch_get_global_queue(DispatchPriority::kDefault)->Push(self);
    } else {
      delete self;
    }
  }

 private:
  template <class Object>
  friend class Held;

  /// False when the last one has let go already.
  bool TryRef() const {
    UInt32 references = mReferences.load(std::memory_order_relaxed);
    while (references != 0 && !mReferences.compare_exchange_weak(references, references + 1)) {
    }
    return references != 0;
  }

  mutable std::atomic<UInt32> mReferences{0};
};

/// Holds such an object, or none.
template <class Object>
class Held {
 public:
  Held() = default;
  Held(Object* object) : mObject(object) {
    if (mObject) mObject->Ref();
  }
  Held(const Held& other) : Held(other.mObject) {}
  Held(Held&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
  template <class Derived>
  Held(const Held<Derived>& other) : Held(other.Get()) {}
  ~Held() {
    if (mObject) mObject->Unref();
  }
  Held& operator=(Held other) noexcept {
    std::swap(mObject, other.mObject);
    return *this;
  }

  /// Holds an object that others may be letting go of right now. It must still exist.
  static Held Try(Object* object) {
    Held held;
    if (object->TryRef()) held.mObject = object;
    return held;
  }

  Object* Get() const { return mObject; }
  Object& operator*() const { return *mObject; }
  Object* operator->() const { return mObject; }
  explicit operator bool() const { return mObject != nullptr; }
  bool operator==(const Held&) const = default;

 private:
  Object* mObject = nullptr;
};

template <class Object, class... Arguments>
Held<Object> MakeHeld(Arguments&&... arguments) {
  return new Object(std::forward<Arguments>(arguments)...);
}
