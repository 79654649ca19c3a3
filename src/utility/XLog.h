#pragma once

#include "Sonorix/SonorixBase.h"

/// One-line messages for people who look for a fault. The lower the level, the more important: 3 for
/// failures, 4 for notable events, 7 for traces. Test LogEnabled first, then Log.
class XLog {
 public:
  /// A scope is a four-character code of a part of the system, with a threshold of its own once it is set.
  /// A message may also belong to some of the scope's 32 sub-scopes, as a mask.
  static bool LogEnabled(SInt32 level, OSType scope = 0, UInt32 subscopes = 0);
  static void SetScopeLogThreshold(OSType scope, SInt32 threshold);
  static void SetScopeSubscopeEnables(OSType scope, UInt32 subscopes);

  /// To standard error, with the time of day and the thread's name. Never fails; what is too long is cut.
  static void Log(SInt32 level, const char* format, ...) __attribute__((format(printf, 2, 3)));

  /// Names the calling thread in its log lines.
  static void SetThreadName(const char* name);
};

/// To the system log, whatever the thresholds.
void LogError(const char* format, ...) __attribute__((format(printf, 1, 2)));
