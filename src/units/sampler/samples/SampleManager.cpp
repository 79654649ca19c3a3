#include "units/sampler/samples/SampleManager.h"

#include <limits.h>
#include <sys/stat.h>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioFile.h"
#include "units/sampler/samples/FileSample.h"
#include "units/sampler/samples/MemorySample.h"
#include "utility/HvQLCollections.h"

namespace {

/// Whether there is a file. A preset could also name a device or a pipe, which may never come to an end.
bool IsThere(QLURLRef url) {
  char path[PATH_MAX];
  struct stat info;
  return QLURLGetFileSystemPath(url, path, sizeof path) && stat(path, &info) == 0 && S_ISREG(info.st_mode);
}

bool HasText(QLStringRef string, const char* text) { return HvQLString::GetText(string, kQLEncoding_UTF8) == text; }

/// The part of the URL from the keyword's folder on, in another folder.
QLRef InFolder(QLURLRef url, const char* keyword, QLURLRef folder) {
  const QLStringRef text = QLURLGetString(url);
  const SInt64 found = QLStringFindIgnoringCase(text, HvQLKey(keyword));
  if (found < 0) return {};
  const size_t start = found + 1;  // behind the slash, or the path would not be one below the folder
  const QLRef path = QLRef::Adopt(QLStringCreateSubstring(text, start, QLStringGetLength(text) - start));
  const QLRef inFolder = QLRef::Adopt(QLURLCreateWithString(path, folder));
  return IsThere(inFolder) ? inFolder : QLRef();
}

}  // namespace

Held<const Sample> SampleManager::GetSample(QLURLRef url) {
  if (HasText(QLRef::Adopt(QLURLCopyScheme(url)), "wave")) {
    const QLRef name = QLRef::Adopt(QLURLCopyLastPathComponent(url));
    return MakeHeld<MemorySample>(url, HasText(name, "sine") ? MemorySample::kSine : MemorySample::kSilence);
  }
  const QLRef file = SearchForResource(url);
  if (!file) Throw(kFileError_FileNotFound);
  return FileSample::Open(file);
}

Held<const Sample> SampleManager::GetSilence() { return MakeHeld<MemorySample>(nullptr, MemorySample::kSilence); }

QLRef SearchForResource(QLURLRef url) {
  if (IsThere(url)) return QLRef::Retain(url);
  for (const QLFolder kind : {kQLFolder_Documents, kQLFolder_Downloads}) {
    const QLRef folder = QLRef::Adopt(QLURLCopyStandardFolder(kind));
    for (const char* keyword : {"/Sounds/", "/Sampler%20Files/", "/Quorvel%20Loops/"}) {
      if (QLRef found = InFolder(url, keyword, folder)) return found;
    }
  }
  return {};
}
