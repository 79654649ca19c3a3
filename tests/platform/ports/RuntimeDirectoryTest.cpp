#include "platform/ports/RuntimeDirectory.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

namespace {

TEST(RuntimeDirectory, ProgramsWithoutAnEnvironmentFindThatOfTheLogin) {
  const std::string login = "/run/user/" + std::to_string(geteuid());
  const bool isMine = mkdir(login.c_str(), 0700) == 0;
  if (access(login.c_str(), W_OK) != 0) GTEST_SKIP() << "nobody has logged in";
  unsetenv("SONORIX_RUNTIME_DIR");
  unsetenv("XDG_RUNTIME_DIR");
  const int directory = OpenRuntimeDirectory();
  EXPECT_EQ(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(directory)), login + "/sonorix");
  close(directory);
  if (isMine) std::filesystem::remove_all(login);
}

}  // namespace
