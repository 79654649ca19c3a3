/*
 * Keeps pointers in arrays and dictionaries and leaves retaining, releasing, comparing, hashing
 * and describing them to the callbacks in QLValueRules. A dictionary holds its entries in
 * insertion order in mEntries; once it has grown, mSlots leads from a hash to a position there, so
 * a change of positions must be carried over to mSlots. The methods that remove or replace a value
 * release it after the container is consistent again, since a release can run foreign code.
 */
#include "platform/runtime/QLCollection.h"

#include <algorithm>
#include <cstdio>

#include "platform/runtime/QLRef.h"

namespace {

constexpr size_t kFewEntries = 8;

}  // namespace

std::u16string QLValueRules::Describe(const void* value) const {
  if (mCallbacks.copyDescription && value) {
    // The callback hands over a reference, which the QLRef gives back on leaving. A description
    // that is no string object falls through to the address.
    const QLRef text = QLRef::Adopt(mCallbacks.copyDescription(value));
    if (const auto* string = QLCast<QLStringObject>(text)) return string->text;
  }
  char address[32];
  std::snprintf(address, sizeof address, "%p", value);
  return QLWiden(address);
}

QLArrayObject::~QLArrayObject() {
  for (const void* value : mValues) mRules.Release(value);
}

void QLArrayObject::Append(const void* value) {
  mRules.Check(value);
  // Room comes first, with the bare pointer: if push_back throws, nothing has been retained yet.
  mValues.push_back(value);
  mValues.back() = mRules.Retain(value);
}

void QLArrayObject::Remove(size_t index) {
  const void* value = mValues[index];
  mValues.erase(mValues.begin() + index);
  mRules.Release(value);
}

bool QLArrayObject::Contains(const void* value) const {
  return std::any_of(mValues.begin(), mValues.end(), [&](const void* own) { return mRules.Equal(own, value); });
}

bool QLArrayObject::Equals(const QLObject& other) const {
  const auto& array = static_cast<const QLArrayObject&>(other);
  return std::equal(mValues.begin(), mValues.end(), array.mValues.begin(), array.mValues.end(),
                    [&](const void* left, const void* right) { return mRules.Equal(left, right); });
}

UInt32 QLArrayObject::Hash() const {
  // Equal arrays have equal counts, so the count alone is a valid hash; arrays of the same length
  // all collide.
  const size_t count = mValues.size();
  return QLHashBytes(&count, sizeof count);
}

std::u16string QLArrayObject::Describe() const {
  std::u16string text = u"(";
  for (const void* value : mValues) {
    if (text.size() > 1) text += u", ";
    text += mRules.Describe(value);
  }
  return text + u")";
}

const QLDictionaryObject::Entry* QLDictionaryObject::Find(const void* key) const {
  if (mEntries.empty()) return nullptr;
  const UInt32 hash = mKeyRules.Hash(key);
  if (mSlots.empty()) {
    for (const Entry& entry : mEntries) {
      if (entry.hash == hash && mKeyRules.Equal(entry.key, key)) return &entry;
    }
    return nullptr;
  }
  // Probes in the same sequence as Index() until it meets a zero slot. Set() keeps at least half
  // of the slots zero, so the loop ends.
  for (size_t slot = hash;; ++slot) {
    const UInt32 position = mSlots[slot % mSlots.size()];
    if (position == 0) return nullptr;
    const Entry& entry = mEntries[position - 1];
    if (entry.hash == hash && mKeyRules.Equal(entry.key, key)) return &entry;
  }
}

void QLDictionaryObject::Index(size_t position) {
  size_t slot = mEntries[position].hash % mSlots.size();
  while (mSlots[slot] != 0) slot = (slot + 1) % mSlots.size();
  mSlots[slot] = static_cast<UInt32>(position + 1);
}

void QLDictionaryObject::RebuildIndex(size_t slots) {
  mSlots.assign(slots, 0);
  for (size_t i = 0; i < mEntries.size(); ++i) Index(i);
}

void QLDictionaryObject::Set(const void* key, const void* value) {
  mKeyRules.Check(key);
  mValueRules.Check(value);
  if (const Entry* found = Find(key)) {
    // The new value is retained before the old one is released, because both may be one object
    // that nothing else holds. The key stored earlier stays.
    const void* old = found->value;
    const_cast<Entry*>(found)->value = mValueRules.Retain(value);
    mValueRules.Release(old);
    return;
  }
  mEntries.push_back({key, value, mKeyRules.Hash(key)});
  // Up to 8 entries are scanned without an index. The ninth builds one of 4 * 9 = 36 slots, which
  // lasts until the 19th entry, as 2 * 19 > 36, and is then replaced by 76 slots.
  if (mEntries.size() > kFewEntries && 2 * mEntries.size() > mSlots.size()) {
    try {
      RebuildIndex(4 * mEntries.size());
    } catch (...) {
      // Neither key nor value has been retained at this point, so dropping the entry undoes the
      // addition.
      mEntries.pop_back();
      throw;
    }
  } else if (!mSlots.empty()) {
    Index(mEntries.size() - 1);
  }
  mEntries.back().key = mKeyRules.Retain(key);
  mEntries.back().value = mValueRules.Retain(value);
}

void QLDictionaryObject::Remove(const void* key) {
  const Entry* found = Find(key);
  if (!found) return;
  const Entry removed = *found;
  mEntries.erase(mEntries.begin() + (found - mEntries.data()));
  // Later entries have moved down by one, and merely emptying a slot would cut the probe sequences
  // that pass over it.
  if (!mSlots.empty()) RebuildIndex(mSlots.size());
  mKeyRules.Release(removed.key);
  mValueRules.Release(removed.value);
}

void QLDictionaryObject::Clear() {
  // Moved out first, so that a release callback that reaches this dictionary finds it empty.
  const std::vector<Entry> entries = std::move(mEntries);
  mEntries.clear();
  mSlots.clear();
  for (const Entry& entry : entries) {
    mKeyRules.Release(entry.key);
    mValueRules.Release(entry.value);
  }
}

QLDictionaryObject* QLDictionaryObject::MutableCopy() const {
  auto* copy = new QLDictionaryObject(&mKeyRules.Callbacks(), &mValueRules.Callbacks(), true);
  const QLRef owner = QLRef::Adopt(static_cast<const QLObject*>(copy));
  for (const Entry& entry : mEntries) copy->Set(entry.key, entry.value);
  // The owner frees the copy if Set() throws, but also releases it on success. This reference
  // makes up for that: the count goes 1, 2, 1, and the caller gets the last one.
  copy->Retain();
  return copy;
}

bool QLDictionaryObject::Equals(const QLObject& other) const {
  const auto& dictionary = static_cast<const QLDictionaryObject&>(other);
  return mEntries.size() == dictionary.mEntries.size() &&
         std::all_of(mEntries.begin(), mEntries.end(), [&](const Entry& entry) {
           const Entry* found = dictionary.Find(entry.key);
           return found && mValueRules.Equal(entry.value, found->value);
         });
}

UInt32 QLDictionaryObject::Hash() const {
  // Values are left out, so dictionaries with the same keys and different values hash alike and
  // only Equals() tells them apart.
  UInt32 hash = static_cast<UInt32>(mEntries.size());
  for (const Entry& entry : mEntries) hash += entry.hash;  // the same in any order
  return QLHashBytes(&hash, sizeof hash);
}

std::u16string QLDictionaryObject::Describe() const {
  std::u16string text = u"{";
  for (const Entry& entry : mEntries) {
    if (text.size() > 1) text += u"; ";
    text += mKeyRules.Describe(entry.key) + u" = " + mValueRules.Describe(entry.value);
  }
  return text + u"}";
}
