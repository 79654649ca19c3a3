/*
 * Offers QLDictionaryObject as functions on opaque references. Each one first casts the reference,
 * so a wrong type, or an immutable dictionary where a change is asked for, yields false, null or
 * zero. Work that can throw runs inside QLCall, which turns the exception into the same kind of
 * answer.
 */
#include "Quillon/QLDictionary.h"

#include "platform/runtime/QLCollection.h"
#include "platform/runtime/QLRef.h"

QLDictionaryRef QLDictionaryCreate(const void* const* keys, const void* const* values, size_t count,
                                   const QLCallbacks* keyCallbacks, const QLCallbacks* valueCallbacks) {
  if ((!keys || !values) && count != 0) return nullptr;
  return QLCall([&] {
    auto* dictionary = new QLDictionaryObject(keyCallbacks, valueCallbacks, false);
    QLRef owner = QLRef::Adopt(QLReferenceTo(dictionary));
    // Set() does not look at mutability, so it can fill an immutable dictionary here. Of duplicate
    // keys the first key and the last value remain. If it throws, for instance on a null key with
    // a retain callback, the owner frees what was built.
    for (size_t i = 0; i < count; ++i) dictionary->Set(keys[i], values[i]);
    return owner.Release<QLDictionaryRef>();
  });
}

QLDictionaryRef QLDictionaryCreateMutable(const QLCallbacks* keyCallbacks, const QLCallbacks* valueCallbacks) {
  return QLCall([&] { return QLNew<QLDictionaryObject>(keyCallbacks, valueCallbacks, true); });
}

QLDictionaryRef QLDictionaryCreateMutableCopy(QLDictionaryRef dictionary) {
  const auto* object = QLCast<QLDictionaryObject>(dictionary);
  if (!object) return nullptr;
  // MutableCopy() already returns a reference for the caller, and QLReferenceTo adds none.
  return QLCall([&] { return QLReferenceTo(object->MutableCopy()); });
}

bool QLDictionarySetValue(QLDictionaryRef dictionary, const void* key, const void* value) {
  auto* object = QLCastMutable<QLDictionaryObject>(dictionary);
  return object && QLCall([&] { return object->Set(key, value), true; });
}

bool QLDictionaryRemoveValue(QLDictionaryRef dictionary, const void* key) {
  auto* object = QLCastMutable<QLDictionaryObject>(dictionary);
  // Removing a key that is absent also counts as success.
  return object && QLCall([&] { return object->Remove(key), true; });
}

bool QLDictionaryRemoveAllValues(QLDictionaryRef dictionary) {
  auto* object = QLCastMutable<QLDictionaryObject>(dictionary);
  if (object) object->Clear();
  return object != nullptr;
}

size_t QLDictionaryGetCount(QLDictionaryRef dictionary) {
  const auto* object = QLCast<QLDictionaryObject>(dictionary);
  return object ? object->Entries().size() : 0;
}

// The value is not retained for the caller. Null can also be a stored value among plain pointers;
// QLDictionaryContainsKey tells the cases apart.
const void* QLDictionaryGetValue(QLDictionaryRef dictionary, const void* key) {
  const auto* object = QLCast<QLDictionaryObject>(dictionary);
  const auto* entry = object ? object->Find(key) : nullptr;
  return entry ? entry->value : nullptr;
}

bool QLDictionaryContainsKey(QLDictionaryRef dictionary, const void* key) {
  const auto* object = QLCast<QLDictionaryObject>(dictionary);
  return object && object->Find(key);
}

// Each array that is given needs room for QLDictionaryGetCount elements. Both are filled in the
// same order, with pointers that are not retained.
void QLDictionaryGetKeysAndValues(QLDictionaryRef dictionary, const void** keys, const void** values) {
  const auto* object = QLCast<QLDictionaryObject>(dictionary);
  if (!object) return;
  for (const auto& entry : object->Entries()) {
    if (keys) *keys++ = entry.key;
    if (values) *values++ = entry.value;
  }
}

void QLDictionaryApply(QLDictionaryRef dictionary, void (*function)(const void*, const void*, void*), void* context) {
  const auto* object = QLCast<QLDictionaryObject>(dictionary);
  if (!object || !function) return;
  // The function must not add or remove entries, since the loop runs over the dictionary's own
  // vector.
  for (const auto& entry : object->Entries()) function(entry.key, entry.value, context);
}
