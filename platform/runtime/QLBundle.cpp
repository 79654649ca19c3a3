#include "Quillon/QLBundle.h"

#include <dlfcn.h>
#include <sys/stat.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "Quillon/Quillon.h"
#include "platform/runtime/LinkTimeVersion.h"
#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLPropertyListFile.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/PerProcess.h"

namespace {

std::atomic<SInt32> sLinkTimeVersion = 360 << 16;

bool Exists(const std::string& path, mode_t kind) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && (status.st_mode & S_IFMT) == kind;
}

class BundleObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_Bundle;
  using Reference = QLBundleRef;
  explicit BundleObject(std::string path) : QLObject(kType), path(std::move(path)) {}
  std::u16string Describe() const override { return QLWiden("<bundle " + path + ">"); }

  /// The folder with the string tables in the user's language, else in English.
  std::string TableFolder() const {
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
      const char* locale = secure_getenv(variable);
      if (!locale || !*locale) continue;
      const std::string language = std::string(locale).substr(0, 2);
      if (QLIsPlainFileName(language) && Exists(path + "/" + language, S_IFDIR)) return path + "/" + language;
      break;
    }
    return path + "/en";
  }

  /// The string tables are read once. Null when there is no such table.
  QLRef Table(const std::string& name) const {
    const std::lock_guard lock(mMutex);
    auto found = mTables.find(name);
    if (found == mTables.end()) {
      const QLRef table =
          QLIsPlainFileName(name) ? QLReadPropertyListFile(TableFolder() + "/" + name + ".plist") : QLRef();
      found = mTables.emplace(name, table).first;
    }
    return found->second;
  }

  const std::string path;

 private:
  mutable std::mutex mMutex;
  mutable std::map<std::string, QLRef> mTables;
};

struct Bundles {
  std::mutex mutex;
  std::map<std::string, QLRef> byIdentifier;
};

}  // namespace

std::string QLDataFolder() {
  if (const char* folder = secure_getenv("SONORIX_DATA_DIR"); folder && *folder) return folder;
  Dl_info library;
  if (!dladdr(&sLinkTimeVersion, &library) || !library.dli_fname) return {};
  const std::string path = library.dli_fname;
  const size_t slash = path.rfind('/');
  return (slash == std::string::npos ? "." : path.substr(0, slash)) + "/sonorix";
}

void SetVersionOfLinkTimeLibrary(SInt32 version) { sLinkTimeVersion = version; }

SInt32 QLVersionOfLinkTimeLibrary(const char* name) {
  return name && std::strcmp(name, "Sonorix") == 0 ? sLinkTimeVersion.load() : -1;
}

QLBundleRef QLBundleGetBundleWithIdentifier(QLStringRef identifier) {
  return QLCall([&]() -> QLBundleRef {
    const std::string name = QLUTF8(identifier);
    if (!QLIsPlainFileName(name)) return nullptr;
    auto& bundles = PerProcess<Bundles>();
    const std::lock_guard lock(bundles.mutex);
    if (const auto found = bundles.byIdentifier.find(name); found != bundles.byIdentifier.end()) return found->second;
    const std::string path = QLDataFolder() + "/" + name;
    if (!Exists(path, S_IFDIR)) return nullptr;
    return bundles.byIdentifier.emplace(name, QLRef::Adopt(QLNew<BundleObject>(path))).first->second;
  });
}

QLBundleRef QLBundleGetMainBundle(void) { return nullptr; }

QLURLRef QLBundleCopyURL(QLBundleRef bundle) {
  const auto* object = QLCast<BundleObject>(bundle);
  return object ? QLURLCreateWithFilePath(object->path.c_str(), true) : nullptr;
}

QLStringRef QLBundleCopyLocalizedString(QLBundleRef bundle, QLStringRef key, QLStringRef value, QLStringRef table) {
  return QLCall([&]() -> QLStringRef {
    if (const auto* object = QLCast<BundleObject>(bundle)) {
      const auto entry = QLAs<QLStringRef>(QLDictionaryGetValue(object->Table(QLUTF8(table)), key));
      if (entry) return QLRetained(entry);
    }
    return QLRetained(value ? value : key);
  });
}

QLURLRef QLBundleCopyResourceURL(QLBundleRef bundle, QLStringRef name, QLStringRef type, QLStringRef subdirectory) {
  const auto* object = QLCast<BundleObject>(bundle);
  if (!object) return nullptr;
  return QLCall([&]() -> QLURLRef {
    std::string file = QLUTF8(name);
    if (type) file += "." + QLUTF8(type);
    const std::string folder = QLUTF8(subdirectory);
    if (!QLIsPlainFileName(file) || (subdirectory && !QLIsPlainFileName(folder))) return nullptr;
    const std::string path = object->path + (subdirectory ? "/" + folder : "") + "/" + file;
    return Exists(path, S_IFREG) ? QLURLCreateWithFilePath(path.c_str(), false) : nullptr;
  });
}
