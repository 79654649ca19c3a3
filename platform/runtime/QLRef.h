#pragma once

#include <utility>

#include "Quillon/QLBase.h"

/// The type of object that a reference stands for; none for pointers that are no references to one type.
template <class Reference>
inline constexpr QLTypeID kQLTypeOf = kQLType_None;
template <>
inline constexpr QLTypeID kQLTypeOf<QLStringRef> = kQLType_String;
template <>
inline constexpr QLTypeID kQLTypeOf<QLNumberRef> = kQLType_Number;
template <>
inline constexpr QLTypeID kQLTypeOf<QLBooleanRef> = kQLType_Boolean;
template <>
inline constexpr QLTypeID kQLTypeOf<QLDataRef> = kQLType_Data;
template <>
inline constexpr QLTypeID kQLTypeOf<QLArrayRef> = kQLType_Array;
template <>
inline constexpr QLTypeID kQLTypeOf<QLDictionaryRef> = kQLType_Dictionary;
template <>
inline constexpr QLTypeID kQLTypeOf<QLDateRef> = kQLType_Date;
template <>
inline constexpr QLTypeID kQLTypeOf<QLURLRef> = kQLType_URL;
template <>
inline constexpr QLTypeID kQLTypeOf<QLBundleRef> = kQLType_Bundle;
template <>
inline constexpr QLTypeID kQLTypeOf<QLRunLoopRef> = kQLType_RunLoop;

template <class Reference>
concept QLReference = kQLTypeOf<Reference>
!= kQLType_None;

/// The object as what it is; null when it is of another type.
template <QLReference Reference>
Reference QLAs(QLTypeRef object) {
  return QLGetTypeID(object) == kQLTypeOf<Reference> ? static_cast<Reference>(object) : nullptr;
}

/// The object with one more reference, for a function that returns it as a Copy function does.
template <QLReference Reference>
Reference QLRetained(Reference object) {
  return static_cast<Reference>(QLRetain(object));
}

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
  /// As the reference that is wanted; the runtime's functions test the object's type.
  template <QLReference Reference>
  operator Reference() const {
    return static_cast<Reference>(mObject);
  }
  explicit operator bool() const { return mObject != nullptr; }
  /// Hands the reference to the caller, as a Copy function does.
  template <class Reference = QLTypeRef>
  [[nodiscard]] Reference Release() {
    return static_cast<Reference>(std::exchange(mObject, nullptr));
  }

 private:
  explicit QLRef(QLTypeRef object) : mObject(object) {}

  QLTypeRef mObject = nullptr;
};
