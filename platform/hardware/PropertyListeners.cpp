#include "platform/hardware/PropertyListeners.h"

#include <utility>

#include "platform/threads/PerProcess.h"
#include "platform/threads/StartThread.h"

namespace {

/// By the bits of HardwareChange.
constexpr AudioObjectPropertyAddress kAddresses[] = {
    {kHardware_Devices, kHardwareScope_Global, kHardwareElement_Whole},
    {kDevice_SampleRate, kHardwareScope_Global, kHardwareElement_Whole},
    {kDevice_Streams, kHardwareScope_Output, kHardwareElement_Whole},
    {kDevice_Streams, kHardwareScope_Input, kHardwareElement_Whole},
    {kStream_Format, kHardwareScope_Output, kHardwareElement_Whole},
    {kStream_Format, kHardwareScope_Input, kHardwareElement_Whole},
    {kDevice_BufferFrames, kHardwareScope_Global, kHardwareElement_Whole},
    {kDevice_IsRunning, kHardwareScope_Global, kHardwareElement_Whole},
    {kDevice_Overload, kHardwareScope_Global, kHardwareElement_Whole},
    {kDevice_ActivePorts, kHardwareScope_Global, kHardwareElement_Whole},
    {kDevice_EnabledInputChannels, kHardwareScope_Input, kHardwareElement_Whole},
};

bool Covers(const AudioObjectPropertyAddress& wanted, const AudioObjectPropertyAddress& changed) {
  return wanted.selector == changed.selector && (wanted.scope == changed.scope || wanted.scope == kHardwareScope_Any) &&
         (wanted.element == changed.element || wanted.element == kHardwareElement_Any);
}

}  // namespace

void HardwareChanges::Post(UInt32 changes) {
  mPending |= changes;
  auto& listeners = PropertyListeners::Get();
  ++listeners.mPosts;
  listeners.mPosts.notify_one();
}

PropertyListeners& PropertyListeners::Get() { return PerProcess<PropertyListeners>(); }

void PropertyListeners::Watch(const std::shared_ptr<HardwareChanges>& changes) {
  const std::lock_guard lock(mMutex);
  std::erase_if(mChanges, [](const auto& watched) { return watched.expired(); });
  mChanges.push_back(changes);
}

void PropertyListeners::Add(HardwareObject object, const AudioObjectPropertyAddress& address,
                            PropertyListener procedure, void* clientData) {
  mListeners.Add(Listener{object, address, procedure, clientData});
  const std::lock_guard lock(mMutex);
  if (std::exchange(mHasThread, true)) return;
  for (const auto& weak : mChanges) {
    if (const auto changes = weak.lock()) changes->mPending = 0;  // nobody listened
  }
  StartThread("audio hardware notices", [this] { Run(); }).detach();
}

RemovedListeners PropertyListeners::Remove(HardwareObject object, const AudioObjectPropertyAddress& address,
                                           PropertyListener procedure, void* clientData) {
  const Listener listener{object, address, procedure, clientData};
  return mListeners.Remove([&](const Listener& other) { return other == listener; }, 1);
}

void PropertyListeners::Run() {
  while (true) {
    const int posts = mPosts;
    std::vector<std::weak_ptr<HardwareChanges>> watched;
    {
      const std::lock_guard lock(mMutex);
      watched = mChanges;
    }
    for (const auto& weak : watched) {
      const auto changes = weak.lock();
      if (changes) Tell(changes->mObject, changes->mPending.exchange(0));
    }
    mPosts.wait(posts);
  }
}

void PropertyListeners::Tell(HardwareObject object, UInt32 changes) {
  for (size_t i = 0; i < std::size(kAddresses); ++i) {
    if (!(changes & 1 << i)) continue;
    const AudioObjectPropertyAddress& changed = kAddresses[i];
    mListeners.Call(
        [&](const Listener& listener) { return listener.object == object && Covers(listener.address, changed); },
        [&](const Listener& listener) { listener.procedure(object, 1, &changed, listener.clientData); });
  }
}
