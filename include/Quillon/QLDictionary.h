#ifndef QUILLON_DICTIONARY_H
#define QUILLON_DICTIONARY_H

#include <Quillon/QLBase.h>

SONORIX_BEGIN

/* Entries keep the order in which their keys came. Callbacks as for arrays: with those for objects every key is an
   object, also the one to look for. C text becomes one with QLStringCreateWithUTF8. */
SONORIX_EXPORT QLDictionaryRef QLDictionaryCreate(const void* const* keys, const void* const* values, size_t count,
                                                  const QLCallbacks* keyCallbacks, const QLCallbacks* valueCallbacks);
SONORIX_EXPORT QLDictionaryRef QLDictionaryCreateMutable(const QLCallbacks* keyCallbacks,
                                                         const QLCallbacks* valueCallbacks);
SONORIX_EXPORT QLDictionaryRef QLDictionaryCreateMutableCopy(QLDictionaryRef dictionary);

/* Adds the entry, or replaces its value. */
SONORIX_EXPORT bool QLDictionarySetValue(QLDictionaryRef dictionary, const void* key, const void* value);
SONORIX_EXPORT bool QLDictionaryRemoveValue(QLDictionaryRef dictionary, const void* key);
SONORIX_EXPORT bool QLDictionaryRemoveAllValues(QLDictionaryRef dictionary);

SONORIX_EXPORT size_t QLDictionaryGetCount(QLDictionaryRef dictionary);
SONORIX_EXPORT const void* QLDictionaryGetValue(QLDictionaryRef dictionary, const void* key);
SONORIX_EXPORT bool QLDictionaryContainsKey(QLDictionaryRef dictionary, const void* key);
/* Either array may be null; the others hold as many pointers as there are entries. */
SONORIX_EXPORT void QLDictionaryGetKeysAndValues(QLDictionaryRef dictionary, const void** keys, const void** values);
SONORIX_EXPORT void QLDictionaryApply(QLDictionaryRef dictionary,
                                      void (*function)(const void* key, const void* value, void* context),
                                      void* context);

SONORIX_END

#endif
