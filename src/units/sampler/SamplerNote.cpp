/*
 * Turns a struck key into voices and carries them until they end. Attack looks up layers and their
 * zones, lets SamplerElement clear the way, and only then starts voices from the shared pool.
 * Render hands finished voices back, and the note ends with its last one. The first mCount entries
 * of mVoices are the ones in use, and mAmplitude, renewed by Render, is what the search for a note
 * to steal compares.
 */
#include "units/sampler/SamplerNote.h"

#include <limits>

#include "platform/Saturate.h"
#include "units/sampler/SamplerElement.h"
#include "units/sampler/state/InstrumentState.h"

namespace {

constexpr UInt32 kMostLayers = 8;

// Limits a key or velocity to the MIDI range: 130 becomes 127 and -3 becomes 0.
UInt8 Key(SInt32 key) { return static_cast<UInt8>(std::clamp(key, 0, 127)); }

}  // namespace

SamplerElement& SamplerNote::Element() const { return static_cast<SamplerElement&>(*GetGroup()); }

bool SamplerNote::Attack(const MusicDeviceNoteParams&) {
  SamplerElement& element = Element();
  const InstrumentState& instrument = element.GetInstrument();
  // The pool is null while the unit is not initialized, so a note may only be attacked after
  // SetVoices has been given one.
  VoicePool& pool = *element.Voices();
  const SInt32 struck = Key(SaturateTo<SInt32>(GetPitch()));
  // The instrument's offset is added after the limit and may lead out of the range again; each use
  // below limits the sum once more. Struck key 120 with a coarse tuning of 12 gives 127, and an
  // offset of -12 then makes it 115.
  const SInt32 key = Key(struck + element.Sources().GetCoarseTuning()) + instrument.keyOffset;
  const UInt8 velocity = Key(SaturateTo<SInt32>(GetVelocity()));
  const UInt32 frame = GetRelativeStartFrame();
  // Not heard yet, not the quietest: the notes of a chord take the voices of others, not each other's.
  mAmplitude = std::numeric_limits<Float32>::max();

  LayerState* layers[kMostLayers];
  const UInt32 layerCount = instrument.GetMatchingLayers(Key(key), velocity, layers);
  std::array<ZoneState*, kMostVoices> zones;
  UInt32 count = 0;
  bool isSelfExclusive = layerCount != 0 && instrument.selfExclusive;
  for (LayerState* layer : std::span(layers).first(layerCount)) {
    // All layers share one array of kMostVoices entries, and each is offered what the earlier ones
    // left: after five zones, three.
    const UInt32 found =
        layer->GetMatchingZones(Key(key + layer->keyOffset), velocity, std::span(zones).subspan(count));
    if (found == 0) continue;
    count += found;
    // One layer with matching zones that is not self-exclusive keeps older notes on the key
    // sounding. Layers without such zones have no say.
    isSelfExclusive = isSelfExclusive && layer->selfExclusive;
    const UInt32 most = layer->voiceCount;
    if (most != kSampler_Unset && element.CountVoices(*layer) >= most) element.HandleLayerStealing(*layer, frame);
  }
  if (isSelfExclusive) element.HandleSelfExclusive(struck, frame);
  element.MakeRoom(count, frame);

  for (ZoneState* zone : std::span(zones).first(count)) {
    if ((zone->keyGroup & 0xFF) != 0) element.HandleKeyExclusive(*zone, frame);
    const VoiceStart start{.struckKey = static_cast<UInt8>(struck),
                           .key = Key(key + zone->Layer().keyOffset),
                           .velocity = velocity,
                           .frame = frame};
    // A zone without a voice is left out, and the note goes on with the others. Only when none
    // starts does Attack return false.
    if (VoiceZone* const voice = pool.Start(*zone, start)) mVoices[mCount++] = voice;
  }
  return mCount != 0;
}

OSStatus SamplerNote::Render(UInt64, UInt32 frames, std::span<AudioBufferList* const> outputs) {
  mAmplitude = 0;
  UInt32 left = 0;
  for (VoiceZone* voice : Voices()) {
    if (voice->Process(frames, outputs)) {
      // Closes the gaps in place: if the second of three voices ends, the third moves to its
      // entry. The write position never passes the read position, so no voice is overwritten
      // before its turn.
      mVoices[left++] = voice;
      mAmplitude += voice->Level();
    } else {
      Element().Voices()->End(*voice);
    }
  }
  mCount = left;
  if (mCount == 0) NoteEnded(frames);
  return kNoError;
}

void SamplerNote::Release(UInt32 frame) {
  for (VoiceZone* voice : Voices()) voice->Release(frame);
  SynthNote::Release(frame);
}

void SamplerNote::FastRelease(UInt32 frame) {
  for (VoiceZone* voice : Voices()) voice->FastRelease(frame);
  SynthNote::FastRelease(frame);
}

void SamplerNote::Kill(UInt32 frame) {
  Drop();
  SynthNote::Kill(frame);
}

void SamplerNote::Drop() {
  // The voices go back to the pool at once, without a fade. The count must be cleared after that,
  // or a later call would use voices that are no longer this note's.
  for (VoiceZone* voice : Voices()) Element().Voices()->End(*voice);
  mCount = 0;
  mAmplitude = 0;
}

UInt32 SamplerNote::CountVoices(const LayerState& layer) const {
  // Fading voices are left out, so they do not use up the layer's limit while a new note starts.
  return static_cast<UInt32>(std::ranges::count_if(
      Voices(), [&](const VoiceZone* voice) { return !voice->IsFastReleased() && &voice->Zone().Layer() == &layer; }));
}
