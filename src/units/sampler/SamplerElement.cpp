/*
 * Makes sounding notes give way to a new one. SamplerNote::Attack calls in here before it starts
 * voices: for layers at their limit, then for a repeated key, then for room in the pool, and last
 * for zones of an exclusive group. These rules choose notes by state and by a test on zones, and
 * FadeOut lets the matching voices fade. A note counts as fast released only once all its voices
 * fade, so a rule can take one layer and leave the rest sounding.
 */
#include "units/sampler/SamplerElement.h"

#include "platform/Saturate.h"

namespace {

constexpr auto kAll = [](const auto&) { return true; };

}  // namespace

/// The note may leave its list in the call.
template <class Function>
void SamplerElement::ForNotes(SynthNote::State last, Function&& function) const {
  for (int state = SynthNote::kAttacked; state <= last; ++state) {
    const SynthNotes& notes = Notes(static_cast<SynthNote::State>(state));
    // The iterator steps on before the call, because a note that leaves the list would take its
    // own position with it.
    for (auto next = notes.begin(); next != notes.end();) function(static_cast<SamplerNote&>(**next++));
  }
}

/// The quietest that the test accepts, and the oldest of equal ones. Released notes go first, held ones last.
template <class Test>
SamplerNote* SamplerElement::FindNoteToSteal(Test&& test) const {
  for (int state = SynthNote::kReleased; state >= SynthNote::kAttacked; --state) {
    SamplerNote* found = nullptr;
    for (SynthNote* each : Notes(static_cast<SynthNote::State>(state))) {
      auto* const note = static_cast<SamplerNote*>(each);
      if (!test(*note)) continue;
      const bool isBetter =
          !found || note->Amplitude() < found->Amplitude() ||
          (note->Amplitude() == found->Amplitude() && note->GetAbsoluteStartFrame() < found->GetAbsoluteStartFrame());
      if (isBetter) found = note;
    }
    if (found) return found;
  }
  return nullptr;
}

template <class Test>
void SamplerElement::FadeOut(SamplerNote& note, UInt32 frame, Test&& test) {
  if (note.FastReleaseVoices(frame, test)) NoteFastReleased(note);
}

void SamplerElement::HandleSelfExclusive(UInt32 key, UInt32 frame) {
  ForNotes(SynthNote::kHeldBySostenuto, [&](SamplerNote& note) {
    if (SaturateTo<UInt32>(note.GetPitch()) == key) FadeOut(note, frame, kAll);
  });
}

void SamplerElement::HandleKeyExclusive(const ZoneState& zone, UInt32 frame) {
  const UInt32 group = zone.keyGroup;
  const auto isRival = [&](const ZoneState& other) {
    // Only the low bytes are compared, so 0x102 and 2 are the same group. Whether other layers are
    // affected depends on the zone that starts, not on the one that sounds.
    if ((other.keyGroup & 0xFF) != (group & 0xFF)) return false;
    return (group & kSamplerKeyGroup_AllLayers) != 0 || &other.Layer() == &zone.Layer();
  };
  ForNotes(SynthNote::kReleased, [&](SamplerNote& note) { FadeOut(note, frame, isRival); });
}

void SamplerElement::HandleLayerStealing(const LayerState& layer, UInt32 frame) {
  // Voices that already fade are not counted, so a second call does not choose a note whose voices
  // in this layer are all on their way out.
  SamplerNote* const note = FindNoteToSteal([&](const SamplerNote& each) { return each.CountVoices(layer) != 0; });
  if (note) FadeOut(*note, frame, [&](const ZoneState& zone) { return &zone.Layer() == &layer; });
}

void SamplerElement::MakeRoom(UInt32 voices, UInt32 frame) {
  constexpr UInt32 kVoiceBudget = 120;  // of all notes together
  // With 118 sounding, a note of 3 voices comes to 121 and one note fades. A call fades no more
  // than one, however far over the budget it is.
  if (mVoices->Sounding() + voices > kVoiceBudget) {
    if (SamplerNote* const note = FindNoteToSteal(kAll)) FadeOut(*note, frame, kAll);
  }
  // Many notes may start before the next render, in which others could fade.
  const SynthNotes& fading = Notes(SynthNote::kFastReleased);
  // Each turn cuts off one fading note. When none is left the loop stops even if the pool is still
  // too full, and Attack then passes over zones for which the pool returns null.
  while (mVoices->Sounding() + voices > VoicePool::kZones && !fading.empty()) {
    SynthNote& first = *fading.back();
    first.Kill(frame);
    NoteEnded(first);
  }
}

UInt32 SamplerElement::CountVoices(const LayerState& layer) const {
  UInt32 count = 0;
  ForNotes(SynthNote::kReleased, [&](const SamplerNote& note) { count += note.CountVoices(layer); });
  return count;
}
