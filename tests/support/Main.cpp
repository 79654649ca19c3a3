#include <gtest/gtest.h>

#include "support/Peer.h"

#ifdef __SANITIZE_THREAD__
/// Nobody else knows the locks of a device that is still being made: they can be taken in any order.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "deadlock:AQMEDevice::AQMEDevice\n";
}
#endif

int main(int argc, char** argv) {
  int exitCode = 0;
  if (Peer::Run(argc, argv, exitCode)) return exitCode;
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
