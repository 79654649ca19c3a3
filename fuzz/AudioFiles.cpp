#include "support/AudioFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const UInt8* data, size_t size) {
  MemoryFile file({data, data + size});
  try {
    ReadEverything(file.Read());
  } catch (OSStatus) {
    // It need not open.
  }
  return 0;
}
