#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "utility/CPUMonitor.h"
#include "utility/ProfileStatistics.h"

namespace {

std::vector<UInt32> Values(const ProfileStatistics& statistics, UInt32 which) {
  std::vector<UInt32> values;
  for (const auto& value : statistics.FetchStats(1'000'000, which)) values.push_back(value.value);
  return values;
}

TEST(ProfileStatistics, ReportsInTheUnitAskedFor) {
  ProfileStatistics statistics;
  EXPECT_THAT(Values(statistics, ProfileStatistics::kCount | ProfileStatistics::kMean), testing::ElementsAre(0, 0));
  for (const UInt64 microseconds : {3, 1, 8}) statistics.AddSample(microseconds * 1000);
  EXPECT_THAT(Values(statistics, ProfileStatistics::kAll), testing::ElementsAre(3, 12, 1, 8, 4));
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
