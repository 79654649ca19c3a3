#include "platform/ports/RuntimeDirectory.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <system_error>

namespace {

TEST(RuntimeDirectory, ProgramsWithoutAnEnvironmentFindThatOfTheLogin) {
  // Nobody else uses this user's folders meanwhile.
  constexpr uid_t kUser = 64987;
  const std::string login = "/run/user/64987", other = "/tmp/sonorix-64987";
  if (geteuid() != 0 || mkdir(login.c_str(), 0755) != 0) GTEST_SKIP() << "only root can log somebody in";
  unsetenv("SONORIX_RUNTIME_DIR");
  unsetenv("XDG_RUNTIME_DIR");
  const auto findAs = [](uid_t user) {
    EXPECT_EQ(seteuid(user), 0);
    const int directory = OpenRuntimeDirectory();
    EXPECT_EQ(seteuid(0), 0);
    std::error_code none;
    const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(directory), none);
    close(directory);
    return path;
  };
  EXPECT_EQ(findAs(kUser), other) << "the folder is not the user's";
  EXPECT_EQ(chown(login.c_str(), kUser, kUser), 0);
  EXPECT_EQ(findAs(kUser), login + "/sonorix");
  for (const std::string& folder : {login, other}) std::filesystem::remove_all(folder);
}

}  // namespace
