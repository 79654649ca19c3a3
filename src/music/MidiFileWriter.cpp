#include "music/MidiFileWriter.h"

#include <algorithm>
#include <array>
#include <map>

#include "platform/Saturate.h"
#include "utility/ByteWriter.h"

namespace {

UInt16 DivisionOf(OSType sequenceType, SInt16 resolution) {
  if (sequenceType == kSequenceType_Beats && resolution >= 1) return resolution;
  const int framesPerSecond = -(resolution >> 8);
  const bool isFrameRate =
      framesPerSecond == 24 || framesPerSecond == 25 || framesPerSecond == 29 || framesPerSecond == 30;
  if (sequenceType != kSequenceType_Seconds || !isFrameRate) Throw(kMusicError_SequenceType);
  return static_cast<UInt16>(resolution) & 0xFF7F;
}

/// How many data bytes follow the status of a channel message; 0 for other statuses.
size_t DataBytesOf(UInt8 status) {
  const UInt8 type = status & 0xF0;
  return type < 0x80 || type == 0xF0 ? 0 : type == 0xC0 || type == 0xD0 ? 1 : 2;
}

bool IsChannelMessage(ByteSpan bytes) {
  return bytes.size() == 1 + DataBytesOf(bytes[0]) && bytes.size() > 1 &&
         std::ranges::all_of(bytes.subspan(1), [](UInt8 byte) { return byte < 0x80; });
}

/// Writes one track from its header to its end.
class TrackWriter {
 public:
  TrackWriter(ByteWriter& file, Float64 ticksPerBeat) : mFile(file), mTicksPerBeat(ticksPerBeat) {
    mFile.Be32(FourCC("MTrk"));
    mFile.Be32(0);
    mStart = mFile.Size();
  }

  void Write(const MusicEvent& event);
  void Meta(SInt64 ticks, UInt8 type, ByteSpan data);
  /// Not before its last event.
  void End(Float64 beats);

 private:
  SInt64 TicksOf(Float64 beats) const { return SaturateTo<SInt64>(std::max(beats * mTicksPerBeat + 0.5, 0.0)); }
  void Time(SInt64 ticks);
  void Variable(UInt32 value);  // of 28 bits
  void Size(ByteSpan data);
  void ChannelMessage(SInt64 ticks, UInt8 status, UInt8 data1, UInt8 data2);
  void Note(SInt64 ticks, const MusicEvent& event);
  void RawData(SInt64 ticks, ByteSpan bytes);
  void EndNotes(SInt64 ticks);

  struct NoteOff {
    UInt8 status;
    UInt8 note;
    UInt8 velocity;
  };

  ByteWriter& mFile;
  const Float64 mTicksPerBeat;
  size_t mStart;
  SInt64 mTicks = 0;  // written so far
  UInt8 mRunningStatus = 0;
  std::multimap<SInt64, NoteOff> mNoteOffs;  // to come
};

void TrackWriter::Variable(UInt32 value) {
  for (int shift = 21; shift > 0; shift -= 7) {
    if (value >> shift != 0) mFile.U8(value >> shift | 0x80);
  }
  mFile.U8(value & 0x7F);
}

void TrackWriter::Size(ByteSpan data) {
  if (data.size() >> 28 != 0) Throw(kMusicError_InvalidFile);
  Variable(static_cast<UInt32>(data.size()));
}

void TrackWriter::Time(SInt64 ticks) {
  constexpr UInt32 kLongest = 0x0FFF'FFFF;  // what four bytes can tell
  auto delta = static_cast<UInt32>(std::clamp<SInt64>(ticks - mTicks, 0, UINT32_MAX));
  mTicks += delta;
  for (; delta > kLongest; delta -= kLongest) {
    constexpr UInt8 kEmptyText[] = {0xFF, 0x01, 0};
    Variable(kLongest);
    mFile.Bytes(kEmptyText);
    mRunningStatus = 0;
  }
  Variable(delta);
}

void TrackWriter::ChannelMessage(SInt64 ticks, UInt8 status, UInt8 data1, UInt8 data2) {
  Time(ticks);
  if (status != mRunningStatus) mFile.U8(status);
  mRunningStatus = status;
  mFile.U8(data1 & 0x7F);
  if (DataBytesOf(status) == 2) mFile.U8(data2 & 0x7F);
}

void TrackWriter::Note(SInt64 ticks, const MusicEvent& event) {
  const auto& note = event.As<MIDINoteMessage>();
  const UInt8 channel = note.channel & 0x0F;
  const SInt64 end = std::max(ticks, TicksOf(event.End() - kDurationError));
  mNoteOffs.emplace(end, NoteOff{UInt8(0x80 | channel), note.note, note.releaseVelocity});
  ChannelMessage(ticks, 0x90 | channel, note.note, note.velocity);
}

void TrackWriter::EndNotes(SInt64 ticks) {
  while (!mNoteOffs.empty() && mNoteOffs.begin()->first <= ticks) {
    const auto [end, noteOff] = *mNoteOffs.begin();
    mNoteOffs.erase(mNoteOffs.begin());
    ChannelMessage(end, noteOff.status, noteOff.note, noteOff.velocity);
  }
}

void TrackWriter::Meta(SInt64 ticks, UInt8 type, ByteSpan data) {
  if (type == kMeta_EndOfTrack) return;  // it would be taken for the real one
  // Some readers take as many bytes of these as they should have.
  std::array<UInt8, 4> signature;
  if (type == kMeta_Tempo && data.size() != 3) return;
  if (type == kMeta_TimeSignature) {
    if (data.size() < 2) return;
    signature = WholeTimeSignature(data);
    data = signature;
  }
  Time(ticks);
  mFile.U8(0xFF);
  mFile.U8(type);
  Size(data);
  mFile.Bytes(data);
  mRunningStatus = 0;
}

void TrackWriter::RawData(SInt64 ticks, ByteSpan bytes) {
  if (bytes.empty() || (bytes.size() == 1 && bytes[0] == 0xF0)) return;
  if (bytes[0] == 0xFF) {
    if (bytes.size() >= 2) Meta(ticks, bytes[1], bytes.subspan(2));
    return;
  }
  Time(ticks);
  if (!IsChannelMessage(bytes)) {
    const bool isSystemExclusive = bytes[0] == 0xF0;
    mFile.U8(isSystemExclusive ? 0xF0 : 0xF7);
    if (isSystemExclusive) bytes = bytes.subspan(1);
    Size(bytes);
  }
  mFile.Bytes(bytes);
  mRunningStatus = 0;
}

void TrackWriter::Write(const MusicEvent& event) {
  const SInt64 ticks = TicksOf(event.Time());
  EndNotes(ticks);
  switch (event.Kind()) {
    case kMusicEvent_ExtendedTempo: {
      // The small part keeps rounding errors from taking away a microsecond.
      const UInt32 microseconds = std::clamp<UInt32>(SaturateTo<UInt32>(60e6 / event.Tempo() + 1e-4), 1, 0xFFFFFF);
      const UInt8 bytes[] = {UInt8(microseconds >> 16), UInt8(microseconds >> 8), UInt8(microseconds)};
      Meta(ticks, kMeta_Tempo, bytes);
      break;
    }
    case kMusicEvent_Meta:
      Meta(ticks, event.As<MIDIMetaEvent>().metaEventType, event.Bytes());
      break;
    case kMusicEvent_MIDINote:
      Note(ticks, event);
      break;
    case kMusicEvent_MIDIChannel: {
      const auto& message = event.As<MIDIChannelMessage>();
      if (DataBytesOf(message.status) == 0) Throw(kMusicError_InvalidFile);
      ChannelMessage(ticks, message.status, message.data1, message.data2);
      break;
    }
    case kMusicEvent_MIDIRawData:
      RawData(ticks, event.Bytes());
      break;
  }
}

void TrackWriter::End(Float64 beats) {
  EndNotes(INT64_MAX);
  Time(TicksOf(beats));
  constexpr UInt8 kEnd[] = {0xFF, kMeta_EndOfTrack, 0};
  mFile.Bytes(kEnd);
  const size_t size = mFile.Size() - mStart;
  if (size > UINT32_MAX) Throw(kMusicError_InvalidFile);
  mFile.PatchBe32(mStart - 4, static_cast<UInt32>(size));
}

void WriteTempoTrack(ByteWriter& file, const SequenceTrack& track, Float64 ticksPerBeat) {
  TrackWriter writer(file, ticksPerBeat);
  if (track.Events().empty()) {
    constexpr UInt8 kFourQuarters[] = {4, 2, 24, 8};
    constexpr UInt8 kHalfASecond[] = {0x07, 0xA1, 0x20};
    writer.Meta(0, kMeta_TimeSignature, kFourQuarters);
    writer.Meta(0, kMeta_Tempo, kHalfASecond);
  }
  for (const MusicEvent& event : track.Events()) {
    if (event.Kind() == kMusicEvent_ExtendedTempo || event.Kind() == kMusicEvent_Meta) writer.Write(event);
  }
  writer.End(track.Length());
}

}  // namespace

std::vector<UInt8> WriteMidiFile(Sequence& sequence, SInt16 resolution) {
  const UInt16 division = DivisionOf(sequence.Type(), resolution);
  const size_t tracks = sequence.Tracks().size() + 1;
  if (tracks > UINT16_MAX) Throw(kMusicError_InvalidFile);
  const Float64 ticksPerBeat = TicksPerBeat(resolution);

  ByteWriter file;
  file.Be32(FourCC("MThd"));
  file.Be32(6);
  file.Be16(1);
  file.Be16(static_cast<UInt16>(tracks));
  file.Be16(division);
  WriteTempoTrack(file, sequence.TempoTrack(), ticksPerBeat);
  for (const auto& track : sequence.Tracks()) {
    TrackWriter writer(file, ticksPerBeat);
    for (const MusicEvent& event : track->Events()) {
      if (event.Kind() != kMusicEvent_ExtendedTempo) writer.Write(event);
    }
    writer.End(track->Length());
  }
  return file.Release();
}
