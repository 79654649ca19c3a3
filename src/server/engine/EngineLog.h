#pragma once

#include "utility/Status.h"
#include "utility/XLog.h"

/// One line about the engine, when its messages of that level are wanted. Never on an I/O thread.
template <class... Arguments>
void LogEngine(SInt32 level, const char* format, Arguments... arguments) {
  if (!XLog::LogEnabled(level, FourCC("aqme"))) return;
  if constexpr (sizeof...(arguments) == 0) {
    XLog::Log(level, "%s", format);
  } else {
    XLog::Log(level, format, arguments...);
  }
}
