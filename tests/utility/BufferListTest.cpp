/*
 * Checks the memory behind buffer lists: how channels are spaced in it, how it grows, and how one
 * list takes over the data of another. Fill gives each byte a running number, so a test can tell
 * where a byte came from. A separate list that is shown to callers points into the memory of the
 * owning one.
 */
#include "utility/HvBufferList.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

const HvStreamBasicDescription kMono(44100, HvStreamBasicDescription::kInt16, 1, true);
const HvStreamBasicDescription kSplitStereo(44100, HvStreamBasicDescription::kInt16, 2, false);

void Fill(HvBufferList& list, UInt32 size, UInt8 first) {
  list.AllocateBuffers(size);
  for (AudioBuffer& buffer : Buffers(list.GetBufferList())) {
    // The count runs on from buffer to buffer: with 40 bytes from 1, the second buffer holds 41 to
    // 80.
    for (UInt32 i = 0; i < size; ++i) static_cast<UInt8*>(buffer.data)[i] = first++;
    buffer.dataByteSize = size;
  }
}

TEST(BufferList, ChannelsLieAtOddMultiplesOfSixteenBytes) {
  // Sizes are rounded up to 16 bytes, and an even multiple gets 16 more: 17 becomes 32 and then
  // 48, while 100 becomes 112, which is 7 * 16.
  for (const auto& [asked, stride] : {std::pair{16, 16}, {17, 48}, {48, 48}, {49, 80}, {100, 112}}) {
    HvBufferList list("", kSplitStereo);
    list.AllocateBuffers(asked);
    EXPECT_EQ(list.Capacity(), UInt32(stride)) << asked;
  }
  HvBufferList mono("", kMono);
  mono.AllocateBuffers(100);
  EXPECT_EQ(mono.Capacity(), 100u);
}

TEST(BufferList, GrowingKeepsDataAlsoAfterABufferWasShortened) {
  HvBufferList list("", kSplitStereo);
  Fill(list, 40, 1);
  list.GetBufferList().buffers[0].dataByteSize = 2;
  list.AllocateBuffers(10);  // fits: no shorter block, sizes back to the capacity
  EXPECT_EQ(list.GetBufferList().buffers[0].dataByteSize, list.Capacity());
  list.AllocateBuffers(1000);
  EXPECT_EQ(static_cast<UInt8*>(list.GetBufferList().buffers[0].data)[1], 2);
  EXPECT_EQ(static_cast<UInt8*>(list.GetBufferList().buffers[1].data)[39], 80);
}

TEST(BufferList, TakesOverAnotherListsData) {
  HvBufferList own("", kSplitStereo), source("", kSplitStereo), shown("", kSplitStereo);
  Fill(source, 24, 1);
  source.GetBufferList().buffers[1].dataByteSize = 8;  // shorter than the first

  own.AllocateBuffersAndCopyFrom(4, source, shown);
  const auto view = Buffers(shown.GetBufferList());
  EXPECT_EQ(view[0].dataByteSize, 24u);
  EXPECT_EQ(view[1].dataByteSize, 8u);
  // The second buffer was filled with 25 to 48, so its eighth byte is 32.
  EXPECT_EQ(static_cast<UInt8*>(view[1].data)[7], 32);
  // The source is used up, never below nothing.
  EXPECT_EQ(source.GetBufferList().buffers[0].dataByteSize, 0u);
  EXPECT_EQ(source.GetBufferList().buffers[1].dataByteSize, 0u);

  // Showing the rest of what the list holds moves it to the front of its own memory.
  for (AudioBuffer& buffer : view) {
    buffer.data = static_cast<UInt8*>(buffer.data) + 4;
    buffer.dataByteSize -= 4;
  }
  // Source and destination are one list here, so the source must be emptied before the new sizes
  // are set, or the 20 would be lost. The bytes also move within one block, where old and new
  // places overlap.
  own.AllocateBuffersAndCopyFrom(4, shown, shown);
  EXPECT_EQ(view[0].data, own.GetBufferList().buffers[0].data);
  EXPECT_EQ(view[0].dataByteSize, 20u);
  EXPECT_EQ(static_cast<UInt8*>(view[0].data)[0], 5);
}

}  // namespace
