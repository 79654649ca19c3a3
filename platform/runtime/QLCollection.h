#pragma once

#include <stdexcept>

#include "platform/runtime/QLObject.h"

/// Treats the values of a collection as its callbacks say; without callbacks they are plain pointers.
class QLValueRules {
 public:
  explicit QLValueRules(const QLCallbacks* callbacks) : mCallbacks(callbacks ? *callbacks : QLCallbacks{}) {}

  /// Null is a value among plain pointers, but no object: a collection that holds one could not be saved.
  void Check(const void* value) const {
    if (!value && mCallbacks.retain) throw std::invalid_argument("no object");
  }
  const void* Retain(const void* value) const { return mCallbacks.retain ? mCallbacks.retain(value) : value; }
  void Release(const void* value) const {
    if (mCallbacks.release && value) mCallbacks.release(value);
  }
  bool Equal(const void* left, const void* right) const {
    return left == right || (mCallbacks.equal && left && right && mCallbacks.equal(left, right));
  }
  UInt32 Hash(const void* value) const {
    return mCallbacks.hash && value ? mCallbacks.hash(value) : QLHashBytes(&value, sizeof value);
  }
  std::u16string Describe(const void* value) const;

  const QLCallbacks& Callbacks() const { return mCallbacks; }

 private:
  QLCallbacks mCallbacks;
};

class QLArrayObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_Array;
  using Reference = QLArrayRef;
  QLArrayObject(const QLCallbacks* callbacks, bool isMutable)
      : QLObject(kType), mRules(callbacks), mMutable(isMutable) {}
  ~QLArrayObject() override;

  bool IsMutable() const { return mMutable; }
  const std::vector<const void*>& Values() const { return mValues; }
  void Append(const void* value);
  void Remove(size_t index);
  bool Contains(const void* value) const;

  bool Equals(const QLObject& other) const override;
  UInt32 Hash() const override;
  std::u16string Describe() const override;

 private:
  const QLValueRules mRules;
  const bool mMutable;
  std::vector<const void*> mValues;
};

/// Entries in the order in which they came; large dictionaries find them through an index of hashes.
class QLDictionaryObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_Dictionary;
  using Reference = QLDictionaryRef;
  struct Entry {
    const void* key;
    const void* value;
    UInt32 hash;
  };

  QLDictionaryObject(const QLCallbacks* keyCallbacks, const QLCallbacks* valueCallbacks, bool isMutable)
      : QLObject(kType), mKeyRules(keyCallbacks), mValueRules(valueCallbacks), mMutable(isMutable) {}
  ~QLDictionaryObject() override { Clear(); }

  bool IsMutable() const { return mMutable; }
  const std::vector<Entry>& Entries() const { return mEntries; }
  const Entry* Find(const void* key) const;
  void Set(const void* key, const void* value);
  void Remove(const void* key);
  void Clear();
  QLDictionaryObject* MutableCopy() const;

  bool Equals(const QLObject& other) const override;
  UInt32 Hash() const override;
  std::u16string Describe() const override;

 private:
  void Index(size_t position);
  void RebuildIndex(size_t slots);

  const QLValueRules mKeyRules;
  const QLValueRules mValueRules;
  const bool mMutable;
  std::vector<Entry> mEntries;
  std::vector<UInt32> mSlots;  // positions plus one, found by hash; empty while there are few entries
};
