/*
 * Boxes numbers and booleans as immutable objects. A number is widened to SInt64 or Float64 on
 * creation but remembers the type it was given, and reading converts it to whatever type the
 * caller asks for. Equality and hashing work across number types, so they have to be changed
 * together. Booleans are a type of their own and exist as two shared objects.
 */
#include "Quillon/QLNumber.h"

#include <charconv>
#include <cmath>
#include <cstring>

#include "platform/Saturate.h"
#include "platform/runtime/QLObject.h"

namespace {

class NumberObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_Number;
  using Reference = QLNumberRef;
  NumberObject(QLNumberType type, SInt64 integer, Float64 real)
      : QLObject(kType), type(type), integer(integer), real(real) {}

  // Relies on the enumeration placing the floating types after all integer types.
  bool IsReal() const { return type >= kQLNumber_Float32; }
  Float64 AsReal() const { return IsReal() ? real : static_cast<Float64>(integer); }

  bool Equals(const QLObject& other) const override {
    const auto& number = static_cast<const NumberObject&>(other);
    // Integers are compared exactly, because Float64 cannot hold all of them above 2^53:
    // 9007199254740993 would become 9007199254740992 and equal it.
    if (!IsReal() && !number.IsReal()) return integer == number.integer;
    const Float64 left = AsReal(), right = number.AsReal();
    // NaN counts as equal to NaN, so that such a number can be found again as a key.
    return left == right || (std::isnan(left) && std::isnan(right));
  }
  UInt32 Hash() const override {
    // Integers are hashed as Float64 too, because 3 equals 3.0 and must hash alike. NaN has many
    // bit patterns, so one stands for all.
    const Float64 value = std::isnan(AsReal()) ? NAN : AsReal() + 0.0;  // minus zero equals zero
    return QLHashBytes(&value, sizeof value);
  }
  std::u16string Describe() const override {
    // The longest integer takes 20 characters and the longest shortest-form Float64 takes 24.
    // There is no terminating zero, hence the end pointer.
    char text[32];
    const auto end = IsReal() ? std::to_chars(text, text + sizeof text, real).ptr
                              : std::to_chars(text, text + sizeof text, integer).ptr;
    return QLWiden({text, end});
  }

  const QLNumberType type;
  // Only the field that IsReal() selects carries the value; the other is 0.
  const SInt64 integer;
  const Float64 real;
};

// Inherits equality by identity, which suffices because QLBooleanGet makes one object for each
// value.
class BooleanObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_Boolean;
  using Reference = QLBooleanRef;
  explicit BooleanObject(bool value) : QLObject(kType), value(value) {}
  UInt32 Hash() const override { return QLHashBytes(&value, sizeof value); }
  std::u16string Describe() const override { return value ? u"true" : u"false"; }

  const bool value;
};

// Copying bytes lets the caller's pointer have any alignment.
template <class Value>
Value Load(const void* bytes) {
  Value value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

template <class Value>
void Store(void* bytes, Value value) {
  std::memcpy(bytes, &value, sizeof value);
}

}  // namespace

// The type decides how many bytes are read from value, so the two must match. An unknown type
// gives null.
QLNumberRef QLNumberCreate(QLNumberType type, const void* value) {
  if (!value) return nullptr;
  return QLCall([&]() -> QLNumberRef {
    switch (type) {
      case kQLNumber_SInt8:
        return QLNew<NumberObject>(type, Load<SInt8>(value), 0);
      case kQLNumber_SInt16:
        return QLNew<NumberObject>(type, Load<SInt16>(value), 0);
      case kQLNumber_SInt32:
        return QLNew<NumberObject>(type, Load<SInt32>(value), 0);
      case kQLNumber_SInt64:
        return QLNew<NumberObject>(type, Load<SInt64>(value), 0);
      case kQLNumber_Float32:
        return QLNew<NumberObject>(type, 0, Load<Float32>(value));
      case kQLNumber_Float64:
        return QLNew<NumberObject>(type, 0, Load<Float64>(value));
    }
    return nullptr;
  });
}

QLNumberType QLNumberGetType(QLNumberRef number) {
  const auto* object = QLCast<NumberObject>(number);
  return object ? object->type : QLNumberType{};
}

bool QLNumberGetValue(QLNumberRef number, QLNumberType type, void* outValue) {
  const auto* object = QLCast<NumberObject>(number);
  if (!object || !outValue) return false;
  // A float that becomes a narrow integer is held in that integer's range.
  const auto store = [&]<class Integer>(Integer) {
    // An integer is cast instead and keeps its low bits: 300 read as SInt8 gives 300 - 256 = 44.
    Store(outValue, object->IsReal() ? SaturateTo<Integer>(object->real) : static_cast<Integer>(object->integer));
    return true;
  };
  switch (type) {
    case kQLNumber_SInt8:
      return store(SInt8{});
    case kQLNumber_SInt16:
      return store(SInt16{});
    case kQLNumber_SInt32:
      return store(SInt32{});
    case kQLNumber_SInt64:
      return store(SInt64{});
    case kQLNumber_Float32:
      return Store(outValue, static_cast<Float32>(object->AsReal())), true;
    case kQLNumber_Float64:
      return Store(outValue, object->AsReal()), true;
  }
  return false;
}

QLBooleanRef QLBooleanGet(bool value) {
  // Made once, on first use, and kept for the life of the process. The caller gets no reference of
  // its own, so it must not release one without retaining first.
  static const QLBooleanRef sObjects[] = {QLNew<BooleanObject>(false), QLNew<BooleanObject>(true)};
  return sObjects[value];
}

bool QLBooleanGetValue(QLBooleanRef boolean) {
  const auto* object = QLCast<BooleanObject>(boolean);
  return object && object->value;
}
