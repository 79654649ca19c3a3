#include "server/queues/QueueParameters.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "utility/Status.h"

namespace {

constexpr Float32 kAny = std::numeric_limits<Float32>::max();

struct Range {
  Float32 usual;
  Float32 lowest;
  Float32 highest;
};
constexpr Range kVolume = {1, -kAny, kAny};
constexpr Range kRampTime = {0, 0, kAny};
constexpr Range kFree = {0, -kAny, kAny};

constexpr Range kRanges[QueueParameters::kCount] = {
    kVolume,           // Volume
    {1, -kAny, kAny},  // PlayRate
    kFree,             // Pitch
    kRampTime,         // VolumeRampTime
    kVolume,           // FadeVolume
    kRampTime,         // FadeRampTime
    kFree,             // EqualizerPreset
    {0, 0, 1},         // Ducking
    kVolume,
    kRampTime,  // Volume3
    kVolume,
    kRampTime,   // Volume4
    {0, -1, 1},  // Pan
    kVolume      // ProcessMute
};

}  // namespace

QueueParameters::QueueParameters() {
  for (UInt32 i = 0; i < kCount; ++i) {
    mValues[i].value = kRanges[i].usual;
    mValues[i].isSet = false;
  }
}

Float32 QueueParameters::Check(UInt32 parameterID, Float32 value) {
  if (!std::isfinite(value)) Throw(kParameterError);
  if (!IsKnown(parameterID)) return value;
  const Range& range = kRanges[parameterID - 1];
  return std::clamp(value, range.lowest, range.highest);
}

Float32 QueueParameters::Set(UInt32 parameterID, Float32 value) {
  if (!IsKnown(parameterID)) Throw(kQueueError_UnknownParameter);
  value = Check(parameterID, value);
  mValues[parameterID - 1].value = value;
  mValues[parameterID - 1].isSet = true;
  return value;
}

Float32 QueueParameters::Get(UInt32 parameterID) const {
  if (!IsKnown(parameterID)) Throw(kQueueError_UnknownParameter);
  return mValues[parameterID - 1].value;
}
