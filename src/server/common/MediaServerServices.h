#pragma once

#include <memory>
#include <span>

#include "platform/runloop/RunLoop.h"
#include "utility/ipc/MIGSubsystem.h"

/// Flags of components that only the media server may see.
inline constexpr UInt32 kServerComponents = 0xC000;

/// What another service inside the media server shares with the queue server. It leaves out what it does not need.
struct MediaServerService {
  /// Serves on the loop from now on. A failure leaves the others running.
  void (*start)(const std::shared_ptr<RunLoop>& loop) = nullptr;
  /// Does not use the loop any more, nor the memory of its clients.
  void (*stop)() = nullptr;

  // What the host has done to all audio of a process.
  void (*mute)(SInt32 process, bool mute) = nullptr;
  /// Returns how many begin to fade.
  UInt32 (*fade)(SInt32 process, Float32 volume, Float32 seconds) = nullptr;
  void (*activate)(SInt32 process, bool activate) = nullptr;
  /// Only when everything is to stop: kInterruption_Begin.
  void (*deactivateConverters)(SInt32 process) = nullptr;
  void (*holdFormatNotices)(SInt32 process, bool hold) = nullptr;
  void (*sessionBecameActive)(SInt32 process) = nullptr;

  /// A status other than 0 keeps the sender from a codec, whose type is that of a component.
  OSStatus (*checkCodecAccess)(const MessageSender& sender, OSType type, UInt32 formatID, UInt32 flags) = nullptr;
};

/// All of them, in the order in which they start.
std::span<const MediaServerService* const> AllMediaServerServices();

/// Calls one entry of all that have it.
template <class... Parameters, class... Arguments>
void CallMediaServerServices(void (*MediaServerService::*entry)(Parameters...), const Arguments&... arguments) {
  for (const MediaServerService* service : AllMediaServerServices()) {
    if (service->*entry) (service->*entry)(arguments...);
  }
}
