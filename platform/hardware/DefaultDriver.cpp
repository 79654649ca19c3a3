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

std::unique_ptr<DeviceDriver> MakeDriver(std::string setting) {
  const std::string kind = TakeWord(setting, ':');
  if (kind == "null") return MakeNullDriver();
  if (kind == "alsa") return std::make_unique<SoundCardDriver>(setting.empty() ? "default" : setting);
  if (kind != "file") throw std::runtime_error("no such kind of device");
  const std::string output = TakeWord(setting, ',');
  return FileDriver::Make(output, setting);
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
    Describe("nothing: it keeps time in silence");
    return MakeNullDriver();
  }
}
