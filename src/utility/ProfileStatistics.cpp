/*
 * Gathers durations in host ticks and reports the chosen figures in the caller's unit. Conversion
 * and the mean wait until FetchStats, which leaves AddSample with plain integer work.
 */
#include "utility/ProfileStatistics.h"

#include <algorithm>
#include <utility>

#include "platform/Saturate.h"
#include "utility/HvHostTimeBase.h"

void ProfileStatistics::AddSample(UInt64 ticks) {
  ++mCount;
  mSum += ticks;
  mMinimum = std::min(mMinimum, ticks);
  mMaximum = std::max(mMaximum, ticks);
}

void ProfileStatistics::FetchStats(HvQLArray& output, const HvQLKey& name, UInt32 scale, UInt32 which) const {
  const auto scaled = [scale](UInt64 ticks) {
    // The half rounds to the nearest unit: at a scale of 1000, 0.0126 seconds are 12.6 and count
    // as 13.
    return SaturateTo<UInt32>(scale * HvHostTimeBase::ToSeconds(ticks) + 0.5);
  };
  const std::pair<const char*, UInt32> all[] = {{"N", mCount},
                                                {"Sum", scaled(mSum)},
                                                {"Min.", scaled(mMinimum)},
                                                {"Max.", scaled(mMaximum)},
                                                {"Mean", scaled(mCount ? mSum / mCount : 0)}};
  HvQLArray wanted;
  for (UInt32 i = 0; i < std::size(all); ++i) {
    // Bit i selects row i, so the table must keep the order of the Which values: 0x12 picks Sum
    // and Mean.
    if (which & 1 << i) ProfileUtilities::AddKeyValueToArray(wanted, all[i].first, all[i].second);
  }
  HvQLDictionary entry;
  entry.AddArray(name, wanted.Get());
  output.AppendDictionary(entry.Get());
}

void ProfileUtilities::AddKeyValueToArray(HvQLArray& array, const HvQLKey& key, UInt32 value) {
  HvQLDictionary entry;
  entry.AddUInt32(key, value);
  array.AppendDictionary(entry.Get());
}
