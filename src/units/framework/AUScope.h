#pragma once

#include <memory>
#include <mutex>
#include <ranges>

#include "units/framework/AUElement.h"

/// The elements of one scope of a unit, numbered from 0. Any thread may look them up.
class AUScope {
 public:
  AUScope(AUBase& unit, UInt32 scope) : mUnit(unit), mScope(scope) {}

  UInt32 GetNumberOfElements() const { return mElements.Count(); }
  /// Null when there is none with that number.
  AUElement* GetElement(UInt32 element) const {
    return element < mElements.Count() ? mElements[element].get() : nullptr;
  }
  AUElement& SafeGetElement(UInt32 element) const {
    if (AUElement* found = GetElement(element)) return *found;
    Throw(kUnitError_InvalidElement);
  }
  auto Elements() const {
    return std::views::iota(UInt32{0}, GetNumberOfElements()) |
           std::views::transform([this](UInt32 element) -> AUElement& { return *mElements[element]; });
  }

  /// A dynamic scope grows while the unit renders, and never shrinks.
  void SetDynamic() { mIsDynamic = true; }
  bool IsDynamic() const { return mIsDynamic; }
  static constexpr UInt32 kMaximumElements = 65536;
  /// The unit creates the elements that are missing.
  void SetNumberOfElements(UInt32 count);

 private:
  AUBase& mUnit;
  const UInt32 mScope;
  bool mIsDynamic = false;
  std::mutex mLock;  // between threads that change the number of elements
  GrowingList<std::unique_ptr<AUElement>> mElements;
};
