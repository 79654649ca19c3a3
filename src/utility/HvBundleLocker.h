#pragma once

#include <mutex>

#include "platform/threads/PerProcess.h"

/// Held while the localised texts of the framework's bundles are read: one thread at a time.
class HvBundleLocker {
 public:
  HvBundleLocker() : mLock(PerProcess<BundleMutex>()) {}

 private:
  struct BundleMutex : std::mutex {};

  const std::lock_guard<std::mutex> mLock;
};
