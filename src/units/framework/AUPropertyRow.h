#pragma once

#include <cstring>
#include <type_traits>

#include "Sonorix/AudioUnit.h"

class AUBase;

/// Scopes in which a property exists, to be combined.
enum AUScopes : UInt32 {
  kGlobalScope = 1 << kUnitScope_Global,
  kInputScope = 1 << kUnitScope_Input,
  kOutputScope = 1 << kUnitScope_Output,
  kAllScopes = ~UInt32{0}
};

/// A property with a value of fixed size. Failures are thrown.
struct AUPropertyRow {
  UInt32 id;
  UInt32 scopes;
  UInt32 size;
  void (*get)(AUBase& unit, UInt32 scope, UInt32 element, void* outValue);               // null: write only
  void (*set)(AUBase& unit, UInt32 scope, UInt32 element, const void* value) = nullptr;  // null: read only
  bool setWhileRendering = false;  // the setter is safe beside a render; otherwise the render pauses for it
};

namespace property_row {

template <class Member>
struct Signature;
template <class Class, class Result, class... Arguments>
struct Signature<Result (Class::*)(Arguments...)> {
  using Unit = Class;
  using Value = Result;
  static constexpr bool kNamesElement = sizeof...(Arguments) >= 2;
};
template <class Class, class Result, class... Arguments>
struct Signature<Result (Class::*)(Arguments...) const> : Signature<Result (Class::*)(Arguments...)> {};

}  // namespace property_row

/// A row from member functions of the unit: T Get() const and void Set(T), both with the scope and the element
/// before if they care: AUProperty<&Self::GetQuality, &Self::SetQuality>(kUnitProperty_RenderQuality).
template <auto getter, auto setter = nullptr>
constexpr AUPropertyRow AUProperty(UInt32 id, UInt32 scopes = kGlobalScope, bool setWhileRendering = false) {
  using Getter = property_row::Signature<decltype(getter)>;
  using Value = typename Getter::Value;
  static_assert(std::is_trivially_copyable_v<Value>);

  AUPropertyRow row{id, scopes, sizeof(Value), nullptr, nullptr, setWhileRendering};
  row.get = [](AUBase& unit, UInt32 scope, UInt32 element, void* outValue) {
    auto& self = static_cast<typename Getter::Unit&>(unit);
    Value value;
    if constexpr (Getter::kNamesElement) {
      value = (self.*getter)(scope, element);
    } else {
      value = (self.*getter)();
    }
    std::memcpy(outValue, &value, sizeof value);
  };
  if constexpr (!std::is_null_pointer_v<decltype(setter)>) {
    using Setter = property_row::Signature<decltype(setter)>;
    row.set = [](AUBase& unit, UInt32 scope, UInt32 element, const void* data) {
      auto& self = static_cast<typename Setter::Unit&>(unit);
      Value value;
      std::memcpy(&value, data, sizeof value);
      if constexpr (Setter::kNamesElement) {
        (self.*setter)(scope, element, value);
      } else {
        (self.*setter)(value);
      }
    };
  }
  return row;
}
