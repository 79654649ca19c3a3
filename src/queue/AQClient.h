#pragma once

#include <string>

#include "platform/runloop/RunLoop.h"
#include "platform/runloop/RunLoopSource.h"
#include "utility/ipc/XMachPort.h"

class GenericRunLoopThread;

/// Where the server's callbacks reach an application: a port that is served on one of its run loops, or on a thread of
/// the library's own. Lives as long as a queue uses it.
class AQClient : public XBasicMIGServer {
 public:
  /// Null is a thread of its own, whatever the mode. Throws when there is no port to be had.
  AQClient(std::shared_ptr<RunLoop> loop, std::string_view mode);
  ~AQClient();

  bool Matches(const std::shared_ptr<RunLoop>& loop, std::string_view mode) const;
  bool IsOnItsThread() const { return RunLoop::Current() == mLoop; }
  /// On its thread: serves what has come, but nothing else that waits for the run loop. False when nothing came.
  bool ServeCallback();
  /// Calls the function on its thread.
  void CallSoon(std::function<void()> function);

 private:
  void MakeCalls();

  GenericRunLoopThread* const mThread;  // null on the application's loop; deletes itself
  const std::shared_ptr<RunLoop> mLoop;
  const std::string mMode;
  const std::shared_ptr<SignalledSource> mCallSource;
  std::mutex mCallsLock;
  std::vector<std::function<void()>> mCalls;
};
