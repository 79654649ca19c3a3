#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "Quillon/QLBase.h"

/// What a reference of the runtime points to.
class QLObject {
 public:
  QLObject(const QLObject&) = delete;
  QLObject& operator=(const QLObject&) = delete;

  QLTypeID Type() const { return mType; }
  void Retain() const { mReferences.fetch_add(1, std::memory_order_relaxed); }
  void Release() const {
    if (mReferences.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

  /// The other object is of the same type.
  virtual bool Equals(const QLObject& other) const { return this == &other; }
  virtual UInt32 Hash() const;
  virtual std::u16string Describe() const = 0;

 protected:
  explicit QLObject(QLTypeID type) : mType(type) {}
  virtual ~QLObject() = default;

 private:
  mutable std::atomic<SInt32> mReferences{1};
  const QLTypeID mType;
};

/// What applications hold of an object. It carries the one reference that the object is made with.
template <class Object>
typename Object::Reference QLReferenceTo(const Object* object) {
  return static_cast<typename Object::Reference>(static_cast<QLTypeRef>(static_cast<const QLObject*>(object)));
}

template <class Object, class... Arguments>
typename Object::Reference QLNew(Arguments&&... arguments) {
  return QLReferenceTo(new Object(std::forward<Arguments>(arguments)...));
}

/// The object behind a reference when it is of the wanted class, else null.
template <class Object>
const Object* QLCast(QLTypeRef reference) {
  const auto* object = static_cast<const QLObject*>(reference);
  return object && object->Type() == Object::kType ? static_cast<const Object*>(object) : nullptr;
}

/// The same for a function that changes the object: null when the object was not made to be changed.
template <class Object>
Object* QLCastMutable(QLTypeRef reference) {
  auto* object = const_cast<Object*>(QLCast<Object>(reference));
  return object && object->IsMutable() ? object : nullptr;
}

/// Runs the body of a runtime function: memory that cannot be had gives the answer for failure.
template <class Body>
auto QLCall(Body&& body) noexcept -> decltype(body()) {
  try {
    return body();
  } catch (...) {
    return {};
  }
}

/// All 32 bits depend on every byte.
UInt32 QLHashBytes(const void* bytes, size_t size);

class QLStringObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_String;
  using Reference = QLStringRef;
  explicit QLStringObject(std::u16string text, bool isMutable = false)
      : QLObject(kType), text(std::move(text)), mMutable(isMutable) {}

  bool IsMutable() const { return mMutable; }
  bool Equals(const QLObject& other) const override { return text == static_cast<const QLStringObject&>(other).text; }
  UInt32 Hash() const override { return QLHashBytes(text.data(), text.size() * sizeof(char16_t)); }
  std::u16string Describe() const override { return text; }

  std::u16string text;

 private:
  const bool mMutable;
};

/// Text that consists of ASCII characters.
std::u16string QLWiden(std::string_view ascii);
/// UTF-8 text of a string object; empty for another object. Unpaired surrogates become question marks.
std::string QLUTF8(QLStringRef string);
QLStringRef QLNewString(std::u16string text);
QLDataRef QLNewData(std::vector<UInt8> bytes);
