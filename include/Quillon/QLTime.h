#ifndef QUILLON_TIME_H
#define QUILLON_TIME_H

#include <Quillon/QLBase.h>

SONORIX_BEGIN

/* Absolute times are seconds since 1970 in UTC. */
SONORIX_EXPORT Float64 QLAbsoluteTimeGetCurrent(void);

typedef struct QLCalendarDate {
  SInt32 year;
  SInt32 month; /* 1 to 12 */
  SInt32 day;
  SInt32 hour;
  SInt32 minute;
  Float64 second;
} QLCalendarDate;

/* In the zone that the system had when it was first asked. */
SONORIX_EXPORT QLCalendarDate QLAbsoluteTimeGetCalendarDate(Float64 time);

SONORIX_EXPORT QLDateRef QLDateCreate(Float64 time);
SONORIX_EXPORT Float64 QLDateGetAbsoluteTime(QLDateRef date);

/* Writes one line to standard error. Levels go from 0 (most important) to 5. */
SONORIX_EXPORT void QLLog(SInt32 level, const char* format, ...);

SONORIX_END

#endif
