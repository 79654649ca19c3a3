#pragma once

#include <vector>

#include "Sonorix/AudioSession.h"
#include "utility/HvMutex.h"

/// Who wants to know of a session's properties. The media server hears of each property that somebody listens to.
class AudioSessionPropertyListeners {
 public:
  explicit AudioSessionPropertyListeners(HvMutex& mutex) : mMutex(mutex) {}

  /// Throws when the server does not answer.
  OSStatus AddPropertyListener(UInt32 property, AudioSessionPropertyListener procedure, void* clientData);
  OSStatus RemovePropertyListener(UInt32 property, AudioSessionPropertyListener procedure, void* clientData);
  OSStatus RemoveAllPropertyListeners(UInt32 property);

  /// Calls those who listen, without the mutex.
  void CallPropertyListeners(UInt32 property, UInt32 size, const void* value);

  /// Those who listen now will only hear of the server's death.
  void ServerDied();
  void TellOfServerDeath();

 private:
  struct AudioSessionPropertyListenerInfo {
    UInt32 property;
    AudioSessionPropertyListener procedure;
    void* clientData;

    bool operator==(const AudioSessionPropertyListenerInfo&) const = default;
  };

  using Listeners = std::vector<AudioSessionPropertyListenerInfo>;  // in the order in which they came

  HvMutex& mMutex;
  Listeners mListeners;
  Listeners mOrphans;  // of a server that has died
};
