#include "Quillon/QLTime.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "Quillon/QLString.h"
#include "platform/runtime/QLObject.h"

namespace {

class DateObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_Date;
  using Reference = QLDateRef;
  explicit DateObject(Float64 time) : QLObject(kType), time(time) {}
  bool Equals(const QLObject& other) const override { return time == static_cast<const DateObject&>(other).time; }
  UInt32 Hash() const override { return QLHashBytes(&time, sizeof time); }
  std::u16string Describe() const override { return QLWiden(std::to_string(time)); }

  const Float64 time;
};

}  // namespace

Float64 QLAbsoluteTimeGetCurrent(void) {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return static_cast<Float64>(now.tv_sec) + 1e-9 * static_cast<Float64>(now.tv_nsec);
}

QLCalendarDate QLAbsoluteTimeGetCalendarDate(Float64 time) {
  static const bool zoneKnown = (tzset(), true);
  (void)zoneKnown;
  constexpr Float64 kFarthest = 1e15;
  const Float64 whole = std::floor(std::clamp(std::isnan(time) ? 0 : time, -kFarthest, kFarthest));
  const auto seconds = static_cast<time_t>(whole);
  tm date = {};
  localtime_r(&seconds, &date);  // does not read the zone again
  return {date.tm_year + 1900, date.tm_mon + 1, date.tm_mday,
          date.tm_hour,        date.tm_min,     date.tm_sec + std::clamp(time - whole, 0.0, 1.0)};
}

QLDateRef QLDateCreate(Float64 time) {
  return QLCall([&] { return QLNew<DateObject>(time); });
}

Float64 QLDateGetAbsoluteTime(QLDateRef date) {
  const auto* object = QLCast<DateObject>(date);
  return object ? object->time : 0;
}

void QLLog(SInt32, const char* format, ...) {
  char line[1025];
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(line, sizeof line - 1, format, arguments);
  va_end(arguments);
  if (length < 0) return;
  size_t size = std::min<size_t>(length, sizeof line - 2);
  if (size == 0 || line[size - 1] != '\n') line[size++] = '\n';
  // One write, so that lines of several threads and processes stay whole.
  [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, line, size);
}
