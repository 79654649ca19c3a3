#include "server/common/SessionCallbacks.h"

#include "utility/MediaServer.h"
#include "utility/Status.h"

OSStatus SessionCallbacks::SetClientPlayState(SInt32 process, const void* reporter, UInt32 kind, UInt32 state) {
  return sCallbacks.setClientPlayState ? sCallbacks.setClientPlayState(process, reporter, kind, state) : kNoError;
}

bool SessionCallbacks::PermitsHardwareCodecs(SInt32 process) {
  if (process == gMediaServerProcessID || !sCallbacks.getHardwareCodecPermission) return true;
  UInt8 permitted = false;
  return sCallbacks.getHardwareCodecPermission(process, &permitted) == kNoError && permitted;
}

OSStatus SessionCallbacks::SetResponsibleProcess(SInt32 caller, SInt32 process) {
  if (sCallbacks.setResponsibleProcess) return sCallbacks.setResponsibleProcess(process);
  return process == caller ? kNoError : kParameterError;
}

void* SessionCallbacks::GetSession(SInt32 process) {
  return sCallbacks.getSession ? sCallbacks.getSession(process) : nullptr;
}

SInt32 SessionCallbacks::KillSystemSounds(SInt32 process) {
  return sCallbacks.killSystemSounds ? sCallbacks.killSystemSounds(process) : 0;
}
