#pragma once

#include <span>

#include "Sonorix/AudioUnit.h"

constexpr UInt32 kParameterFlags_ReadWrite = kParameterFlag_Readable | kParameterFlag_Writable;
constexpr UInt32 kParameterFlags_Logarithmic = kParameterFlags_ReadWrite | kParameterFlag_DisplayLogarithmic;

/// A name of a parameter, a value or a preset as the user reads it. The string stays for the life of the process.
QLStringRef NameInUserLanguage(const char* text);

/// The highest value of a parameter: a number, or a part of the sample rate.
struct AUParameterMaximum {
  constexpr AUParameterMaximum(Float64 number) : value(static_cast<Float32>(number)) {}
  static constexpr AUParameterMaximum OfSampleRate(Float64 part) {
    AUParameterMaximum maximum(0);
    maximum.partOfSampleRate = part;
    return maximum;
  }

  Float32 value;
  Float64 partOfSampleRate = 0;
};

/// A preset that comes with a unit. Its number is its place in the table.
struct AUPresetRow {
  const char* name;
  std::span<const Float32> values = {};  // of the first parameters of the unit's first table
};

/// What a unit says of one parameter. Every element of the scope has it from the start.
struct AUParameterRow {
  UInt32 id;
  const char* name;
  UInt32 unit;  // kParameterUnit_...
  Float32 minimum;
  AUParameterMaximum maximum;
  Float32 defaultValue;
  UInt32 flags = kParameterFlags_ReadWrite;
  UInt32 clumpID = 0;
  UInt32 scope = kUnitScope_Global;
  std::span<const char* const> valueNames = {};  // of an indexed parameter, from its minimum on
};
