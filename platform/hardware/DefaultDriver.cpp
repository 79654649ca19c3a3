#include "platform/hardware/DefaultDriver.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <stdexcept>

#include "platform/hardware/FileDriver.h"
#include "platform/hardware/SoundCardDriver.h"
#include "platform/threads/PerProcess.h"

namespace {

std::unique_ptr<DeviceDriver> MakeNullDriver() {
  return std::make_unique<HostPacedDriver>(PlainSetup(PCMStreamFormat(44100, 2, 16)));
}

/// The text before the first separator, which is taken off with it.
std::string TakeWord(std::string& text, char separator) {
  const size_t end = text.find(separator);
  const std::string word = text.substr(0, end);
  text = end == std::string::npos ? "" : text.substr(end + 1);
  return word;
}

/// The same for a path. A comma that belongs to it has a backslash before it.
std::string TakePath(std::string& text) {
  std::string path;
  size_t end = 0;
  for (; end < text.size() && text[end] != ','; ++end) {
    if (text.compare(end, 2, "\\,") == 0) ++end;
    path += text[end];
  }
  text.erase(0, end + 1);
  return path;
}

std::unique_ptr<DeviceDriver> MakeDriver(std::string setting) {
  const std::string kind = TakeWord(setting, ':');
  if (kind == "null") return MakeNullDriver();
  if (kind == "alsa") return std::make_unique<SoundCardDriver>(setting.empty() ? "default" : setting);
  if (kind != "file") throw std::runtime_error("no such kind of device");
  const std::string output = TakePath(setting), input = TakePath(setting);
  return FileDriver::Make(output, input);
}

struct Description {
  std::mutex lock;
  std::string text;
};

void Describe(std::string text) {
  auto& description = PerProcess<Description>();
  const std::lock_guard lock(description.lock);
  description.text = std::move(text);
}

}  // namespace

std::string DescribeDefaultDriver() {
  auto& description = PerProcess<Description>();
  const std::lock_guard lock(description.lock);
  return description.text;
}

std::unique_ptr<DeviceDriver> MakeDefaultDriver() {
  const char* const named = secure_getenv("SONORIX_DEVICE");
  const std::string setting = named && *named ? named : "alsa";
  try {
    auto driver = MakeDriver(setting);
    Describe(setting);
    return driver;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "Sonorix: nothing will be heard, the device %s cannot be used: %s\n", setting.c_str(),
                 error.what());
    Describe("nothing, because " + setting + " cannot be used: " + error.what());
    return MakeNullDriver();
  }
}
