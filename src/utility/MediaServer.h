#pragma once

#include <atomic>

#include "Sonorix/SonorixBase.h"

// What differs between the media server and the applications. The server sets it when it starts.

/// The media server sets this to its process id when its queue server starts. It is -1 in every other process.
inline std::atomic<SInt32> gMediaServerProcessID{-1};

inline bool InMediaServer() { return gMediaServerProcessID.load(std::memory_order_relaxed) >= 0; }

/// Component flags that this process may see. An application sees only components without flags; the media
/// server adds the bits of its own.
inline std::atomic<UInt32> gComponentVisibilityMask{0};
inline constexpr UInt32 kComponentFlag_MediaServerOnly = 0x8000;

/// How many milliseconds a message to the media server, and its answer, may take. -1, without end, until somebody
/// sets it or asks GetMediaServerRPCTimeout for it.
inline std::atomic<SInt32> gMediaServerTimeout{-1};

/// Set-top boxes resample in the best quality and mix in floats. Everything else is none.
bool IsTelvane();
