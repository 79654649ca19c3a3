/*
 * Checks how performance parameters are mapped to destinations. A mapping is added for a parameter
 * ID, can be given a range, and offers a control source whose value runs from 0 to 1. Destination
 * numbers are looked up and named by static functions, without a manager object.
 */
#include "units/sampler/state/ParameterMapManager.h"

#include <gmock/gmock.h>

#include "Quillon/Quillon.h"

namespace {

TEST(ParameterMapManagerTest, ParametersStartWhereTheirRangeIsZero) {
  // The start is (0 - minimum) / (maximum - minimum): -12 to 12 gives 12 / 24 = 0.5, and the
  // reversed range gives -12 / -24, again 0.5.
  const struct {
    Float32 minimum, maximum, start;
  } ranges[] = {{-12, 12, 0.5f}, {-96, 0, 1}, {0, 10, 0}, {12, -12, 0.5f}};
  ParameterMapManager maps;
  ASSERT_TRUE(maps.AddMapping(1000, {}));
  for (const auto& range : ranges) {
    ASSERT_TRUE(maps.SetMappingRange(1000, range.minimum, range.maximum));
    EXPECT_EQ(*maps.GetControlSource(1000), range.start) << range.minimum << " to " << range.maximum;
  }
}

TEST(ParameterMapManagerTest, OnlyFreePerformanceParametersAreMapped) {
  ParameterMapManager maps;
  EXPECT_TRUE(maps.AddMapping(1003, {.destination = 1}));
  EXPECT_TRUE(maps.AddMapping(1001, {}));
  // 1003 is refused because it is already mapped, the others because of their numbers.
  for (const UInt32 parameter : {1003, 999, 1008, 7}) EXPECT_FALSE(maps.AddMapping(parameter, {})) << parameter;
  EXPECT_EQ(maps.GetMap(1003)->destination, 1u);
  EXPECT_THAT(maps.GetAllMappedParameterIDs(), testing::ElementsAre(1001, 1003));

  maps.SetParameter(1003, 1.7f);
  EXPECT_EQ(*maps.GetControlSource(1003), 1);
  EXPECT_TRUE(maps.RemoveMapping(1003));
  EXPECT_FALSE(maps.GetMap(1003));
}

TEST(ParameterMapManagerTest, DestinationsHaveNames) {
  // The lowest byte is the element and the one above it the layer, so 0x0201 reads as layer 2, LFO
  // 1.
  const struct {
    UInt32 destination;
    const char* name;
  } cases[] = {{0x41500100, "Lyr 1 Flt 0 Cutoff"}, {0x12A00201, "Lyr 2 LFO 1 Rate"}, {0x30B00000, "Lyr 0  0 Pitch"}};
  for (const auto& test : cases) {
    const MappedPropertyInfo* const info = ParameterMapManager::GetMappedPropertyInfo(test.destination);
    ASSERT_TRUE(info) << test.name;
    const QLRef expected = QLRef::Adopt(QLStringCreateWithUTF8(test.name));
    EXPECT_TRUE(QLEqual(ParameterMapManager::CopyName(*info, test.destination), expected)) << test.name;
  }
  EXPECT_FALSE(ParameterMapManager::GetMappedPropertyInfo(0x70000000));
}

}  // namespace
