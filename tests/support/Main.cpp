#include <gtest/gtest.h>

#include "support/Peer.h"

int main(int argc, char** argv) {
  int exitCode = 0;
  if (Peer::Run(argc, argv, exitCode)) return exitCode;
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
