// A million notes appended, saved and loaded, beside midicsv reading their file; and edits of one event after the
// other.

#include <benchmark/benchmark.h>

#include <string>

#include "Quillon/Quillon.h"
#include "Sonorix/MusicPlayer.h"
#include "platform/runtime/QLRef.h"
#include "support/Files.h"
#include "utility/Status.h"

namespace {

constexpr int kNotes = 1'000'000;
constexpr int kEdits = 20'000;

class Song {
 public:
  Song() { ThrowIfError(NewMusicSequence(&mSequence)); }
  ~Song() { DisposeMusicSequence(mSequence); }
  Song(const Song&) = delete;
  Song& operator=(const Song&) = delete;

  MusicTrack NewTrack() {
    MusicTrack track = nullptr;
    ThrowIfError(MusicSequenceNewTrack(mSequence, &track));
    return track;
  }
  MusicTrack TempoTrack() {
    MusicTrack track = nullptr;
    ThrowIfError(MusicSequenceGetTempoTrack(mSequence, &track));
    return track;
  }
  void Append() {
    MusicTrack track = NewTrack();
    for (int i = 0; i < kNotes; ++i) {
      const MIDINoteMessage note{0, static_cast<UInt8>(36 + i % 48), 100, 0, 0.25};
      ThrowIfError(MusicTrackNewMIDINoteEvent(track, i * 0.125, &note));
    }
  }
  void Load(const std::string& path) {
    ThrowIfError(MusicSequenceFileLoad(mSequence, URLOf(path), kMusicFile_MIDI, 0));
  }
  void Save(const std::string& path) const {
    ThrowIfError(MusicSequenceFileCreate(mSequence, URLOf(path), kMusicFile_MIDI, kMusicFileCreate_Replace, 0));
  }

 private:
  static QLRef URLOf(const std::string& path) { return QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false)); }

  MusicSequence mSequence = nullptr;
};

class SongFile {
 public:
  SongFile() {
    Song song;
    song.Append();
    song.Save(Path());
  }
  std::string Path() const { return mFolder / "song.mid"; }

 private:
  const TemporaryFolder mFolder;
};

void AppendNotes(benchmark::State& state) {
  for (auto _ : state) Song().Append();
}
BENCHMARK(AppendNotes)->Unit(benchmark::kMillisecond);

void LoadSong(benchmark::State& state) {
  const SongFile file;
  for (auto _ : state) Song().Load(file.Path());
}
BENCHMARK(LoadSong)->Unit(benchmark::kMillisecond);

void SaveSong(benchmark::State& state) {
  const SongFile file;
  Song song;
  song.Load(file.Path());
  for (auto _ : state) song.Save(file.Path());
}
BENCHMARK(SaveSong)->Unit(benchmark::kMillisecond);

/// To the next of the places where notes should be, one after the other.
void QuantiseNotes(benchmark::State& state) {
  Song song;
  MusicTrack track = song.NewTrack();
  for (int i = 0; i < kEdits; ++i) {
    const MIDINoteMessage note{0, 60, 100, 0, 0.25};
    ThrowIfError(MusicTrackNewMIDINoteEvent(track, i * 0.07, &note));
  }
  MusicEventIterator iterator = nullptr;
  ThrowIfError(NewMusicEventIterator(track, &iterator));
  Float64 delay = 0;
  for (auto _ : state) {
    MusicEventIteratorSeek(iterator, 0);
    delay = 0.1 - delay;
    for (int i = 0; i < kEdits; ++i, MusicEventIteratorNextEvent(iterator)) {
      ThrowIfError(MusicEventIteratorSetEventTime(iterator, i / 4 * 0.28 + delay));
    }
  }
  DisposeMusicEventIterator(iterator);
}
BENCHMARK(QuantiseNotes)->Unit(benchmark::kMillisecond);

void AddTempos(benchmark::State& state) {
  for (auto _ : state) {
    Song song;
    for (int i = 0; i < kEdits; ++i) ThrowIfError(MusicTrackNewExtendedTempoEvent(song.TempoTrack(), i, 60 + i % 100));
  }
}
BENCHMARK(AddTempos)->Unit(benchmark::kMillisecond);

void MidiCSV(benchmark::State& state) {
  const SongFile file;
  for (auto _ : state) RunTool("midicsv " + file.Path() + " /dev/null");
}
BENCHMARK(MidiCSV)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
