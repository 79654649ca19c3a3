#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/MusicPlayer.h"
#include "platform/runtime/QLRef.h"
#include "utility/ByteReader.h"

using Times = std::vector<Float64>;
using Bytes = std::vector<UInt8>;

/// A sequence with the calls that most tests make.
class Music {
 public:
  Music() { EXPECT_EQ(NewMusicSequence(&mSequence), 0); }
  ~Music() { EXPECT_EQ(DisposeMusicSequence(mSequence), 0); }
  Music(const Music&) = delete;
  Music& operator=(const Music&) = delete;

  operator MusicSequence() const { return mSequence; }

  /// A new track with notes at those times. Their keys count from 60, each is a quarter of a beat long.
  MusicTrack Notes(const Times& times) const {
    MusicTrack track = nullptr;
    EXPECT_EQ(MusicSequenceNewTrack(mSequence, &track), 0);
    UInt8 key = 60;
    for (const Float64 time : times) AddNote(track, time, key++);
    return track;
  }
  static void AddNote(MusicTrack track, Float64 time, UInt8 key, Float32 duration = 0.25) {
    const MIDINoteMessage note{0, key, 100, 0, duration};
    EXPECT_EQ(MusicTrackNewMIDINoteEvent(track, time, &note), 0);
  }
  MusicTrack Tempo() const {
    MusicTrack track = nullptr;
    EXPECT_EQ(MusicSequenceGetTempoTrack(mSequence, &track), 0);
    return track;
  }
  MusicTrack Track(UInt32 index) const {
    MusicTrack track = nullptr;
    EXPECT_EQ(MusicSequenceGetIndTrack(mSequence, index, &track), 0);
    return track;
  }
  UInt32 CountTracks() const {
    UInt32 count = 0;
    EXPECT_EQ(MusicSequenceGetTrackCount(mSequence, &count), 0);
    return count;
  }

  OSStatus Load(ByteSpan file, OSType type = kMusicFile_MIDI, UInt32 flags = 0) const {
    const QLRef data = QLRef::Adopt(QLDataCreate(file.data(), file.size()));
    return MusicSequenceFileLoadData(mSequence, data, type, flags);
  }
  Bytes Save() const {
    QLDataRef data = nullptr;
    EXPECT_EQ(MusicSequenceFileCreateData(mSequence, kMusicFile_MIDI, 0, 0, &data), 0);
    const QLRef owner = QLRef::Adopt(data);
    return Bytes(QLDataGetBytePtr(data), QLDataGetBytePtr(data) + QLDataGetLength(data));
  }

 private:
  MusicSequence mSequence = nullptr;
};

struct Event {
  Float64 time;
  UInt32 kind;
  Bytes data;

  template <class Record>
  const Record& As() const {
    return *reinterpret_cast<const Record*>(data.data());
  }
};

inline std::vector<Event> EventsOf(MusicTrack track) {
  std::vector<Event> events;
  MusicEventIterator iterator = nullptr;
  EXPECT_EQ(NewMusicEventIterator(track, &iterator), 0);
  Event event;
  const void* data;
  UInt32 size;
  while (MusicEventIteratorGetEventInfo(iterator, &event.time, &event.kind, &data, &size) == 0) {
    event.data.assign(static_cast<const UInt8*>(data), static_cast<const UInt8*>(data) + size);
    events.push_back(event);
    EXPECT_EQ(MusicEventIteratorNextEvent(iterator), 0);
  }
  EXPECT_EQ(DisposeMusicEventIterator(iterator), 0);
  return events;
}

inline Times TimesOf(MusicTrack track) {
  Times times;
  for (const Event& event : EventsOf(track)) times.push_back(event.time);
  return times;
}

inline Bytes KeysOf(MusicTrack track) {
  Bytes keys;
  for (const Event& event : EventsOf(track)) {
    if (event.kind == kMusicEvent_MIDINote) keys.push_back(event.As<MIDINoteMessage>().note);
  }
  return keys;
}

template <class Value>
Value TrackValue(MusicTrack track, UInt32 propertyID) {
  Value value{};
  UInt32 size = 0;
  EXPECT_EQ(MusicTrackGetProperty(track, propertyID, &value, &size), 0);
  EXPECT_EQ(size, sizeof value);
  return value;
}

template <class Value>
OSStatus SetTrackValue(MusicTrack track, UInt32 propertyID, Value value) {
  return MusicTrackSetProperty(track, propertyID, &value);
}
