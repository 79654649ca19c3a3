#pragma once

#include <new>
#include <utility>
#include <vector>

#include "Sonorix/SonorixBase.h"

/// Room for a number of objects that is taken once, so that renders can make and delete them. For one thread at a
/// time. Objects that are still there when the pool goes are not destroyed.
template <class Object>
class FixedPool {
 public:
  explicit FixedPool(UInt32 count) : mPlaces(count) {
    mFree.reserve(count);
    for (UInt32 i = count; i-- != 0;) mFree.push_back(&mPlaces[i]);
  }
  FixedPool(const FixedPool&) = delete;
  FixedPool& operator=(const FixedPool&) = delete;

  /// Null when all places are taken.
  template <class... Arguments>
  Object* New(Arguments&&... arguments) {
    if (mFree.empty()) return nullptr;
    auto* const object = new (mFree.back()->bytes) Object(std::forward<Arguments>(arguments)...);
    mFree.pop_back();
    return object;
  }
  void Delete(Object* object) {
    if (!object) return;
    object->~Object();
    mFree.push_back(reinterpret_cast<Place*>(object));
  }

 private:
  struct Place {
    alignas(Object) UInt8 bytes[sizeof(Object)];
  };
  std::vector<Place> mPlaces;
  std::vector<Place*> mFree;  // the last one is taken first
};
