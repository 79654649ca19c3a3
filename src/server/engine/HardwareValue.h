#pragma once

#include <type_traits>
#include <vector>

#include "platform/hardware/AudioHardware.h"

/// Reads a property of the hardware by value. Without an answer the value stays as it was, and the result is false.
template <class T>
bool GetHardwareValue(HardwareObject object, HardwareProperty selector, T& ioValue,
                      UInt32 scope = kHardwareScope_Global) {
  static_assert(std::is_trivially_copyable_v<T>);
  const AudioObjectPropertyAddress address{selector, scope, kHardwareElement_Whole};
  T value = ioValue;
  UInt32 size = sizeof value;
  if (AudioObjectGetPropertyData(object, &address, 0, nullptr, &size, &value) != 0 || size != sizeof value) {
    return false;
  }
  ioValue = value;
  return true;
}

/// The same for an array; empty without an answer.
template <class T>
std::vector<T> GetHardwareList(HardwareObject object, HardwareProperty selector, UInt32 scope, bool* found = nullptr) {
  const AudioObjectPropertyAddress address{selector, scope, kHardwareElement_Whole};
  UInt32 size = 0;
  OSStatus status = AudioObjectGetPropertyDataSize(object, &address, 0, nullptr, &size);
  std::vector<T> list(size / sizeof(T));
  if (status == 0 && !list.empty()) {
    size = static_cast<UInt32>(list.size() * sizeof(T));
    status = AudioObjectGetPropertyData(object, &address, 0, nullptr, &size, list.data());
    list.resize(status == 0 ? size / sizeof(T) : 0);  // it may have become shorter
  }
  if (found) *found = status == 0;
  return list;
}

template <class T>
OSStatus SetHardwareValue(HardwareObject object, HardwareProperty selector, const T& value,
                          UInt32 scope = kHardwareScope_Global) {
  static_assert(std::is_trivially_copyable_v<T>);
  const AudioObjectPropertyAddress address{selector, scope, kHardwareElement_Whole};
  return AudioObjectSetPropertyData(object, &address, 0, nullptr, sizeof value, &value);
}
