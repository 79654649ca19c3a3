#include "platform/runloop/RunLoop.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <tuple>

#include "platform/dispatch/DispatchQueue.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/PerProcess.h"

namespace {

/// The functions of the main dispatch queue, never inside another function's run.
class MainQueueSource final : public RunLoopSource {
 public:
  MainQueueSource() : RunLoopSource(Kind::kSignalled) {}

 private:
  bool ServeOne() override { return RunLoop::Main()->Depth() == 1 && MainQueue::Get().RunOne(); }
};

struct MainRunLoop {
  std::shared_ptr<RunLoop> loop = std::make_shared<RunLoop>();

  MainRunLoop() {
    loop->Add(std::make_shared<MainQueueSource>(), RunLoop::kDefaultMode);
    MainQueue::Get().SetWaker([] { RunLoop::Main()->WakeUp(); });
  }
};

std::string_view Resolve(std::string_view mode) { return mode == RunLoop::kCommonModes ? RunLoop::kDefaultMode : mode; }

template <class Sources>
auto Find(Sources& sources, const RunLoopSource& source) {
  return std::find_if(sources.begin(), sources.end(), [&](const auto& held) { return held.get() == &source; });
}

}  // namespace

const std::shared_ptr<RunLoop>& RunLoop::Main() { return PerProcess<MainRunLoop>().loop; }

const std::shared_ptr<RunLoop>& RunLoop::Current() {
  if (gettid() == getpid()) return Main();
  static thread_local const auto loop = std::make_shared<RunLoop>();
  return loop;
}

RunLoop::RunLoop() : mWakeUps(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (mWakeUps.Get() < 0) throw std::system_error(errno, std::generic_category(), "run loop");
}

QLRunLoopResult RunLoop::Run(std::string_view mode, double seconds, bool returnAfterOne) {
  mode = Resolve(mode);
  const uint64_t deadline = HostTimeAfter(NanosecondsOf(seconds));
  struct Nesting {
    int& depth;
    explicit Nesting(int& counted) : depth(counted) { ++depth; }
    ~Nesting() { --depth; }
  } nesting(mDepth);

  while (true) {
    ForgetWakeUps();
    const bool served = ServeOnce(mode, returnAfterOne);
    if (mStopped.exchange(false)) return kQLRunLoop_Stopped;
    if (served && returnAfterOne) return kQLRunLoop_Served;
    if (SourcesOf(mode).empty()) return kQLRunLoop_NothingToWaitFor;
    if (mach_absolute_time() >= deadline) return kQLRunLoop_TimedOut;
    if (!served) Sleep(mode, deadline);
  }
}

bool RunLoop::ServeOnce(std::string_view mode, bool justOne) {
  bool served = false;
  for (const auto& source : SourcesOf(mode)) {
    if (mStopped || (served && justOne)) break;
    // The functions before it may have removed it.
    if (Holds(*source, mode) && source->ServeOneIfValid()) served = true;
  }
  return served;
}

void RunLoop::Sleep(std::string_view mode, uint64_t until) {
  std::vector<pollfd> descriptors{{mWakeUps.Get(), POLLIN, 0}};
  for (const auto& source : SourcesOf(mode)) {
    until = std::min(until, source->FireTime());
    if (const int descriptor = source->PollDescriptor(); descriptor >= 0)
      descriptors.push_back({descriptor, POLLIN, 0});
  }
  const uint64_t now = mach_absolute_time();
  const timespec timeout = TimespecOfHostTime(until > now ? until - now : 0);
  ppoll(descriptors.data(), descriptors.size(), &timeout, nullptr);
}

void RunLoop::Stop() {
  mStopped = true;
  WakeUp();
}

void RunLoop::WakeUp() { eventfd_write(mWakeUps.Get(), 1); }

void RunLoop::ForgetWakeUps() {
  eventfd_t count;
  eventfd_read(mWakeUps.Get(), &count);
}

void RunLoop::Add(const std::shared_ptr<RunLoopSource>& source, std::string_view mode) {
  {
    const std::lock_guard lock(mMutex);
    if (!source->Join(weak_from_this())) return;
    Sources& sources = mModes[std::string(Resolve(mode))];
    if (Find(sources, *source) != sources.end()) return;
    const auto place =
        std::upper_bound(sources.begin(), sources.end(), source, [](const auto& left, const auto& right) {
          return std::tie(left->mKind, left->mOrder) < std::tie(right->mKind, right->mOrder);
        });
    sources.insert(place, source);
  }
  WakeUp();
}

template <class ModeTest>
void RunLoop::RemoveWhere(const RunLoopSource& source, ModeTest&& isMeant) {
  Sources removed;  // maybe the last references: they go without the lock
  {
    const std::lock_guard lock(mMutex);
    bool stays = false;
    for (auto& [mode, sources] : mModes) {
      const auto found = Find(sources, source);
      if (found == sources.end()) continue;
      if (!isMeant(mode)) {
        stays = true;
        continue;
      }
      removed.push_back(std::move(*found));
      sources.erase(found);
    }
    if (!removed.empty() && !stays) removed.front()->Leave(weak_from_this());
  }
  WakeUp();
}

void RunLoop::Remove(const RunLoopSource& source, std::string_view mode) {
  RemoveWhere(source, [mode = Resolve(mode)](std::string_view name) { return name == mode; });
}

void RunLoop::RemoveFromAllModes(const RunLoopSource& source) {
  RemoveWhere(source, [](std::string_view) { return true; });
}

RunLoop::Sources RunLoop::SourcesOf(std::string_view mode) const {
  const std::lock_guard lock(mMutex);
  const auto sources = mModes.find(mode);
  return sources == mModes.end() ? Sources{} : sources->second;
}

bool RunLoop::Holds(const RunLoopSource& source, std::string_view mode) const {
  const std::lock_guard lock(mMutex);
  const auto sources = mModes.find(mode);
  return sources != mModes.end() && Find(sources->second, source) != sources->second.end();
}
