#include "platform/ports/RuntimeDirectory.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

namespace {

std::string RuntimePath() {
  if (const char* path = secure_getenv("SONORIX_RUNTIME_DIR")) return path;
  if (const char* path = secure_getenv("XDG_RUNTIME_DIR")) return std::string(path) + "/sonorix";
  // Programs with the rights of another group do not see their environment. All know the folder of a login without it.
  // In a container it may be there only to hold another service's socket.
  const std::string user = std::to_string(geteuid());
  const std::string login = "/run/user/" + user;
  return euidaccess(login.c_str(), W_OK) == 0 ? login + "/sonorix" : "/tmp/sonorix-" + user;
}

}  // namespace

int OpenRuntimeDirectory() {
  const std::string path = RuntimePath();
  mkdir(path.c_str(), 0700);
  const int directory = open(path.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  struct stat state;
  if (directory < 0 || (fstat(directory, &state) == 0 && (state.st_uid == geteuid() || state.st_uid == 0))) {
    return directory;
  }
  close(directory);
  return -1;
}
