#include "Sonorix/AudioQueue.h"
#include "queue/engine/Clients.h"

namespace {

/// Never silent, different on both sides.
SInt16 Count(SInt64 frame, UInt32 channel) { return static_cast<SInt16>(1 + frame % 5000 + 10000 * channel); }

/// Where a player's first frame lies in what the device has played.
size_t StartOf(const std::vector<SInt16>& output) {
  size_t start = 0;
  while (start < output.size() && output[start] == 0) ++start;
  return start;
}

void ExpectSignal(const std::vector<SInt16>& output, size_t start, size_t end, const Player::Signal& signal) {
  for (size_t i = start; i < end; ++i) {
    const auto expected = signal((i - start) / 2, (i - start) % 2);
    ASSERT_EQ(output[i], expected) << "sample " << i - start;
  }
}

TEST(Playback, OnePlayerIsHeardBitForBit) {
  SteppedNode stage;
  Player player(Count);
  ASSERT_EQ(stage.node.AddIOClient(player), 0);
  ASSERT_EQ(stage.Start(player), 0);
  stage.device.Step(40);  // past the mixers after some of them
  const auto output = stage.device.Output<SInt16>();
  const size_t start = StartOf(output);
  ASSERT_GT(output.size() - start, size_t{2 * 512 * 39});
  ExpectSignal(output, start, output.size(), Count);
  stage.Stop(player);
  stage.node.RemoveIOClient(player);
}

}  // namespace
