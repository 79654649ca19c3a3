#include "server/engine/GainStages.h"

#include <algorithm>

namespace engine {

void GainStages::Set(UInt32 stage, Float32 gain, UInt32 frames) {
  Change& change = mLastChanges.stages[stage];
  // A change that nobody has taken yet counts as made.
  const bool isPending = change.serial != mTaken[stage];
  change.from = frames == 0 ? gain : change.to;
  change.hasFrom = frames == 0 || isPending;
  change.to = gain;
  change.frames = frames;
  ++change.serial;
  mChanges.Set(mLastChanges);
}

void GainStages::SetNow(UInt32 index, Float32 gain, UInt32 frames) {
  Stage& stage = mStages[index];
  stage.current = frames == 0 ? gain : stage.target;
  stage.target = gain;
  stage.frames = frames;
  stage.state = frames == 0 ? Stage::kSteady : Stage::kStarting;
}

bool GainStages::TakeChanges() {
  const UInt32 version = mChanges.Version();
  if (version == mTakenVersion) return false;
  Changes changes;
  if (!mChanges.TryGet(changes)) return false;
  mTakenVersion = version;
  for (UInt32 i = 0; i < kStages; ++i) {
    const Change& change = changes.stages[i];
    if (change.serial == mTaken[i].load(std::memory_order_relaxed)) continue;
    if (change.hasFrom) SetNow(i, change.from, 0);
    if (change.frames != 0) SetNow(i, change.to, change.frames);
    mTaken[i] = change.serial;
  }
  return true;
}

void GainStages::Advance(SInt64 sampleTime, UInt32 frames) {
  for (Stage& stage : mStages) {
    if (stage.state == Stage::kSteady) continue;
    if (stage.state == Stage::kStarting) {
      stage.state = Stage::kRamping;
      stage.start = sampleTime;
      stage.position = stage.current;
      stage.step = (stage.target - stage.current) * (static_cast<Float32>(frames) / static_cast<Float32>(stage.frames));
    } else {
      stage.position += stage.step;
      stage.current = stage.position;
    }
    // The time does not tell all: after a pause the player's may begin before the ramp did.
    const bool isThere = stage.step < 0 ? stage.position <= stage.target : stage.position >= stage.target;
    if (isThere || stage.start + stage.frames <= sampleTime) {
      stage.state = Stage::kSteady;
      stage.current = stage.target;
    }
  }
}

bool GainStages::IsRamping() const {
  return std::ranges::any_of(mStages, [](const Stage& stage) { return stage.state != Stage::kSteady; });
}

Float32 GainStages::Product() const {
  Float32 product = 1;
  for (const Stage& stage : mStages) product *= stage.current;
  return product;
}

}  // namespace engine
