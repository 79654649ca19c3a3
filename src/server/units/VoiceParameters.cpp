#include "server/units/VoiceParameters.h"

#include <cmath>

#include "server/engine/AQIONode.h"

bool VoiceParameters::Keep(UInt32 id, Float32 value) {
  for (Parameter& parameter : mParameters) {
    if (parameter.id != id) continue;
    parameter.value = parameter.isSwitch ? value != 0 : std::trunc(value);
    return true;
  }
  return false;
}

void VoiceParameters::ApplyTo(AQIONode& node, AQIONodeClient& recorder) const {
  for (const Parameter& parameter : mParameters) {
    const Float32 value = parameter.value;
    if (value != kNeverSet) node.SetParameters(recorder, nullptr, 1, &parameter.id, &value);
  }
}
