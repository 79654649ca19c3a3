#pragma once

#include "Sonorix/AudioConverter.h"
#include "utility/PropertyTable.h"

/// Whether a step's property is also that of the chain that it stands in.
enum class ForChain : UInt8 { kNo, kYes, kFromFirstStep, kFromLastStep };

/// What a property of a converter or of its steps says beside its members.
struct ConverterPropertyRules {
  static constexpr OSStatus kBadSize = kConverterError_BadPropertySize;
  static constexpr OSStatus kNotReadable = kConverterError_PropertyNotSupported;
  static constexpr OSStatus kNotWritable = kConverterError_PropertyNotSupported;

  PropertyRoom room = PropertyRoom::kExact;
  ForChain forChain = ForChain::kNo;
};
