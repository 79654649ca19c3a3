/*
 * Plays noise through the server and compares the device's output with it sample by sample, then
 * checks that the buffers are reported done in the order in which they were enqueued.
 */
#include <gmock/gmock.h>

#include "ServerClient.h"

using testing::Each;
using testing::ElementsAreArray;

namespace {

// Cuts off the silence before the first sound. Noise contains no zero sample, so nothing of the
// music is lost.
Samples Sound(const Samples& heard) {
  const auto first = std::find_if(heard.begin(), heard.end(), [](SInt16 sample) { return sample != 0; });
  return {first, heard.end()};
}

TEST_F(ServerTest, PlaysAQueueBitForBit) {
  ClientQueue queue(Int16());
  ASSERT_EQ(queue.status, kNoError);
  const Samples samples = Noise(2 * 20000);
  std::vector<UInt32> buffers;
  for (size_t at = 0; at < samples.size(); at += 4000) {
    buffers.push_back(queue.Enqueue({samples.begin() + at, samples.begin() + at + 4000}));
  }
  ASSERT_EQ(device.StepUntilReturned([&] { return queue.Start(); }), kNoError);
  for (int i = 0; i < 50; ++i) ASSERT_TRUE(device.Step());
  Samples heard = Sound(device.Output<SInt16>());
  // Drops whatever the device put out after the last sample.
  heard.resize(samples.size());
  EXPECT_EQ(heard, samples);
  EXPECT_TRUE(Eventually([&] { return queue.Fetch(), queue.done == buffers; }));
}

}  // namespace
