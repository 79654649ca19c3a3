/*
 * Keeps the process's components in a sorted map and answers searches over it. FindNext and Count
 * first call CheckRegistration, which registers the built-in units or loads the codec library when
 * the wanted type could need them; the units come back through AudioComponentRegister into
 * Register. Two locks are involved: the registration mutex spans a whole registration, sLock only
 * the work on the map. A thread that holds sLock never takes the other one, and this order must be
 * kept.
 */
#include "units/framework/AudioComponentPluginMgr.h"

#include <dlfcn.h>

#include <cstdlib>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/HoldOverFork.h"
#include "platform/threads/PerProcess.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/SonorixBundle.h"
#include "utility/XLog.h"

namespace {

constexpr OSType kUnitTypes[] = {
    kComponentType_OutputUnit,          kComponentType_MusicDevice,       kComponentType_MusicEffect,
    kComponentType_FormatConverterUnit, kComponentType_EffectUnit,        kComponentType_MixerUnit,
    kComponentType_PannerUnit,          kComponentType_OfflineEffectUnit, kComponentType_GeneratorUnit,
};
constexpr OSType kCodecTypes[] = {kComponentType_Codec, kComponentType_Decoder, kComponentType_Encoder};

bool IsVisible(const AudioComponentDescription& description) {
  // One flag outside the mask is enough to hide a component: with a mask of 1, flags of 1 pass and
  // flags of 3 do not.
  return (description.flags & ~gComponentVisibilityMask) == 0;
}

bool Matches(const AudioComponentDescription& description, const AudioComponentDescription& wanted) {
  // A wanted code of 0 fits every code, so a description of zeros finds all visible components.
  // The wanted flags are not compared.
  const auto fits = [](OSType code, OSType wantedCode) { return wantedCode == 0 || code == wantedCode; };
  return fits(description.type, wanted.type) && fits(description.subtype, wanted.subtype) &&
         fits(description.manufacturer, wanted.manufacturer) && IsVisible(description);
}

std::array<UInt32, 3> KeyOf(const AudioComponentDescription& description) {
  // Inverting the manufacturer turns its order around in the ascending map: 1 becomes 0xFFFFFFFE
  // and 2 becomes 0xFFFFFFFD, so 2 comes first. Flags are no part of the key, so components that
  // differ only in them collide.
  return {description.type, description.subtype, ~description.manufacturer};
}

void RegisterBuiltInUnits() {
  for (const BuiltInUnit* unit : BuiltInUnits()) {
    const AudioComponentDescription description{unit->type, unit->subtype, kComponentManufacturer_Quorvel, unit->flags,
                                                0};
    // Goes through the public function because that one retains the name, which must outlive the
    // temporary reference made here.
    AudioComponentRegister(&description, QLRef::Adopt(QLStringCreateWithUTF8(unit->name)), unit->version,
                           unit->factory);
  }
}

/// Loads the library that registers the codecs. It stays loaded.
void RegisterEmbeddedAudioCodecs() {
  const QLRef url = QLRef::Adopt(QLBundleCopyURL(GetSonorixBundle()));
  char path[1024];
  // A failure here or below leaves the codecs out for good: mCodecsRegistered is already set, so
  // no later search tries again.
  if (!QLURLGetFileSystemPath(url, path, sizeof path)) return;
  const std::string libraryPath = std::string(path) + "/AudioCodecs";
  // RTLD_NOW makes an unresolved function fail here, where it can be logged, and not at its first
  // call.
  void* library = dlopen(libraryPath.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) return XLog::Log(3, "couldn't open library %s:\n%s", libraryPath.c_str(), dlerror());
  constexpr const char* kEntry = "RegisterExternalAudioCodecs";
  const auto registerCodecs = reinterpret_cast<void (*)(void*)>(dlsym(library, kEntry));
  if (!registerCodecs) return XLog::Log(3, "couldn't lookup symbol %s:\n%s", kEntry, dlerror());
  registerCodecs(nullptr);
}

}  // namespace

AudioComponentPluginMgr& AudioComponentPluginMgr::Instance() {
  static AudioComponentPluginMgr* const instance = new AudioComponentPluginMgr;  // components outlive everything
  return *instance;
}

AudioComponentPluginMgr::AudioComponentPluginMgr() {
  // The variable counts as set whatever its value. Both flags then start as true, so neither the
  // built-in units nor the codec library are ever brought in.
  const bool onlyTheApplications = std::getenv("HvNoAudioComponentPlugIns");
  mUnitsRegistered = mCodecsRegistered = onlyTheApplications;
  HoldOverFork<sLock>();
}

void AudioComponentPluginMgr::CheckRegistration(OSType type) {
  // Held until registration is done, so that another thread's search waits for the full set and
  // does not see a set flag beside a half-filled map.
  const std::lock_guard lock(PerProcess<RegistrationMutex>());
  const auto wanted = [type](const auto& types) {
    // Type 0 could match anything and therefore brings in both sets.
    return type == 0 || std::find(std::begin(types), std::end(types), type) != std::end(types);
  };
  // The flags are set first: what is being registered may search.
  if (!mUnitsRegistered && wanted(kUnitTypes)) {
    mUnitsRegistered = true;
    RegisterBuiltInUnits();
  }
  if (!mCodecsRegistered && wanted(kCodecTypes)) {
    mCodecsRegistered = true;
    RegisterEmbeddedAudioCodecs();
  }
}

APComponent* AudioComponentPluginMgr::Register(const AudioComponentDescription& description, QLStringRef name,
                                               UInt32 version, AudioComponentFactory factory) {
  if (!IsVisible(description)) return nullptr;
  const std::lock_guard lock(sLock);
  // An existing entry is left alone, so the first registration wins. The returned address stays
  // good because map nodes do not move and nothing here erases them.
  const auto [entry, isNew] = mComponents.try_emplace(KeyOf(description), description, name, version, factory);
  return isNew ? &entry->second : nullptr;
}

APComponent* AudioComponentPluginMgr::FindNext(APComponent* after, const AudioComponentDescription& wanted) {
  CheckRegistration(wanted.type);
  const std::lock_guard lock(sLock);
  // The search goes on from the key, not from the age of an entry: a component registered between
  // two calls is still found if its key is greater.
  auto entry = after ? mComponents.upper_bound(KeyOf(after->Description())) : mComponents.begin();
  for (; entry != mComponents.end(); ++entry) {
    if (Matches(entry->second.Description(), wanted)) return &entry->second;
  }
  return nullptr;
}

UInt32 AudioComponentPluginMgr::Count(const AudioComponentDescription& wanted) {
  CheckRegistration(wanted.type);
  const std::lock_guard lock(sLock);
  return std::count_if(mComponents.begin(), mComponents.end(),
                       [&](const auto& entry) { return Matches(entry.second.Description(), wanted); });
}
