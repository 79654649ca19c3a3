#include "utility/SonorixBundle.h"

#include <dlfcn.h>

#include "platform/threads/PerProcess.h"
#include "utility/HvBundleLocker.h"
#include "utility/XLog.h"

namespace {

struct SonorixBundle {
  SonorixBundle() {
    constexpr const char* kIdentifier = "quorvel.audio.sonorix.Sonorix";
    bundle = QLRef::Retain(QLBundleGetBundleWithIdentifier(HvQLKey(kIdentifier)));
    if (!bundle) LogError("QLBundleGetBundleWithIdentifier(\"%s\") returned NULL", kIdentifier);
  }

  QLRef bundle;
};

}  // namespace

QLBundleRef GetSonorixBundle() { return PerProcess<SonorixBundle>().bundle; }

QLStringRef ThreadSafeQLCopyLocalizedStringFromTableInBundle(const HvQLKey& key, const HvQLKey& table,
                                                             QLBundleRef bundle) {
  const HvBundleLocker lock;
  return QLBundleCopyLocalizedString(bundle, key, key, table);
}

UInt32 HvLinkTimeSDKVersion() {
  static const UInt32 version = [] {
    const SInt32 linked = QLVersionOfLinkTimeLibrary("Sonorix");
    if (linked < 0) return 0;
    const SInt32 major = linked >> 16;
    return major <= 245 ? 0x20000 : major <= 272 ? 0x30000 : major <= 358 ? 0x40000 : 0x50000;
  }();
  return version;
}

void* HvSharedLibrary::LoadLibraryAndGetRoutineAddress(const char* routine, const char* path) {
  void* library = path ? dlopen(path, RTLD_LAZY | RTLD_LOCAL) : nullptr;
  return library && routine ? dlsym(library, routine) : nullptr;
}
