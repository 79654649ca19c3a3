#include "utility/XLog.h"

#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <vector>

#include "Quillon/QLTime.h"
#include "platform/threads/HoldOverFork.h"
#include "platform/threads/SpinLock.h"
#include "platform/threads/Thread.h"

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

/// Collects a line; what is too long is cut.
class Line {
 public:
  void Add(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    va_list arguments;
    va_start(arguments, format);
    AddList(format, arguments);
    va_end(arguments);
  }

  void AddList(const char* format, va_list arguments) {
    const int length = std::vsnprintf(mText + mLength, sizeof mText - mLength, format, arguments);
    if (length > 0) mLength = std::min(mLength + static_cast<size_t>(length), sizeof mText - 1);
  }

  const char* Text() const { return mText; }

 private:
  char mText[1024];
  size_t mLength = 0;
};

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

  Line line;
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
  QLLog(std::min(level, 5), "%s", line.Text());
}

void XLog::SetThreadName(const char* name) { SetCurrentThreadName(name); }

void LogError(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vsyslog(LOG_ERR, format, arguments);
  va_end(arguments);
}
