#include "music/TrackChase.h"

#include <algorithm>
#include <iterator>

#include "music/MIDIState.h"
#include "music/PlaybackIterator.h"

namespace {

class Chase {
 public:
  explicit Chase(const ChaseOptions& options) : mOptions(options) {}

  void Add(const MusicEvent& event, bool isAtBeat) {
    switch (event.Kind()) {
      case kMusicEvent_MIDIChannel:
        if (!isAtBeat || ChoosesProgram(event.As<MIDIChannelMessage>())) mState.Update(event.As<MIDIChannelMessage>());
        break;
      case kMusicEvent_MIDIRawData:
        if (!isAtBeat && IsSetup(event.Bytes())) mEvents.push_back(event);
        break;
      case kMusicEvent_User:
        if (!isAtBeat && mOptions.hasUserEvents) mEvents.push_back(event);
        break;
      case kMusicEvent_Parameter:
        if (!isAtBeat && mOptions.hasParameters) SetParameter(event);
        break;
      case kMusicEvent_AUPreset:
        if (!mOptions.hasParameters) break;
        std::erase_if(mEvents, [](const MusicEvent& other) { return other.Kind() == kMusicEvent_AUPreset; });
        mEvents.push_back(event);
        break;
    }
  }

  MusicEventList Take() {
    for (const MIDIChannelMessage& message : mState.Messages()) {
      mEvents.emplace_back(kMusicEvent_MIDIChannel, 0, &message);
    }
    return std::move(mEvents);
  }

 private:
  static bool ChoosesProgram(const MIDIChannelMessage& message) {
    const UInt8 kind = message.status & 0xF0;
    return kind == 0xC0 || (kind == 0xB0 && (message.data1 == 0 || message.data1 == 32));
  }

  /// A message that sets up the parts of an instrument.
  static bool IsSetup(ByteSpan bytes) {
    constexpr UInt8 kStart[] = {0xF0, 0x41, 0x10, 0x42, 0x12, 0x40};
    constexpr size_t kShortest = 9;
    return bytes.size() >= kShortest && std::ranges::equal(bytes.first(std::size(kStart)), kStart);
  }

  void SetParameter(const MusicEvent& event) {
    const auto& parameter = event.As<ParameterEvent>();
    const auto isSame = [&](const MusicEvent& other) {
      if (other.Kind() != kMusicEvent_Parameter) return false;
      const auto& earlier = other.As<ParameterEvent>();
      return earlier.parameterID == parameter.parameterID && earlier.scope == parameter.scope &&
             earlier.element == parameter.element;
    };
    const auto earlier = std::ranges::find_if(mEvents, isSame);
    if (earlier == mEvents.end()) {
      mEvents.push_back(event);
    } else {
      *earlier = event;
    }
  }

  const ChaseOptions mOptions;
  MusicEventList mEvents;
  MIDIState mState;
};

}  // namespace

MusicEventList ChaseTrack(const TrackPicture& track, Float64 beat, const ChaseOptions& options) {
  Chase chase(options);
  PlaybackIterator start;
  start.Seek(track, 0);
  ForEventsUntil(track, start, beat,
                 [&](const MusicEvent& event, Float64 eventBeat) { chase.Add(event, eventBeat == beat); });
  return chase.Take();
}
