#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "Quillon/QLRunLoop.h"
#include "platform/runloop/RunLoopSource.h"
#include "platform/threads/Descriptor.h"

/// Serves timers, signals and messages on the thread that runs it, one after the other. Each thread has one.
/// Everything but running may be done from any thread, also after the loop's own thread has ended.
class RunLoop : public std::enable_shared_from_this<RunLoop> {
 public:
  /// A loop serves the sources of the mode that it runs in. The common modes stand for the default mode.
  static constexpr std::string_view kDefaultMode = kQLRunLoop_DefaultMode;
  static constexpr std::string_view kCommonModes = kQLRunLoop_CommonModes;

  /// Of the process's first thread. It also runs the functions of the main dispatch queue.
  static const std::shared_ptr<RunLoop>& Main();
  static const std::shared_ptr<RunLoop>& Current();
  /// Of the object that applications hold; null for another object.
  static std::shared_ptr<RunLoop> FromRef(QLRunLoopRef ref);

  RunLoop();

  /// On the loop's own thread; may be nested. With returnAfterOne it ends after one function was called.
  QLRunLoopResult Run(std::string_view mode, double seconds, bool returnAfterOne = false);
  /// Ends the innermost run, or the next one when there is none.
  void Stop();
  void WakeUp();

  void Add(const std::shared_ptr<RunLoopSource>& source, std::string_view mode);
  /// A source that is being served is served to the end.
  void Remove(const RunLoopSource& source, std::string_view mode);
  void RemoveFromAllModes(const RunLoopSource& source);

  /// How many runs there are inside each other.
  int Depth() const { return mDepth; }

 private:
  using Sources = std::vector<std::shared_ptr<RunLoopSource>>;

  template <class ModeTest>
  void RemoveWhere(const RunLoopSource& source, ModeTest&& isMeant);
  Sources SourcesOf(std::string_view mode) const;
  bool Holds(const RunLoopSource& source, std::string_view mode) const;
  /// Lets each source serve one event; only one of them with justOne. False when there was none.
  bool ServeOnce(std::string_view mode, bool justOne);
  void Sleep(std::string_view mode, uint64_t until);
  void ForgetWakeUps();

  mutable std::mutex mMutex;
  std::map<std::string, Sources, std::less<>> mModes;  // in the order of service

  const Descriptor mWakeUps;
  std::atomic<bool> mStopped = false;
  int mDepth = 0;
};
