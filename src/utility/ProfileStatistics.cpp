#include "utility/ProfileStatistics.h"

#include <algorithm>

#include "utility/HvHostTimeBase.h"
#include "utility/Saturate.h"

void ProfileStatistics::AddSample(UInt64 ticks) {
  ++mCount;
  mSum += ticks;
  mMinimum = std::min(mMinimum, ticks);
  mMaximum = std::max(mMaximum, ticks);
}

std::vector<ProfileStatistics::Value> ProfileStatistics::FetchStats(UInt32 scale, UInt32 which) const {
  const auto scaled = [scale](UInt64 ticks) {
    return SaturateTo<UInt32>(scale * HvHostTimeBase::ToSeconds(ticks) + 0.5);
  };
  const Value all[] = {{"N", mCount},
                       {"Sum", scaled(mSum)},
                       {"Min.", scaled(mMinimum)},
                       {"Max.", scaled(mMaximum)},
                       {"Mean", scaled(mCount ? mSum / mCount : 0)}};
  std::vector<Value> wanted;
  for (UInt32 i = 0; i < std::size(all); ++i) {
    if (which & 1 << i) wanted.push_back(all[i]);
  }
  return wanted;
}
