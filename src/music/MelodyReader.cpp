#include "music/MelodyReader.h"

#include <algorithm>
#include <charconv>
#include <string_view>

namespace {

constexpr int kLoudest = 14;

class MelodyReader {
 public:
  MelodyReader(Sequence& sequence, ByteSpan text) : mSequence(sequence), mText(text, kMusicError_InvalidFile) {}

  void Read() {
    ReadHeader();
    mSequence.AddTempo(0, mTempo);
    SetVolume(mVolume);
    ReadPart(Part::kMelody);
  }
  /// Gives the sequence all that was read.
  void HandOver() {
    for (auto& track : mTracks) mSequence.Add(std::move(track));
  }

 private:
  enum class Part { kMelody, kRepeated };

  void ReadHeader();
  bool ReadPart(Part part);
  bool ReadRepeatedPart();
  void FinishRepeatedPart(Float64 start);
  bool ReadNote(UInt8 first);
  void ReadVolume();
  void SkipSwitch(size_t onLength);

  int ReadNumber(int mostDigits);
  bool SkipIf(UInt8 character);
  void SkipUpTo(size_t count) { mText.Skip(std::min(count, mText.Remaining())); }
  void SetVolume(int volume);
  void AddVolume(SequenceTrack& track, Float64 time, int volume);
  void NewTrack(Float64 start);

  Sequence& mSequence;
  ByteReader mText;
  std::vector<std::shared_ptr<SequenceTrack>> mTracks;
  SequenceTrack* mTrack = nullptr;  // gets the events
  Float64 mTrackStart = 0;          // its events count from there
  Float64 mTime = 0;                // beats from the start of the melody
  Float64 mTempo = TempoMap::kDefaultTempo;
  Float32 mStyle = 1;  // how much of a note's length sounds
  int mVolume = 7;
};

// Characters

/// Passes over as many digits as the value has, and over one character when there is no number.
int MelodyReader::ReadNumber(int mostDigits) {
  const ByteSpan rest = ByteReader(mText).Rest();
  const auto* text = reinterpret_cast<const char*>(rest.data());
  int value = 0;
  const auto [end, error] = std::from_chars(text, text + std::min<size_t>(mostDigits, rest.size()), value);
  mText.Skip(std::max<size_t>(end - text, 1));
  return error == std::errc() ? std::max(value, 0) : 0;
}

bool MelodyReader::SkipIf(UInt8 character) {
  if (mText.AtEnd() || ByteReader(mText).U8() != character) return false;
  mText.Skip(1);
  return true;
}

// Header

void MelodyReader::ReadHeader() {
  for (;;) {
    const size_t start = mText.Position();
    const ByteSpan word = mText.Bytes(7);
    const std::string_view text(reinterpret_cast<const char*>(word.data()), word.size());
    if (text == "MELODY:") break;
    if (text.starts_with("BEAT:")) {
      mText.Seek(start + 5);
      mTempo = ReadNumber(3);
      if (mTempo < 25 || mTempo > 900) Throw(kParameterError);
    } else if (text.starts_with("STYLE:")) {
      constexpr Float32 kStyles[] = {0.95f, 1.0f, 0.5f};  // natural, continuous, staccato
      const size_t style = mText.U8() - size_t{'0'};
      if (style >= std::size(kStyles)) Throw(kParameterError);
      mStyle = kStyles[style];
    } else if (text == "VOLUME:") {
      if (mText.U8() != 'V') Throw(kParameterError);
      mVolume = ReadNumber(3);
    } else {
      mText.Seek(start + 1);
    }
  }
  NewTrack(0);
}

void MelodyReader::NewTrack(Float64 start) {
  mTracks.push_back(std::make_shared<SequenceTrack>(mSequence));
  mTrack = mTracks.back().get();
  mTrackStart = start;
}

// Melody

/// False when the melody ends here.
bool MelodyReader::ReadPart(Part part) {
  while (!mText.AtEnd()) {
    const UInt8 character = mText.U8();
    const bool isBacklight = character == 'b' && SkipIf('a');
    if (isBacklight) {
      SkipSwitch(4);
    } else if (std::string_view("#&*abcdefgr").find(static_cast<char>(character)) != std::string_view::npos) {
      if (!ReadNote(character)) return false;
    } else if (character == 'V') {
      ReadVolume();
    } else if (character == 'l') {
      SkipSwitch(4);
    } else if (character == 'v') {
      SkipSwitch(5);
    } else if (part == Part::kRepeated) {
      if (character == '@') return true;
      if (character != '(') return false;
      SkipUpTo(1);
    } else if (character == '(') {
      if (!ReadRepeatedPart()) return false;
    } else if (character == '\r') {
      return false;
    } else {
      SkipUpTo(1);  // unknown, and what belongs to it
    }
  }
  return false;
}

bool MelodyReader::ReadRepeatedPart() {
  const Float64 start = mTime;
  NewTrack(start);
  if (!ReadPart(Part::kRepeated)) return false;
  FinishRepeatedPart(start);
  mTrack = mTracks.front().get();
  mTrackStart = 0;
  return true;
}

/// Reads how often the part is played, and whether it changes its volume each time.
void MelodyReader::FinishRepeatedPart(Float64 start) {
  const int count = ReadNumber(3) & 0xFF;
  const Float64 length = mTime - start;
  mTrack->SetOffset(start);
  mTrack->SetLength(start + count * length);
  mTrack->SetLoopInfo({length, count});
  mTrack->SetLoopEnd(length);

  int step = 0;
  UInt8 character = mText.U8();
  if (character == 'V') step = mText.U8() == '+' ? 1 : -1;
  while (character != ')') character = mText.U8();

  for (int i = 1; i < count; ++i) {
    mTime += length;
    const int volume = std::clamp(mVolume + step, 0, kLoudest);
    if (volume != mVolume) AddVolume(*mTracks.front(), start + i * length, volume);
    mVolume = volume;
  }
}

/// False for what is no note.
bool MelodyReader::ReadNote(UInt8 character) {
  int key = 72;
  if (character == '*') {
    const int octave = mText.U8() - '0';
    if (octave < 0 || octave > 8) return false;
    key = 24 + 12 * octave;
    character = mText.U8();
  }
  if (character == '#' || character == '&') {
    key += character == '#' ? 1 : -1;
    character = mText.U8();
  }
  constexpr int kSemitones[] = {9, 11, 0, 2, 4, 5, 7};  // from a to g
  const bool isRest = character == 'r';
  if (!isRest && (character < 'a' || character > 'g')) return false;
  if (!isRest) key += kSemitones[character - 'a'];

  const int length = mText.U8() - '0';
  if (length < 0 || length > 5) return false;
  const Float32 beats = 4.0f / static_cast<Float32>(1 << length);
  // Dots and the like do not count.
  if (!SkipIf('.') && !SkipIf(':')) SkipIf(';');

  if (!isRest && key < 128) {
    const MIDINoteMessage note{0, static_cast<UInt8>(key), 64, 0, beats * mStyle};
    mTrack->Add(MusicEvent(kMusicEvent_MIDINote, mTime - mTrackStart, &note));
  }
  mTime += beats;
  return true;
}

void MelodyReader::ReadVolume() { SetVolume(SkipIf('+') ? mVolume + 1 : SkipIf('-') ? mVolume - 1 : ReadNumber(3)); }

void MelodyReader::SetVolume(int volume) {
  mVolume = std::clamp(volume, 0, kLoudest);
  AddVolume(*mTrack, mTime - mTrackStart, mVolume);
}

void MelodyReader::AddVolume(SequenceTrack& track, Float64 time, int volume) {
  constexpr UInt8 kChannelVolume = 7;
  const MIDIChannelMessage message{0xB0, kChannelVolume, static_cast<UInt8>(9 * volume), 0};
  track.Add(MusicEvent(kMusicEvent_MIDIChannel, time, &message));
}

/// The rest of a word that ends in "on", or in "off", which is longer.
void MelodyReader::SkipSwitch(size_t onLength) {
  SkipUpTo(onLength);
  SkipIf('f');
}

}  // namespace

void ReadMelody(Sequence& sequence, ByteSpan text) {
  MelodyReader reader(sequence, text);
  const OSStatus status = CatchStatus(kMusicError_InvalidFile, kMusicError_InvalidFile, [&] {
    reader.Read();
    return kNoError;
  });
  reader.HandOver();
  ThrowIfError(status);
}
