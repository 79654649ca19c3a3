#pragma once

#include "Sonorix/AudioSession.h"
#include "platform/threads/ListenerList.h"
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
  enum class State { kListening, kOrphan, kToldOfDeath };  // an orphan's server has died
  struct AudioSessionPropertyListenerInfo {
    const UInt32 property;
    const AudioSessionPropertyListener procedure;
    void* const clientData;
    std::atomic<State> state{State::kListening};
  };

  HvMutex& mMutex;  // between those who add and remove
  ListenerList<AudioSessionPropertyListenerInfo> mListeners;
};
