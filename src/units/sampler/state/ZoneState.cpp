/*
 * Keeps a zone's sample and the settings that depend on it consistent. Loading a sample publishes
 * it first and then sets the ranges and the loop from what its file says; a DLS region or a preset
 * puts its own values over these afterwards. The setters of the sample's and the loop's ends limit
 * each other through the current values, so the order in which they are called decides the result.
 * While the loop is off, the sample's ends may pass it, and CheckLoop fits it again when it is
 * switched on.
 */
#include "units/sampler/state/ZoneState.h"

#include <cmath>

#include "units/sampler/state/InstrumentState.h"
#include "units/sampler/state/StateProperties.h"

namespace {

constexpr UInt64 kShortestLoop = 4;  // frames between its first and its last one

// Stops at 0: Minus(3, 4) is 0, where plain unsigned subtraction would wrap to a huge frame that
// limits nothing.
UInt64 Minus(UInt64 frame, UInt64 count) { return frame - std::min(frame, count); }

}  // namespace

std::span<const SamplerState::PropertyRow> ZoneState::Properties() const {
  using Self = ZoneState;
  // In the order in which a preset is restored: what limits others comes first. Samples bring values of their own for
  // those that are always saved.
  static constexpr PropertyRow kProperties[] = {
      Property<&Self::GetSampleID, &Self::LoadSample>(kSamplerProperty_Sample),
      SettingRow<&Self::rootKey, nullptr, Saved::kAlways>(),
      Property<&Self::GetKeyGroupNumber, &Self::SetKeyGroup>(kSamplerProperty_KeyGroup),
      SettingRow<&Self::output>(),
      SettingRow<&Self::coarseTune>(),
      SettingRow<&Self::fineTune>(),
      SettingRow<&Self::gain>(),
      SettingRow<&Self::pan>(),
      SettingRow<&Self::keyRange, nullptr, Saved::kAlways>(),
      SettingRow<&Self::velocityRange, nullptr, Saved::kAlways>(),
      SettingRow<&Self::pitchTracking>(),
      SettingRow<&Self::sampleEnd, &Self::SetSampleEnd, Saved::kAlways>(),
      SettingRow<&Self::loopEnd, &Self::SetLoopEnd, Saved::kAlways>(),
      SettingRow<&Self::loopStart, &Self::SetLoopStart, Saved::kAlways>(),
      SettingRow<&Self::sampleStart, &Self::SetSampleStart>(),
      SettingRow<&Self::sampleDirection>(),
      SettingRow<&Self::loopType, &Self::SetLoopType, Saved::kAlways>(),
      SettingRow<&Self::loopEnabled, &Self::SetLoopEnabled, Saved::kAlways>(),
      SettingRow<&Self::loopCount>(),
      SettingRow<&Self::loopTune>(),
      SettingRow<&Self::loopingMode>(),
  };
  return kProperties;
}

void ZoneState::Save(HvQLDictionary& preset) const {
  preset.AddUInt32("waveform", GetSampleID());
  // Saved whole, with the flag for all layers, which GetKeyGroupNumber leaves out.
  if (keyGroup != 0) preset.AddUInt32(kKeyGroup.key, keyGroup);
  ComponentState::Save(preset);
}

void ZoneState::Restore(const HvQLDictionary& preset) {
  UInt32 sampleID = kSampler_DefaultSample, group;
  preset.GetUInt32("waveform", sampleID);
  // Comes before the settings of the preset, because loading a sample overwrites the root key, the
  // ranges and the loop.
  LoadSample(sampleID);
  // Presets that say whether there is a loop leave out the ends of the whole sample. The others mean the sample's loop.
  if (preset.HasKey(kLoopEnabled.key)) SetLoop(false, 0, LastFrame());
  if (preset.GetUInt32(kKeyGroup.key, group)) SetKeyGroup(group);
  ComponentState::Restore(preset);
}

QLRef ZoneState::CopyName() const {
  if (QLRef own = ComponentState::CopyName()) return own;
  const auto loaded = mSample.Get();
  if (loaded && loaded->sample) return QLRef::Retain(loaded->sample->GetName());
  return QLRef::Adopt(QLStringCreateWithUTF8("No Sample"));
}

UInt32 ZoneState::GetSampleID() const {
  const auto loaded = mSample.Get();
  return loaded ? loaded->id : kSampler_Unset;
}

void ZoneState::LoadSample(UInt32 sampleID) {
  if (sampleID == GetSampleID()) return;
  const Held<const Sample> sample = Layer().Instrument().GetSample(sampleID);
  // GetSample comes first, so that the zone is unchanged if it throws. LoadSampleInfo needs the
  // new sample in place, as LastFrame() reads it from mSample.
  mSample.Set(Gate(), std::make_shared<ZoneSample>(ZoneSample{sampleID, sample}));
  LoadSampleInfo(*sample);
  Notify(kSamplerProperty_Sample);
}

void ZoneState::LoadSampleInfo(const Sample& sample) {
  const SampleInfo& info = sample.GetInfo();
  Set(loopingMode, kLoopingMode.initial);
  Set(sampleStart, 0);
  // Not by SetSampleEnd, which would still respect the old loop: with one that ends at frame 9000,
  // a new sample of 5000 frames would end at 9000, not at 4999.
  Set(sampleEnd, LastFrame());
  Set(sampleDirection, kSampleDirection.initial);
  Set(loopCount, kLoopCount.initial);
  Set(rootKey, info.rootKey);
  Set(keyRange, {info.lowKey, info.highKey});
  Set(velocityRange, {info.lowVelocity, info.highVelocity});
  const bool isLoop = info.loopType != 0;
  if (isLoop) SetLoopType(info.loopType);
  SetLoop(isLoop, isLoop ? info.loopStart : 0, isLoop ? info.loopEnd : LastFrame());
}

void ZoneState::LoadFromRegion(const DlsRegion& region) {
  const WaveSampleInfo& info = region.sampleInfo;
  const auto toByte = [](UInt16 number) { return static_cast<UInt8>(std::min<UInt16>(number, 255)); };
  Set(rootKey, info.unityNote & 0xFF);
  Set(keyRange, {toByte(region.keyLow), toByte(region.keyHigh)});
  Set(velocityRange, {toByte(region.velocityLow), toByte(region.velocityHigh)});
  SetLoopType(kSamplerLoop_Forward);
  if (info.loopLength != 0) {
    // The last frame belongs to the loop: a start of 100 and a length of 50 end at 149. The sum is
    // made in 64 bits so that it cannot wrap. The sample must be loaded by now, since SetLoop cuts
    // the loop to sampleEnd.
    SetLoop(true, info.loopStart, UInt64{info.loopStart} + info.loopLength - 1);
  } else {
    SetLoop(false, 0, LastFrame());
  }
  if (const UInt8 group = region.keyGroup & 0xFF) SetKeyGroup(group | kSamplerKeyGroup_AllLayers);
  Set(loopingMode, info.loopType == 1 ? kSamplerLooping_UntilRelease : kSamplerLooping_Always);
  // In cents: 250 becomes 2 semitones and 50 cents.
  Set(coarseTune, info.fineTune / 100);
  Set(fineTune, static_cast<Float32>(info.fineTune % 100));
  Set(gain, static_cast<Float32>(region.GetGain()));
}

UInt64 ZoneState::LastFrame() const {
  const auto loaded = mSample.Get();
  return loaded && loaded->sample ? Minus(loaded->sample->FrameCount(), 1) : 0;
}

void ZoneState::SetSampleStart(UInt64 frame) {
  frame = std::min(frame, Minus(sampleEnd, 1));
  // With a loop from frame 200, a start of 500 becomes 200 while the loop is on and stays 500
  // while it is off.
  Set(sampleStart, loopEnabled ? std::min(frame, loopStart.Get()) : frame);
}

void ZoneState::SetSampleEnd(UInt64 frame) {
  frame = std::min(std::max(frame, sampleStart.Get()), LastFrame());
  Set(sampleEnd, loopEnabled ? std::max(frame, loopEnd.Get()) : frame);
}

void ZoneState::SetLoopStart(UInt64 frame) {
  Set(loopStart, std::min({std::max(frame, sampleStart.Get()), sampleEnd.Get(), Minus(loopEnd, kShortestLoop)}));
}

void ZoneState::SetLoopEnd(UInt64 frame) {
  // The sample's end is applied last and wins over the shortest loop: with loopStart 998 and
  // sampleEnd 1000 the loop ends at 1000, not at 1002.
  Set(loopEnd, std::min(std::max({frame, sampleStart.Get(), loopStart + kShortestLoop}), sampleEnd.Get()));
}

void ZoneState::SetLoop(bool isEnabled, UInt64 start, UInt64 end) {
  // Else the old start would push the new end: with one at 5000, a loop from 100 to 900 would end
  // at 5004. The new start is then limited by the new end.
  Set(loopStart, 0);
  SetLoopEnd(end);
  SetLoopStart(start);
  SetLoopEnabled(isEnabled);
}

void ZoneState::SetLoopEnabled(bool isEnabled) {
  if (isEnabled) CheckLoop();
  Set(loopEnabled, isEnabled);
}

void ZoneState::SetLoopType(UInt32 type) {
  Set(loopType, type);
  if (loopEnabled) CheckLoop();
}

/// While the loop was off, the sample's start and end may have passed it.
void ZoneState::CheckLoop() {
  const UInt64 start = std::max(loopStart.Get(), sampleStart.Get());
  // A loop from 100 to 900 in a sample cut to 300 to 600 becomes 300 to 600. The end follows the
  // start, because SetLoopEnd measures from it.
  Set(loopStart, std::min({start, Minus(sampleEnd, kShortestLoop), Minus(loopEnd, kShortestLoop)}));
  SetLoopEnd(loopEnd);
}

void ZoneState::SetKeyGroup(UInt32 group) {
  constexpr UInt32 kLastGroup = 127;
  // Once set, the flag stays when only a new number is given: 200 becomes 127 with the flag kept.
  const UInt32 allLayers = (group | keyGroup) & kSamplerKeyGroup_AllLayers;
  Set(keyGroup, std::min(group & ~kSamplerKeyGroup_AllLayers, kLastGroup) | allLayers);
}
