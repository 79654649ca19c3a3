#include "Music.h"
#include "music/Sequence.h"
#include "support/Files.h"
#include "utility/Status.h"

namespace {

/// Has a sequence, and notes what it is told.
struct Holder final : SequenceHolder {
  explicit Holder(MusicSequence ref) : sequence(*Sequence::FromRef(ref)) { sequence.Attach(*this); }
  ~Holder() { sequence.Detach(*this); }

  bool IsPlaying() const override { return isPlaying; }
  void Unprepare() override { ++unprepared; }
  void TrackIsHeard(SequenceTrack& track, bool isHeard) override { heard.emplace_back(track.GetRef(), isHeard); }

  Sequence& sequence;
  bool isPlaying = false;
  int unprepared = 0;
  std::vector<std::pair<MusicTrack, bool>> heard;
};

TEST(Sequence, SoloSilencesTheOthers) {
  const Music music;
  MusicTrack tracks[3];
  for (MusicTrack& track : tracks) track = music.Notes({});
  Holder player(music);
  const auto solo = [&](int track, bool isOn) {
    player.heard.clear();
    EXPECT_EQ(SetTrackValue<UInt8>(tracks[track], kTrackProperty_Solo, isOn), 0);
    return player.heard;
  };
  using testing::ElementsAre;
  using testing::IsEmpty;
  using testing::Pair;
  EXPECT_THAT(solo(0, true), ElementsAre(Pair(tracks[1], false), Pair(tracks[2], false)));
  EXPECT_THAT(solo(1, true), ElementsAre(Pair(tracks[1], true)));
  EXPECT_THAT(solo(0, false), ElementsAre(Pair(tracks[0], false)));
  EXPECT_EQ(SetTrackValue<UInt8>(tracks[2], kTrackProperty_Mute, 1), 0);
  EXPECT_THAT(solo(1, false), ElementsAre(Pair(tracks[0], true)));
}

TEST(Sequence, RefusesChangesWhileItIsPlayed) {
  const Music music;
  const MusicTrack track = music.Notes({0});
  {
    Holder player(music);
    Holder idle(music);
    EXPECT_EQ(DisposeMusicSequence(music), kMusicError_SequenceInUse);
    player.isPlaying = true;
    EXPECT_EQ(MusicTrackSetDestNode(track, 1), kMusicError_Playing);
    EXPECT_EQ(MusicSequenceSetMIDIEndpoint(music, nullptr), kMusicError_Playing);
    EXPECT_EQ(MusicSequenceSetAUGraph(music, nullptr), kMusicError_Playing);
    EXPECT_EQ(MusicSequenceDisposeTrack(music, track), kMusicError_Playing);
    EXPECT_EQ(idle.unprepared, 0);

    // A player that has only prepared itself has to forget the old state.
    player.isPlaying = false;
    EXPECT_EQ(MusicTrackSetDestNode(track, 1), 0);
    EXPECT_EQ(player.unprepared, 1);
    EXPECT_EQ(MusicSequenceDisposeTrack(music, track), 0);
    EXPECT_EQ(idle.unprepared, 2);
  }
  EXPECT_EQ(MusicSequenceDisposeTrack(music, track), -50);
}

TEST(Sequence, PointsTracksAtTheInstrumentOfItsGraph) {
  const Music music;
  const MusicTrack track = music.Notes({});
  AUGraph graph;
  ASSERT_EQ(NewAUGraph(&graph), 0);
  AUNode node = 0;
  AUNode instrument = 0;
  for (const OSType type : {kComponentType_OutputUnit, kComponentType_MusicDevice, kComponentType_MusicDevice}) {
    const AudioComponentDescription description{type, FourCC("test"), kComponentManufacturer_Quorvel};
    ASSERT_EQ(AUGraphAddNode(graph, &description, &node), 0);
    if (type == kComponentType_MusicDevice && instrument == 0) instrument = node;
  }
  EXPECT_EQ(MusicSequenceSetAUGraph(music, graph), 0);
  EXPECT_EQ(MusicTrackGetDestNode(track, &node), 0);
  EXPECT_EQ(node, instrument);
  AUGraph held = nullptr;
  EXPECT_EQ(MusicSequenceGetAUGraph(music, &held), 0);
  EXPECT_EQ(held, graph);
  EXPECT_NE(DisposeAUGraph(graph), 0);  // the sequence has it

  MIDIEndpointRef endpoint = reinterpret_cast<MIDIEndpointRef>(7);
  EXPECT_EQ(MusicTrackSetDestMIDIEndpoint(track, endpoint), 0);
  EXPECT_EQ(MusicTrackGetDestNode(track, &node), kMusicError_TrackKind);
  EXPECT_EQ(MusicTrackGetDestMIDIEndpoint(track, &endpoint), 0);

  EXPECT_EQ(MusicSequenceSetAUGraph(music, nullptr), 0);
  EXPECT_EQ(DisposeAUGraph(graph), 0);
  EXPECT_EQ(MusicSequenceSetAUGraph(music, graph), -50);
}

TEST(Sequence, TellsAboutItself) {
  const auto info = [](const Music& music, const char* key) {
    const QLRef dictionary = QLRef::Adopt(MusicSequenceGetInfoDictionary(music));
    const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8(key));
    const void* value = QLDictionaryGetValue(dictionary, name);
    char text[32] = "";
    Float64 number;
    if (QLNumberGetValue(QLAs<QLNumberRef>(value), kQLNumber_Float64, &number)) return std::to_string(int(number));
    QLStringGetCString(QLAs<QLStringRef>(value), text, sizeof text, kQLEncoding_UTF8);
    return std::string(text);
  };
  const Music music;
  EXPECT_EQ(info(music, "tempo"), "120");
  EXPECT_EQ(info(music, "time signature"), "");

  const MusicTrack track = music.Notes({});
  const auto meta = [&](UInt8 type, const std::string& data) {
    struct {
      MIDIMetaEvent event;
      UInt8 rest[16];
    } record{{type, {}, static_cast<UInt32>(data.size()), {}}, {}};
    std::memcpy(reinterpret_cast<UInt8*>(&record) + offsetof(MIDIMetaEvent, data), data.data(), data.size());
    EXPECT_EQ(MusicTrackNewMetaEvent(track, 0, &record.event), 0);
  };
  meta(0x59, "\x07");                    // too short
  meta(0x59, std::string("\x08\0", 2));  // too many sharps
  meta(0x59, "\xF9\x01");
  meta(0x03, "No\xEBl");  // no UTF-8
  meta(0x05, "la\r");
  meta(0x05, "lo");
  EXPECT_EQ(MusicTrackNewExtendedTempoEvent(music.Tempo(), 0, 90), 0);
  EXPECT_EQ(info(music, "tempo"), "90");
  EXPECT_EQ(info(music, "time signature"), "4/4");
  EXPECT_EQ(info(music, "key signature"), "Abm");
  EXPECT_EQ(info(music, "title"), "Noël");
  EXPECT_EQ(info(music, "lyrics"), "lalo");
}

TEST(Sequence, TakesOneTempoWhenItsTimesAreNoBeats) {
  const Music music;
  EXPECT_EQ(MusicSequenceSetSequenceType(music, kSequenceType_Seconds), 0);
  EXPECT_EQ(MusicTrackNewExtendedTempoEvent(music.Tempo(), 0, 60), 0);
  EXPECT_EQ(MusicTrackNewExtendedTempoEvent(music.Tempo(), 1, 60), kMusicError_SequenceType);
  EXPECT_EQ(MusicSequenceSetSequenceType(music, kSequenceType_Samples), kMusicError_SequenceType);
  EXPECT_EQ(MusicSequenceSetSequenceType(music, kSequenceType_Beats), 0);
}

TEST(Sequence, ReplacesAFileOnlyByAFinishedOne) {
  const TemporaryFolder folder;
  const std::string path = folder / "song.mid";
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false));
  const Music music;
  music.Notes({0, 1});
  const auto save = [&](UInt32 flags, SInt16 resolution) {
    return MusicSequenceFileCreate(music, url, kMusicFile_MIDI, flags, resolution);
  };
  EXPECT_EQ(save(0, 0), 0);
  const Bytes first = ReadWholeFile(path);
  EXPECT_EQ(first, music.Save());
  EXPECT_EQ(save(0, 96), kMusicError_FileExists);
  EXPECT_EQ(save(kMusicFileCreate_Replace, -6360), kMusicError_SequenceType);
  EXPECT_EQ(ReadWholeFile(path), first);
  EXPECT_EQ(save(kMusicFileCreate_Replace, 96), 0);
  EXPECT_EQ(ReadWholeFile(path)[13], 96);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 1);

  EXPECT_EQ(MusicSequenceFileCreate(music, url, kMusicFile_iMelody, 0, 0), kGenericError_Unimplemented);
  EXPECT_EQ(MusicSequenceFileLoad(music, url, kMusicFile_MIDI, 0), 0);
  EXPECT_EQ(music.CountTracks(), 2u);
  const QLRef missing = QLRef::Adopt(QLURLCreateWithFilePath((folder / "none").c_str(), false));
  EXPECT_EQ(MusicSequenceFileLoad(music, missing, kMusicFile_MIDI, 0), kMusicError_FileAccess);
}

}  // namespace
