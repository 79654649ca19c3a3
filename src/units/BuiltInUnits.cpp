#include "units/framework/BuiltInUnits.h"

extern const BuiltInUnit kConverterUnit;
extern const BuiltInUnit kGenericOutputUnit;

std::span<const BuiltInUnit* const> BuiltInUnits() {
  static constexpr const BuiltInUnit* kUnits[] = {&kConverterUnit, &kGenericOutputUnit};
  return kUnits;
}
