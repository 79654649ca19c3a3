#ifndef QUILLON_DATA_H
#define QUILLON_DATA_H

#include <Quillon/QLBase.h>

SONORIX_BEGIN

SONORIX_EXPORT QLDataRef QLDataCreate(const void* bytes, size_t length);
/* The bytes stay the caller's, who keeps them as long as the object lives. */
SONORIX_EXPORT QLDataRef QLDataCreateWithBytesNoCopy(const void* bytes, size_t length);
SONORIX_EXPORT const UInt8* QLDataGetBytePtr(QLDataRef data);
SONORIX_EXPORT size_t QLDataGetLength(QLDataRef data);

/* Data that the functions below can change. */
SONORIX_EXPORT QLDataRef QLDataCreateMutable(void);
SONORIX_EXPORT UInt8* QLDataGetMutableBytePtr(QLDataRef data);
SONORIX_EXPORT bool QLDataAppendBytes(QLDataRef data, const void* bytes, size_t length);
/* Puts other bytes, also more or fewer, in the place of a range. */
SONORIX_EXPORT bool QLDataReplaceBytes(QLDataRef data, size_t start, size_t length, const void* bytes,
                                       size_t newLength);
/* New bytes are 0. A length of 0 keeps the storage. */
SONORIX_EXPORT bool QLDataSetLength(QLDataRef data, size_t length);

SONORIX_END

#endif
