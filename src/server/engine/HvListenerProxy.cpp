#include "server/engine/HvListenerProxy.h"

#include <map>
#include <mutex>

#include "platform/threads/PerProcess.h"
#include "server/engine/EngineLog.h"
#include "server/engine/HardwareValue.h"
#include "server/engine/VirtualAudioDevices.h"

class HvListenerProxy::Listener {
 public:
  Listener(HvListenerProxy& proxy, const void* listenerOwner, Procedure listenerProcedure)
      : owner(listenerOwner), procedure(std::move(listenerProcedure)), mProxy(proxy.weak_from_this()) {}
  virtual ~Listener() = default;

  virtual void Register(void* clientData) = 0;
  virtual void Unregister(void* clientData) = 0;

  const void* const owner;
  const Procedure procedure;
  std::mutex calling;  // during a call without the proxy's lock
  bool isRemoved = false;

  /// The hardware may still call a listener that was removed: it knows listeners by numbers only.
  class Numbers {
   public:
    void* Add(const std::shared_ptr<Listener>& listener) {
      const std::lock_guard lock(mLock);
      mListeners[++mLast] = listener;
      return reinterpret_cast<void*>(mLast);
    }
    void Remove(void* number) {
      const std::lock_guard lock(mLock);
      mListeners.erase(reinterpret_cast<uintptr_t>(number));
    }
    std::shared_ptr<Listener> Find(void* number) {
      const std::lock_guard lock(mLock);
      const auto found = mListeners.find(reinterpret_cast<uintptr_t>(number));
      return found == mListeners.end() ? nullptr : found->second.lock();
    }

   private:
    std::mutex mLock;
    uintptr_t mLast = 0;
    std::map<uintptr_t, std::weak_ptr<Listener>> mListeners;
  };
  void* number = nullptr;

  static void Notify(void* number, bool needsLock, std::span<const AudioObjectPropertyAddress> changed) {
    const std::shared_ptr<Listener> listener = PerProcess<Numbers>().Find(number);
    if (!listener) return;
    if (const auto proxy = listener->mProxy.lock()) proxy->Deliver(listener, needsLock, changed);
  }

 private:
  const std::weak_ptr<HvListenerProxy> mProxy;
};

void HvListenerProxy::AddHALListener(const void* owner, HardwareObject object,
                                     std::vector<AudioObjectPropertyAddress> addresses, Procedure procedure) {
  struct HALListener final : Listener {
    HALListener(HvListenerProxy& proxy, const void* listenerOwner, Procedure listenerProcedure, HardwareObject on,
                std::vector<AudioObjectPropertyAddress> to)
        : Listener(proxy, listenerOwner, std::move(listenerProcedure)), object(on), addresses(std::move(to)) {}

    static OSStatus Changed(HardwareObject, UInt32 count, const AudioObjectPropertyAddress* changed, void* number) {
      Notify(number, false, {changed, count});
      return 0;
    }
    void Register(void* clientData) override {
      for (const auto& address : addresses) AudioObjectAddPropertyListener(object, &address, Changed, clientData);
    }
    void Unregister(void* clientData) override {
      for (const auto& address : addresses) AudioObjectRemovePropertyListener(object, &address, Changed, clientData);
    }

    const HardwareObject object;
    const std::vector<AudioObjectPropertyAddress> addresses;
  };
  Add(std::make_shared<HALListener>(*this, owner, std::move(procedure), object, std::move(addresses)));
}

void HvListenerProxy::AddRouteChangeListener(const void* owner, Procedure procedure) {
  struct RouteChangeListener final : Listener {
    using Listener::Listener;

    static OSStatus Changed(UInt32, QLDictionaryRef, void* number) {
      Notify(number, true, {});
      return 0;
    }
    void Register(void* clientData) override {
      SetHardwareValue(FindVirtualAudioPlugIn(), kPlugIn_AddRouteChange, RouteChangeCallback{Changed, clientData});
    }
    void Unregister(void* clientData) override {
      SetHardwareValue(FindVirtualAudioPlugIn(), kPlugIn_RemoveRouteChange, RouteChangeCallback{Changed, clientData});
    }
  };
  Add(std::make_shared<RouteChangeListener>(*this, owner, std::move(procedure)));
}

void HvListenerProxy::Add(std::shared_ptr<Listener> listener) {
  const HvMutex::Locker lock(mMutex);
  listener->number = PerProcess<Listener::Numbers>().Add(listener);
  listener->Register(listener->number);
  mListeners.push_back(std::move(listener));
}

void HvListenerProxy::RemoveListeners(const void* owner) {
  const HvMutex::Locker lock(mMutex);
  std::erase_if(mListeners, [owner](const std::shared_ptr<Listener>& listener) {
    if (listener->owner != owner) return false;
    {
      const std::lock_guard calling(listener->calling);
      listener->isRemoved = true;
    }
    listener->Unregister(listener->number);
    PerProcess<Listener::Numbers>().Remove(listener->number);
    return true;
  });
}

void HvListenerProxy::Deliver(const std::shared_ptr<Listener>& listener, bool needsLock,
                              std::span<const AudioObjectPropertyAddress> changed) {
  {
    const HvMutex::Tryer lock(mMutex);
    if (lock.HasLock()) {
      if (listener->isRemoved || listener->procedure(kHasLock, changed)) return;
    } else if (!needsLock) {
      const std::lock_guard calling(listener->calling);
      if (listener->isRemoved || listener->procedure(0, changed)) return;
    }
  }
  const std::vector<AudioObjectPropertyAddress> copy(changed.begin(), changed.end());
  dispatch_async(GetSerialHighPriorityQueue(), [self = shared_from_this(), listener, copy] {
    const HvMutex::Locker lock(self->mMutex);
    if (!listener->isRemoved) listener->procedure(kHasLock | kDeferred, copy);
  });
}

HvListenerProxy::~HvListenerProxy() {
  if (mListeners.empty()) return;
  LogEngine(3, "HvListenerProxy: destructor with %d unremoved listeners.", static_cast<int>(mListeners.size()));
  while (!mListeners.empty()) RemoveListeners(mListeners.back()->owner);
}

const dispatch_queue_t& HvListenerProxy::GetSerialHighPriorityQueue() {
  struct Queue {
    Queue() { dispatch_set_target_queue(queue, dispatch_get_global_queue(DispatchPriority::kHigh)); }
    const dispatch_queue_t queue = dispatch_queue_create("gHighPriorityQueue");
  };
  return PerProcess<Queue>().queue;
}
