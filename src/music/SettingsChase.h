#pragma once

#include "music/MIDIState.h"
#include "music/MusicEvent.h"

/// What somebody who plays from a beat on has to do first, so that it sounds as if played from the start.
struct ChasedSettings {
  struct Event {
    MusicEvent event;
    size_t track;
  };

  Float64 beat;
  std::vector<Event> events;
  std::vector<MIDIChannelMessage> messages;  // come behind the events
};

/// Makes them of the events until the beat, which come in the order in which they are played: the last of each setting
/// before the beat, and the programs that are chosen at it.
class SettingsChase {
 public:
  /// Parameters and presets matter only to units, user events only when somebody wants to hear of them.
  SettingsChase(Float64 beat, bool hasParameters, bool hasUserEvents)
      : mSettings{beat, {}, {}}, mHasParameters(hasParameters), mHasUserEvents(hasUserEvents) {}

  void Add(const MusicEvent& event, Float64 beat, size_t track);
  ChasedSettings Take();

 private:
  template <class Condition>
  void Replace(const MusicEvent& event, size_t track, Condition&& isSame);

  ChasedSettings mSettings;
  const bool mHasParameters;
  const bool mHasUserEvents;
  MIDIState mState;
};
