#include "platform/hardware/DeviceInformation.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLRef.h"

namespace {

TEST(DeviceInformation, ModelFitsOrLeavesTheBufferAlone) {
  char buffer[8] = "before";
  EXPECT_EQ(sysctlbyname("hw.model", buffer, 5), -1);
  EXPECT_STREQ(buffer, "before");
  EXPECT_EQ(sysctlbyname("hw.model", buffer, 6), 0);
  EXPECT_STREQ(buffer, "Linux");
  EXPECT_EQ(sysctlbyname("hw.color", buffer, 8), -1);

  setenv("SONORIX_HARDWARE_MODEL", "W58,1", 1);
  EXPECT_EQ(sysctlbyname("hw.model", buffer, 8), 0);
  EXPECT_STREQ(buffer, "W58,1");
  unsetenv("SONORIX_HARDWARE_MODEL");
}

TEST(DeviceInformation, ClassIsKnownOnlyWhenTheEnvironmentNamesOne) {
  EXPECT_FALSE(QLRef::Adopt(PNCopyAnswer("DeviceClass")));
  setenv("SONORIX_DEVICE_CLASS", "Telvane", 1);
  EXPECT_EQ(QLUTF8(QLRef::Adopt(PNCopyAnswer("DeviceClass"))), "Telvane");
  EXPECT_FALSE(QLRef::Adopt(PNCopyAnswer("DeviceColor")));
  unsetenv("SONORIX_DEVICE_CLASS");
}

}  // namespace
