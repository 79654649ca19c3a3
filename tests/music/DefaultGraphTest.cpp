#include <cmath>
#include <iostream>

#include "Music.h"
#include "Sonorix/MediaServer.h"
#include "support/Files.h"
#include "support/Peer.h"

namespace {

PEER(MediaServer) {
  std::cout << MediaServerStart(nullptr) << std::endl;
  pause();
  return 0;
}

/// The keys of the notes in a file of 16-bit stereo at 44,100 Hz. A note shows by its waves, which may have gaps.
std::vector<int> KeysIn(const std::string& path) {
  constexpr size_t kHeader = 44, kFrame = 4;
  constexpr int kEnoughWaves = 20;
  const Bytes file = ReadWholeFile(path);
  std::vector<int> keys;
  SInt16 last = 0;
  size_t start = 0;  // of the wave
  int key = 0, waves = 0;
  for (size_t i = 0; kHeader + (i + 1) * kFrame <= file.size(); ++i) {
    const auto sample = LoadNative<SInt16>(&file[kHeader + i * kFrame]);
    if (std::exchange(last, sample) >= 0 || sample < 0) continue;
    const double frequency = 44100.0 / static_cast<double>(i - std::exchange(start, i));
    const int previous = std::exchange(key, static_cast<int>(std::lround(69 + 12 * std::log2(frequency / 440))));
    waves = key == previous ? waves + 1 : 1;
    if (waves == kEnoughWaves && (keys.empty() || keys.back() != key)) keys.push_back(key);
  }
  return keys;
}

TEST(DefaultGraph, IsHeardThroughTheMediaServer) {
  const TemporaryFolder folder;
  setenv("SONORIX_RUNTIME_DIR", (folder / "run").c_str(), 1);
  setenv("SONORIX_DEVICE", ("file:" + (folder / "heard.wav")).c_str(), 1);
  Peer server("MediaServer");
  ASSERT_EQ(server.Hear(), "0");

  const Music music;
  const MusicTrack track = music.Notes({});
  const std::vector<int> keys = {69, 57, 76};
  for (size_t i = 0; i < keys.size(); ++i)
    Music::AddNote(track, static_cast<Float64>(i), static_cast<UInt8>(keys[i]), 0.5);
  MusicPlayer player = nullptr;
  ASSERT_EQ(NewMusicPlayer(&player), 0);
  EXPECT_EQ(MusicPlayerSetSequence(player, music), 0);
  EXPECT_EQ(MusicPlayerStart(player), 0);
  std::vector<int> heard;
  for (int i = 0; i < 200 && heard.size() < keys.size(); ++i) {
    usleep(50'000);
    heard = KeysIn(folder / "heard.wav");
  }
  EXPECT_EQ(heard, keys);
  EXPECT_EQ(MusicPlayerStop(player), 0);
  EXPECT_EQ(DisposeMusicPlayer(player), 0);
}

}  // namespace
