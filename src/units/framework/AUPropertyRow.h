#pragma once

#include "Sonorix/AudioUnit.h"
#include "utility/PropertyTable.h"

class AUBase;

/// Scopes in which a property exists, to be combined.
enum AUScopes : UInt32 {
  kGlobalScope = 1 << kUnitScope_Global,
  kInputScope = 1 << kUnitScope_Input,
  kOutputScope = 1 << kUnitScope_Output,
  kAllScopes = ~UInt32{0}
};

/// What a property of a unit says beside its members.
struct AUPropertyRules {
  static constexpr OSStatus kBadSize = kUnitError_InvalidPropertyValue;
  static constexpr OSStatus kNotReadable = kUnitError_InvalidProperty;
  static constexpr OSStatus kNotWritable = kUnitError_PropertyNotWritable;

  UInt32 scopes = kGlobalScope;
  bool setWhileRendering = false;  // the setter is safe beside a render; otherwise the render pauses for it
  PropertyRoom room = PropertyRoom::kEnough;
  bool isOfElement = true;  // the element must exist
};

using AUPropertyRow = PropertyRow<AUBase, AUPropertyRules>;

/// A row from members of the unit, as PropertyTable.h tells:
/// AUProperty<&Self::GetQuality, &Self::SetQuality>(kUnitProperty_RenderQuality).
template <auto getter, auto setter = nullptr, auto describer = nullptr>
constexpr AUPropertyRow AUProperty(UInt32 id, UInt32 scopes = kGlobalScope, bool setWhileRendering = false) {
  return MakePropertyRow<AUPropertyRow, getter, setter, describer>(id, {scopes, setWhileRendering});
}
