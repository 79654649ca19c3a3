#include "Sonorix/MusicPlayer.h"
#include "server/queues/QueueServerRig.h"

namespace {

using DefaultGraph = QueueServerRig;

/// Without a graph of its own, a sequence plays through a sampler to the device.
TEST_F(DefaultGraph, PlaysASequence) {
  MusicSequence sequence;
  MusicTrack track;
  MusicPlayer player;
  ASSERT_EQ(NewMusicSequence(&sequence), 0);
  ASSERT_EQ(MusicSequenceNewTrack(sequence, &track), 0);
  const MIDINoteMessage note{0, 69, 127, 0, 4};
  ASSERT_EQ(MusicTrackNewMIDINoteEvent(track, 0, &note), 0);
  ASSERT_EQ(NewMusicPlayer(&player), 0);
  ASSERT_EQ(MusicPlayerSetSequence(player, sequence), 0);
  const auto call = [&](auto&& function) { EXPECT_EQ(device.StepUntilReturned(function), 0); };
  call([&] { return MusicPlayerStart(player); });
  device.Step(20);
  const Samples heard = Sound(device.Output<SInt16>());
  ASSERT_FALSE(heard.empty());
  EXPECT_GT(*std::max_element(heard.begin(), heard.end()), 5000);
  call([&] { return MusicPlayerStop(player); });
  call([&] { return DisposeMusicPlayer(player); });
  call([&] { return DisposeMusicSequence(sequence); });
}

}  // namespace
