#include "units/sampler/samples/Sample.h"

#include <algorithm>

UInt32 Sample::Read(UInt64 first, UInt32 count, Float32* outFrames) const {
  if (first >= ResidentFrames()) return 0;
  const auto found = static_cast<UInt32>(std::min<UInt64>(count, ResidentFrames() - first));
  std::ranges::copy(mFrames.subspan(first * Channels(), found * Channels()), outFrames);
  return found;
}
