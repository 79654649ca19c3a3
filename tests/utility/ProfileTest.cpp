#include <gtest/gtest.h>

#include "utility/CPUMonitor.h"
#include "utility/ProfileStatistics.h"

namespace {

using Numbers = std::vector<std::pair<const char*, UInt32>>;

/// Each number stands in an entry of its own.
void ExpectStats(const ProfileStatistics& statistics, UInt32 which, const Numbers& expected) {
  HvQLArray output;
  statistics.FetchStats(output, "us", 1'000'000, which);
  QLDictionaryRef entry;
  QLArrayRef list = nullptr;
  ASSERT_TRUE(output.GetDictionary(0, entry) && HvDictionary(entry).GetArray("us", list));
  const HvQLArray numbers(list, false, false);
  ASSERT_EQ(numbers.Size(), expected.size());
  for (UInt32 i = 0; i < expected.size(); ++i) {
    UInt32 number;
    ASSERT_TRUE(numbers.GetDictionary(i, entry) && HvDictionary(entry).GetUInt32(expected[i].first, number));
    EXPECT_EQ(number, expected[i].second) << expected[i].first;
  }
}

TEST(ProfileStatistics, ReportsInTheUnitAskedFor) {
  ProfileStatistics statistics;
  ExpectStats(statistics, ProfileStatistics::kCount | ProfileStatistics::kMean, {{"N", 0}, {"Mean", 0}});
  for (const UInt64 microseconds : {3, 1, 8}) statistics.AddSample(microseconds * 1000);
  ExpectStats(statistics, ProfileStatistics::kAll, {{"N", 3}, {"Sum", 12}, {"Min.", 1}, {"Max.", 8}, {"Mean", 4}});
}

TEST(CPUMonitor, LoadLeavesExtremesOut) {
  CPUMonitor monitor;
  for (const UInt64 percent : {70, 10, 60, 20, 50, 30}) monitor.AddSample(percent, 100);
  EXPECT_EQ(monitor.GetLoad(), 0);
  monitor.AddSample(40, 100);
  monitor.AddSample(40, 0);
  EXPECT_NEAR(monitor.GetLoad(), 0.4, 1e-6);
  for (int i = 0; i < 24; ++i) monitor.AddSample(1, 2);
  EXPECT_NEAR(monitor.GetLoad(), 0.5, 1e-6);
}

}  // namespace
