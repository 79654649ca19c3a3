#include <algorithm>
#include <sstream>

#include "Music.h"
#include "support/Damage.h"
#include "support/Files.h"

namespace {

using testing::ElementsAre;

struct Chunk {
  const char* name;
  Bytes data;
};

Bytes File(UInt16 format, UInt16 tracks, SInt16 division, const std::vector<Chunk>& chunks) {
  Bytes file{'M', 'T', 'h', 'd', 0, 0, 0, 6};
  const auto add = [&](UInt32 value, int bytes) {
    while (bytes-- > 0) file.push_back(value >> 8 * bytes);
  };
  add(format, 2);
  add(tracks, 2);
  add(static_cast<UInt16>(division), 2);
  for (const Chunk& chunk : chunks) {
    file.insert(file.end(), chunk.name, chunk.name + 4);
    add(chunk.data.size(), 4);
    file.insert(file.end(), chunk.data.begin(), chunk.data.end());
  }
  return file;
}

Bytes File(const Bytes& track) { return File(1, 1, 96, {{"MTrk", track}}); }

/// One line an event, with ticks of 96 to the beat: "60:0-96" is a note, and other events are bytes.
std::string Describe(MusicTrack track) {
  std::ostringstream text;
  for (const Event& event : EventsOf(track)) {
    if (event.kind == kMusicEvent_MIDINote) {
      const auto& note = event.As<MIDINoteMessage>();
      text << int{note.note} << ':' << event.time * 96 << '-' << (event.time + note.duration) * 96 << ' ';
    } else {
      text << event.kind << ':' << event.time * 96;
      for (const UInt8 byte : event.data) text << ',' << int{byte};
      text << ' ';
    }
  }
  return text.str();
}

TEST(MidiFile, ReadsEvents) {
  const struct {
    const char* name;
    Bytes track;
    std::string events;
  } cases[] = {
      {"running status",
       {0, 0x90, 60, 100, 96, 60, 0, 0, 62, 100, 96, 0x80, 62, 5, 0, 0xFF, 0x2F, 0},
       "60:0-96 62:96-192 "},
      {"the last of two notes ends first",
       {0, 0x90, 60, 100, 10, 60, 90, 10, 60, 0, 10, 60, 0, 0, 0xFF, 0x2F, 0},
       "60:0-30 60:10-20 "},
      {"a note off at once is no end", {0, 0x90, 60, 100, 0, 60, 0, 10, 60, 0, 0, 0xFF, 0x2F, 0}, "60:0-10 "},
      {"running status goes on behind other events",
       {0, 0x90, 60, 100, 5, 0xFF, 1, 1, 'x', 5, 60, 0, 0, 0xFF, 0x2F, 0},
       "60:0-10 5:5,1,0,0,0,1,0,0,0,120 "},
      {"system exclusive",
       {0, 0xF0, 2, 1, 0xF7, 0, 0xF7, 1, 9, 0, 0xF0, 0, 1, 2, 0xF7, 0, 0xC1, 4, 0, 0xFF, 0x2F, 0},
       "8:0,3,0,0,0,240,1,247 8:0,1,0,0,0,9 7:0,193,4,0,0 "},
      {"a key that is struck again",
       {0, 0x90, 60, 100, 96, 60, 100, 0, 60, 0, 96, 60, 0, 0, 0xFF, 0x2F, 0},
       "60:0-96 60:96-192 "},
      {"a key that is struck again and again",
       {0, 0x90, 60, 100, 96, 60, 100, 0,  60, 0, 96, 60,   100,  0, 60,
        0, 96,   60, 100, 0,  60, 0,   96, 60, 0, 0,  0xFF, 0x2F, 0},
       "60:0-96 60:96-192 60:192-288 60:288-384 "},
      {"keys that nobody lets go of",
       {0, 0x90, 60, 100, 0, 61, 100, 96, 60, 100, 96, 0xFF, 0x2F, 0},
       "60:0-96 61:0-192 60:96-192 "},
      {"notes without a length",
       {0, 0x99, 60, 100, 0, 60, 0, 96, 60, 100, 0, 60, 0, 96, 0xFF, 0x2F, 0},
       "60:0-0 60:96-96 "},
      {"a long delta", {0x81, 0x40, 0x90, 60, 100, 1, 60, 0, 0, 0xFF, 0x2F, 0}, "60:192-193 "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Music music;
    EXPECT_EQ(music.Load(File(c.track)), 0);
    ASSERT_EQ(music.CountTracks(), 1u);
    EXPECT_EQ(Describe(music.Track(0)), c.events);
  }
}

const Bytes kNote{0, 0x90, 60, 100, 96, 60, 0, 0, 0xFF, 0x2F, 0};
const Bytes kTempos{0, 0xFF, 0x51, 3, 0x07, 0xA1, 0x20, 0, 0xFF, 0x51, 3, 0, 0, 0, 0, 0xFF, 0x2F, 0};

TEST(MidiFile, TellsWhatIsWrong) {
  Bytes longHeader = File(kNote);
  longHeader[7] = 7;
  const Chunk good{"MTrk", kNote};
  const struct {
    const char* name;
    Bytes file;
    OSStatus status;
    UInt32 tracks;
  } cases[] = {
      {"format 2", File(2, 1, 96, {good}), kMusicError_InvalidFileHeader, 0},
      {"no tracks", File(1, 0, 96, {good}), kMusicError_InvalidFileHeader, 0},
      {"frames", File(1, 1, -6360, {good}), kMusicError_InvalidFileHeader, 0},
      {"header length", longHeader, kMusicError_InvalidFileHeader, 0},
      {"nothing", {}, kMusicError_InvalidFile, 0},
      {"unknown chunks", File(1, 1, 96, {{"Xtra", {1, 2}}, good}), 0, 1},
      {"tempo track", File(1, 2, 96, {{"MTrk", kTempos}, good}), 0, 1},
      {"fewer tracks than told", File(1, 3, 96, {good}), kMusicError_InvalidFile, 1},
      {"a damaged track", File(1, 2, 96, {{"MTrk", {0, 60, 100, 0xFF, 0x2F, 0}}, good}), 0, 1},
      {"damaged to the end", File(1, 2, 96, {good, {"MTrk", {0, 60, 100}}}), kMusicError_InvalidFile, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Music music;
    EXPECT_EQ(music.Load(c.file), c.status);
    EXPECT_EQ(music.CountTracks(), c.tracks);
  }
  const Music music;
  EXPECT_EQ(music.Load(File(kNote), kMusicFile_MIDI, 2), -50);
  EXPECT_EQ(music.Load(File(1, 1, 96, {{"MTrk", kTempos}})), 0);
  EXPECT_EQ(EventsOf(music.Tempo()).size(), 1u);  // a tempo of 0 is none
}

/// What a peer sees in a file: the events of each track by their ticks. Those at one tick may change places.
std::vector<std::string> EventsSeenInside(const Bytes& file) {
  const TemporaryFolder folder;
  WriteWholeFile(folder / "song.mid", file);
  std::istringstream text(RunTool("midicsv " + folder / "song.mid"));
  std::vector<std::string> lines;
  for (std::string line; std::getline(text, line);) {
    // Tracks without events of their own go, so their numbers change.
    const std::string event = line.substr(line.find(',') + 1);
    if (event.find("_track") == std::string::npos && event.find("Header") == std::string::npos) lines.push_back(event);
  }
  std::ranges::sort(lines);
  return lines;
}

/// The length of an event says where the next one begins, whatever the event should have.
TEST(MidiFile, BelievesTheLengthsOfEvents) {
  const struct {
    const char* name;
    Bytes event;
    std::vector<Bytes> inTempoTrack;
  } cases[] = {
      {"a long tempo", {0x51, 4, 0x0F, 0x42, 0x40, 9}, {{0, 0, 0, 0, 0, 0, 0x4E, 0x40}}},
      {"a short tempo", {0x51, 2, 0x0F, 0x42}, {}},
      {"a short time signature", {0x58, 2, 3, 3}, {{0x58, 0, 0, 0, 4, 0, 0, 0, 3, 3, 24, 8}}},
      {"a time signature without its click", {0x58, 3, 3, 3, 12}, {{0x58, 0, 0, 0, 4, 0, 0, 0, 3, 3, 12, 8}}},
      {"a long time signature", {0x58, 6, 3, 3, 12, 8, 1, 2}, {{0x58, 0, 0, 0, 4, 0, 0, 0, 3, 3, 12, 8}}},
      {"no time signature", {0x58, 1, 3}, {}},
      {"an empty tempo", {0x51, 0}, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Bytes track{0, 0xFF};
    track.insert(track.end(), c.event.begin(), c.event.end());
    track.insert(track.end(), kNote.begin(), kNote.end());
    const Music music;
    EXPECT_EQ(music.Load(File(track)), 0);
    ASSERT_EQ(music.CountTracks(), 1u);
    EXPECT_EQ(Describe(music.Track(0)), "60:0-96 ");
    std::vector<Bytes> events;
    for (const Event& event : EventsOf(music.Tempo())) events.push_back(event.data);
    EXPECT_EQ(events, c.inTempoTrack);
  }
}

/// Chunks tell their lengths, and tracks their ends. Files are wrong about either.
TEST(MidiFile, FindsTheEndsOfTracks) {
  const Bytes endless(kNote.begin(), kNote.end() - 4);
  const Bytes half(kNote.begin(), kNote.end() - 2);
  const Bytes other{0, 0x90, 62, 100, 48, 62, 0, 0, 0xFF, 0x2F, 0};
  Bytes padded = kNote;
  padded.insert(padded.end(), {0, 0, 0});
  Bytes endsEarly = File(1, 2, 96, {{"MTrk", kNote}, {"MTrk", other}});
  endsEarly[14 + 7] = endsEarly[14 + 8 + kNote.size() + 7] = 0;
  Bytes endsLate = File(1, 2, 96, {{"MTrk", kNote}, {"MTrk", other}});
  endsLate[14 + 7] += 5;
  Bytes cut = File(1, 2, 96, {{"MTrk", kNote}, {"MTrk", other}});
  cut.pop_back();
  const struct {
    const char* name;
    Bytes file;
    std::vector<std::string> tracks;
    OSStatus status = 0;
  } cases[] = {
      {"no end events", File(1, 2, 96, {{"MTrk", endless}, {"MTrk", endless}}), {"60:0-96 ", "60:0-96 "}},
      {"half an end event", File(1, 2, 96, {{"MTrk", half}, {"MTrk", half}}), {"60:0-96 ", "60:0-96 "}},
      {"bytes behind the end event", File(1, 2, 96, {{"MTrk", padded}, {"MTrk", other}}), {"60:0-96 ", "62:0-48 "}},
      {"lengths of 0", endsEarly, {"60:0-96 ", "62:0-48 "}},
      {"a length into the next track", endsLate, {"60:0-96 ", "62:0-48 "}},
      {"a damaged track without an end event", File(1, 2, 96, {{"MTrk", {0, 60, 100}}, {"MTrk", other}}), {"62:0-48 "}},
      {"a file that ends inside a chunk", cut, {"60:0-96 "}, kMusicError_InvalidFile},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Music music;
    EXPECT_EQ(music.Load(c.file), c.status);
    std::vector<std::string> tracks;
    for (UInt32 i = 0; i < music.CountTracks(); ++i) tracks.push_back(Describe(music.Track(i)));
    EXPECT_EQ(tracks, c.tracks);
  }
}

/// A note that ends where it starts would otherwise sound on in other players.
TEST(MidiFile, SavesTheEndOfEveryNote) {
  const Music music;
  const MusicTrack track = music.Notes({});
  Music::AddNote(track, 0, 60, 0);
  Music::AddNote(track, 0, 61, 1);
  Music::AddNote(track, 1, 60, -1);
  const std::vector<std::string> events = EventsSeenInside(music.Save());
  const auto count = [&](const char* text) {
    return std::ranges::count_if(events, [&](const std::string& event) { return event.find(text) != event.npos; });
  };
  EXPECT_EQ(count("Note_on_c"), 3);
  EXPECT_EQ(count("Note_off_c"), 3);
  const Music copy;
  ASSERT_EQ(copy.Load(music.Save()), 0);
  EXPECT_EQ(Describe(copy.Track(0)), "60:0-0 61:0-96 60:96-96 ");
}

/// Also where it begins and ends between two ticks.
TEST(MidiFile, EndsANoteBeforeItsKeyIsStruckAgain) {
  const Music music;
  const MusicTrack track = music.Notes({});
  for (int i = 0; i < 100; ++i) Music::AddNote(track, i * 7 / 960., 60, 7 / 960.f);
  std::vector<int> starts, ends;
  for (const std::string& event : EventsSeenInside(music.Save())) {
    if (event.find("Note_on_c") != event.npos) starts.push_back(std::stoi(event));
    if (event.find("Note_off_c") != event.npos) ends.push_back(std::stoi(event));
  }
  std::ranges::sort(starts);
  std::ranges::sort(ends);
  ASSERT_EQ(starts.size(), 100u);
  ASSERT_EQ(ends.size(), 100u);
  for (size_t i = 1; i < 100; ++i) EXPECT_LE(ends[i - 1], starts[i]);
}

TEST(MidiFile, SplitsChannels) {
  const Bytes track{0, 0x99, 60, 100, 0, 0x90, 61, 100, 96, 61, 0, 0, 0xFF, 3, 1, 'T', 96, 0xFF, 0x2F, 0};
  const Music music;
  EXPECT_EQ(music.Load(File(0, 1, 96, {{"MTrk", track}}), kMusicFile_MIDI, kMusicFileLoad_ChannelsToTracks), 0);
  ASSERT_EQ(music.CountTracks(), 3u);
  EXPECT_THAT(KeysOf(music.Track(0)), ElementsAre(61));
  EXPECT_THAT(KeysOf(music.Track(1)), ElementsAre(60));
  EXPECT_EQ(EventsOf(music.Track(2)).front().kind, UInt32{kMusicEvent_Meta});
  for (UInt32 i = 0; i < 3; ++i) EXPECT_EQ(TrackValue<Float64>(music.Track(i), kTrackProperty_Length), 2);
}

TEST(MidiFile, WritesAnEmptySequence) {
  const Bytes expected{'M',  'T', 'h', 'd',  0,    0, 0, 6,    0,    1,    0,    1,    1, 0xE0,
                       'M',  'T', 'r', 'k',  0,    0, 0, 0x13, 0,    0xFF, 0x58, 4,    4, 2,
                       0x18, 8,   0,   0xFF, 0x51, 3, 7, 0xA1, 0x20, 0,    0xFF, 0x2F, 0};
  EXPECT_EQ(Music().Save(), expected);
}

TEST(MidiFile, IsTheSameWhenSavedAgain) {
  const TemporaryFolder folder;
  const std::string script = R"(
import mido, random, sys
random.seed(int(sys.argv[2]))
kind = random.randrange(2)
song = mido.MidiFile(type=kind, ticks_per_beat=random.choice([24, 96, 480, 960]))
for number in range(1 if kind == 0 else random.randint(1, 5)):
  track = mido.MidiTrack()
  song.tracks.append(track)
  open = []
  for i in range(300):
    time = random.choice([0, 0, 1, 7, 100, 3000])
    what = random.randrange(8)
    channel = random.randrange(16)
    if what < 3:
      key = (channel, random.randrange(128))
      if key in open: continue
      open.append(key)
      track.append(mido.Message('note_on', channel=key[0], note=key[1], velocity=random.randint(1, 127), time=time))
    elif what < 5 and open:
      key = open.pop(random.randrange(len(open)))
      track.append(mido.Message('note_off', channel=key[0], note=key[1], velocity=random.randrange(128), time=time + 1))
    elif what == 5:
      track.append(mido.Message('control_change', channel=channel, control=random.randrange(120), value=5, time=time))
    elif what == 6:
      data = [random.randrange(128) for _ in range(random.randint(1, 200))]
      track.append(mido.Message('sysex', data=data, time=time))
    elif number == 0:
      track.append(mido.MetaMessage('set_tempo', tempo=random.randrange(1, 1 << 24), time=time))
    else:
      track.append(mido.MetaMessage('text', text='la', time=time))
  for key in open:
    track.append(mido.Message('note_off', channel=key[0], note=key[1], velocity=64, time=1))
song.save(sys.argv[1])
)";
  WriteWholeFile(folder / "make.py", {reinterpret_cast<const UInt8*>(script.data()), script.size()});
  for (int seed = 0; seed < 10; ++seed) {
    SCOPED_TRACE(seed);
    RunTool("/usr/bin/python3 " + folder / "make.py" + " " + folder / "song.mid" + " " + std::to_string(seed));
    const Bytes original = ReadWholeFile(folder / "song.mid");
    const Music music;
    ASSERT_EQ(music.Load(original), 0);
    EXPECT_EQ(EventsSeenInside(music.Save()), EventsSeenInside(original));
  }
}

TEST(MidiFile, DoesNotDrift) {
  const Music music;
  const MusicTrack track = music.Notes({});
  for (int i = 1; i <= 700; ++i) Music::AddNote(track, i / 7.0, 60, 1 / 14.0f);
  const Music copy;
  ASSERT_EQ(copy.Load(music.Save()), 0);
  const Times times = TimesOf(copy.Track(0));
  ASSERT_EQ(times.size(), 700u);
  EXPECT_EQ(times.back() * 480, 48000);
}

TEST(MidiFile, KeepsGapsOfDays) {
  const Music music;
  const MusicTrack track = music.Notes({1, 1e6, 1e6 + 1});
  const Music copy;
  ASSERT_EQ(copy.Load(music.Save()), 0);
  EXPECT_EQ(KeysOf(copy.Track(0)), KeysOf(track));
  EXPECT_EQ(TimesOf(copy.Track(0)).back(), 1e6 + 1);
}

/// What applications put into events may not break the file.
TEST(MidiFile, LeavesOutWhatWouldDamageIt) {
  const Music music;
  const MusicTrack track = music.Notes({0});
  const MIDINoteMessage wild{0x13, 0xFF, 0xFF, 0xFF, 1};
  EXPECT_EQ(MusicTrackNewMIDINoteEvent(track, 1, &wild), 0);
  const MIDIMetaEvent endOfTrack{0x2F, {}, 0, {}};
  EXPECT_EQ(MusicTrackNewMetaEvent(track, 1, &endOfTrack), 0);
  struct RawData {
    UInt32 length;
    UInt8 data[4];
  };
  for (const RawData& raw : {RawData{0, {}}, RawData{1, {0xFF}}, RawData{1, {0xF0}}, RawData{2, {0xF7, 0x7F}}}) {
    EXPECT_EQ(MusicTrackNewMIDIRawDataEvent(track, 1, reinterpret_cast<const MIDIRawData*>(&raw)), 0);
  }
  Music::AddNote(track, 3, 62);
  const struct {
    UInt8 type, reserved[3];
    UInt32 length;
    UInt8 data[2];
  } shortSignature{0x58, {}, 2, {3, 2}};
  EXPECT_EQ(MusicTrackNewMetaEvent(music.Tempo(), 0, reinterpret_cast<const MIDIMetaEvent*>(&shortSignature)), 0);
  const Music copy;
  ASSERT_EQ(copy.Load(music.Save()), 0);
  EXPECT_EQ(EventsOf(copy.Tempo()).at(0).data, (Bytes{0x58, 0, 0, 0, 4, 0, 0, 0, 3, 2, 24, 8}));
  EXPECT_THAT(KeysOf(copy.Track(0)), ElementsAre(60, 127, 62));
  EXPECT_EQ(TimesOf(copy.Track(0)), (Times{0, 1, 1, 3}));  // and the escaped bytes
}

TEST(MidiFile, SurvivesDamage) {
  const Bytes track{0, 0x90, 60,   100,  10, 0xFF, 3, 1,  'T', 5,  0xF0, 2, 1, 0xF7, 0, 0xFF, 0x51, 3,    7, 1,
                    1, 0,    0xFF, 0x58, 4,  4,    2, 24, 8,   60, 60,   0, 0, 0xC1, 4, 0,    0xFF, 0x2F, 0};
  const Bytes file = File(1, 2, 96, {{"MTrk", track}, {"MTrk", kNote}});
  ForDamagedCopies(file, 4000, [](ByteSpan copy) {
    for (const UInt32 flags : {0, 1}) {
      const Music music;
      music.Load(copy, kMusicFile_MIDI, flags);
      MusicSequenceGetTrackCount(music, nullptr);
      QLDataRef saved = nullptr;
      MusicSequenceFileCreateData(music, kMusicFile_MIDI, 0, 480, &saved);
      QLRelease(saved);
    }
  });
}

}  // namespace
