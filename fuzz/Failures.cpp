#include <gtest/gtest.h>

/// An expectation that fails ends the program, and libFuzzer keeps the input.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  GTEST_FLAG_SET(throw_on_failure, true);
  return 0;
}
