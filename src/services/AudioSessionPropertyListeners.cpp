#include "services/AudioSessionPropertyListeners.h"

#include "realtime/RemovedListeners.h"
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
  {
    const HvMutex::Locker lock(mMutex);
    const bool isListed = mListeners.Has([&](const auto& listener) {
      return listener.property == property && listener.procedure == procedure && listener.clientData == clientData &&
             listener.state == State::kListening;
    });
    if (!isListed) mListeners.Add(property, procedure, clientData);
  }
  if (IsLocal(property)) return kNoError;
  SystemSoundIPC::StatusAnswer out{};
  return AudioSession::Get().Request<SystemSoundIPC::AudioSessionAddPropertyListener>("AddPropertyListenerImp",
                                                                                      {property}, out);
}

OSStatus AudioSessionPropertyListeners::RemovePropertyListener(UInt32 property, AudioSessionPropertyListener procedure,
                                                               void* clientData) {
  RemovedListeners removed;
  bool wasLast;
  {
    const HvMutex::Locker lock(mMutex);
    const auto isOfProperty = [=](const auto& listener) {
      return listener.property == property && listener.state == State::kListening;
    };
    wasLast = mListeners.Has(isOfProperty);
    removed = mListeners.Remove([=](const auto& listener) {
      return listener.property == property && listener.procedure == procedure && listener.clientData == clientData;
    });
    wasLast = wasLast && !mListeners.Has(isOfProperty);
  }
  const OSStatus status =
      wasLast && !IsLocal(property) ? EndNotices("RemovePropertyListenerImp", property) : OSStatus{kNoError};
  const OSStatus callStatus = AwaitCalls(removed);
  return status != kNoError ? status : callStatus;
}

OSStatus AudioSessionPropertyListeners::RemoveAllPropertyListeners(UInt32 property) {
  const auto removed = mListeners.Remove([=](const auto& listener) { return listener.property == property; });
  const OSStatus status = property == kSessionProperty_Interruption
                              ? OSStatus{kNoError}
                              : EndNotices("RemoveAllPropertyListenersImp", property);
  const OSStatus callStatus = AwaitCalls(removed);
  return status != kNoError ? status : callStatus;
}

void AudioSessionPropertyListeners::CallPropertyListeners(UInt32 property, UInt32 size, const void* value) {
  mListeners.Call(
      [=](const auto& listener) { return listener.property == property && listener.state == State::kListening; },
      [=](const auto& listener) { listener.procedure(listener.clientData, property, size, value); });
}

void AudioSessionPropertyListeners::ServerDied() {
  mListeners.Call([](const auto& listener) { return listener.state == State::kListening; },
                  [](auto& listener) { listener.state = State::kOrphan; });
}

void AudioSessionPropertyListeners::TellOfServerDeath() {
  static constexpr UInt32 kDied = 1;
  const auto isOrphan = [](const auto& listener) { return listener.state == State::kOrphan; };
  while (mListeners.Has(isOrphan)) {
    mListeners.Call(isOrphan, [](auto& listener) {
      listener.state = State::kToldOfDeath;
      if (listener.property != kSessionProperty_ServerDied) return;
      listener.procedure(listener.clientData, listener.property, sizeof kDied, &kDied);
    });
    (void)mListeners.Remove([](const auto& listener) { return listener.state == State::kToldOfDeath; });
  }
}
