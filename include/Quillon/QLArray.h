#ifndef QUILLON_ARRAY_H
#define QUILLON_ARRAY_H

#include <Quillon/QLBase.h>

SONORIX_BEGIN

/* Callbacks: &kQLObjectCallbacks for objects, null for plain pointers. */
SONORIX_EXPORT QLArrayRef QLArrayCreate(const void* const* values, size_t count, const QLCallbacks* callbacks);
SONORIX_EXPORT QLArrayRef QLArrayCreateMutable(const QLCallbacks* callbacks);
SONORIX_EXPORT bool QLArrayAppendValue(QLArrayRef array, const void* value);
SONORIX_EXPORT bool QLArrayRemoveValueAtIndex(QLArrayRef array, size_t index);

SONORIX_EXPORT size_t QLArrayGetCount(QLArrayRef array);
/* Null for an index that there is not. */
SONORIX_EXPORT const void* QLArrayGetValueAtIndex(QLArrayRef array, size_t index);
SONORIX_EXPORT bool QLArrayContainsValue(QLArrayRef array, const void* value);

SONORIX_END

#endif
