#pragma once

#include <mutex>

#include "platform/threads/PerProcess.h"

/// Held while the filters that resamplers share are looked up, made or dropped.
class ResamplerInitLocker {
 public:
  ResamplerInitLocker() : mLock(PerProcess<FiltersMutex>()) {}

 private:
  struct FiltersMutex : std::mutex {};

  const std::lock_guard<std::mutex> mLock;
};
