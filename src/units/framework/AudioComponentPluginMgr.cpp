#include "units/framework/AudioComponentPluginMgr.h"

namespace {

bool IsVisible(const AudioComponentDescription& description) {
  return (description.flags & ~gComponentVisibilityMask) == 0;
}

bool Matches(const AudioComponentDescription& description, const AudioComponentDescription& wanted) {
  const auto fits = [](OSType code, OSType wantedCode) { return wantedCode == 0 || code == wantedCode; };
  return fits(description.type, wanted.type) && fits(description.subtype, wanted.subtype) &&
         fits(description.manufacturer, wanted.manufacturer) && IsVisible(description);
}

std::array<UInt32, 3> KeyOf(const AudioComponentDescription& description) {
  return {description.type, description.subtype, ~description.manufacturer};
}

}  // namespace

AudioComponentPluginMgr& AudioComponentPluginMgr::Instance() {
  static AudioComponentPluginMgr* const instance = new AudioComponentPluginMgr;  // components outlive everything
  return *instance;
}

APComponent* AudioComponentPluginMgr::Register(const AudioComponentDescription& description, QLStringRef name,
                                               UInt32 version, AudioComponentFactory factory) {
  if (!IsVisible(description)) return nullptr;
  const std::lock_guard lock(mLock);
  const auto [entry, isNew] = mComponents.try_emplace(KeyOf(description), description, name, version, factory);
  return isNew ? &entry->second : nullptr;
}

APComponent* AudioComponentPluginMgr::FindNext(APComponent* after, const AudioComponentDescription& wanted) {
  const std::lock_guard lock(mLock);
  auto entry = after ? mComponents.upper_bound(KeyOf(after->Description())) : mComponents.begin();
  for (; entry != mComponents.end(); ++entry) {
    if (Matches(entry->second.Description(), wanted)) return &entry->second;
  }
  return nullptr;
}

UInt32 AudioComponentPluginMgr::Count(const AudioComponentDescription& wanted) {
  const std::lock_guard lock(mLock);
  return std::count_if(mComponents.begin(), mComponents.end(),
                       [&](const auto& entry) { return Matches(entry.second.Description(), wanted); });
}
