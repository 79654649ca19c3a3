#pragma once

#include <mutex>

/// Held while the localised texts of the framework's bundles are read: one thread at a time.
class HvBundleLocker {
 public:
  HvBundleLocker() : mLock(sMutex) {}

 private:
  static inline std::mutex sMutex;

  const std::lock_guard<std::mutex> mLock;
};
