#include "Quillon/Quillon.h"
#include "platform/runtime/QLRef.h"

extern "C" int LLVMFuzzerTestOneInput(const UInt8* data, size_t size) {
  const QLRef bytes = QLRef::Adopt(QLDataCreateWithBytesNoCopy(data, size));
  const QLRef object = QLRef::Adopt(QLPropertyListCreateWithData(bytes, 0, nullptr));
  if (!object) return 0;
  // What was read can be written, and reads as the same again, but for parts of seconds.
  const QLRef written = QLRef::Adopt(QLPropertyListCreateData(object, kQLPropertyList_XML, 0));
  const QLRef again = QLRef::Adopt(QLPropertyListCreateWithData(written, 0, nullptr));
  const QLRef rewritten = QLRef::Adopt(QLPropertyListCreateData(again, kQLPropertyList_XML, 0));
  if (written && !QLEqual(written, rewritten)) __builtin_trap();
  return 0;
}
