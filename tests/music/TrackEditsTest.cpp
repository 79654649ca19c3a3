#include <algorithm>

#include <cmath>
#include <functional>

#include "Music.h"

namespace {

using testing::ElementsAre;

TEST(TrackEdits, MoveWhatIsInTheRange) {
  struct Case {
    const char* name;
    Times before;
    std::function<OSStatus(MusicTrack)> edit;
    Times after;
    OSStatus status = 0;
  };
  const Float64 kNever = std::nan("");
  const Case cases[] = {
      {"clear", {0, 1, 2, 3}, [](MusicTrack track) { return MusicTrackClear(track, 0, 2); }, {2, 3}},
      {"clear to the end", {0, 1, 2, 3}, [](MusicTrack track) { return MusicTrackClear(track, 1, -1); }, {0}},
      {"cut", {0, 1, 2, 3}, [](MusicTrack track) { return MusicTrackCut(track, 1, 2); }, {0, 1, 2}},
      {"cut to the end", {0, 1, 2, 3}, [](MusicTrack track) { return MusicTrackCut(track, 2, -1); }, {0, 1}},
      {"move", {0, 1, 2}, [](MusicTrack track) { return MusicTrackMoveEvents(track, 0, 1, 1.5); }, {1, 1.5, 2}},
      {"backwards", {0, 1}, [](MusicTrack track) { return MusicTrackClear(track, 3, 2); }, {0, 1}, -50},
      {"before the start", {0, 1}, [](MusicTrack track) { return MusicTrackClear(track, -1, 2); }, {0, 1}, -50},
      {"before the first", {5, 6}, [](MusicTrack track) { return MusicTrackClear(track, 1, 2); }, {5, 6}, -50},
      {"empty", {}, [](MusicTrack track) { return MusicTrackClear(track, 0, -1); }, {}, -50},
      {"no time", {0, 1}, [=](MusicTrack track) { return MusicTrackMoveEvents(track, 0, 1, kNever); }, {0, 1}, -50},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const Music music;
    const MusicTrack track = music.Notes(c.before);
    EXPECT_EQ(c.edit(track), c.status);
    EXPECT_EQ(TimesOf(track), c.after);
  }
}

TEST(TrackEdits, CopyARangeToAnotherTrack) {
  struct Case {
    const char* name;
    decltype(&MusicTrackMerge) copy;
    Float64 start, end, insertTime;
    Times after;
    OSStatus status = 0;
  };
  const Case cases[] = {
      {"merge", MusicTrackMerge, 0, 2, 3.5, {0, 3.5, 4, 4.5}},
      {"merge nothing", MusicTrackMerge, 5, 6, 0, {0, 4}, -50},
      {"insert", MusicTrackCopyInsert, 0, 2, 1, {0, 1, 2, 6}},
      // The source is 2.5 beats long: its last note is at 2.25.
      {"insert to the end", MusicTrackCopyInsert, 1, -1, 1, {0, 1, 2.25, 5.5}},
      {"insert before the start", MusicTrackCopyInsert, 0, 2, -1, {0, 4}, -50},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const Music music;
    const MusicTrack source = music.Notes({0, 1, 2.25});
    const MusicTrack destination = music.Notes({0, 4});
    EXPECT_EQ(c.copy(source, c.start, c.end, destination, c.insertTime), c.status);
    EXPECT_EQ(TimesOf(destination), c.after);
    EXPECT_EQ(TimesOf(source), (Times{0, 1, 2.25}));
  }
}

TEST(TrackEdits, KeepTheOrderOfEventsAtOneTime) {
  const Music music;
  const MusicTrack track = music.Notes({1, 1, 2, 1});
  EXPECT_THAT(KeysOf(track), ElementsAre(60, 61, 63, 62));
}

TEST(TrackEdits, ReverseTheSequence) {
  const Music music;
  const MusicTrack track = music.Notes({1, 2, 5});
  ASSERT_EQ(MusicSequenceReverse(music), 0);
  EXPECT_EQ(TimesOf(track), (Times{1, 4, 5}));
  EXPECT_THAT(KeysOf(track), ElementsAre(62, 61, 60));
}

TEST(TrackSettings, AreReadAsTheyWereSet) {
  const Music music;
  const MusicTrack track = music.Notes({0, 7.75});
  EXPECT_EQ(SetTrackValue(track, kTrackProperty_LoopInfo, MusicTrackLoopInfo{4, 3}), 0);
  EXPECT_EQ(SetTrackValue(track, kTrackProperty_LoopInfo, MusicTrackLoopInfo{-1, 1}), -50);
  EXPECT_EQ(TrackValue<MusicTrackLoopInfo>(track, kTrackProperty_LoopInfo).numberOfLoops, 3);
  EXPECT_EQ(SetTrackValue(track, kTrackProperty_Offset, 1.5), 0);
  EXPECT_EQ(TrackValue<Float64>(track, kTrackProperty_Offset), 1.5);

  // A track is not shorter than its notes.
  for (const auto& [length, result] : {std::pair{2.0, 8.0}, {10.0, 10.0}}) {
    EXPECT_EQ(SetTrackValue(track, kTrackProperty_Length, length), 0);
    EXPECT_EQ(TrackValue<Float64>(track, kTrackProperty_Length), result);
  }
  EXPECT_EQ(TrackValue<SInt16>(music.Tempo(), kTrackProperty_TimeResolution), 480);
  SInt16 resolution;
  EXPECT_EQ(MusicTrackGetProperty(track, kTrackProperty_TimeResolution, &resolution, nullptr), -50);
  UInt32 size = 1;
  EXPECT_EQ(MusicTrackGetProperty(track, 7, nullptr, &size), -50);
  EXPECT_EQ(size, 0u);
}

TEST(TrackSettings, AutomationTakesOnlyParameters) {
  const Music music;
  const ParameterEvent parameter{1, 0, 0, 0.5};
  const MusicTrack notes = music.Notes({0});
  EXPECT_EQ(SetTrackValue<UInt32>(notes, kTrackProperty_AutomatedParameters, 1), kMusicError_TrackKind);
  const MusicTrack track = music.Notes({});
  EXPECT_EQ(SetTrackValue<UInt32>(track, kTrackProperty_AutomatedParameters, 1), 0);
  EXPECT_EQ(MusicTrackNewParameterEvent(track, 0, &parameter), 0);
  const MIDINoteMessage note{0, 60, 100, 0, 1};
  EXPECT_EQ(MusicTrackNewMIDINoteEvent(track, 0, &note), kMusicError_TrackKind);
}

/// Events before beat 0 stand behind all others.
TEST(EventIterator, FindsTheFirstEventAtZero) {
  const Music music;
  MusicEventIterator iterator;
  ASSERT_EQ(NewMusicEventIterator(music.Notes({1, 2, -1}), &iterator), 0);
  Float64 time = 0;
  EXPECT_EQ(MusicEventIteratorSeek(iterator, 0), 0);
  EXPECT_EQ(MusicEventIteratorGetEventInfo(iterator, &time, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(time, 1);
  EXPECT_EQ(DisposeMusicEventIterator(iterator), 0);
}

TEST(EventIterator, WalksAndEdits) {
  const Music music;
  const MusicTrack track = music.Notes({1, 2, 3});
  MusicEventIterator iterator;
  ASSERT_EQ(NewMusicEventIterator(track, &iterator), 0);
  const auto key = [&] {
    const void* note = nullptr;
    const OSStatus status = MusicEventIteratorGetEventInfo(iterator, nullptr, nullptr, &note, nullptr);
    return status == 0 ? int{static_cast<const MIDINoteMessage*>(note)->note} : int{status};
  };
  EXPECT_EQ(MusicEventIteratorPreviousEvent(iterator), kMusicError_StartOfTrack);
  EXPECT_EQ(MusicEventIteratorSetEventTime(iterator, 10), 0);
  EXPECT_EQ(key(), 61);  // came to the same place
  EXPECT_EQ(MusicEventIteratorSeek(iterator, 2.5), 0);
  EXPECT_EQ(key(), 62);
  EXPECT_EQ(MusicEventIteratorDeleteEvent(iterator), 0);
  EXPECT_EQ(key(), 60);
  UInt8 hasNext = 1;
  EXPECT_EQ(MusicEventIteratorHasNextEvent(iterator, &hasNext), 0);
  EXPECT_EQ(hasNext, 0);

  // Another record, another kind, and a kind that there is not.
  const MIDINoteMessage note{0, 50, 100, 0, 1};
  EXPECT_EQ(MusicEventIteratorSetEventInfo(iterator, kMusicEvent_MIDINote, &note), 0);
  EXPECT_EQ(key(), 50);
  EXPECT_EQ(MusicEventIteratorSetEventInfo(iterator, 11, &note), kMusicError_EventKind);
  EXPECT_EQ(MusicEventIteratorSetEventInfo(iterator, kMusicEvent_MIDINote, nullptr), -50);
  EXPECT_EQ(key(), 50);

  EXPECT_EQ(MusicEventIteratorNextEvent(iterator), 0);
  EXPECT_EQ(MusicEventIteratorNextEvent(iterator), kMusicError_EndOfTrack);
  EXPECT_EQ(key(), kMusicError_EndOfTrack);
  EXPECT_EQ(MusicEventIteratorPreviousEvent(iterator), 0);
  EXPECT_EQ(key(), 50);

  ASSERT_EQ(MusicSequenceDisposeTrack(music, track), 0);
  EXPECT_EQ(MusicEventIteratorNextEvent(iterator), -50);
  EXPECT_EQ(DisposeMusicEventIterator(iterator), 0);
}

/// Where others are played at the same time, the moved event comes between those that stood on its two sides.
TEST(EventIterator, MovesEventsToTheirPlaces) {
  struct Note {
    Float64 time;
    UInt8 key;
    bool operator==(const Note&) const = default;
  };
  const Music music;
  const MusicTrack track = music.Notes({5, 1, 3, 3, -1, 2, 4, 3, 1, 5});
  const auto notes = [&] {
    std::vector<Note> all;
    for (const Event& event : EventsOf(track)) all.push_back({event.time, event.As<MIDINoteMessage>().note});
    return all;
  };
  MusicEventIterator iterator;
  ASSERT_EQ(NewMusicEventIterator(track, &iterator), 0);
  for (size_t i = 0; i < 200; ++i) {
    std::vector<Note> expected = notes();
    const size_t place = i * 7 % expected.size();
    const Float64 time = static_cast<Float64>(i * 5 % 13) / 2;
    ASSERT_EQ(MusicEventIteratorSeek(iterator, 0), 0);
    for (size_t step = 0; step < place; ++step) ASSERT_EQ(MusicEventIteratorNextEvent(iterator), 0);
    ASSERT_EQ(MusicEventIteratorSetEventTime(iterator, time), 0);
    expected[place].time = time;
    std::ranges::stable_sort(expected, {}, &Note::time);
    ASSERT_EQ(notes(), expected) << "move " << i;
    const void* data = nullptr;
    ASSERT_EQ(MusicEventIteratorGetEventInfo(iterator, nullptr, nullptr, &data, nullptr), 0);
    ASSERT_EQ(static_cast<const MIDINoteMessage*>(data)->note, expected[place].key);  // the place stays
  }
  EXPECT_EQ(DisposeMusicEventIterator(iterator), 0);
}

}  // namespace
