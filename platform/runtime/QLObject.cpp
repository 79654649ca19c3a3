/*
 * Provides the type-independent functions on references, which accept null and pass the rest to
 * the virtual methods of QLObject, and the hash that the object classes share. The callback table
 * at the end gives collections this same behaviour for their elements.
 */
#include "platform/runtime/QLObject.h"

#include <cstring>

#include "Quillon/QLString.h"

namespace {

constexpr UInt64 kMultiplier = 0x9E3779B97F4A7C15;

UInt64 Mix(UInt64 value) {
  // Multiplication carries bits only upwards, so the shifts bring the high bits back down.
  value ^= value >> 32;
  value *= kMultiplier;
  return value ^ value >> 29;
}

}  // namespace

UInt32 QLHashBytes(const void* bytes, size_t size) {
  const auto* next = static_cast<const UInt8*>(bytes);
  // The size goes in because the tail is padded with zeros: one byte 1 and the two bytes 1, 0
  // would otherwise hash alike.
  UInt64 hash = kMultiplier ^ size;
  for (; size >= 8; size -= 8, next += 8) {
    UInt64 word;
    std::memcpy(&word, next, 8);
    hash = Mix(hash ^ word) * kMultiplier;
  }
  UInt64 last = 0;
  if (size != 0) std::memcpy(&last, next, size);
  hash = Mix(Mix(hash ^ last) * kMultiplier);
  return static_cast<UInt32>(hash ^ hash >> 32);
}

UInt32 QLObject::Hash() const {
  const QLObject* self = this;
  return QLHashBytes(&self, sizeof self);
}

QLTypeRef QLRetain(QLTypeRef object) {
  if (object) static_cast<const QLObject*>(object)->Retain();
  return object;
}

void QLRelease(QLTypeRef object) {
  if (object) static_cast<const QLObject*>(object)->Release();
}

QLTypeID QLGetTypeID(QLTypeRef object) { return object ? static_cast<const QLObject*>(object)->Type() : kQLType_None; }

bool QLEqual(QLTypeRef left, QLTypeRef right) {
  if (left == right) return true;
  // The Equals() overrides cast the other object without checking, so differing types must stop
  // here.
  if (!left || !right || QLGetTypeID(left) != QLGetTypeID(right)) return false;
  return static_cast<const QLObject*>(left)->Equals(*static_cast<const QLObject*>(right));
}

UInt32 QLHash(QLTypeRef object) { return object ? static_cast<const QLObject*>(object)->Hash() : 0; }

QLStringRef QLCopyDescription(QLTypeRef object) {
  if (!object) return nullptr;
  return QLCall([&] { return QLNewString(static_cast<const QLObject*>(object)->Describe()); });
}

const QLCallbacks kQLObjectCallbacks = {QLRetain, QLRelease, QLCopyDescription, QLEqual, QLHash};
