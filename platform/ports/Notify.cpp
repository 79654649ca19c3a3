/*
 * Turns inotify events of one folder into calls on dispatch queues. The Watcher's thread calls no
 * registered function itself: Queue puts a call on the queue of each registration for the file,
 * and Call later looks the registration up again by its token. The flag isCallQueued links the two
 * and merges posts that come close together.
 */
#include "platform/ports/Notify.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <string>

#include "platform/ports/RuntimeDirectory.h"
#include "platform/runtime/QLPropertyListFile.h"
#include "platform/threads/Descriptor.h"
#include "platform/threads/ListenerList.h"
#include "platform/threads/PerProcess.h"
#include "platform/threads/StartThread.h"

// A notice is an empty file in the folder of this user's processes. Whoever posts it closes the file after opening it
// for writing, which the kernel tells all those that watch the folder.

namespace {

std::string FileOfNotice(const char* name) {
  return name && QLIsPlainFileName(name) ? std::string("notice-") + name : "";
}

struct Registration {
  const NotifyToken token;
  const std::string file;
  const dispatch_queue_t queue;
  const dispatch_function_t function;
  void* const context;
  std::atomic<bool> isCallQueued{false};
};

/// Reads the kernel's notices on a thread of its own.
class Watcher {
 public:
  Watcher() {
    // The members have their initial values by now. The detached thread goes on using this object,
    // which must outlive it.
    StartThread("notices", [this] { Run(); }).detach();
  }

  NotifyToken Add(std::string file, const dispatch_queue_t& queue, dispatch_function_t function, void* context) {
    const Descriptor folder(OpenRuntimeDirectory());
    // inotify takes a path, and this one names the open folder itself: descriptor 7 gives
    // /proc/self/fd/7. Watching the same folder again only renews the one watch, so events do not
    // double.
    const std::string path = "/proc/self/fd/" + std::to_string(folder.Get());
    if (folder.Get() < 0 || inotify_add_watch(mEvents.Get(), path.c_str(), IN_CLOSE_WRITE) < 0) return 0;
    const NotifyToken token = ++mLastToken;
    mRegistrations.Add(token, std::move(file), queue, function, context);
    return token;
  }

  void Remove(NotifyToken token) {
    mRegistrations.Remove([=](const Registration& registration) { return registration.token == token; }).AwaitCalls();
  }

 private:
  void Run() {
    // Room for 16 events with the longest names: 16 * (16 + 255 + 1) = 4352 bytes. A buffer too
    // small for the next event would make read fail.
    alignas(inotify_event) char events[16 * (sizeof(inotify_event) + NAME_MAX + 1)];
    while (true) {
      const ssize_t size = read(mEvents.Get(), events, sizeof events);
      if (size < 0 && errno != EINTR) return;
      for (ssize_t position = 0; position < size;) {
        const auto& event = *reinterpret_cast<const inotify_event*>(events + position);
        position += static_cast<ssize_t>(sizeof event + event.len);
        // After too many notices at once the kernel no longer knows which.
        Queue(event.mask & IN_Q_OVERFLOW ? nullptr : event.len ? event.name : "");
      }
    }
  }

  /// Has those called who wait for the file; for null all.
  void Queue(const char* file) {
    mRegistrations.Call([=](const Registration& registration) { return !file || registration.file == file; },
                        [this](Registration& registration) {
                          if (registration.isCallQueued.exchange(true)) return;
                          // Captures the token, not the registration, which may be removed before
                          // the queue gets there; Call then finds nothing.
                          dispatch_async(registration.queue, [this, token = registration.token] { Call(token); });
                        });
  }
  void Call(NotifyToken token) {
    mRegistrations.Call([=](const Registration& registration) { return registration.token == token; },
                        [](Registration& registration) {
                          // Cleared before the call, so that a post during the function queues
                          // another. Three posts before the queue gets here make one call.
                          registration.isCallQueued = false;
                          registration.function(registration.context);
                        });
  }

  const Descriptor mEvents{inotify_init1(IN_CLOEXEC)};
  ListenerList<Registration> mRegistrations;
  std::atomic<NotifyToken> mLastToken{0};
};

}  // namespace

NotifyToken notify_register_dispatch(const char* name, const dispatch_queue_t& queue, dispatch_function_t function,
                                     void* context) {
  std::string file = FileOfNotice(name);
  if (file.empty() || !queue || !function) return 0;
  return PerProcess<Watcher>().Add(std::move(file), queue, function, context);
}

void notify_cancel(NotifyToken token) {
  if (token) PerProcess<Watcher>().Remove(token);
}

bool notify_post(const char* name) {
  const std::string file = FileOfNotice(name);
  const Descriptor folder(OpenRuntimeDirectory());
  if (file.empty() || folder.Get() < 0) return false;
  // Opened for writing although nothing is written, or closing it would not raise IN_CLOSE_WRITE.
  // That happens when notice goes out of scope at the return.
  const Descriptor notice(openat(folder.Get(), file.c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  return notice.Get() >= 0;
}
