#include "utility/XLog.h"

#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <ctime>
#include <mutex>
#include <vector>

#include "Quillon/QLTime.h"
#include "platform/threads/HoldOverFork.h"
#include "platform/threads/SpinLock.h"
#include "platform/threads/Thread.h"
#include "utility/TextBuilder.h"

namespace {

constexpr SInt32 kGlobalThreshold = 4;

struct XLogScope {
  OSType scope;
  UInt32 subscopes = 0xFFFFFFFF;
  SInt32 threshold = kGlobalThreshold;
};

constinit OSSpinLock sScopesLock;
constinit std::atomic<std::vector<XLogScope>*> sScopes = nullptr;  // null until a scope is set

XLogScope* FindScope(OSType scope) {
  auto& scopes = *sScopes;
  const auto found = std::find_if(scopes.begin(), scopes.end(), [=](const auto& row) { return row.scope == scope; });
  return found == scopes.end() ? nullptr : &*found;
}

XLogScope& FindOrAddScope(OSType scope) {
  if (!sScopes) {
    sScopes = new std::vector<XLogScope>;
    HoldOverFork<sScopesLock>();
  }
  XLogScope* known = FindScope(scope);
  return known ? *known : (*sScopes).emplace_back(XLogScope{scope});
}

}  // namespace

bool XLog::LogEnabled(SInt32 level, OSType scope, UInt32 subscopes) {
  if (scope == 0 || !sScopes) return level <= kGlobalThreshold;
  const std::lock_guard lock(sScopesLock);
  const XLogScope* known = FindScope(scope);
  if (!known) return level <= kGlobalThreshold;
  return level <= known->threshold && (subscopes == 0 || (subscopes & known->subscopes));
}

void XLog::SetScopeLogThreshold(OSType scope, SInt32 threshold) {
  const std::lock_guard lock(sScopesLock);
  FindOrAddScope(scope).threshold = threshold;
}

void XLog::SetScopeSubscopeEnables(OSType scope, UInt32 subscopes) {
  const std::lock_guard lock(sScopesLock);
  FindOrAddScope(scope).subscopes = subscopes;
}

void XLog::Log(SInt32 level, const char* format, ...) {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm date;
  localtime_r(&now.tv_sec, &date);

  char text[1024];
  TextBuilder line(text, sizeof text);
  line.Add("%02d:%02d:%02d.%03d ", date.tm_hour, date.tm_min, date.tm_sec, static_cast<int>(now.tv_nsec / 1'000'000));
  const char* name = CurrentThreadName();
  if (*name) {
    line.Add("<%s> ", name);
  } else {
    line.Add("<%d> ", gettid());
  }
  va_list arguments;
  va_start(arguments, format);
  line.AddList(format, arguments);
  va_end(arguments);
  QLLog(std::min(level, 5), "%s", text);
}

void XLog::SetThreadName(const char* name) { SetCurrentThreadName(name); }

void LogError(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vsyslog(LOG_ERR, format, arguments);
  va_end(arguments);
}
