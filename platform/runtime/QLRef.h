#pragma once

#include <utility>

#include "Quillon/QLBase.h"

/// Owns one reference to an object of the runtime.
class QLRef {
 public:
  QLRef() = default;
  /// Takes over a reference that a Create or Copy function returned.
  static QLRef Adopt(QLTypeRef object) { return QLRef(object); }
  /// Shares an object that somebody else owns.
  static QLRef Retain(QLTypeRef object) { return QLRef(QLRetain(object)); }

  QLRef(const QLRef& other) : mObject(QLRetain(other.mObject)) {}
  QLRef(QLRef&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
  QLRef& operator=(QLRef other) noexcept {
    std::swap(mObject, other.mObject);
    return *this;
  }
  ~QLRef() { QLRelease(mObject); }

  QLTypeRef Get() const { return mObject; }
  operator QLTypeRef() const { return mObject; }
  explicit operator bool() const { return mObject != nullptr; }
  /// Hands the reference to the caller, as a Copy function does.
  [[nodiscard]] QLTypeRef Release() { return std::exchange(mObject, nullptr); }

 private:
  explicit QLRef(QLTypeRef object) : mObject(object) {}

  QLTypeRef mObject = nullptr;
};
