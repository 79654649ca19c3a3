#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/hardware/AudioHardware.h"
#include "platform/threads/ListenerList.h"

/// What can change by itself or by others. Combined.
enum HardwareChange : UInt32 {
  kChanged_Devices = 1 << 0,
  kChanged_SampleRate = 1 << 1,
  kChanged_OutputStreams = 1 << 2,
  kChanged_InputStreams = 1 << 3,
  kChanged_OutputFormat = 1 << 4,
  kChanged_InputFormat = 1 << 5,
  kChanged_BufferFrames = 1 << 6,
  kChanged_IsRunning = 1 << 7,
  kChanged_Overload = 1 << 8,
  kChanged_ActivePorts = 1 << 9,
  kChanged_EnabledInputChannels = 1 << 10,
};

/// The changes of one object that nobody has been told of yet.
class HardwareChanges {
 public:
  explicit HardwareChanges(HardwareObject object) : mObject(object) {}

  /// Never waits, so that a device's thread can call it.
  void Post(UInt32 changes);

 private:
  friend class PropertyListeners;

  const HardwareObject mObject;
  std::atomic<UInt32> mPending{0};
};

/// Calls the listeners of all objects, on a thread of its own.
class PropertyListeners {
 public:
  static PropertyListeners& Get();

  /// As long as the object lives.
  void Watch(const std::shared_ptr<HardwareChanges>& changes);

  void Add(HardwareObject object, const AudioObjectPropertyAddress& address, PropertyListener procedure,
           void* clientData);
  /// Empty when there is no such listener.
  RemovedListeners Remove(HardwareObject object, const AudioObjectPropertyAddress& address, PropertyListener procedure,
                          void* clientData);

 private:
  friend class HardwareChanges;

  struct Listener {
    HardwareObject object;
    AudioObjectPropertyAddress address;  // may stand for many
    PropertyListener procedure;
    void* clientData;

    bool operator==(const Listener&) const = default;
  };

  void Run();
  void Tell(HardwareObject object, UInt32 changes);

  std::mutex mMutex;
  std::vector<std::weak_ptr<HardwareChanges>> mChanges;
  ListenerList<Listener> mListeners;
  bool mHasThread = false;
  std::atomic<int> mPosts{0};
};
