#include <atomic>
#include <thread>

#include "Music.h"
#include "music/PlaybackIterator.h"
#include "music/Sequence.h"
#include "support/RealTime.h"

namespace {

TEST(PlaybackIterator, FollowsLoopsFromAnyBeat) {
  const struct {
    const char* name;
    Times events;
    MusicTrackLoopInfo loop;
    Float64 length;
    Float64 offset;
    Float64 start;
    Times beats;  // the first ones
  } cases[] = {
      {"no loop", {0, 3}, {0, 1}, 0, 2, 0, {2, 5}},
      {"once", {0, 3}, {4, 1}, 4, 0, 0, {0, 3}},
      {"twice", {0, 3}, {4, 2}, 4, 0, 0, {0, 3, 4, 7}},
      {"the last part", {0, 2, 3}, {2, 2}, 4, 0, 0, {0, 2, 3, 4, 5}},
      {"from inside a loop", {0, 3}, {4, 0}, 4, 0, 5, {7, 8, 11, 12}},
      {"from behind the last event", {0, 3}, {4, 0}, 4, 0, 3.5, {4, 7, 8, 11}},
      {"from behind the last loop", {0, 3}, {4, 2}, 4, 0, 9, {}},
      {"a loop longer than the track", {0, 3}, {4, 0}, 0, 0, 0, {0, 3, 4, 7}},
      {"from the only event of a loop", {0}, {4, 0}, 4, 0, 4, {4, 8}},
      {"from the last event of the last loop", {0, 3}, {4, 2}, 4, 1, 8, {8}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Music music;
    const MusicTrack ref = music.Notes(c.events);
    EXPECT_EQ(SetTrackValue(ref, kTrackProperty_Length, c.length), 0);
    EXPECT_EQ(SetTrackValue(ref, kTrackProperty_LoopInfo, c.loop), 0);
    EXPECT_EQ(SetTrackValue(ref, kTrackProperty_Offset, c.offset), 0);
    Sequence& sequence = *Sequence::FromRef(music);
    sequence.StartPublishing();
    const TrackPicture& track = *SequenceTrack::FromRef(ref)->Picture();
    PlaybackIterator iterator;
    Times beats;
    iterator.Seek(track, c.start);
    const size_t steps = c.beats.size() + (c.loop.numberOfLoops != 0);  // no event comes behind the last one
    for (size_t i = 0; i < steps; ++i, iterator.Advance(track)) {
      if (const MusicEvent* event = iterator.Current(track)) beats.push_back(iterator.BeatOf(track, *event));
    }
    EXPECT_EQ(beats, c.beats);
    sequence.StopPublishing();
  }
}

/// From the beat at which an event is played, it is played again, however the numbers round.
TEST(PlaybackIterator, FindsEveryEventAtItsBeat) {
  for (const Float64 duration : {0.1, 1 / 3., 0.7, 4.0}) {
    for (const Float64 offset : {0.0, 0.3}) {
      SCOPED_TRACE(duration);
      const Music music;
      const MusicTrack ref = music.Notes({});
      for (const Float64 time : {0.0, duration / 7, duration / 3}) Music::AddNote(ref, time, 60, 0);
      EXPECT_EQ(SetTrackValue(ref, kTrackProperty_Length, duration), 0);
      EXPECT_EQ(SetTrackValue(ref, kTrackProperty_LoopInfo, MusicTrackLoopInfo{duration, 1000}), 0);
      EXPECT_EQ(SetTrackValue(ref, kTrackProperty_Offset, offset), 0);
      Sequence& sequence = *Sequence::FromRef(music);
      sequence.StartPublishing();
      const TrackPicture& track = *SequenceTrack::FromRef(ref)->Picture();
      PlaybackIterator played;
      int events = 0;
      for (played.Seek(track, 0); const MusicEvent* event = played.Current(track); played.Advance(track), ++events) {
        const Float64 beat = played.BeatOf(track, *event);
        PlaybackIterator found;
        found.Seek(track, beat);
        ASSERT_EQ(found.Current(track), event) << "at " << beat;
        ASSERT_EQ(found.BeatOf(track, *event), beat);
      }
      EXPECT_EQ(events, 3000);
      sequence.StopPublishing();
    }
  }
}

/// Pictures share their starts, and still show every edit.
TEST(TrackPicture, ShowsEveryEdit) {
  const Music music;
  const MusicTrack ref = music.Notes({});
  const SequenceTrack& track = *SequenceTrack::FromRef(ref);
  Sequence& sequence = *Sequence::FromRef(music);
  sequence.StartPublishing();
  const auto check = [&] {
    const MusicEventPicture& events = *track.Picture()->events;
    ASSERT_EQ(events.size(), track.Events().size());
    for (size_t i = 0; i < events.size(); ++i) {
      ASSERT_EQ(events[i].Time(), track.Events()[i].Time()) << i;
      ASSERT_EQ(events[i].As<MIDINoteMessage>().note, track.Events()[i].As<MIDINoteMessage>().note) << i;
    }
  };
  for (int i = 0; i < 600; ++i) {
    Music::AddNote(ref, i * 37 % 500, static_cast<UInt8>(i));
    check();
  }
  EXPECT_EQ(MusicTrackCut(ref, 100, 101), 0);
  check();
  Music::AddNote(ref, 450, 1);
  EXPECT_EQ(MusicTrackClear(ref, 300, -1), 0);
  check();
  Music::AddNote(ref, 1000, 1);
  check();
  MusicEventIterator iterator;
  ASSERT_EQ(NewMusicEventIterator(ref, &iterator), 0);
  for (int i = 0; i < 200; ++i) {
    EXPECT_EQ(MusicEventIteratorSeek(iterator, i * 61 % 300), 0);
    EXPECT_EQ(MusicEventIteratorSetEventTime(iterator, i * 97 % 310), 0);
    if (i % 3 == 0) Music::AddNote(ref, i, 2);
    if (i % 2 == 0) check();
  }
  EXPECT_EQ(DisposeMusicEventIterator(iterator), 0);
  sequence.StopPublishing();
}

/// A player reads whole tracks and tempos while they are edited.
TEST(SequenceEditsThreads, ReachAPlayerAtOnce) {
  constexpr int kNotes = 20'000;
  const Music music;
  const MusicTrack track = music.Notes({});
  Sequence& sequence = *Sequence::FromRef(music);
  sequence.StartPublishing();

  std::atomic<bool> isDone = false;
  std::thread player([&] {
    size_t heard = 0;
    while (heard != kNotes || !isDone) {
      const RenderGate::Pass pass(sequence.Gate());
      const MusicEventPicture& events = *SequenceTrack::FromRef(track)->Picture()->events;
      ASSERT_GE(events.size(), heard);
      heard = events.size();
      ASSERT_TRUE(heard == 0 || events.back().Time() == heard - 1);
      const RealTime realTime;
      const bool hasTempo =
          sequence.PlayedMaps()->tempo.SecondsOf(60) >= 30 && sequence.Maps()->tempo.SecondsOf(60) >= 30;
      ASSERT_TRUE(hasTempo);
    }
  });
  for (int i = 0; i < kNotes; ++i) {
    Music::AddNote(track, i, 60);
    if (i % 1000 == 0) music.Notes({0});
    if (i % 10 == 0) {
      EXPECT_EQ(MusicTrackNewExtendedTempoEvent(music.Tempo(), i, 60), 0);
    }
  }
  isDone = true;
  player.join();
  sequence.StopPublishing();
}

}  // namespace
