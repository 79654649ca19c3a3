#pragma once

#include <atomic>

#include "Sonorix/SonorixBase.h"

/// The media server sets this to its process id when its queue server starts. It is -1 in every other process.
inline std::atomic<SInt32> gMediaServerProcessID{-1};

inline bool InMediaServer() { return gMediaServerProcessID.load(std::memory_order_relaxed) >= 0; }
