#include "server/sounds/ClientProcesses.h"

#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "utility/Status.h"

OSStatus ClientProcesses::SetPlayState(SInt32 process, const void* reporter, UInt32, UInt32 state) {
  const std::lock_guard lock(mLock);
  if (state == kClientPlayState_Stopped) {
    mStates.erase({process, reporter});
  } else {
    mStates[{process, reporter}] = state;
  }
  return kNoError;
}

OSStatus ClientProcesses::CheckResponsibleProcess(SInt32 process) {
  struct stat info;
  if (process <= 0 || stat(("/proc/" + std::to_string(process)).c_str(), &info) != 0) return kParameterError;
  return info.st_uid == geteuid() ? kNoError : kParameterError;
}

bool ClientProcesses::IsActive(SInt32 process) const {
  const std::lock_guard lock(mLock);
  const auto first = mStates.lower_bound({process, nullptr});
  return first != mStates.end() && first->first.first == process;
}
