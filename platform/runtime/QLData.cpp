/*
 * Implements byte buffers that either own a vector or point to memory of the caller, behind
 * functions that take opaque references. Reading goes through Bytes() and Length(), which hide the
 * difference. Changing goes through QLCastMutable, which lets only objects made as mutable pass;
 * those own their bytes, so the changing functions work on the vector directly.
 */
#include "Quillon/QLData.h"

#include <algorithm>
#include <cstring>

#include "platform/runtime/QLObject.h"

namespace {

/// Owns its bytes, or shows somebody else's.
class DataObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_Data;
  using Reference = QLDataRef;
  DataObject(const UInt8* bytes, size_t length) : QLObject(kType), mShown(bytes), mLength(length) {}
  DataObject(std::vector<UInt8> bytes, bool isMutable)
      : QLObject(kType), owned(std::move(bytes)), mMutable(isMutable) {}

  bool IsMutable() const { return mMutable; }
  const UInt8* Bytes() const { return mShown ? mShown : owned.data(); }
  size_t Length() const { return mShown ? mLength : owned.size(); }

  bool Equals(const QLObject& other) const override {
    const auto& data = static_cast<const DataObject&>(other);
    return std::equal(Bytes(), Bytes() + Length(), data.Bytes(), data.Bytes() + data.Length());
  }
  UInt32 Hash() const override { return QLHashBytes(Bytes(), Length()); }
  std::u16string Describe() const override { return QLWiden("<" + std::to_string(Length()) + " bytes>"); }

  std::vector<UInt8> owned;  // the allocator aligns it to 16 bytes

 private:
  // Non-null marks borrowed bytes, and mLength counts only for them; otherwise the vector gives
  // both pointer and length.
  const UInt8* const mShown = nullptr;
  const size_t mLength = 0;
  const bool mMutable = false;
};

}  // namespace

// Lets a failed allocation throw, so QLDataCreate calls it inside QLCall.
QLDataRef QLNewData(std::vector<UInt8> bytes) { return QLNew<DataObject>(std::move(bytes), false); }

QLDataRef QLDataCreate(const void* bytes, size_t length) {
  if (!bytes && length != 0) return nullptr;
  const auto* first = static_cast<const UInt8*>(bytes);
  return QLCall([&] { return QLNewData({first, first + length}); });
}

// The bytes must stay in place and unchanged for as long as the object lives. Null with length 0
// gives an ordinary empty object instead.
QLDataRef QLDataCreateWithBytesNoCopy(const void* bytes, size_t length) {
  if (!bytes) return length == 0 ? QLDataCreate(nullptr, 0) : nullptr;
  return QLCall([&] { return QLNew<DataObject>(static_cast<const UInt8*>(bytes), length); });
}

QLDataRef QLDataCreateMutable(void) {
  return QLCall([] { return QLNew<DataObject>(std::vector<UInt8>(), true); });
}

const UInt8* QLDataGetBytePtr(QLDataRef data) {
  const auto* object = QLCast<DataObject>(data);
  return object ? object->Bytes() : nullptr;
}

size_t QLDataGetLength(QLDataRef data) {
  const auto* object = QLCast<DataObject>(data);
  return object ? object->Length() : 0;
}

// The pointer holds until the next change of length, which may move the vector's storage.
UInt8* QLDataGetMutableBytePtr(QLDataRef data) {
  auto* object = QLCastMutable<DataObject>(data);
  return object ? object->owned.data() : nullptr;
}

bool QLDataAppendBytes(QLDataRef data, const void* bytes, size_t length) {
  return QLDataReplaceBytes(data, QLDataGetLength(data), 0, bytes, length);
}

bool QLDataReplaceBytes(QLDataRef data, size_t start, size_t length, const void* bytes, size_t newLength) {
  auto* object = QLCastMutable<DataObject>(data);
  if (!object || (!bytes && newLength != 0)) return false;
  std::vector<UInt8>& owned = object->owned;
  // Subtracting avoids the overflow that start + length could have. With 10 bytes, start 8 and
  // length 3 fail, as 3 > 2.
  if (start > owned.size() || length > owned.size() - start) return false;
  const auto* first = static_cast<const UInt8*>(bytes);
  return QLCall([&] {
    // The part that both lengths share is overwritten, and only the difference is inserted or
    // erased. Replacing 2 bytes at 1 of abcdef by XYZ inserts Z at 3, giving abcZdef, then copies
    // XY over bc: aXYZdef.
    const size_t replaced = std::min(length, newLength);
    // Room first, so that a failure changes nothing.
    if (newLength > length) {
      owned.insert(owned.begin() + start + length, first + replaced, first + newLength);
    } else {
      owned.erase(owned.begin() + start + newLength, owned.begin() + start + length);
    }
    // The source may be null when newLength is 0; replaced is then 0 too and the copy is skipped.
    if (replaced != 0) std::memmove(owned.data() + start, first, replaced);
    return true;
  });
}

bool QLDataSetLength(QLDataRef data, size_t length) {
  auto* object = QLCastMutable<DataObject>(data);
  // Growing fills the new bytes with zeros.
  return object && QLCall([&] { return object->owned.resize(length), true; });
}
