#include "platform/hardware/DeviceInformation.h"

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "Quillon/QLString.h"

QLStringRef PNCopyAnswer(const char* question) {
  const bool isKnown = question && std::string_view(question) == "DeviceClass";
  const char* const answer = isKnown ? secure_getenv("SONORIX_DEVICE_CLASS") : nullptr;
  return answer ? QLStringCreateWithUTF8(answer) : nullptr;
}

int sysctlbyname(const char* name, char* buffer, size_t size) {
  if (!name || !buffer || std::string_view(name) != "hw.model") return -1;
  const char* const named = secure_getenv("SONORIX_HARDWARE_MODEL");
  const char* const model = named ? named : "Linux";
  const size_t needed = std::strlen(model) + 1;
  if (needed > size) return -1;
  std::memcpy(buffer, model, needed);
  return 0;
}
