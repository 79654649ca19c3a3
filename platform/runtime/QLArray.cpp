#include "Quillon/QLArray.h"

#include "platform/runtime/QLCollection.h"
#include "platform/runtime/QLRef.h"

QLArrayRef QLArrayCreate(const void* const* values, size_t count, const QLCallbacks* callbacks) {
  if (!values && count != 0) return nullptr;
  return QLCall([&] {
    auto* array = new QLArrayObject(callbacks, false);
    QLRef owner = QLRef::Adopt(QLReferenceTo(array));
    for (size_t i = 0; i < count; ++i) array->Append(values[i]);
    return owner.Release<QLArrayRef>();
  });
}

QLArrayRef QLArrayCreateMutable(const QLCallbacks* callbacks) {
  return QLCall([&] { return QLNew<QLArrayObject>(callbacks, true); });
}

bool QLArrayAppendValue(QLArrayRef array, const void* value) {
  auto* object = QLCastMutable<QLArrayObject>(array);
  return object && QLCall([&] { return object->Append(value), true; });
}

bool QLArrayRemoveValueAtIndex(QLArrayRef array, size_t index) {
  auto* object = QLCastMutable<QLArrayObject>(array);
  if (!object || index >= object->Values().size()) return false;
  object->Remove(index);
  return true;
}

size_t QLArrayGetCount(QLArrayRef array) {
  const auto* object = QLCast<QLArrayObject>(array);
  return object ? object->Values().size() : 0;
}

const void* QLArrayGetValueAtIndex(QLArrayRef array, size_t index) {
  const auto* object = QLCast<QLArrayObject>(array);
  return object && index < object->Values().size() ? object->Values()[index] : nullptr;
}

bool QLArrayContainsValue(QLArrayRef array, const void* value) {
  const auto* object = QLCast<QLArrayObject>(array);
  return object && object->Contains(value);
}
