#pragma once

#include <array>
#include <cstdio>
#include <memory>
#include <vector>

#include "Sonorix/MusicPlayer.h"
#include "utility/ByteReader.h"

/// An event of a track: its time, its kind, and a record that copies share.
class MusicEvent {
 public:
  /// Copies the record. A kind that cannot be made is refused with kMusicError_EventKind, a time, tempo or size that
  /// cannot be with kParameterError.
  MusicEvent(UInt32 kind, Float64 time, const void* data);
  /// A meta event from its bytes.
  static MusicEvent Meta(Float64 time, UInt8 type, ByteSpan data);
  /// Raw data from its bytes; the first ones may lie apart.
  static MusicEvent RawData(Float64 time, ByteSpan start, ByteSpan rest);

  Float64 Time() const { return mTime; }
  void SetTime(Float64 time) { mTime = time; }
  UInt32 Kind() const { return mKind; }

  /// The record stays where it is as long as an event holds it, but for short ones, which lie in the event itself.
  const void* Data() const { return mShared ? mShared.get() : mShort.data(); }
  UInt32 DataSize() const;
  /// The record of an event of the right kind.
  template <class Record>
  const Record& As() const {
    return *static_cast<const Record*>(Data());
  }

  Float64 Tempo() const { return As<Float64>(); }
  /// Of a meta event or of raw data.
  ByteSpan Bytes() const;
  bool IsMeta(UInt8 type) const { return mKind == kMusicEvent_Meta && As<MIDIMetaEvent>().metaEventType == type; }
  bool IsNote() const { return mKind == kMusicEvent_MIDINote || mKind == kMusicEvent_ExtendedNote; }
  /// In beats. Only notes last, and none ends before it starts.
  Float64 Duration() const;
  Float64 End() const { return mTime + Duration(); }

  void Print(FILE* file) const;

 private:
  /// Joins the pieces to a record.
  MusicEvent(UInt8 kind, Float64 time, std::initializer_list<ByteSpan> pieces);

  Float64 mTime;
  std::shared_ptr<const void> mShared;
  alignas(8) std::array<UInt8, 8> mShort{};
  UInt8 mKind;
};

/// A note may seem to end this much behind where it does: its duration has single precision.
constexpr Float64 kDurationError = 1e-5;  // beats

/// The types of meta events that mean something to a sequence.
enum MetaEventType : UInt8 {
  kMeta_Copyright = 0x02,
  kMeta_Title = 0x03,
  kMeta_Lyric = 0x05,
  kMeta_EndOfTrack = 0x2F,
  kMeta_Tempo = 0x51,
  kMeta_SMPTEOffset = 0x54,
  kMeta_TimeSignature = 0x58,
  kMeta_KeySignature = 0x59
};

/// Whether the tempo lets time pass.
bool IsTempo(Float64 beatsPerMinute);
/// As MIDI files have it, in microseconds for a quarter note.
inline Float64 TempoOfMicroseconds(UInt32 microseconds) { return 60e6 / microseconds; }

/// A time signature of at least two bytes with all four: its clicks and the notes of a beat are often left out.
std::array<UInt8, 4> WholeTimeSignature(ByteSpan data);

/// Sorted by time.
using MusicEventList = std::vector<MusicEvent>;

/// The first event that is not before the time. A time below 0 is the end, 0 the start of the list.
template <class Events>
size_t PositionOf(const Events& events, Float64 time) {
  if (time == 0) return 0;
  if (events.empty() || time < 0 || time > events.back().Time()) return events.size();
  size_t first = 0;
  for (size_t last = events.size(); first != last;) {
    const size_t middle = first + (last - first) / 2;
    events[middle].Time() < time ? first = middle + 1 : last = middle;
  }
  return first;
}
