#include "units/graph/AudioUnitNodeInfo.h"

#include "utility/Status.h"

OSStatus AudioUnitNodeInfo::Open() {
  if (mUnit) return kNoError;
  const AudioComponent component = AudioComponentFindNext(nullptr, &mDescription);
  return component ? AudioComponentInstanceNew(component, &mUnit) : OSStatus{kGraphError_NoComponent};
}

OSStatus AudioUnitNodeInfo::Initialize() {
  if (mIsInitialized) return kNoError;
  if (!mUnit) return kGraphError_NodeNotOpen;
  const OSStatus status = AudioUnitInitialize(mUnit);
  mIsInitialized = status == kNoError;
  return status;
}

OSStatus AudioUnitNodeInfo::Uninitialize() {
  if (!mUnit) return kGraphError_NodeNotOpen;
  const OSStatus status = AudioUnitUninitialize(mUnit);
  if (status == kNoError) mIsInitialized = false;
  return status;
}

bool AudioUnitNodeInfo::TryTurn(AUBase::Changes& outChanges) {
  AUBase* const unit = mUnit ? AUBase::Find(mUnit) : nullptr;
  if (!unit) return true;
  mTurn.emplace(*unit, outChanges, RenderGate::kAMoment, std::nothrow);
  return mTurn->HasIt();
}

bool AudioUnitNodeInfo::IsInsideRender() const {
  AUBase* const unit = mUnit ? AUBase::Find(mUnit) : nullptr;
  return unit && unit->Gate().IsInsideRender();
}
