#include "utility/PropertyTable.h"

#include <gtest/gtest.h>

#include <numeric>

#include "Quillon/QLString.h"

namespace {

constexpr OSStatus kBadSize = 1, kNotReadable = 2, kNotWritable = 3;

/// An object with a property of each kind.
struct Radio {
  struct PropertyRules {
    static constexpr OSStatus kBadSize = ::kBadSize;
    static constexpr OSStatus kNotReadable = ::kNotReadable;
    static constexpr OSStatus kNotWritable = ::kNotWritable;
    PropertyRoom room = PropertyRoom::kExact;
  };
  using PropertyRow = ::PropertyRow<Radio, PropertyRules>;

  std::vector<UInt16> GetStations() const { return {100, 200, 300}; }
  UInt64 GetGain(UInt32 scope, UInt32 element) const { return scope * 10 + element; }
  void AskSquare(UInt32& number) const { number *= number; }
  UInt16 AskStation(const UInt64& index) const { return GetStations().at(index); }
  QLStringRef CopyName() const { return QLRetained<QLStringRef>(name); }
  std::optional<UInt32> GetNothing() const { return std::nullopt; }
  void SetStations(std::span<const UInt16> stations) { sum = std::accumulate(stations.begin(), stations.end(), 0u); }

  UInt32 volume = 7;
  UInt32 sum = 0;
  QLRef name = QLRef::Adopt(QLStringCreateWithUTF8("Radio"));
};

enum { kVolume, kStations, kFirstStations, kGain, kSquare, kStation, kName, kNothing, kNewStations };

constexpr Radio::PropertyRow kProperties[] = {
    Property<&Radio::volume, &Radio::volume>(kVolume),
    Property<&Radio::GetStations>(kStations, {PropertyRoom::kEnough}),
    Property<&Radio::GetStations>(kFirstStations, {PropertyRoom::kWholeItems}),
    Property<&Radio::GetGain>(kGain),
    Property<&Radio::AskSquare>(kSquare),
    Property<&Radio::AskStation>(kStation, {PropertyRoom::kEnough}),
    Property<&Radio::CopyName>(kName),
    Property<&Radio::GetNothing>(kNothing),
    Property<nullptr, &Radio::SetStations>(kNewStations),
};

/// What a call for a value gives: the status, or the value's size and its bytes as a number.
std::pair<UInt64, UInt64> Get(Radio& radio, UInt32 id, UInt32 room, UInt64 question = 0) {
  UInt32 size = room;
  const OSStatus status = CatchStatus(-1, -1, [&] {
    FindProperty(kProperties, id)->Get(radio, size, &question, {2, 1});
    return kNoError;
  });
  return {status == kNoError ? 100 + size : status, status == kNoError ? question : 0};
}

TEST(PropertyTable, GivesWhatFits) {
  Radio radio;
  const struct {
    UInt32 id;
    UInt32 room;
    UInt64 question;
    std::pair<UInt64, UInt64> answer;
  } cases[] = {
      {kVolume, 4, 0, {104, 7}},
      {kVolume, 5, 0, {kBadSize, 0}},
      {kVolume, 3, 0, {kBadSize, 0}},
      {kStations, 8, 0, {106, 100 | 200ull << 16 | 300ull << 32}},
      {kStations, 5, 0, {kBadSize, 0}},
      {kFirstStations, 5, 0, {104, 100 | 200 << 16}},
      {kFirstStations, 1, 0, {kBadSize, 0}},
      {kGain, 8, 0, {108, 21}},
      {kSquare, 4, 5, {104, 25}},
      {kStation, 8, 1, {102, 200}},
      {kStation, 7, 1, {kBadSize, 0}},
      {kNothing, 4, 9, {100, 0}},
      {kNewStations, 4, 0, {kNotReadable, 0}},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(Get(radio, each.id, each.room, each.question), each.answer) << each.id << " with " << each.room;
  }
  EXPECT_EQ(FindProperty(kProperties, 1000), nullptr);
}

TEST(PropertyTable, TellsSizesAndTakesValues) {
  Radio radio;
  const auto info = [&](UInt32 id) {
    const PropertyInfo info = FindProperty(kProperties, id)->Info(radio);
    return std::pair(info.size, info.writable);
  };
  EXPECT_EQ(info(kVolume), std::pair(4u, true));
  EXPECT_EQ(info(kStations), std::pair(6u, false));
  EXPECT_EQ(info(kName), std::pair(8u, false));

  const UInt8 bytes[] = {1, 0, 2, 0, 9};
  const auto set = [&](UInt32 id, size_t size) {
    return CatchStatus(-1, -1, [&] {
      FindProperty(kProperties, id)->Set(radio, {bytes, size});
      return kNoError;
    });
  };
  EXPECT_EQ(set(kVolume, 4), 0);
  EXPECT_EQ(radio.volume, 0x20001u);
  EXPECT_EQ(set(kVolume, 5), kBadSize);
  EXPECT_EQ(set(kGain, 8), kNotWritable);
  EXPECT_EQ(set(kNewStations, 5), 0) << "the odd byte is no station";
  EXPECT_EQ(radio.sum, 3u);
}

}  // namespace
