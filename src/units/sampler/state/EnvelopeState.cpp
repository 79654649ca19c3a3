/*
 * Describes an envelope as a row of stages, each with a time, a level and a curve, that starts
 * from a table of usual values. The sustain stage takes a level but no time or curve; the other
 * stages take a time and a curve but no level, and the setters throw for the wrong one.
 * Properties, bank values and presets go through these setters, so the stage count and the sustain
 * stage have to be right before single stages are set.
 */
#include "units/sampler/state/EnvelopeState.h"

#include "units/sampler/state/StateProperties.h"

namespace {

constexpr Float32 kForEver = 9999;
constexpr struct {
  Float32 time;
  Float32 level;
} kStages[EnvelopeState::kMostStages] = {{0, 0}, {0, 1},      {0, 1},         {0, 1},   {kForEver, 1},
                                         {0, 0}, {0.005f, 0}, {kForEver, -1}, {-1, -1}, {-1, -1}};

// These have neither property nor preset key and serve for their limits alone: up to 60 seconds
// and levels from 0 to 1.
constexpr SettingKind<Float32> kStageTime{0, nullptr, 0, 0, 60};
constexpr SettingKind<Float32> kStageLevel{0, nullptr, 0, 0, 1};

/// The property that stands for a stage's time; 0 for none.
constexpr UInt32 kTimeProperties[EnvelopeState::kMostStages] = {
    kSamplerProperty_DelayTime,  kSamplerProperty_AttackTime, kSamplerProperty_HoldTime, kSamplerProperty_DecayTime, 0,
    kSamplerProperty_ReleaseTime};

// The stage is a template argument, so each property row can point to a function that needs no
// stage passed to it.
template <UInt32 stage>
Float32 GetTimeOf(const EnvelopeState& envelope) {
  return envelope.GetTime(stage);
}
template <UInt32 stage>
void SetTimeOf(EnvelopeState& envelope, Float32 seconds) {
  envelope.SetTime(stage, seconds);
}
template <UInt32 stage>
constexpr SamplerState::PropertyRow TimeRow() {
  return Property<&GetTimeOf<stage>, &SetTimeOf<stage>>(kTimeProperties[stage]);
}

}  // namespace

EnvelopeState::EnvelopeState(UInt32 number, LayerState& layer, bool isForAmplitude)
    : ComponentState(kSamplerItem_Envelope, number, layer) {
  for (UInt32 stage = 0; stage < kMostStages; ++stage) {
    // Written past the setters, since 9999 and -1 in the table lie outside the limits those apply.
    mTimes[stage] = kStages[stage].time;
    mLevels[stage] = kStages[stage].level;
    mCurves[stage] = isForAmplitude && stage == kAttack ? kSamplerCurve_Convex : kSamplerCurve_Linear;
  }
}

std::span<const SamplerState::PropertyRow> EnvelopeState::Properties() const {
  static constexpr PropertyRow kProperties[] = {
      Property<&EnvelopeState::GetStageCount, &EnvelopeState::SetStageCount>(kSamplerProperty_StageCount),
      TimeRow<kDelay>(),
      TimeRow<kAttack>(),
      TimeRow<kHold>(),
      TimeRow<kDecay>(),
      TimeRow<kRelease>(),
      Property<&EnvelopeState::GetSustainLevel, &EnvelopeState::SetSustainLevel>(kSamplerProperty_SustainLevel),
      Property<&EnvelopeState::GetStageData, &EnvelopeState::SetStageData>(kSamplerProperty_StageCurve),
      Property<&EnvelopeState::GetSustainStage, &EnvelopeState::SetSustainStage>(kSamplerProperty_SustainStage),
  };
  return kProperties;
}

void EnvelopeState::CheckStage(UInt32 stage) const {
  if (stage >= kMostStages || stage > mStageCount) Throw(kUnitError_InvalidProperty);
}

Float32 EnvelopeState::GetTime(UInt32 stage) const {
  // A sustain at level 0 has nothing to hold, so its time reads 0 instead of the stored one, such
  // as 9999.
  return stage == mSustainStage && mLevels[stage] == 0 ? 0 : mTimes[stage].load();
}

Float32 EnvelopeState::GetSustainLevel() const {
  CheckStage(mSustainStage);
  return mLevels[mSustainStage];
}

void EnvelopeState::SetStageCount(UInt32 count) {
  if (count == mStageCount) return;
  mStageCount = std::clamp(count, 3u, kMostStages);
  // A smaller count pulls the sustain stage along: going from 6 stages to 4 moves it from 4 to 3.
  mSustainStage = std::clamp(mSustainStage.load(), 1u, mStageCount - 1);
  Notify(kSamplerProperty_StageCount);
}

void EnvelopeState::SetSustainStage(UInt32 stage) {
  if (stage == mSustainStage) return;
  // kSampler_Unset is kept as it is, past the clamp that would treat it as a stage number.
  mSustainStage = stage == kSampler_Unset ? stage : std::clamp(stage, 1u, mStageCount - 1);
  Notify(kSamplerProperty_SustainStage);
}

void EnvelopeState::SetTime(UInt32 stage, Float32 seconds) {
  CheckStage(stage);
  if (stage == mSustainStage) Throw(kUnitError_InvalidProperty);
  mTimes[stage] = kStageTime.Limit(seconds);
  // Stages without a time property of their own, such as the fifth, change without a notification.
  if (kTimeProperties[stage] != 0) Notify(kTimeProperties[stage]);
}

void EnvelopeState::SetLevel(UInt32 stage, Float32 level) {
  CheckStage(stage);
  if (stage != mSustainStage) Throw(kUnitError_InvalidProperty);
  mLevels[stage] = kStageLevel.Limit(level);
  Notify(kSamplerProperty_SustainLevel);
}

void EnvelopeState::SetCurveType(UInt32 stage, UInt32 curve) {
  CheckStage(stage);
  if (curve < kSamplerCurve_Linear || curve > kSamplerCurve_Convex) Throw(kUnitError_InvalidPropertyValue);
  if (stage == mSustainStage) Throw(kUnitError_InvalidProperty);
  mCurves[stage] = curve;
  Notify(kSamplerProperty_StageCurve);
}

void EnvelopeState::GetStageData(AUSamplerEnvelopeStageData& ioData) const {
  CheckStage(ioData.stage);
  if (!ioData.curve) Throw(kUnitError_InvalidPropertyValue);
  *ioData.curve = mCurves[ioData.stage];
}

void EnvelopeState::SetStageData(AUSamplerEnvelopeStageData data) {
  if (!data.curve) Throw(kUnitError_InvalidPropertyValue);
  SetCurveType(data.stage, *data.curve);
}

void EnvelopeState::LoadFromSpec(const EnvelopeSpec& spec) {
  // SetTime throws for the sustain stage, so these values fit only while that is none of the five
  // named here.
  SetTime(kDelay, spec.delay);
  SetTime(kAttack, spec.attack);
  SetTime(kHold, spec.hold);
  SetTime(kDecay, spec.decay);
  SetSustainLevel(spec.sustainLevel);
  SetTime(kRelease, spec.release);
}

void EnvelopeState::Save(HvQLDictionary& preset) const {
  ComponentState::Save(preset);
  if (mSustainStage != kSustain) preset.AddUInt32("sustain stage", mSustainStage);
  HvQLArray stages;
  for (UInt32 i = 0; i < mStageCount; ++i) {
    HvQLDictionary stage;
    stage.AddUInt32("stage", i);
    // Writes for each stage just what its setters take, so that Restore does not ask for a level
    // or a time where it would throw.
    if (i == mSustainStage) {
      stage.AddFloat32("level", GetLevel(i));
    } else {
      stage.AddFloat32("time", GetTime(i));
      stage.AddUInt32("curve", GetCurveType(i));
    }
    stages.AppendDictionary(stage.Get());
  }
  preset.AddArray("Stages", stages.Get());
}

void EnvelopeState::Restore(const HvQLDictionary& preset) {
  ComponentState::Restore(preset);
  HvQLArray stages(nullptr, true, false);
  preset.GetHvQLArray("Stages", stages);
  const UInt32 count = stages.Size();
  if (count == 0 || count > kMostStages) Throw(kUnitError_InvalidPropertyValue);
  // The count limits the sustain stage, and the sustain stage decides whether a stage takes a
  // level or a time, hence this order.
  SetStageCount(count);
  UInt32 sustainStage;
  if (preset.GetUInt32("sustain stage", sustainStage)) SetSustainStage(sustainStage);

  HvQLDictionary stage(nullptr, true, false);
  for (UInt32 i = 0; i < count; ++i) {
    UInt32 index, curve;
    Float32 time, level;
    if (!stages.GetHvQLDictionary(i, stage) || !stage.GetUInt32("stage", index)) {
      Throw(kUnitError_InvalidPropertyValue);
    }
    // Save writes 9999 for a stage such as the eighth, which lasts for ever. That is beyond the
    // limit of 60, so the stage keeps the time it has.
    if (stage.GetFloat32("time", time) && time != kForEver) SetTime(index, time);
    if (stage.GetFloat32("level", level)) SetLevel(index, level);
    if (stage.GetUInt32("curve", curve)) SetCurveType(index, curve);
  }
}
