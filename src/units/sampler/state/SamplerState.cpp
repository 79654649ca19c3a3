/*
 * Does what all sampler states share: finding properties, telling views of changes, and saving
 * settings. Each class supplies its rows through Properties(), and a row without a rule for a task
 * is passed over. Views form a linked list under mViewsLock, and each keeps its state and all
 * parents alive.
 */
#include "units/sampler/state/SamplerState.h"

#include <mutex>
#include <string>

#include "units/sampler/state/StateProperties.h"

const SamplerState::PropertyRow* SamplerState::FindProperty(UInt32 id) const {
  const auto rows = Properties();
  const auto row = std::ranges::find(rows, id, &PropertyRow::id);
  return row == rows.end() ? nullptr : &*row;
}

void SamplerState::SetEnabled(bool isEnabled) {
  // The exchange tells what was there before, so setting the same value again notifies nobody.
  if (mIsEnabled.exchange(isEnabled) != isEnabled) Notify(kSamplerProperty_Enabled);
}

void SamplerState::Notify(UInt32 property) {
  const std::lock_guard lock(mViewsLock);
  for (StateView* view = mFirstView; view; view = view->mNext) view->Update(property);
}

void SamplerState::AddView(StateView& view) {
  // Holds the whole chain up to the root, and RemoveView must undo exactly this.
  for (const SamplerState* state = this; state; state = state->mParent) state->Ref();
  const std::lock_guard lock(mViewsLock);
  view.mNext = nullptr;
  view.mPrevious = mLastView;
  (mLastView ? mLastView->mNext : mFirstView) = &view;
  mLastView = &view;
}

void SamplerState::RemoveView(StateView& view) {
  {
    const std::lock_guard lock(mViewsLock);
    (view.mPrevious ? view.mPrevious->mNext : mFirstView) = view.mNext;
    (view.mNext ? view.mNext->mPrevious : mLastView) = view.mPrevious;
  }
  // The lock is released by now, as the last Unref may destroy this state along with its mutex.
  for (const SamplerState* state = this; state;) {
    // Read first, because the state may be gone after Unref.
    const SamplerState* const parent = state->mParent;
    state->Unref();
    state = parent;
  }
}

void SamplerState::SaveSettings(HvQLDictionary& preset) const {
  for (const PropertyRow& row : Properties()) {
    if (row.rules.save) row.rules.save(*this, preset);
  }
}

void SamplerState::RestoreSettings(const HvQLDictionary& preset) {
  for (const PropertyRow& row : Properties()) {
    if (row.rules.restore) row.rules.restore(*this, preset);
  }
}

void SamplerState::ResetSettings() {
  for (const PropertyRow& row : Properties()) {
    if (row.rules.reset) row.rules.reset(*this);
  }
}

void state_properties::Write(HvQLDictionary& preset, const char* key, AUSamplerRange range) {
  preset.AddUInt32((std::string("min ") + key).c_str(), range.low);
  preset.AddUInt32((std::string("max ") + key).c_str(), range.high);
}

bool state_properties::Read(const HvQLDictionary& preset, const char* key, AUSamplerRange& range) {
  // Starts from the present range, so a missing key keeps its old bound.
  UInt32 low = range.low, high = range.high;
  preset.GetUInt32((std::string("min ") + key).c_str(), low);
  preset.GetUInt32((std::string("max ") + key).c_str(), high);
  range = {static_cast<UInt8>(std::min(low, 255u)), static_cast<UInt8>(high)};
  return true;
}
