#ifndef QUILLON_NUMBER_H
#define QUILLON_NUMBER_H

#include <Quillon/QLBase.h>

SONORIX_BEGIN

typedef enum QLNumberType {
  kQLNumber_SInt8 = 1,
  kQLNumber_SInt16 = 2,
  kQLNumber_SInt32 = 3,
  kQLNumber_SInt64 = 4,
  kQLNumber_Float32 = 5,
  kQLNumber_Float64 = 6
} QLNumberType;

SONORIX_EXPORT QLNumberRef QLNumberCreate(QLNumberType type, const void* value);
SONORIX_EXPORT QLNumberType QLNumberGetType(QLNumberRef number);
/* The value as any type: floats are cut toward zero and held in range, wide integers keep their low bits. */
SONORIX_EXPORT bool QLNumberGetValue(QLNumberRef number, QLNumberType type, void* outValue);

/* One of the two shared booleans: no need to release it. */
SONORIX_EXPORT QLBooleanRef QLBooleanGet(bool value);
SONORIX_EXPORT bool QLBooleanGetValue(QLBooleanRef boolean);

SONORIX_END

#endif
