#include "services/AudioSessionPropertyListeners.h"

#include <algorithm>

#include "services/AudioSession.h"

namespace {

/// This process tells of them itself.
bool IsLocal(UInt32 property) {
  return property == kSessionProperty_ServerDied || property == kSessionProperty_Interruption;
}

/// What has been removed stays removed, whatever becomes of the request.
OSStatus EndNotices(const char* operation, UInt32 property) {
  SystemSoundIPC::StatusAnswer out{};
  SystemSoundConnection::Get().Send<SystemSoundIPC::AudioSessionRemovePropertyListener>(operation, {property}, out);
  return out.status;
}

}  // namespace

OSStatus AudioSessionPropertyListeners::AddPropertyListener(UInt32 property, AudioSessionPropertyListener procedure,
                                                            void* clientData) {
  const AudioSessionPropertyListenerInfo listener = {property, procedure, clientData};
  {
    const HvMutex::Locker lock(mMutex);
    if (std::ranges::find(mListeners, listener) == mListeners.end()) mListeners.push_back(listener);
  }
  if (IsLocal(property)) return kNoError;
  SystemSoundIPC::StatusAnswer out{};
  return AudioSession::Get().Request<SystemSoundIPC::AudioSessionAddPropertyListener>("AddPropertyListenerImp",
                                                                                      {property}, out);
}

OSStatus AudioSessionPropertyListeners::RemovePropertyListener(UInt32 property, AudioSessionPropertyListener procedure,
                                                               void* clientData) {
  {
    const HvMutex::Locker lock(mMutex);
    const AudioSessionPropertyListenerInfo listener = {property, procedure, clientData};
    std::erase(mOrphans, listener);
    const auto found = std::ranges::find(mListeners, listener);
    if (found == mListeners.end()) return kNoError;
    mListeners.erase(found);
    const bool hasOthers = std::ranges::count(mListeners, property, &AudioSessionPropertyListenerInfo::property) != 0;
    if (hasOthers || IsLocal(property)) return kNoError;
  }
  return EndNotices("RemovePropertyListenerImp", property);
}

OSStatus AudioSessionPropertyListeners::RemoveAllPropertyListeners(UInt32 property) {
  {
    const HvMutex::Locker lock(mMutex);
    const auto isMeant = [property](const auto& listener) { return listener.property == property; };
    std::erase_if(mOrphans, isMeant);
    std::erase_if(mListeners, isMeant);
  }
  return property == kSessionProperty_Interruption ? OSStatus{kNoError}
                                                   : EndNotices("RemoveAllPropertyListenersImp", property);
}

void AudioSessionPropertyListeners::CallPropertyListeners(UInt32 property, UInt32 size, const void* value) {
  Listeners listeners;
  {
    const HvMutex::Locker lock(mMutex);
    listeners = mListeners;
  }
  for (const auto& listener : listeners) {
    if (listener.property != property) continue;
    {
      const HvMutex::Locker lock(mMutex);
      if (std::ranges::find(mListeners, listener) == mListeners.end()) continue;  // an earlier one has removed it
    }
    listener.procedure(listener.clientData, property, size, value);
  }
}

void AudioSessionPropertyListeners::ServerDied() {
  const HvMutex::Locker lock(mMutex);
  mOrphans.insert(mOrphans.end(), mListeners.begin(), mListeners.end());
  mListeners.clear();
}

void AudioSessionPropertyListeners::TellOfServerDeath() {
  constexpr UInt32 kDied = 1;
  while (true) {
    AudioSessionPropertyListenerInfo listener;
    {
      const HvMutex::Locker lock(mMutex);
      if (mOrphans.empty()) return;
      listener = mOrphans.front();
      mOrphans.erase(mOrphans.begin());
    }
    if (listener.property != kSessionProperty_ServerDied) continue;
    listener.procedure(listener.clientData, listener.property, sizeof kDied, &kDied);
  }
}
