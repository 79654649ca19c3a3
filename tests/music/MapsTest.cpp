#include "Music.h"

namespace {

void AddMeter(const Music& music, Float64 time, UInt8 numerator, UInt8 denominatorPower) {
  struct {
    MIDIMetaEvent event{0x58, {}, 4, {}};
    UInt8 rest[3] = {};
  } meter;
  UInt8* data = reinterpret_cast<UInt8*>(&meter) + offsetof(MIDIMetaEvent, data);
  data[0] = numerator;
  data[1] = denominatorPower;
  EXPECT_EQ(MusicTrackNewMetaEvent(music.Tempo(), time, &meter.event), 0);
}

TEST(TempoMap, TurnsBeatsIntoSecondsAndBack) {
  const struct {
    std::vector<std::pair<Float64, Float64>> tempos;
    std::vector<std::pair<Float64, Float64>> beatsAndSeconds;
  } cases[] = {
      {{}, {{4, 2}}},
      {{{0, 60}, {4, 120}}, {{2, 2}, {4, 4}, {6, 5}}},
      // Until the first tempo it is the usual one.
      {{{8, 60}}, {{2, 1}, {8, 4}, {9, 5}}},
  };
  for (const auto& c : cases) {
    const Music music;
    for (const auto& [beat, tempo] : c.tempos) {
      EXPECT_EQ(MusicTrackNewExtendedTempoEvent(music.Tempo(), beat, tempo), 0);
    }
    for (const auto& [beats, seconds] : c.beatsAndSeconds) {
      Float64 result = 0;
      EXPECT_EQ(MusicSequenceGetSecondsForBeats(music, beats, &result), 0);
      EXPECT_DOUBLE_EQ(result, seconds);
      EXPECT_EQ(MusicSequenceGetBeatsForSeconds(music, seconds, &result), 0);
      EXPECT_DOUBLE_EQ(result, beats);
    }
    Float64 result;
    EXPECT_EQ(MusicSequenceGetSecondsForBeats(music, -1, &result), -50);
  }
}

TEST(MeterTrack, TurnsBeatsIntoBarsAndBack) {
  struct Meter {
    Float64 beat;
    UInt8 numerator;
    UInt8 denominatorPower;
  };
  const struct {
    std::vector<Meter> meters;
    Float64 beats;
    HvBarBeatTime time;
  } cases[] = {
      {{}, 5.5, {2, 2, 240, 480}},
      {{{0, 4, 2}, {8, 3, 2}}, 11, {4, 1, 0, 480}},
      {{{0, 4, 2}, {6, 4, 2}}, 6, {2, 1, 0, 480}},  // a new meter ends the bar
      {{{0, 6, 3}}, 2, {1, 5, 0, 480}},
      // Signatures that make no bars do not count.
      {{{0, 0, 2}, {0, 4, 16}}, 5, {2, 2, 0, 480}},
  };
  for (const auto& c : cases) {
    const Music music;
    for (const auto& [beat, numerator, power] : c.meters) AddMeter(music, beat, numerator, power);
    HvBarBeatTime time{};
    EXPECT_EQ(MusicSequenceBeatsToBarBeatTime(music, c.beats, 480, &time), 0);
    EXPECT_THAT((std::vector<int>{time.bar, time.beat, time.subbeat}),
                testing::ElementsAre(c.time.bar, c.time.beat, c.time.subbeat));
    Float64 beats = 0;
    EXPECT_EQ(MusicSequenceBarBeatTimeToBeats(music, &c.time, &beats), 0);
    EXPECT_DOUBLE_EQ(beats, c.beats);
  }

  const Music music;
  HvBarBeatTime time{};
  EXPECT_EQ(MusicSequenceBeatsToBarBeatTime(music, -1e300, 480, &time), 0);
  EXPECT_LT(time.bar, 0);
  EXPECT_EQ(MusicSequenceBeatsToBarBeatTime(music, 5, 0, &time), 0);
  time = {2, 1, 3, 0};
  Float64 beats = 0;
  EXPECT_EQ(MusicSequenceBarBeatTimeToBeats(music, &time, &beats), 0);
  EXPECT_EQ(beats, 4);
}

}  // namespace
