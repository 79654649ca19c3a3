#include "music/SettingsChase.h"

#include <algorithm>
#include <iterator>

namespace {

bool ChoosesProgram(const MIDIChannelMessage& message) {
  const UInt8 kind = message.status & 0xF0;
  return kind == 0xC0 || (kind == 0xB0 && (message.data1 == 0 || message.data1 == 32));
}

/// A message that sets up the parts of an instrument.
bool IsSetup(ByteSpan bytes) {
  constexpr UInt8 kStart[] = {0xF0, 0x41, 0x10, 0x42, 0x12, 0x40};
  constexpr size_t kShortest = 9;
  return bytes.size() >= kShortest && std::ranges::equal(bytes.first(std::size(kStart)), kStart);
}

bool SetsSame(const ParameterEvent& a, const ParameterEvent& b) {
  return a.parameterID == b.parameterID && a.scope == b.scope && a.element == b.element;
}

}  // namespace

void SettingsChase::Add(const MusicEvent& event, Float64 beat, size_t track) {
  const bool isEarlier = beat < mSettings.beat;
  switch (event.Kind()) {
    case kMusicEvent_MIDIChannel:
      if (isEarlier || ChoosesProgram(event.As<MIDIChannelMessage>())) mState.Update(event.As<MIDIChannelMessage>());
      break;
    case kMusicEvent_MIDIRawData:
      if (isEarlier && IsSetup(event.Bytes())) mSettings.events.push_back({event, track});
      break;
    case kMusicEvent_User:
      if (isEarlier && mHasUserEvents) mSettings.events.push_back({event, track});
      break;
    case kMusicEvent_Parameter:
      if (!isEarlier || !mHasParameters) break;
      Replace(event, track, [&](const ChasedSettings::Event& other) {
        return SetsSame(other.event.As<ParameterEvent>(), event.As<ParameterEvent>());
      });
      break;
    case kMusicEvent_AUPreset:
      if (!mHasParameters) break;
      Replace(event, track, [&](const ChasedSettings::Event& other) { return other.track == track; });
      break;
  }
}

/// The last one takes its own place: a preset between them must not undo it.
template <class Condition>
void SettingsChase::Replace(const MusicEvent& event, size_t track, Condition&& isSame) {
  auto& events = mSettings.events;
  const auto earlier = std::find_if(events.rbegin(), events.rend(), [&](const ChasedSettings::Event& other) {
    return other.event.Kind() == event.Kind() && isSame(other);
  });
  if (earlier != events.rend()) events.erase(std::next(earlier).base());
  events.push_back({event, track});
}

ChasedSettings SettingsChase::Take() {
  mSettings.messages = mState.Messages();
  return std::move(mSettings);
}
