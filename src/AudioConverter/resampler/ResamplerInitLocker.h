#pragma once

#include <mutex>

/// Held while the filters that resamplers share are looked up, made or dropped.
class ResamplerInitLocker {
 public:
  ResamplerInitLocker() : mLock(sMutex) {}

 private:
  static inline std::mutex sMutex;

  const std::lock_guard<std::mutex> mLock;
};
