#pragma once

#include <array>
#include <map>
#include <mutex>

#include "units/framework/APComponent.h"
#include "utility/MediaServer.h"

/// All components of the process. The units and codecs that come with the system are registered by the first
/// search that could find them.
class AudioComponentPluginMgr {
 public:
  static AudioComponentPluginMgr& Instance();

  /// Null when a component with the same codes is there already or this process may not see it.
  APComponent* Register(const AudioComponentDescription& description, QLStringRef name, UInt32 version,
                        AudioComponentFactory factory);
  /// Starts behind the given component, or with the first one.
  APComponent* FindNext(APComponent* after, const AudioComponentDescription& wanted);
  UInt32 Count(const AudioComponentDescription& wanted);

 private:
  AudioComponentPluginMgr();

  void CheckRegistration(OSType type);

  // Taken again by searches of what is being registered. Registering needs only the other lock: a library may do it
  // while it is loaded.
  struct RegistrationMutex : std::recursive_mutex {};
  static inline constinit std::mutex sLock;
  // By type, subtype and manufacturer, the largest manufacturer first.
  std::map<std::array<UInt32, 3>, APComponent> mComponents;
  bool mUnitsRegistered = false;
  bool mCodecsRegistered = false;
};
