/*
 * Reads files and property lists into runtime objects and replaces files as a whole. A replacement
 * is written to a temporary file beside the target and then renamed over it, so a reader finds
 * either the old content or the new.
 */
#include "platform/runtime/QLPropertyListFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <filesystem>

#include "Quillon/QLData.h"
#include "Quillon/QLPropertyList.h"
#include "Quillon/QLURL.h"
#include "platform/threads/Descriptor.h"

bool QLIsPlainFileName(const std::string& name) {
  // Refusing a leading dot also excludes the names for the current and parent folder. The explicit
  // length 2 keeps the zero byte in the set.
  return !name.empty() && name[0] != '.' && name.find_first_of(std::string_view("/\0", 2)) == std::string::npos;
}

QLRef QLReadFile(const std::string& path) {
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false));
  QLDataRef bytes = nullptr;
  QLURLCreateDataAndPropertiesFromResource(url, &bytes);
  return QLRef::Adopt(bytes);
}

bool QLReplaceFile(const std::string& path, QLDataRef data, mode_t mode) {
  std::error_code error;
  const std::string linked = std::filesystem::canonical(path, error);  // a link stays one
  const std::string& target = error ? path : linked;
  struct stat old;
  const bool exists = stat(target.c_str(), &old) == 0;
  if (exists && !S_ISREG(old.st_mode)) return false;

  static std::atomic<uint32_t> sCount{0};
  std::string temporary;
  int descriptor;
  do {
    // Process and counter make the name, such as a.plist.120-1; if a leftover file has it, the
    // next count is tried.
    temporary = target + "." + std::to_string(getpid()) + "-" + std::to_string(++sCount);
    descriptor = open(temporary.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, mode);
  } while (descriptor < 0 && errno == EEXIST);
  if (descriptor < 0) return false;
  const Descriptor file(descriptor);
  const UInt8* bytes = QLDataGetBytePtr(data);
  size_t left = QLDataGetLength(data);
  while (left != 0) {
    const ssize_t count = write(file.Get(), bytes, left);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    bytes += count;
    left -= count;
  }
  // The rename comes last, once all bytes are written and synced. An existing file's permissions
  // are copied, since the new file would otherwise have those from open.
  const bool done = left == 0 && (!exists || fchmod(file.Get(), old.st_mode & 07777) == 0) && fsync(file.Get()) == 0 &&
                    std::rename(temporary.c_str(), target.c_str()) == 0;
  if (!done) unlink(temporary.c_str());
  return done;
}

QLRef QLReadPropertyListFile(const std::string& path) {
  return QLRef::Adopt(QLPropertyListCreateWithData(QLReadFile(path), 0, nullptr));
}
