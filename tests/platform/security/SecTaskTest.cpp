#include "platform/security/SecTask.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLRef.h"
#include "support/Files.h"

namespace {

audit_token_t TokenOf(pid_t process) { return {process, geteuid(), getegid(), {}}; }

/// Whether this program, the sender, has a permission.
bool IsGranted(const char* name) {
  const auto task = SecTaskCreateWithAuditToken(TokenOf(getpid()));
  return QLBooleanGetValue(QLRef::Adopt(SecTaskCopyValueForEntitlement(task, name)));
}

class Entitlements : public testing::Test {
 protected:
  Entitlements() { setenv("SONORIX_ENTITLEMENTS", mPath.c_str(), 1); }
  ~Entitlements() override { unsetenv("SONORIX_ENTITLEMENTS"); }

  void Write(const std::string& grants, mode_t mode = 0644) {
    const std::string text = "<plist version=\"1.0\"><dict>" + grants + "</dict></plist>";
    WriteWholeFile(mPath, ByteSpan(reinterpret_cast<const UInt8*>(text.data()), text.size()));
    ASSERT_EQ(chmod(mPath.c_str(), mode), 0);
  }

  const TemporaryFolder mFolder;
  const std::string mPath = mFolder / "Entitlements.plist";
  const std::string mProgram = std::filesystem::read_symlink("/proc/self/exe");
};

TEST_F(Entitlements, OnlyTrueInASafeFileGrants) {
  EXPECT_FALSE(IsGranted("one")) << "without a file";
  const std::string granted = "<dict><key>one</key><true/><key>two</key><integer>1</integer></dict>";
  const struct {
    std::string program;
    mode_t mode;
    bool isGranted;
  } cases[] = {
      {mProgram, 0644, true},  {"*", 0400, true},       {"/bin/other", 0644, false},
      {mProgram, 0666, false}, {mProgram, 0664, false},
  };
  for (const auto& [program, mode, isGranted] : cases) {
    Write("<key>" + program + "</key>" + granted, mode);
    EXPECT_EQ(IsGranted("one"), isGranted) << program << " " << std::oct << mode;
    EXPECT_FALSE(IsGranted("two")) << "a number";
    EXPECT_FALSE(IsGranted("three"));
  }
  Write("<key>*</key>" + granted + "<key>" + mProgram + "</key><dict><key>one</key><false/></dict>");
  EXPECT_FALSE(IsGranted("one")) << "refused to this program alone";
}

TEST_F(Entitlements, InstalledFileLetsAllProgramsDecodeAMR) {
  unsetenv("SONORIX_ENTITLEMENTS");
  EXPECT_TRUE(IsGranted(kEntitlement_AMRDecoding));
  EXPECT_FALSE(IsGranted(kEntitlement_AMREncoding));
}

TEST_F(Entitlements, ProcessThatIsGoneHasNoTask) {
  const pid_t child = fork();
  if (child == 0) _exit(0);
  EXPECT_EQ(waitpid(child, nullptr, 0), child);
  EXPECT_FALSE(SecTaskCreateWithAuditToken(TokenOf(child)));
  EXPECT_FALSE(SecTaskCreateWithAuditToken(gBogusAuditToken));
  EXPECT_FALSE(SecTaskCopyValueForEntitlement(nullptr, kEntitlement_AMRDecoding));
}

}  // namespace
