#include "Quillon/QLPreferences.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <map>
#include <mutex>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLPropertyListFile.h"
#include "platform/threads/Descriptor.h"
#include "platform/threads/PerProcess.h"

namespace {

constexpr const char* kAnyApplication = "any-application";

std::string ConfigurationFolder() {
  if (const char* folder = secure_getenv("SONORIX_CONFIG_DIR"); folder && *folder) return folder;
  if (const char* folder = secure_getenv("XDG_CONFIG_HOME"); folder && *folder == '/') {
    return std::string(folder) + "/sonorix";
  }
  const char* home = secure_getenv("HOME");
  return home && *home == '/' ? std::string(home) + "/.config/sonorix" : std::string();
}

/// The file of a domain; empty when there can be none.
std::string DomainPath(QLStringRef domain) {
  const std::string name = domain ? QLUTF8(domain) : kAnyApplication;
  const std::string folder = ConfigurationFolder();
  return QLIsPlainFileName(name) && !folder.empty() ? folder + "/" + name + ".plist" : std::string();
}

/// Empty when there is no file yet. Null when there is one that cannot be read, say after a slip while editing it.
QLRef ReadDictionary(const std::string& path) {
  const QLRef list = QLReadPropertyListFile(path);
  if (QLGetTypeID(list) == kQLType_Dictionary) return list;
  struct stat status;
  if (stat(path.c_str(), &status) == 0 && status.st_size != 0) return {};
  return QLRef::Adopt(QLDictionaryCreate(nullptr, nullptr, 0, &kQLObjectCallbacks, &kQLObjectCallbacks));
}

bool WriteDictionary(const std::string& path, const QLRef& dictionary) {
  const QLRef data = QLRef::Adopt(QLPropertyListCreateData(dictionary, kQLPropertyList_XML, 0));
  return data && QLReplaceFile(path, data, 0600);
}

struct Preferences {
  std::mutex mutex;
  std::map<std::string, QLRef> domains;  // what was read, by path

  QLRef Domain(const std::string& path) {
    auto found = domains.find(path);
    if (found == domains.end()) found = domains.emplace(path, ReadDictionary(path)).first;
    return found->second;
  }
};

}  // namespace

QLPropertyListRef QLPreferencesCopyValue(QLStringRef key, QLStringRef domain) {
  return QLCall([&]() -> QLPropertyListRef {
    const std::string path = DomainPath(domain);
    if (path.empty()) return nullptr;
    auto& preferences = PerProcess<Preferences>();
    const std::lock_guard lock(preferences.mutex);
    return QLRetain(QLDictionaryGetValue(preferences.Domain(path), key));
  });
}

bool QLPreferencesSynchronize(QLStringRef domain) {
  return QLCall([&] {
    auto& preferences = PerProcess<Preferences>();
    const std::lock_guard lock(preferences.mutex);
    preferences.domains.erase(DomainPath(domain));
    return true;
  });
}

bool QLPreferencesSetValue(QLStringRef key, QLPropertyListRef value, QLStringRef domain) {
  if (QLGetTypeID(key) != kQLType_String) return false;
  return QLCall([&] {
    const std::string path = DomainPath(domain);
    if (path.empty()) return false;
    std::filesystem::create_directories(ConfigurationFolder());

    auto& preferences = PerProcess<Preferences>();
    const std::lock_guard lock(preferences.mutex);
    // Another process may be saving a key of its own: one after the other, each upon what the last one left.
    const Descriptor order(open((path + ".lock").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600));
    if (order.Get() >= 0) flock(order.Get(), LOCK_EX);

    const QLRef changed = QLRef::Adopt(QLDictionaryCreateMutableCopy(ReadDictionary(path)));
    const bool done = value ? QLDictionarySetValue(changed, key, value) : QLDictionaryRemoveValue(changed, key);
    if (!done || !WriteDictionary(path, changed)) return false;
    preferences.domains.erase(path);  // the next reading gets an unchangeable copy of the value
    return true;
  });
}
