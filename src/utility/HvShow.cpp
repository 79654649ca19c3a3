#include "Sonorix/HvShow.h"

#include "utility/OpaqueObject.h"

namespace {

HvPrint* FindPrintable(const void* object) {
  const auto value = reinterpret_cast<uintptr_t>(object);
  // A small value is a reference, and no address even when its object has gone.
  if (value <= UINT32_MAX) return OpaqueObject::FromOpaqueRef(static_cast<UInt32>(value));
  return static_cast<HvPrint*>(const_cast<void*>(object));
}

}  // namespace

void HvShow(const void* object) { HvShowFile(object, stderr); }

void HvShowFile(const void* object, FILE* file) {
  HvPrint* printable = FindPrintable(object);
  if (!printable || !file) return;
  try {
    printable->PrintObject(file);
  } catch (...) {
    // The text ends early.
  }
}

char* HvCopyObjectDescription(const void* object, UInt32* outLength) {
  char* text = nullptr;
  size_t length = 0;
  FILE* memory = open_memstream(&text, &length);
  if (!memory) return nullptr;
  HvShowFile(object, memory);
  std::fclose(memory);
  if (outLength) *outLength = static_cast<UInt32>(length);
  return text;
}
