/*
 * Moves a level through timed stages and tells it as a control source. Configure and Modulate set
 * the stages' goals and times through Shape, while the gate calls choose the stage through Enter.
 * The owner asks RunFrames how far it may go and passes no more than that to Run, which moves the
 * level, counts down and changes stages at their ends. After kRelease or kClosing the envelope is
 * off.
 */
#include "units/sampler/voice/VoiceEnvelope.h"

#include <cmath>

#include "platform/Saturate.h"

namespace {

constexpr Float32 kSilence = 1.5848932e-05f;  // -96 dB
constexpr Float32 kShortestFall = 0.001f;     // seconds
constexpr Float32 kLongest = 60;
constexpr UInt32 kHoldFrames = 999'999;  // of a stage that the state does not have

// For a linear curve this is what each frame adds: 0 to 1 in 100 frames gives 0.01. For the others
// it is what each frame multiplies by, chosen so that all frames together reach kSilence: 100
// frames give about 0.895. A concave rise takes the mirrored 1.105, to grow instead.
Float64 CurveFactor(UInt32 curve, Float32 start, Float32 end, UInt32 frames) {
  if (curve == kSamplerCurve_Linear) return frames == 0 ? 0 : (Float64{end} - start) / frames;
  const Float64 factor = frames == 0 ? 0 : std::pow(Float64{kSilence}, 1.0 / frames);
  return curve == kSamplerCurve_Concave && end > start ? 2 - factor : factor;
}

}  // namespace

void VoiceEnvelope::Configure(const EnvelopeState& state, Float32 sampleRate) {
  mElementID = state.GetElementID();
  mIsEnabled = state.IsEnabled();
  mSampleRate = sampleRate;

  const UInt32 count = std::min<UInt32>(state.GetStageCount(), kOff);
  const UInt32 sustain = state.GetSustainStage();
  mHasSustain = sustain != kSampler_Unset;
  mSustainLevel = mHasSustain ? state.GetLevel(std::min(sustain, EnvelopeState::kMostStages - 1)) : 0;

  Float32 level = 0;
  for (UInt32 i = 0; i < kOff; ++i) {
    Stage& stage = mStages[i];
    // The stage behind the sustain falls to silence, or kRelease when there is no sustain.
    const bool isFall = i == kClosing || i == (mHasSustain ? sustain + 1 : UInt32{kRelease});
    // Missing stages hold the level reached, and the negative time marks them for Shape. kClosing
    // is set up in any case, since FastRelease needs it.
    if (i >= count && i != kClosing) {
      stage = {.start = level, .end = level, .seconds = -1};
    } else {
      stage = {.start = level, .end = state.GetLevel(i), .seconds = state.GetTime(i), .curve = state.GetCurveType(i)};
      level = stage.end;
      // The time is that of a whole fall to 0, and Run breaks it off at the sustain level. A
      // linear decay of 1 second from 1 to 0.5 is thus over after half a second.
      if (mHasSustain && i + 1 == sustain) {  // falls to silence, unless it meets the sustain level
        stage.end = 0;
        level = mSustainLevel;
      } else if (isFall) {  // from whatever level the stage finds
        // The time is meant for a fall from 1, so a linear one that begins at 0.5 is silent after
        // half of it.
        stage.start = 1;
        stage.end = level = 0;
      }
    }
    Shape(i);
  }
  Tell();
}

/// Works out how long a stage takes and how it runs.
void VoiceEnvelope::Shape(UInt32 index) {
  Stage& stage = mStages[index];
  if (index == kSustain && mHasSustain) {
    stage.start = stage.end = mSustainLevel * Limit(mInputs[kSustain], 0, 1);
  }
  Float32 seconds = stage.seconds;
  // The sustain's input is a factor and was used above; kClosing has no input.
  const Float32 octaves = index < kInputs && index != kSustain ? mInputs[index] : 0;
  // A time of 0 could not be stretched, so it counts as 0.0001 seconds here: 10 octaves make
  // 0.1024 of it.
  if (octaves != 0) seconds = std::max(seconds, 0.0001f) * std::exp2(octaves);
  seconds = Limit(seconds, stage.end < stage.start ? kShortestFall : 0, kLongest);
  const UInt32 before = stage.frames;
  stage.frames = stage.seconds < 0 ? kHoldFrames : SaturateTo<UInt32>(seconds * mSampleRate + 0.5f);

  // With 300 of 400 frames left and a new length of 800, 600 are left. At least one must remain,
  // because a run of 0 frames does not leave a stage.
  if (mStage == index && mLeft != kForEver && before != 0 && stage.frames != before) {
    // In the middle of it: the rest of the way takes the new time.
    mLeft = std::max(SaturateTo<UInt32>(static_cast<Float64>(mLeft) * stage.frames / before), 1u);
    stage.factor = CurveFactor(stage.curve, mLevel, stage.end, mLeft);
  } else {
    stage.factor = CurveFactor(stage.curve, stage.start, stage.end, stage.frames);
  }
}

void VoiceEnvelope::Modulate(Inputs inputs) {
  for (UInt32 i = 0; i < kInputs; ++i) {
    // Shape works out powers, so only stages whose input changed go through it.
    if (inputs[i] == mInputs[i]) continue;
    mInputs[i] = inputs[i];
    Shape(i);
  }
}

void VoiceEnvelope::OpenGate() {
  mIsGateOpen = true;
  mUntilRelease = kForEver;
  mLevel = 0;
  Enter(kDelay);
  Tell();
}

void VoiceEnvelope::CloseGate(UInt32 frame) {
  if (!mIsGateOpen) return;
  // Only noted here. Run counts the frames down and then calls again with 0.
  if (frame != 0) {
    mUntilRelease = frame;
    return;
  }
  mIsGateOpen = false;
  mUntilRelease = kForEver;
  if (mStage < kRelease) Enter(kRelease);
}

void VoiceEnvelope::FastRelease() {
  mIsGateOpen = false;
  mUntilRelease = kForEver;
  // A closing that is under way is not begun anew, and an envelope that is off stays off.
  if (mStage < kClosing) Enter(kClosing);
}

void VoiceEnvelope::ShutDown() {
  mIsGateOpen = false;
  mUntilRelease = kForEver;
  mStage = kOff;
}

/// Stages that take no time are over at once.
void VoiceEnvelope::Enter(UInt32 stage) {
  // Goes on until a stage takes time. With no delay, attack or hold, the level jumps to each
  // stage's end and the decay begins at once.
  for (; stage < kOff; ++stage) {
    if (stage == kSustain) {
      // Silence cannot rise again from here, so the envelope ends instead of holding a level of 0.
      if (mLevel == 0) break;
      // On to the release, at the level reached.
      if (!mIsGateOpen || !mHasSustain) continue;
      mStage = stage;
      mLeft = kForEver;
      return;
    }
    mStage = stage;
    mLeft = mStages[stage].frames;
    if (mLeft != 0) return;
    mLevel = mStages[stage].end;
    if (stage >= kRelease) break;
  }
  mStage = kOff;
  mLevel = 0;
}

Float32 VoiceEnvelope::LevelAfter(UInt32 frames) const {
  const Stage& stage = mStages[mStage];
  // A level that holds needs no curve, and a modulated sustain is followed from here.
  if (stage.start == stage.end && mStage < kRelease) return stage.end;
  const bool isRise = stage.end > stage.start;
  switch (stage.curve) {
    case kSamplerCurve_Concave: {
      // Multiplying never leaves 0, so a rise begins at kSilence.
      const Float64 level = isRise ? std::max(mLevel, kSilence) : mLevel;
      return static_cast<Float32>(std::min(level * std::pow(stage.factor, frames), 1.0));
    }
    case kSamplerCurve_Convex: {
      // What shrinks here is the distance to the goal: from 0 to 1 with a factor of 0.5, the level
      // is 0.5 and then 0.75.
      const Float64 goal = isRise ? 1 : stage.end;
      return static_cast<Float32>(goal - (goal - mLevel) * std::pow(stage.factor, frames));
    }
    default:
      return static_cast<Float32>(std::clamp(mLevel + frames * stage.factor, 0.0, 1.0));
  }
}

void VoiceEnvelope::Run(UInt32 frames) {
  if (mStage == kOff || frames == 0) return Tell();
  mLevel = LevelAfter(frames);
  if (mUntilRelease != kForEver) mUntilRelease -= frames;
  // The counts are unsigned: more frames than RunFrames allowed would wrap them.
  if (mLeft != kForEver) mLeft -= frames;

  // Comes first, so that a gate closing on the last frame of a stage leads to the release and not
  // to the next stage.
  if (mUntilRelease == 0) {
    CloseGate(0);
  } else if (mStage == kDecay && mHasSustain && mLevel <= mStages[kSustain].end) {
    // The last step may have gone below the sustain level.
    mLevel = mStages[kSustain].end;
    Enter(kSustain);
  } else if (mStage >= kRelease && (mLevel <= 0 || mLeft == 0)) {
    Enter(kOff);
  } else if (mLeft == 0) {
    Enter(mStage + 1);
  }
  Tell();
}
