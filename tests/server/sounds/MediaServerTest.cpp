#include "Sonorix/MediaServer.h"

#include <gtest/gtest.h>

#include "server/sounds/SystemSoundServer.h"
#include "support/Files.h"

TEST(MediaServer, StartsAgainWhileACallIsStillInTheLastOne) {
  const TemporaryFolder folder;
  setenv("SONORIX_RUNTIME_DIR", (folder / "run").c_str(), 1);
  ASSERT_EQ(MediaServerStart(nullptr), 0);
  const auto call = SystemSoundServer::Instance();
  MediaServerStop();
  EXPECT_EQ(MediaServerStart(nullptr), 0);
  MediaServerStop();
}
