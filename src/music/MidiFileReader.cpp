#include "music/MidiFileReader.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

namespace {

constexpr size_t kChannels = 16;
constexpr size_t kKeys = 128;

/// A length or a duration in as many bytes as it needs.
UInt32 ReadVariable(ByteReader& file) {
  UInt32 value = 0;
  UInt8 byte;
  do {
    byte = file.U8();
    value = value << 7 | (byte & 0x7F);
  } while (byte & 0x80);
  return value;
}

/// What a file holds for the tempo track.
struct TempoEvents {
  void AddTempo(Float64 time, Float64 beatsPerMinute) {
    if (!IsTempo(beatsPerMinute)) return;
    if (takesOneTempo && std::exchange(hasTempo, true)) Throw(kMusicError_SequenceType);
    events.emplace_back(kMusicEvent_ExtendedTempo, time, &beatsPerMinute);
  }

  bool takesOneTempo;
  bool hasTempo;
  MusicEventList events = {};
};

/// The events of one track of a file.
class TrackReader {
 public:
  TrackReader(ByteReader& file, Float64 ticksPerBeat, MusicEventList& events, TempoEvents& tempoEvents)
      : mFile(file), mTicksPerBeat(ticksPerBeat), mEvents(events), mTempoEvents(tempoEvents) {}

  /// Reads to the end-of-track event or, where that may be missing, to the end of the bytes. False for a damaged track,
  /// from which the file goes on somewhere.
  bool Read(bool mayLackEnd);
  /// When the track ends.
  Float64 End() const { return mTime; }

 private:
  /// A note that no message has ended yet.
  struct OpenNote {
    /// What came at the note's own time.
    enum NoteOff { kNone, kOwn, kOfEarlierNote };

    size_t event;
    Float64 struckAgain = std::numeric_limits<Float64>::infinity();  // when the same key was
    NoteOff noteOff = kNone;
  };

  bool ReadEvents(bool mayLackEnd);
  bool ReadEvent(UInt8 status);
  void ReadChannelMessage(UInt8 status, UInt8 data1);
  bool ReadMeta();
  bool ReadSystemExclusive(UInt8 status);
  void StartNote(UInt8 channel, UInt8 key, UInt8 velocity);
  void EndNote(UInt8 channel, UInt8 key, UInt8 releaseVelocity);
  bool SetEnd(size_t event, Float64 end, UInt8 releaseVelocity);
  void EndOpenNotes();
  UInt8 ReadData() { return mFile.U8() & 0x7F; }

  ByteReader& mFile;
  const Float64 mTicksPerBeat;
  MusicEventList& mEvents;
  TempoEvents& mTempoEvents;
  Float64 mTime = 0;  // beats
  UInt8 mRunningStatus = 0;
  bool mIsAtEnd = false;
  std::array<std::vector<OpenNote>, kChannels * kKeys> mOpenNotes;  // by channel and key, the last one at the end
};

bool TrackReader::Read(bool mayLackEnd) {
  try {
    if (!ReadEvents(mayLackEnd)) return false;
  } catch (OSStatus status) {
    if (!mayLackEnd || status != kMusicError_InvalidFile) throw;  // otherwise only the last event is cut off
  }
  EndOpenNotes();
  return true;
}

bool TrackReader::ReadEvents(bool mayLackEnd) {
  Float64 ticks = 0;
  while (!mIsAtEnd && !(mayLackEnd && mFile.AtEnd())) {
    ticks += ReadVariable(mFile);
    mTime = ticks / mTicksPerBeat;
    if (!ReadEvent(mFile.U8())) return false;
  }
  return true;
}

bool TrackReader::ReadEvent(UInt8 status) {
  if (status < 0x80) {
    if (mRunningStatus == 0) return false;
    ReadChannelMessage(mRunningStatus, status);
    return true;
  }
  if (status == 0xFF) return ReadMeta();
  if (status == 0xF0 || status == 0xF7) return ReadSystemExclusive(status);
  const UInt8 data1 = ReadData();
  if (status >= 0xF0) return true;  // of no meaning in a file
  mRunningStatus = status;
  ReadChannelMessage(status, data1);
  return true;
}

void TrackReader::ReadChannelMessage(UInt8 status, UInt8 data1) {
  const UInt8 type = status & 0xF0;
  const UInt8 channel = status & 0x0F;
  if (type == 0x80) {
    EndNote(channel, data1, ReadData());
  } else if (type == 0x90) {
    const UInt8 velocity = mFile.U8();
    velocity == 0 ? EndNote(channel, data1, 0) : StartNote(channel, data1, velocity & 0x7F);
  } else {
    const bool isShort = type == 0xC0 || type == 0xD0;
    const MIDIChannelMessage message{status, data1, isShort ? UInt8{0} : ReadData(), 0};
    mEvents.emplace_back(kMusicEvent_MIDIChannel, mTime, &message);
  }
}

void TrackReader::StartNote(UInt8 channel, UInt8 key, UInt8 velocity) {
  const MIDINoteMessage note{channel, key, velocity, 0, 0};
  std::vector<OpenNote>& open = mOpenNotes[channel * kKeys + key];
  if (!open.empty()) open.back().struckAgain = std::min(open.back().struckAgain, mTime);
  open.push_back({mEvents.size()});
  mEvents.emplace_back(kMusicEvent_MIDINote, mTime, &note);
}

void TrackReader::EndNote(UInt8 channel, UInt8 key, UInt8 releaseVelocity) {
  std::vector<OpenNote>& open = mOpenNotes[channel * kKeys + key];
  if (open.empty()) return;
  OpenNote& note = open.back();
  if (SetEnd(note.event, mTime, releaseVelocity)) return open.pop_back();
  // A later message ends it. This one may be for the note before, which ends where the key was struck again.
  OpenNote* const earlier = open.size() > 1 ? &note - 1 : nullptr;
  if (note.noteOff == OpenNote::kNone && earlier && earlier->noteOff != OpenNote::kOwn) {
    note.noteOff = OpenNote::kOfEarlierNote;
    earlier->noteOff = OpenNote::kNone;
  } else {
    note.noteOff = OpenNote::kOwn;
  }
}

/// False when the note has not lasted.
bool TrackReader::SetEnd(size_t event, Float64 end, UInt8 releaseVelocity) {
  const Float64 start = mEvents[event].Time();
  auto note = mEvents[event].As<MIDINoteMessage>();
  note.duration = static_cast<Float32>(end - start);
  if (!(note.duration > 0)) return false;
  note.releaseVelocity = releaseVelocity;
  mEvents[event] = MusicEvent(kMusicEvent_MIDINote, start, &note);
  return true;
}

void TrackReader::EndOpenNotes() {
  for (const std::vector<OpenNote>& open : mOpenNotes) {
    for (const OpenNote& note : open) {
      if (note.noteOff == OpenNote::kNone) SetEnd(note.event, std::min(note.struckAgain, mTime), 0);
    }
  }
}

bool TrackReader::ReadMeta() {
  const UInt8 type = mFile.U8();
  const UInt32 length = ReadVariable(mFile);
  if (length > mFile.Remaining()) return false;
  if (type == kMeta_EndOfTrack) {
    mIsAtEnd = true;
    return true;
  }
  const ByteSpan data = mFile.Bytes(length);
  if (type == kMeta_Tempo) {
    if (data.size() >= 3) mTempoEvents.AddTempo(mTime, TempoOfMicroseconds(ByteReader(data).Be24()));
  } else if (type == kMeta_TimeSignature) {
    if (data.size() >= 2) mTempoEvents.events.push_back(MusicEvent::Meta(mTime, type, WholeTimeSignature(data)));
  } else {
    MusicEventList& events = type == kMeta_SMPTEOffset ? mTempoEvents.events : mEvents;
    events.push_back(MusicEvent::Meta(mTime, type, data));
  }
  return true;
}

bool TrackReader::ReadSystemExclusive(UInt8 status) {
  const UInt32 length = ReadVariable(mFile);
  if (length > mFile.Remaining()) return false;
  if (length == 0) {
    // Written without a length: it goes on to the next status.
    UInt8 byte;
    do {
      byte = mFile.U8();
    } while (byte < 0x80);
    if (byte != 0xF7) mFile.Seek(mFile.Position() - 1);
    return true;
  }
  const ByteSpan start(&status, status == 0xF0 ? 1 : 0);
  mEvents.push_back(MusicEvent::RawData(mTime, start, mFile.Bytes(length)));
  return true;
}

class FileReader {
 public:
  FileReader(Sequence& sequence, ByteSpan file)
      : mSequence(sequence),
        mFile(file, kMusicError_InvalidFile),
        mTempoEvents{sequence.Type() != kSequenceType_Beats, sequence.HasTempo()} {}

  /// The status of a file or track that is refused. Throws at the end of the data.
  OSStatus Read(UInt32 flags);
  /// Gives the sequence the tracks, also the one that was being read.
  void HandOver();

 private:
  OSStatus ReadHeader();
  size_t FindTrack();
  bool BeginsTrack(size_t position) const;
  bool ReadTrack(size_t size);
  bool SkipDamagedTrack(size_t end);
  void FinishTrack();
  void SplitChannels();

  Sequence& mSequence;
  ByteReader mFile;
  UInt32 mTracksToRead = 0;
  std::vector<std::shared_ptr<SequenceTrack>> mTracks;
  TempoEvents mTempoEvents;
  // The track being read.
  bool mIsReading = false;
  bool mIsDamaged = false;
  MusicEventList mEvents;
  Float64 mLength = 0;
};

OSStatus FileReader::ReadHeader() {
  const UInt32 chunk = mFile.Be32();
  if (mFile.Be32() != 6 || chunk != FourCC("MThd")) return kMusicError_InvalidFileHeader;
  const UInt16 format = mFile.Be16();
  mTracksToRead = mFile.Be16();
  const auto division = static_cast<SInt16>(mFile.Be16());
  mSequence.SetResolution(division != 0 ? division : SInt16{480});
  return division < 0 || format > 1 || mTracksToRead == 0 ? OSStatus{kMusicError_InvalidFileHeader} : kNoError;
}

/// Goes on to the events of the next track, and returns how many bytes they take.
size_t FileReader::FindTrack() {
  for (;;) {
    const UInt32 chunk = mFile.Be32();
    const UInt32 length = mFile.Be32();
    if (length > mFile.Remaining()) Throw(kMusicError_InvalidFile);
    if (chunk == FourCC("MTrk")) return length;
    mFile.Skip(length);
  }
}

bool FileReader::BeginsTrack(size_t position) const {
  ByteReader file = mFile;
  file.Seek(position);
  return file.Remaining() >= 4 && file.Be32() == FourCC("MTrk");
}

/// Reads a track that should take so many bytes, and goes on to where the next one should begin. Files are often wrong
/// about the size: it counts only where it leads to a track or to the end of the file. False when the track is damaged
/// and nothing follows.
bool FileReader::ReadTrack(size_t size) {
  const size_t start = mFile.Position();
  const size_t end = start + size;
  const bool endsThere = end == mFile.Size() || BeginsTrack(end);
  ByteReader bytes = ByteReader(mFile).Sub(endsThere ? size : mFile.Remaining());
  TrackReader track(bytes, TicksPerBeat(mSequence.Resolution()), mEvents, mTempoEvents);
  mIsDamaged = !track.Read(endsThere);
  mFile.Seek(start + bytes.Position());
  if (mIsDamaged && !SkipDamagedTrack(endsThere ? end : mFile.Size())) return false;
  if (endsThere && !BeginsTrack(mFile.Position())) mFile.Seek(end);
  mLength = std::max(mLength, track.End());
  return true;
}

/// Looks for the end-of-track event of a damaged track. False when there is none, and no track begins at the end.
bool FileReader::SkipDamagedTrack(size_t end) {
  while (mFile.Position() < end) {
    if (mFile.U8() != 0xFF) continue;
    const UInt8 type = mFile.U8();
    const UInt32 length = ReadVariable(mFile);
    if (length > mFile.Remaining()) break;
    mFile.Skip(length);
    if (type == kMeta_EndOfTrack) return true;
  }
  return BeginsTrack(end);
}

OSStatus FileReader::Read(UInt32 flags) {
  if (const OSStatus status = ReadHeader()) return status;
  const bool splitsChannels = flags == kMusicFileLoad_ChannelsToTracks;
  mIsReading = splitsChannels;
  for (; mTracksToRead != 0; --mTracksToRead) {
    const size_t size = FindTrack();
    if (flags != 0 && !splitsChannels) return kParameterError;
    constexpr size_t kNoteSize = 8;  // with its end
    if (mEvents.empty()) mEvents.reserve(size / kNoteSize);
    mIsReading = true;
    const bool goesOn = ReadTrack(size);
    if (!goesOn || (splitsChannels && mIsDamaged)) {
      mTracks.clear();
      mIsReading = false;
      return goesOn ? kMusicError_DamagedTrack : kMusicError_InvalidFile;
    }
    if (splitsChannels) continue;
    if (!mIsDamaged && !mEvents.empty()) FinishTrack();
    mIsReading = false;
    mEvents.clear();
    mLength = 0;
  }
  if (splitsChannels) SplitChannels();
  return kNoError;
}

void FileReader::FinishTrack() {
  mTracks.push_back(std::make_shared<SequenceTrack>(mSequence));
  mTracks.back()->Add(std::move(mEvents));
  mTracks.back()->SetLength(mLength);
  mEvents.clear();
}

/// A track for each channel that has events, and one for the events that have no channel.
void FileReader::SplitChannels() {
  std::ranges::stable_sort(mEvents, {}, &MusicEvent::Time);
  std::array<MusicEventList, kChannels + 1> channels;
  for (MusicEvent& event : mEvents) {
    mLength = std::max(mLength, event.End());
    const size_t channel = event.Kind() == kMusicEvent_MIDINote      ? event.As<MIDINoteMessage>().channel
                           : event.Kind() == kMusicEvent_MIDIChannel ? event.As<MIDIChannelMessage>().status & 0x0F
                                                                     : kChannels;
    channels[channel].push_back(std::move(event));
  }
  for (MusicEventList& events : channels) {
    mEvents = std::move(events);
    if (!mEvents.empty()) FinishTrack();
  }
  mIsReading = false;
}

void FileReader::HandOver() {
  if (mIsReading) FinishTrack();
  mSequence.TempoTrack().Add(std::move(mTempoEvents.events));
  for (auto& track : mTracks) mSequence.Add(std::move(track));
}

}  // namespace

void ReadMidiFile(Sequence& sequence, ByteSpan file, UInt32 flags) {
  FileReader reader(sequence, file);
  OSStatus status;
  try {
    status = reader.Read(flags);
  } catch (...) {
    status = kMusicError_InvalidFile;
  }
  reader.HandOver();
  ThrowIfError(status);
}
