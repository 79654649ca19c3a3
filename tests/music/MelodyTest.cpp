#include "Music.h"
#include "music/PlaybackIterator.h"
#include "music/Sequence.h"
#include "support/Damage.h"

namespace {

OSStatus Load(const Music& music, const std::string& text) {
  return music.Load({reinterpret_cast<const UInt8*>(text.data()), text.size()}, kMusicFile_iMelody);
}

/// Notes as "key@beat+duration", volumes as "v63@beat".
std::string DescribeMelody(MusicTrack track) {
  std::string text;
  char item[64];
  for (const Event& event : EventsOf(track)) {
    if (event.kind == kMusicEvent_MIDINote) {
      const auto& note = event.As<MIDINoteMessage>();
      snprintf(item, sizeof item, "%d@%g+%g ", note.note, event.time, note.duration);
    } else {
      snprintf(item, sizeof item, "v%d@%g ", event.As<MIDIChannelMessage>().data2, event.time);
    }
    text += item;
  }
  return text;
}

TEST(Melody, BecomesNotes) {
  const struct {
    const char* text;
    const char* events;
  } cases[] = {
      {"MELODY:c2d2e2", "v63@0 72@0+1 74@1+1 76@2+1 "},
      {"BEGIN:IMELODY\r\nNAME:x\r\nBEAT:90\r\nSTYLE:S2\r\nMELODY:c2d2\r\nEND:IMELODY", "v63@0 72@0+0.5 74@1+0.5 "},
      {"MELODY:*3#f3r1&b2.c2\r", "v63@0 66@0+0.5 82@2.5+1 72@3.5+1 "},
      {"VOLUME:V20\r\nMELODY:V+V-c2V0V-", "v126@0 v126@0 v117@0 72@0+1 v0@1 v0@1 "},
      {"MELODY:ledonledoffvibeonvibeoffbackonbackoffb2", "v63@0 83@0+1 "},
      {"MELODY:xxc2h2", "v63@0 72@0+1 "},
      {"MELODY:c2c9d2", "v63@0 72@0+1 "},  // no such length
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    const Music music;
    EXPECT_EQ(Load(music, c.text), 0);
    ASSERT_EQ(music.CountTracks(), 1u);
    EXPECT_EQ(DescribeMelody(music.Track(0)), c.events);
  }
}

TEST(Melody, RepeatsItsParts) {
  const Music music;
  ASSERT_EQ(Load(music, "MELODY:c2(d2e2@3V+)f2"), 0);
  ASSERT_EQ(music.CountTracks(), 2u);
  EXPECT_EQ(DescribeMelody(music.Track(0)), "v63@0 72@0+1 v72@3 v81@5 77@7+1 ");
  const MusicTrack part = music.Track(1);
  EXPECT_EQ(DescribeMelody(part), "74@0+1 76@1+1 ");
  EXPECT_EQ(TrackValue<Float64>(part, kTrackProperty_Offset), 1);
  EXPECT_EQ(TrackValue<Float64>(part, kTrackProperty_Length), 7);
  EXPECT_EQ(TrackValue<MusicTrackLoopInfo>(part, kTrackProperty_LoopInfo).loopDuration, 2);
  EXPECT_EQ(TrackValue<MusicTrackLoopInfo>(part, kTrackProperty_LoopInfo).numberOfLoops, 3);

  Sequence& sequence = *Sequence::FromRef(music);
  sequence.StartPublishing();
  const TrackPicture& picture = *SequenceTrack::FromRef(part)->Picture();
  Times beats;
  PlaybackIterator iterator;
  for (iterator.Seek(picture, 0); const MusicEvent* event = iterator.Current(picture); iterator.Advance(picture)) {
    beats.push_back(iterator.BeatOf(picture, *event));
  }
  EXPECT_EQ(beats, (Times{1, 2, 3, 4, 5, 6}));
  sequence.StopPublishing();
}

TEST(Melody, RefusesBadHeaders) {
  for (const char* text : {"BEAT:24\r\nMELODY:c2", "BEAT:901\r\nMELODY:c2", "STYLE:S3\r\nMELODY:", "VOLUME:7\r\n"}) {
    const Music music;
    EXPECT_EQ(Load(music, text), -50) << text;
  }
  const Music music;
  EXPECT_EQ(Load(music, "BEAT:120"), kMusicError_InvalidFile);
}

TEST(Melody, SurvivesDamage) {
  const std::string text = "BEAT:90\r\nSTYLE:S1\r\nVOLUME:V9\r\nMELODY:*3#f3(V+c2ledon@3V-)r1b2.vibeoff(a1@0)\r\n";
  ForDamagedCopies({reinterpret_cast<const UInt8*>(text.data()), text.size()}, 2000, [](ByteSpan copy) {
    const Music music;
    music.Load(copy, kMusicFile_iMelody);
  });
}

}  // namespace
