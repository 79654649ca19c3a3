#pragma once

#include <map>
#include <mutex>
#include <utility>

#include "Sonorix/AudioQueueServer.h"

/// What the processes that play, record or convert are doing. Any thread may ask.
class ClientProcesses {
 public:
  /// All may do what they want.
  OSStatus SetPlayState(SInt32 process, const void* reporter, UInt32 kind, UInt32 state);
  /// Whether a process may be named as the one for which another plays: it must be there and belong to a user whom
  /// this server serves.
  static OSStatus CheckResponsibleProcess(SInt32 process);

  bool IsActive(SInt32 process) const;

 private:
  using Reporter = std::pair<SInt32, const void*>;  // of which process

  mutable std::mutex mLock;
  std::map<Reporter, UInt32> mStates;  // of those that have not stopped
};
