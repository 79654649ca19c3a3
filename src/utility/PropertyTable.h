#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <ranges>
#include <tuple>
#include <type_traits>

#include "platform/runtime/QLRef.h"
#include "utility/ByteReader.h"
#include "utility/HvAudioChannelLayout.h"

/// Properties that a caller reads and sets by number, as rows of a table. A row is built from typed members of the
/// object, and the size and the access follow from them:
///
///   const SampleRateConverter::PropertyRow* SampleRateConverter::FindProperty(UInt32 id) const {
///     static constexpr PropertyRow kProperties[] = {
///         Property<&Self::GetQuality, &Self::SetQuality>(kConverterProperty_SampleRateQuality),
///     };
///     const PropertyRow* property = ::FindProperty(kProperties, id);
///     return property ? property : BufferedAudioConverter::FindProperty(id);
///   }
///
/// Members are, with the scope and the element before if they care:
///
///   Value Get()            A record, a list, a channel layout, or an object for the caller to release. Where a
///                          std::optional is empty, the caller gets zeros and the size 0.
///   Value Get(Question)    The same for a question, which the caller has written where the answer will be.
///   void Ask(Record&)      A record that is question and answer. Can return a status.
///   void Set(Value)        The same kinds. A list is a std::span of records; an object stays the caller's.
///   PropertyInfo Info()    Where the size or the access depends on the object, or lists are slow to make.
///
/// A data member can stand for both Get and Set, and a function that takes the object first for a member. Failures are
/// thrown.

struct PropertyInfo {
  UInt32 size;
  bool writable;
};

/// Which of its values a property is asked for, in families that have several.
struct PropertyPlace {
  UInt32 scope = 0;
  UInt32 element = 0;
};

/// How much room a caller must give for a value, and how many bytes for a new one.
enum class PropertyRoom : UInt8 {
  kExact,      // its size
  kEnough,     // or more
  kWholeItems  // for one item of a list: the caller gets as many as there is room for
};

/// A row of a family of objects that share a base. The rules are what its rows say beside their members. They have a
/// PropertyRoom called room, and the family's statuses: kBadSize, kNotReadable and kNotWritable.
template <class Object, class PropertyRules>
struct PropertyRow {
  using Owner = Object;
  using Rules = PropertyRules;

  UInt32 id;
  Rules rules;
  PropertyInfo (*info)(Owner& owner, PropertyPlace place);
  /// Returns how many bytes it has written. Null when the property cannot be read.
  UInt32 (*get)(Owner& owner, PropertyPlace place, const Rules& rules, void* ioValue, UInt32 room);
  /// Null when the property cannot be set.
  void (*set)(Owner& owner, PropertyPlace place, const Rules& rules, ByteSpan value);

  PropertyInfo Info(Owner& owner, PropertyPlace place = {}) const { return info(owner, place); }
  void Get(Owner& owner, UInt32& ioSize, void* ioValue, PropertyPlace place = {}) const {
    if (!get) Throw(Rules::kNotReadable);
    const UInt32 room = ioSize;
    if (rules.room == PropertyRoom::kWholeItems) ioSize = 0;  // no items, should it fail
    ioSize = get(owner, place, rules, ioValue, room);
  }
  void Set(Owner& owner, ByteSpan value, PropertyPlace place = {}) const {
    if (!set) Throw(Rules::kNotWritable);
    set(owner, place, rules, value);
  }
};

/// The row of a property, or null.
template <class Row, size_t kRows>
const Row* FindProperty(const Row (&rows)[kRows], UInt32 id) {
  const Row* row = std::ranges::find(rows, id, &Row::id);
  return row == std::end(rows) ? nullptr : row;
}

namespace property_table {

template <class Member>
struct Signature;
template <class Object, class Value>
struct Signature<Value Object::*> {
  using Class = Object;
  using Result = Value;
  using Last = Value;
  static constexpr size_t kArguments = 0;
};
template <class Object, class Value, class... Arguments>
struct Signature<Value (Object::*)(Arguments...)> {
  using Class = Object;
  using Result = Value;
  using Last = std::tuple_element_t<sizeof...(Arguments), std::tuple<void, Arguments...>>;
  static constexpr size_t kArguments = sizeof...(Arguments);
};
template <class Object, class Value, class... Arguments>
struct Signature<Value (Object::*)(Arguments...) const> : Signature<Value (Object::*)(Arguments...)> {};
template <class Object, class Value, class... Arguments>
struct Signature<Value (*)(Object&, Arguments...)> : Signature<Value (std::remove_const_t<Object>::*)(Arguments...)> {};
template <>
struct Signature<std::nullptr_t> {};

template <auto member>
inline constexpr bool kIsThere = !std::is_null_pointer_v<decltype(member)>;

/// Whether a getter has an argument beside the scope and the element, and whether it answers into it.
template <class Member>
inline constexpr bool kHasQuestion = Signature<Member>::kArguments % 2 != 0;
template <class Question>
inline constexpr bool kIsAnswer =
    std::is_lvalue_reference_v<Question> && !std::is_const_v<std::remove_reference_t<Question>>;

/// The record that a value travels as, when its size is always the same.
template <class Value>
concept Record = std::is_trivially_copyable_v<Value> && !std::ranges::view<Value>;
template <class Value>
concept Format = std::is_base_of_v<AudioStreamBasicDescription, Value>;
template <class Value>
inline constexpr bool kIsOptional = false;
template <class Value>
inline constexpr bool kIsOptional<std::optional<Value>> = true;

template <class Value>
inline constexpr bool kIsObject =
    QLReference<Value> || std::is_same_v<Value, QLTypeRef> || std::is_same_v<Value, QLRef>;

inline QLRef Own(QLRef object) { return object; }
inline QLRef Own(QLTypeRef object) { return QLRef::Adopt(object); }

template <auto member, class Owner, class... Arguments>
decltype(auto) Call(Owner& owner, PropertyPlace place, Arguments&&... arguments) {
  auto& self = static_cast<typename Signature<decltype(member)>::Class&>(owner);
  if constexpr (std::is_invocable_v<decltype(member), decltype(self), UInt32, UInt32, Arguments...>) {
    return std::invoke(member, self, place.scope, place.element, std::forward<Arguments>(arguments)...);
  } else {
    return std::invoke(member, self, std::forward<Arguments>(arguments)...);
  }
}

template <class Value>
ByteSpan BytesOf(const Value& value) {
  if constexpr (std::is_same_v<Value, HvAudioChannelLayout>) {
    return {reinterpret_cast<const UInt8*>(&value.Layout()), value.Size()};
  } else if constexpr (Record<Value>) {
    return {reinterpret_cast<const UInt8*>(&value), sizeof value};
  } else {
    return {reinterpret_cast<const UInt8*>(std::ranges::data(value)),
            std::ranges::size(value) * sizeof(std::ranges::range_value_t<Value>)};
  }
}

template <class Value>
constexpr size_t ItemSize() {
  if constexpr (std::is_same_v<Value, HvAudioChannelLayout>) {
    return 1;
  } else if constexpr (Record<Value>) {
    return sizeof(Value);
  } else {
    return sizeof(std::ranges::range_value_t<Value>);
  }
}

template <class Rules>
UInt32 GiveBytes(ByteSpan bytes, size_t itemSize, const Rules& rules, void* outValue, size_t room) {
  size_t size = bytes.size();
  if (rules.room == PropertyRoom::kWholeItems && room < size) {
    size = room - room % itemSize;
    if (size == 0) Throw(Rules::kBadSize);
  } else if (room < size || (room > size && rules.room == PropertyRoom::kExact)) {
    Throw(Rules::kBadSize);
  }
  if (size != 0) std::memcpy(outValue, bytes.data(), size);
  return static_cast<UInt32>(size);
}

template <class Rules, class Value>
UInt32 Give(Value&& given, const Rules& rules, void* outValue, size_t room) {
  using Plain = std::remove_cvref_t<Value>;
  if constexpr (kIsOptional<Plain>) {
    if (given) return Give(*std::forward<Value>(given), rules, outValue, room);
    Give(typename Plain::value_type{}, rules, outValue, room);
    return 0;
  } else if constexpr (kIsObject<Plain>) {
    QLRef object = Own(std::forward<Value>(given));
    const UInt32 size = GiveBytes(BytesOf(object.Get()), sizeof(QLTypeRef), rules, outValue, room);
    (void)object.Release();  // it is the caller's now
    return size;
  } else {
    return GiveBytes(BytesOf(given), ItemSize<Plain>(), rules, outValue, room);
  }
}

template <class Value, class Rules>
Value Take(ByteSpan bytes, const Rules& rules) {
  if constexpr (std::is_same_v<Value, HvAudioChannelLayout>) {
    if (!IsWholeChannelLayout(bytes.data(), bytes.size())) Throw(Rules::kBadSize);
    return HvAudioChannelLayout(reinterpret_cast<const AudioChannelLayout*>(bytes.data()));
  } else if constexpr (Record<Value>) {
    // The reserved word at the end of a format may be missing.
    const size_t least = Format<Value> ? offsetof(AudioStreamBasicDescription, reserved) : sizeof(Value);
    const bool isTooLong = rules.room == PropertyRoom::kExact && bytes.size() > sizeof(Value);
    if (bytes.size() < least || isTooLong) Throw(Rules::kBadSize);
    Value value{};
    std::memcpy(static_cast<void*>(&value), bytes.data(), std::min(bytes.size(), sizeof value));
    return value;
  } else {
    using Item = typename Value::element_type;
    return {reinterpret_cast<Item*>(bytes.data()), bytes.size() / sizeof(Item)};
  }
}

/// The size of every value, or 0 when it varies.
template <class Value>
constexpr UInt32 FixedSize() {
  if constexpr (kIsOptional<Value>) {
    return FixedSize<typename Value::value_type>();
  } else if constexpr (kIsObject<Value>) {
    return sizeof(QLTypeRef);
  } else {
    return Record<Value> ? sizeof(Value) : 0;
  }
}

}  // namespace property_table

/// A row of any family from members of its objects.
template <class Row, auto getter, auto setter = nullptr, auto describer = nullptr>
constexpr Row MakePropertyRow(UInt32 id, typename Row::Rules rules = {}) {
  using namespace property_table;
  using Owner = typename Row::Owner;
  using Rules = typename Row::Rules;
  Row row{id, rules, nullptr, nullptr, nullptr};

  if constexpr (kIsThere<getter>) {
    using Member = Signature<decltype(getter)>;
    using Value = std::remove_cvref_t<typename Member::Result>;
    if constexpr (kHasQuestion<decltype(getter)>) {
      using Question = std::remove_cvref_t<typename Member::Last>;
      static_assert(Record<Question>);
      row.info = [](Owner& owner, PropertyPlace place) {
        UInt32 size = sizeof(Question);
        if constexpr (!kIsAnswer<typename Member::Last>) {
          size = static_cast<UInt32>(BytesOf(Call<getter>(owner, place, Question{})).size());
        }
        return PropertyInfo{size, kIsThere<setter>};
      };
      row.get = [](Owner& owner, PropertyPlace place, const Rules& rules, void* ioValue, UInt32 room) {
        if (room < sizeof(Question)) Throw(Rules::kBadSize);
        auto question = LoadNative<Question>(ioValue);
        if constexpr (!kIsAnswer<typename Member::Last>) {
          return Give(Call<getter>(owner, place, question), rules, ioValue, room);
        } else if constexpr (std::is_void_v<Value>) {
          Call<getter>(owner, place, question);
          return Give(question, rules, ioValue, room);
        } else {
          ThrowIfError(Call<getter>(owner, place, question));
          return Give(question, rules, ioValue, room);
        }
      };
    } else {
      row.info = [](Owner& owner, PropertyPlace place) {
        UInt32 size = FixedSize<Value>();
        if constexpr (FixedSize<Value>() == 0) size = static_cast<UInt32>(BytesOf(Call<getter>(owner, place)).size());
        return PropertyInfo{size, kIsThere<setter>};
      };
      row.get = [](Owner& owner, PropertyPlace place, const Rules& rules, void* ioValue, UInt32 room) {
        return Give(Call<getter>(owner, place), rules, ioValue, room);
      };
    }
  }

  if constexpr (kIsThere<setter>) {
    using Member = Signature<decltype(setter)>;
    using Value = std::remove_cvref_t<typename Member::Last>;
    if constexpr (!kIsThere<getter>) {
      row.info = [](Owner&, PropertyPlace) { return PropertyInfo{FixedSize<Value>(), true}; };
    }
    row.set = [](Owner& owner, PropertyPlace place, const Rules& rules, ByteSpan bytes) {
      if constexpr (std::is_member_object_pointer_v<decltype(setter)>) {
        Call<setter>(owner, place) = Take<Value>(bytes, rules);
      } else {
        Call<setter>(owner, place, Take<Value>(bytes, rules));
      }
    };
  }

  if constexpr (kIsThere<describer>) {
    row.info = [](Owner& owner, PropertyPlace place) { return Call<describer>(owner, place); };
  }
  return row;
}

namespace property_table {

template <auto getter, auto setter>
using RowOf =
    typename Signature<std::conditional_t<kIsThere<getter>, decltype(getter), decltype(setter)>>::Class::PropertyRow;

}  // namespace property_table

/// The same for classes that name their family's rows PropertyRow.
template <auto getter, auto setter = nullptr, auto describer = nullptr>
constexpr auto Property(UInt32 id, typename property_table::RowOf<getter, setter>::Rules rules = {}) {
  return MakePropertyRow<property_table::RowOf<getter, setter>, getter, setter, describer>(id, rules);
}
