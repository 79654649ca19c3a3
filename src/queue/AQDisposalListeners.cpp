#include "queue/AQDisposalListeners.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "platform/runloop/RunLoop.h"
#include "platform/threads/PerProcess.h"
#include "queue/CallbackReceivers.h"
#include "utility/HvMutex.h"
#include "utility/ipc/MSHRunLoopSource.h"

namespace {

struct Listener {
  std::shared_ptr<PortSource> source;  // owns the port
  UInt32 token;
  std::function<void()> callback;
};

/// Of the whole process.
class Listeners {
 public:
  UInt32 Add(std::shared_ptr<PortSource> source, std::function<void()> callback) {
    const HvMutex::Locker lock(mMutex);
    mListeners.push_back({std::move(source), ++mLastToken, std::move(callback)});
    return mLastToken;
  }
  std::optional<Listener> Take(mach_port_t port, UInt32 token) {
    const HvMutex::Locker lock(mMutex);
    const auto found = std::ranges::find_if(
        mListeners, [&](const Listener& each) { return each.token == token && each.source->Port() == port; });
    if (found == mListeners.end()) return std::nullopt;
    auto listener = std::move(*found);
    mListeners.erase(found);
    return listener;
  }

 private:
  HvMutex mMutex;
  std::vector<Listener> mListeners;
  UInt32 mLastToken = 0;
};

}  // namespace

OSStatus AQDisposalListeners::Add(std::function<void()> callback,
                                  const std::function<OSStatus(mach_port_t port, UInt32 token)>& request) {
  const auto source = MSHCreateMIGServerSource(0, kAudioQueueCallbacks);
  if (!source) return kPort_NoResources;
  const UInt32 token = PerProcess<Listeners>().Add(source, std::move(callback));
  RunLoop::Current()->Add(source, RunLoop::kCommonModes);
  const OSStatus status = request(source->Port(), token);
  if (status != kNoError && PerProcess<Listeners>().Take(source->Port(), token)) source->Invalidate();
  return status;
}

void AQDisposalListeners::QueueDisposed(mach_port_t port, UInt32 token) {
  const auto listener = PerProcess<Listeners>().Take(port, token);
  if (!listener) return;
  listener->source->Invalidate();
  listener->callback();
}
