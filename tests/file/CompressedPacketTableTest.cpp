#include "file/CompressedPacketTable.h"

#include <gtest/gtest.h>

#include "utility/Status.h"

namespace {

using Packets = std::vector<AudioStreamPacketDescriptionExtended>;

constexpr UInt32 kFramesPerPacket = 1152;

/// 80 packets, so that the last ones are in a group that is not full.
Packets MakePackets(SInt64 start, UInt32 size, SInt64 gapBefore20, UInt32 sizeOf30, UInt32 framesOf40 = 0) {
  Packets packets;
  for (SInt64 i = 0; i < 80; ++i) {
    if (i == 20) start += gapBefore20;
    AudioStreamPacketDescriptionExtended packet{{start, i == 40 ? framesOf40 : 0, i == 30 ? sizeOf30 : size},
                                                i * kFramesPerPacket};
    packets.push_back(packet);
    start += packet.dataByteSize;
  }
  return packets;
}

void ExpectHolds(const CompressedPacketTable& table, const Packets& packets) {
  ASSERT_EQ(table.size(), static_cast<SInt64>(packets.size()));
  for (size_t i = 0; i < packets.size(); ++i) {
    const AudioStreamPacketDescriptionExtended packet = table[i];
    EXPECT_EQ(packet.startOffset, packets[i].startOffset) << i;
    EXPECT_EQ(packet.dataByteSize, packets[i].dataByteSize) << i;
    EXPECT_EQ(packet.variableFramesInPacket, packets[i].variableFramesInPacket) << i;
    EXPECT_EQ(packet.frameOffset, packets[i].frameOffset) << i;
  }
}

TEST(CompressedPacketTable, GivesBackWhatWasPutIn) {
  struct Case {
    const char* what;
    Packets packets;
  };
  Packets backwards = MakePackets(1 << 20, 400, 0, 400);
  std::swap(backwards[3].startOffset, backwards[9].startOffset);
  for (const Case& test : {
           Case{"small, back to back", MakePackets(4096, 417, 0, 417)},
           Case{"with a gap", MakePackets(4096, 417, 10, 417)},
           Case{"overlapping", MakePackets(4096, 417, -100, 417)},
           Case{"a group of more than 64 KB", MakePackets(4096, 5000, 0, 5000)},
           Case{"the same with a gap", MakePackets(4096, 5000, 70'000, 5000)},
           Case{"one packet of more than 64 KB", MakePackets(0, 400, 3, 70'000)},
           Case{"a group of more than 4 GB", MakePackets(SInt64{1} << 40, 200'000'000, 0, 4'000'000'000)},
           Case{"the same with a gap", MakePackets(0, 300, SInt64{1} << 33, 300)},
           Case{"a packet with frames of its own", MakePackets(0, 300, 0, 300, 500)},
           Case{"not in the order of the file", backwards},
       }) {
    SCOPED_TRACE(test.what);
    CompressedPacketTable table(kFramesPerPacket);
    for (const auto& packet : test.packets) table.push_back(packet);
    ExpectHolds(table, test.packets);

    // Cut within a packed group, and continued.
    table.Truncate(45);
    ExpectHolds(table, {test.packets.begin(), test.packets.begin() + 45});
    for (size_t i = 45; i < test.packets.size(); ++i) table.push_back(test.packets[i]);
    ExpectHolds(table, test.packets);
  }
}

TEST(CompressedPacketTable, ThrowsForPacketsThatThereAreNot) {
  CompressedPacketTable table(kFramesPerPacket);
  for (const auto& packet : MakePackets(0, 100, 0, 100)) table.push_back(packet);
  for (const SInt64 index : {SInt64{-1}, SInt64{80}, SInt64{1} << 37}) EXPECT_THROW(table[index], OSStatus) << index;
}

}  // namespace
