/*
 * Gives tests a GlobalState with the gate and listener it needs, and short ways to save, restore
 * and reach its parts. Errors thrown by the state come back from Restore and Set as status values
 * that a test can compare. Get and Set pass a value as raw bytes with its size, so the C++ type
 * given must be the one the property has.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Quillon/Quillon.h"
#include "units/sampler/state/GlobalState.h"

/// The state of a unit, without the unit.
class Instrument {
 public:
  GlobalState* operator->() const { return mState.Get(); }
  InstrumentState& Parts() const { return mState->Instrument(); }
  LayerState& Layer(UInt32 index = 0) const { return *Parts().Layers().at(index); }

  QLRef Save() const {
    HvQLDictionary preset;
    mState->Save(preset);
    // The dictionary is local, so the result needs a reference of its own to outlive it.
    return QLRef::Retain(preset.Get());
  }
  OSStatus Restore(QLTypeRef preset) const {
    return CatchStatus(kMemoryFullError, -1, [&] {
      mState->Restore(HvDictionary(QLAs<QLDictionaryRef>(preset)));
      return OSStatus{kNoError};
    });
  }
  /// As a preset file has it.
  std::string Text() const { return TextOf(Save()); }
  static std::string TextOf(QLTypeRef preset) {
    const QLRef data = QLRef::Adopt(QLPropertyListCreateData(preset, 0, 0));
    return {reinterpret_cast<const char*>(QLDataGetBytePtr(data)), QLDataGetLength(data)};
  }

  /// What listeners of the unit hear.
  mutable std::vector<UInt32> told;
  mutable RenderGate gate;

 private:
  // Declared last, so that gate and told exist before the state uses them and are still there when
  // it is released. The listener keeps this, so an Instrument must stay where it was made.
  const Held<GlobalState> mState =
      new GlobalState(gate, [this](UInt32 property, UInt32, UInt32) { told.push_back(property); });
};

template <class Value>
Value Get(SamplerState& state, UInt32 id, PropertyPlace place = {}) {
  Value value{};
  UInt32 size = sizeof value;
  const auto* const property = state.FindProperty(id);
  // A missing property fails the test but does not end it; the caller then gets a zeroed value.
  if (!property) ADD_FAILURE() << "no property " << id;
  if (property) property->Get(state, size, &value, place);
  return value;
}
template <class Value>
OSStatus Set(SamplerState& state, UInt32 id, const Value& value) {
  return CatchStatus(kMemoryFullError, -1, [&] {
    const auto* const property = state.FindProperty(id);
    if (!property) return OSStatus{kUnitError_InvalidProperty};
    // These are the bytes of the caller's own value, not a copy, and a property that adds an
    // element writes its identifier back through them.
    property->Set(state, {reinterpret_cast<const UInt8*>(&value), sizeof value});
    return OSStatus{kNoError};
  });
}

inline QLRef URLOf(const std::string& path) { return QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false)); }
