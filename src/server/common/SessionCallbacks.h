#pragma once

#include "Sonorix/AudioQueueServer.h"

/// What the program that hosts the media server decides for its clients' processes. It may leave any answer to the
/// library.
class SessionCallbacks {
 public:
  /// For each server anew, before it has clients.
  static void Set(const AudioSessionCallbacks& callbacks) { sCallbacks = callbacks; }

  /// A status other than 0 forbids the change. The reporter is an identity only.
  static OSStatus SetClientPlayState(SInt32 process, const void* reporter, UInt32 kind, UInt32 state);
  static bool PermitsHardwareCodecs(SInt32 process);
  /// Whether the caller may play for the other process.
  static OSStatus SetResponsibleProcess(SInt32 caller, SInt32 process);
  static void* GetSession(SInt32 process);
  static SInt32 KillSystemSounds(SInt32 process);

 private:
  static inline AudioSessionCallbacks sCallbacks{};
};
