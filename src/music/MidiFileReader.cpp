#include "music/MidiFileReader.h"

#include <algorithm>
#include <array>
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

  /// Reads to the end-of-track event. False for a damaged track, from which the file goes on somewhere.
  bool Read();
  /// When the track ends.
  Float64 End() const { return mTime; }

 private:
  bool ReadEvent(UInt8 status);
  void ReadChannelMessage(UInt8 status, UInt8 data1);
  bool ReadMeta();
  bool ReadSystemExclusive(UInt8 status);
  void StartNote(UInt8 channel, UInt8 key, UInt8 velocity);
  void EndNote(UInt8 channel, UInt8 key, UInt8 releaseVelocity);
  UInt8 ReadData() { return mFile.U8() & 0x7F; }

  ByteReader& mFile;
  const Float64 mTicksPerBeat;
  MusicEventList& mEvents;
  TempoEvents& mTempoEvents;
  Float64 mTime = 0;  // beats
  UInt8 mRunningStatus = 0;
  bool mIsAtEnd = false;
  std::array<std::vector<size_t>, kChannels * kKeys> mOpenNotes;  // by channel and key, the last one at the end
};

bool TrackReader::Read() {
  Float64 ticks = 0;
  while (!mIsAtEnd) {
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
  mOpenNotes[channel * kKeys + key].push_back(mEvents.size());
  mEvents.emplace_back(kMusicEvent_MIDINote, mTime, &note);
}

void TrackReader::EndNote(UInt8 channel, UInt8 key, UInt8 releaseVelocity) {
  std::vector<size_t>& open = mOpenNotes[channel * kKeys + key];
  if (open.empty()) return;
  MusicEvent& event = mEvents[open.back()];
  auto note = event.As<MIDINoteMessage>();
  note.duration = static_cast<Float32>(mTime - event.Time());
  if (!(note.duration > 0)) return;  // a later message ends it
  note.releaseVelocity = releaseVelocity;
  event = MusicEvent(kMusicEvent_MIDINote, event.Time(), &note);
  open.pop_back();
}

bool TrackReader::ReadMeta() {
  const UInt8 type = mFile.U8();
  const UInt32 length = ReadVariable(mFile);
  if (length > mFile.Remaining()) return false;
  if (type == kMeta_EndOfTrack) {
    mIsAtEnd = true;
  } else if (type == kMeta_Tempo) {
    mTempoEvents.AddTempo(mTime, TempoOfMicroseconds(mFile.Be24()));  // whatever the length is
  } else if (type == kMeta_TimeSignature) {
    mTempoEvents.events.push_back(MusicEvent::Meta(mTime, type, mFile.Bytes(4)));
  } else {
    MusicEventList& events = type == kMeta_SMPTEOffset ? mTempoEvents.events : mEvents;
    events.push_back(MusicEvent::Meta(mTime, type, mFile.Bytes(length)));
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
  bool SkipDamagedTrack();
  void FinishTrack();
  void SplitChannels();

  Sequence& mSequence;
  ByteReader mFile;
  UInt32 mTracksToRead = 0;
  std::vector<std::shared_ptr<SequenceTrack>> mTracks;
  TempoEvents mTempoEvents;
  // The track being read.
  bool mIsReading = false;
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

/// Looks for the end-of-track event of a damaged track. False when there is none.
bool FileReader::SkipDamagedTrack() {
  while (!mFile.AtEnd()) {
    if (mFile.U8() != 0xFF) continue;
    const UInt8 type = mFile.U8();
    const UInt32 length = ReadVariable(mFile);
    if (length > mFile.Remaining()) return false;
    mFile.Skip(length);
    if (type == kMeta_EndOfTrack) return true;
  }
  return false;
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
    TrackReader track(mFile, TicksPerBeat(mSequence.Resolution()), mEvents, mTempoEvents);
    if (track.Read()) {
      mLength = std::max(mLength, track.End());
      if (splitsChannels) continue;
      if (!mEvents.empty()) FinishTrack();
    } else {
      const bool goesOn = SkipDamagedTrack();
      if (splitsChannels || !goesOn) {
        mTracks.clear();
        mIsReading = false;
        return goesOn ? kMusicError_DamagedTrack : kMusicError_InvalidFile;
      }
    }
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
