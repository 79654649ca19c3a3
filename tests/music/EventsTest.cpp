#include <cmath>

#include "Music.h"
#include "music/MusicEvent.h"
#include "support/Files.h"

namespace {

/// Records of any length, in the order of their fields.
template <class... Fields>
Bytes RecordOf(Fields... fields) {
  Bytes bytes;
  const auto add = [&](const auto& field) {
    const auto* start = reinterpret_cast<const UInt8*>(&field);
    bytes.insert(bytes.end(), start, start + sizeof field);
  };
  (add(fields), ...);
  return bytes;
}

TEST(MusicEvents, KeepTheirWholeRecords) {
  const struct {
    UInt32 kind;
    Bytes record;
    const char* text;
  } cases[] = {
      {kMusicEvent_ExtendedNote, RecordOf(1u, 2u, 1.5f, 2u, 60.5f, 90.0f),
       "\t2.000: ExNote: ID=1, Group=2, Dur=1.500,pitch = 60.500, velocity = 90.000\n"},
      {kMusicEvent_ExtendedNote, RecordOf(1u, 2u, 1.5f, 3u, 60.5f, 90.0f, 7u, 0.5f),
       "\t2.000: ExNote: ID=1, Group=2, Dur=1.500,pitch = 60.500, velocity = 90.000\n"
       "\t\tcontrolID = 7, value = 0.500\n"},
      {kMusicEvent_ExtendedTempo, RecordOf(90.0), "\t2.000: Tempo:90.000\n"},
      {kMusicEvent_User, RecordOf(0u), "\t2.000: UserEvent, length = 0\n"},
      {kMusicEvent_Meta, RecordOf(0x58u, 4u, 0x08180206u), "\t2.000: Time Sig:6/4, 24 clks/qtr, 8 32nds/clk\n"},
      // Too short to be what it says.
      {kMusicEvent_Meta, RecordOf(0x58u, 0u), "\t2.000: MetaEvent:58\n"},
      {kMusicEvent_MIDINote, RecordOf(0x00643C01u, 0.5f), "\t2.000: Note:Ch:1 60 100 (0.500)\n"},
      {kMusicEvent_MIDIChannel, RecordOf(0x000507B2u), "\t2.000: Ctrl:Chan:2 7 5\n"},
      {kMusicEvent_MIDIRawData, RecordOf(0u), "\t2.000: Sys-Ex:00\n"},
      {kMusicEvent_MIDIRawData, RecordOf(2u, UInt8{0xF0}, UInt8{0x41}),
       "\t2.000: Sys-Ex:F0\n\t     0:  41                                                A\n"},
      {kMusicEvent_Parameter, RecordOf(1u, 2u, 3u, 0.5f),
       "\t2.000: ParameterEvent:paramID=1, scope=2, element=3, value=0.500000\n"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    auto event = std::make_unique<MusicEvent>(c.kind, 2, c.record.data());
    const MusicEvent copy = *event;
    event.reset();
    ASSERT_EQ(copy.DataSize(), c.record.size());
    EXPECT_EQ(std::memcmp(copy.Data(), c.record.data(), c.record.size()), 0);

    char* text = nullptr;
    size_t size = 0;
    FILE* file = open_memstream(&text, &size);
    copy.Print(file);
    fclose(file);
    EXPECT_STREQ(text, c.text);
    free(text);
  }
}

TEST(MusicEvents, RefuseWhatCannotBe) {
  const Music music;
  const MusicTrack track = music.Notes({});
  const MIDINoteMessage note{0, 60, 100, 0, 1};
  EXPECT_EQ(MusicTrackNewMIDINoteEvent(track, std::nan(""), &note), -50);
  const MIDINoteMessage timeless{0, 60, 100, 0, std::nanf("")};
  EXPECT_EQ(MusicTrackNewMIDINoteEvent(track, 0, &timeless), -50);
  // The size of the whole record would not fit its 32 bits.
  const MIDIRawData endless{0xFFFFFFFE, {1}};
  EXPECT_EQ(MusicTrackNewMIDIRawDataEvent(track, 0, &endless), -50);
  ExtendedNoteOnEvent crowded{};
  crowded.extendedParams.argumentCount = 0x20000002;
  EXPECT_EQ(MusicTrackNewExtendedNoteEvent(track, 0, &crowded), -50);
  for (const Float64 tempo : {0.0, -120.0, std::nan(""), HUGE_VAL}) {
    EXPECT_EQ(MusicTrackNewExtendedTempoEvent(music.Tempo(), 0, tempo), -50);
  }
  const MIDIMetaEvent shortTempo{0x51, {}, 1, {7}};
  EXPECT_EQ(MusicTrackNewMetaEvent(music.Tempo(), 0, &shortTempo), -50);
  const AUPresetEvent noPreset{0, 0, nullptr};
  EXPECT_EQ(MusicTrackNewAUPresetEvent(track, 0, &noPreset), -50);
  EXPECT_TRUE(EventsOf(track).empty());
  EXPECT_TRUE(EventsOf(music.Tempo()).empty());
}

TEST(MusicEvents, TemposAndSignaturesBelongOnTheTempoTrack) {
  const Music music;
  const MusicTrack track = music.Notes({});
  struct RawData {
    UInt32 length;
    UInt8 data[8];
  };
  const RawData tempo{6, {0xFF, 0x51, 3, 0x07, 0xA1, 0x20}};
  const auto* rawTempo = reinterpret_cast<const MIDIRawData*>(&tempo);
  EXPECT_EQ(MusicTrackNewMIDIRawDataEvent(track, 0, rawTempo), kMusicError_TrackKind);
  EXPECT_EQ(MusicTrackNewMIDIRawDataEvent(music.Tempo(), 0, rawTempo), 0);
  const RawData shortTempo{5, {0xFF, 0x51, 3, 0x07, 0xA1}};
  EXPECT_EQ(MusicTrackNewMIDIRawDataEvent(music.Tempo(), 0, reinterpret_cast<const MIDIRawData*>(&shortTempo)), -50);
  const auto events = EventsOf(music.Tempo());
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].kind, UInt32{kMusicEvent_ExtendedTempo});
  EXPECT_EQ(events[0].As<Float64>(), 120);

  const MIDIMetaEvent title{0x03, {}, 1, {'T'}};
  EXPECT_EQ(MusicTrackNewMetaEvent(track, 0, &title), 0);
  const MIDIMetaEvent signature{0x58, {}, 0, {}};
  EXPECT_EQ(MusicTrackNewMetaEvent(track, 0, &signature), kMusicError_TrackKind);
}

}  // namespace
