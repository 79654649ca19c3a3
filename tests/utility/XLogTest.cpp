#include "utility/XLog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "utility/Status.h"

namespace {

TEST(XLog, ThresholdsAndSubscopesDecideWhatIsWritten) {
  const OSType scope = FourCC("test");
  EXPECT_TRUE(XLog::LogEnabled(4));
  EXPECT_TRUE(XLog::LogEnabled(4, scope));
  EXPECT_FALSE(XLog::LogEnabled(5, scope));
  XLog::SetScopeLogThreshold(scope, 7);
  EXPECT_TRUE(XLog::LogEnabled(7, scope, 0x1000000));
  EXPECT_FALSE(XLog::LogEnabled(7));

  const OSType quiet = FourCC("qiet");
  XLog::SetScopeSubscopeEnables(quiet, 2);
  EXPECT_TRUE(XLog::LogEnabled(4, quiet));
  EXPECT_TRUE(XLog::LogEnabled(4, quiet, 3));
  EXPECT_FALSE(XLog::LogEnabled(4, quiet, 4));
  EXPECT_FALSE(XLog::LogEnabled(5, quiet, 2));
}

TEST(XLog, WritesOneLineWithTimeAndThread) {
  testing::internal::CaptureStderr();
  std::thread([] {
    XLog::SetThreadName("a thread with a long name");
    XLog::Log(3, "%d frames lost\n", 12);
    XLog::Log(3, "%s", std::string(3000, 'x').c_str());
  }).join();
  const std::string text = testing::internal::GetCapturedStderr();
  const size_t end = text.find('\n');
  EXPECT_THAT(text.substr(0, end), testing::MatchesRegex("..:..:..\\.... <a thread with a long name> 12 frames lost"));
  EXPECT_EQ(text.size() - end - 1, 1024u);
  EXPECT_EQ(text.back(), '\n');
}

}  // namespace
