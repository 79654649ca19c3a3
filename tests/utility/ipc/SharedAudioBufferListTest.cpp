/*
 * Checks a buffer list kept in shared memory, both across processes and against bad input. A peer
 * process fills a list and prints its token, and the test maps the list from that token and copies
 * the contents out. The other tests cover growth, refused sizes, and random headers written over a
 * private block.
 */
#include "utility/ipc/SharedAudioBufferList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iostream>
#include <random>
#include <sstream>
#include <vector>

#include "support/Peer.h"

namespace {

// With interleaved false the list gets one buffer per channel, so two channels need two buffers.
HvStreamBasicDescription Int16Format(UInt32 channels, bool interleaved) {
  return {44100, HvStreamBasicDescription::kInt16, channels, interleaved};
}

/// Fills a list for two channels and tells where it is.
PEER(ListWriter) {
  SharedAudioBufferList shared;
  AudioBufferList* list;
  AudioStreamPacketDescription* packets;
  if (shared.PrepareToWrite(Int16Format(2, false), 1000, 3, list, packets)) return 1;
  for (UInt32 i = 0; i < 2; ++i) std::fill_n(static_cast<UInt8*>(list->buffers[i].data), 1000, i + 1);
  for (UInt32 i = 0; i < 3; ++i) packets[i] = {i * 10, 0, 10};
  // Less than was prepared, 900 of 1000 bytes and 2 of 3 packets, so the reader can tell what is
  // filled from what there is room for.
  shared.SetFilled(900, 2);
  const SharedABLToken& token = shared.GetToken();
  std::cout << token.creator << ' ' << token.serial << ' ' << token.size << std::endl;
  // Blocks so that the list outlives the printing; returning would destroy it while the test still
  // reads.
  std::cin.get();
  return 0;
}

TEST(SharedAudioBufferList, IsReadByTheOtherProcess) {
  Peer writer("ListWriter");
  SharedABLToken token;
  std::istringstream(writer.Hear()) >> token.creator >> token.serial >> token.size;
  EXPECT_EQ(token, (SharedABLToken{writer.ID(), 1, 4096}));
  SharedAudioBufferList shared;
  EXPECT_EQ(shared.Map(token), 0);

  std::vector<UInt8> left(950), right(950);
  AudioStreamPacketDescription packets[3] = {};
  const auto copy = [&](UInt32 buffers, UInt32 rightSize, UInt32 packetCount) {
    BufferListStorage destination(buffers);
    destination[0] = {1, 950, left.data()};
    if (buffers > 1) destination[1] = {1, rightSize, right.data()};
    const OSStatus status = shared.CopyDataTo(packetCount, destination.List(), 3, packets);
    // The status is tested first because destination[1] does not exist when only one buffer was
    // asked for.
    EXPECT_TRUE(status != kNoError || destination[1].dataByteSize == 900);
    return status;
  };
  EXPECT_EQ(copy(2, 950, 2), kNoError);
  EXPECT_EQ(std::count(left.begin(), left.end(), 1), 900);
  EXPECT_EQ(std::count(right.begin(), right.end(), 2), 900);
  EXPECT_EQ(packets[1].startOffset, 10);
  // The writer did set a third packet, but it lies beyond the filled count and must not be copied.
  EXPECT_EQ(packets[2].dataByteSize, 0u);
  EXPECT_EQ(copy(1, 0, 2), StatusCC("bfc?"));
  EXPECT_EQ(copy(2, 899, 2), StatusCC("bfs?"));
  EXPECT_EQ(copy(2, 950, 4), StatusCC("pkc?"));
  EXPECT_EQ(copy(2, 950, 3), StatusCC("pkc?"));  // more than the writer says there are

  AudioBufferList* list;
  AudioStreamPacketDescription* room;
  EXPECT_EQ(shared.PrepareToWrite(Int16Format(2, false), 1000, 3, list, room), kNoError);
  // A mapped list can be prepared again within its 4096 bytes but does not grow, and the refusal
  // leaves the token as it was.
  EXPECT_EQ(shared.PrepareToWrite(Int16Format(2, false), 9000, 3, list, room), kMemoryFullError);
  EXPECT_EQ(shared.GetToken(), token);
}

TEST(SharedAudioBufferList, GrowsUnderItsNameAndRefusesWhatCannotBe) {
  SharedAudioBufferList shared;
  AudioBufferList* list;
  AudioStreamPacketDescription* packets;
  EXPECT_EQ(shared.PrepareToWrite(Int16Format(2, false), 1000, 0, list, packets), kNoError);
  EXPECT_EQ(packets, nullptr);
  // 1000 is rounded up to 1008, the next multiple of 16.
  EXPECT_EQ(static_cast<UInt8*>(list->buffers[1].data) - static_cast<UInt8*>(list->buffers[0].data), 1008);
  const SharedABLToken small = shared.GetToken();
  EXPECT_EQ(shared.Allocate(2, 900, 0), kNoError);
  EXPECT_EQ(shared.GetToken(), small);
  EXPECT_EQ(shared.Allocate(2, 9000, 0), kNoError);
  // Two buffers of 9000 bytes need over 16384, so the block becomes five pages of 4096; creator
  // and serial stay.
  EXPECT_EQ(shared.GetToken(), (SharedABLToken{small.creator, small.serial, 20480}));

  for (const UInt32 channels : {0, 65}) {
    auto format = Int16Format(2, false);
    format.channelsPerFrame = channels;
    EXPECT_THROW(shared.PrepareToWrite(format, 1000, 0, list, packets), OSStatus) << channels;
  }
  // In 32 bits, 2 * 0x80000000 wraps to 0 and would look like a tiny request.
  EXPECT_EQ(shared.Allocate(2, 0x80000000, 0), -50);
  EXPECT_EQ(shared.Allocate(2, 8, 0x10000000, 0xFFFFFFFF), -50);
  UInt32 capacity;
  SharedAudioBufferList empty;
  EXPECT_EQ(empty.GetABLAndPacketDescs(list, capacity, packets), -50);
  EXPECT_EQ(empty.Map({getpid(), 99, 4096}), ENOENT);
}

TEST(SharedAudioBufferList, BelievesNoHeaderThatLeavesTheBlock) {
  SharedAudioBufferList shared;
  ASSERT_EQ(shared.AllocNonShared(4096), kNoError);
  std::mt19937 random(1);
  int sound = 0;
  for (int i = 0; i < 50'000; ++i) {
    for (int word = 0; word < 5; ++word) {
      // The random shift makes small values common; unshifted ones would nearly all be too large
      // to be accepted.
      const UInt32 value = random() >> random() % 32;
      std::memcpy(shared.Address() + word * 4, &value, 4);
    }
    AudioBufferList* list;
    UInt32 capacity;
    AudioStreamPacketDescription* packets;
    if (shared.GetABLAndPacketDescs(list, capacity, packets) != kNoError) continue;
    ++sound;
    const UInt8* end = shared.Address() + shared.Size();
    for (const AudioBuffer& buffer : Buffers(*list)) {
      EXPECT_LE(static_cast<UInt8*>(buffer.data) + buffer.dataByteSize, end);
    }
    EXPECT_TRUE(capacity == 0 || reinterpret_cast<UInt8*>(packets + capacity) <= end);
  }
  // Without this the loop would also pass if every header were refused.
  EXPECT_GT(sound, 10);
}

}  // namespace
