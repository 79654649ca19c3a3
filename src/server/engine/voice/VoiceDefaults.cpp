#include "server/engine/voice/VoiceDefaults.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "platform/hardware/AudioHardware.h"
#include "platform/hardware/DeviceInformation.h"
#include "server/engine/EngineLog.h"
#include "utility/HvQLPreferences.h"

namespace {

constexpr Float64 kRates[] = {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000};
/// Frames for each of the rates.
using Corrections = std::array<SInt16, std::size(kRates)>;

struct Tuning {
  UInt32 suppression = 5;
  Corrections corrections{};
  UInt32 microphoneChannel = 0;
  Float32 outputGain = 0;
};

constexpr Tuning kUnknownRoute{.outputGain = -3};
constexpr Corrections kV8Corrections{14, 17, 18, 24, 29, 33, 43, 68, 77};
constexpr Corrections kW7Corrections{0, 5, 6, 12, 22, 25, 36, 53, 59};
constexpr Corrections kW7ReceiverCorrections{35, 38, 39, 42, 50, 51, 59, 71, 75};
constexpr Corrections kHeadsetCorrections{-10, -8, -6, -2, 3, 5, 9, 19, 22};

/// How a model's own microphone goes together with its outputs.
struct Model {
  const char* prefix;  // of its name
  Tuning speaker, receiver, headphones;
};
constexpr Model kModels[] = {
    {"W63", {6, {-3, 2, 3, 7, 9, 11, 14, 20, 20}}, {2}, {0}},
    {"W12", kUnknownRoute, kUnknownRoute, kUnknownRoute},
    {"V36", {5, {4, 10, 12, 19, 31, 34, 49, 72, 80}}, kUnknownRoute, {6}},
    {"W70", {5, kW7Corrections, 1}, {2, kW7ReceiverCorrections}, {0}},
    {"W41", {6, {-5, -4, -4, -2, 2, 3, 7, 14, 16}}, kUnknownRoute, {0}},
    {"W74", {5, kW7Corrections, 1}, {2, kW7ReceiverCorrections}, {0}},
    {"V81", {5, kV8Corrections}, kUnknownRoute, {6}},
    {"V82", {5, kV8Corrections}, kUnknownRoute, {6}},
    {"V83", {5, kV8Corrections}, kUnknownRoute, {6}},
    {"W58", {5, {}, 1}, {2}, {0}},
    {"U1", {5, kV8Corrections}, kUnknownRoute, {6}},
    {"U2", {5, kV8Corrections}, kUnknownRoute, {6}},
};
constexpr const Model& kUsualModel = kModels[9];

const Model& HardwareModel() {
  char name[32] = "";
  sysctlbyname("hw.model", name, sizeof name);
  for (const Model& model : kModels) {
    if (strncasecmp(name, model.prefix, std::strlen(model.prefix)) == 0) return model;
  }
  LogEngine(3, "_vp: Hardware unknown.  Using default configuration!");
  return kUsualModel;
}

Tuning TuningFor(const Model& model, UInt32 output, UInt32 input) {
  if (input == kPort_Microphone) {
    switch (output) {
      case kPort_Speaker:
        return model.speaker;
      case kPort_Receiver:
        return model.receiver;
      case kPort_Headphones:
      case kPort_WirelessHeadphones:
        return model.headphones;
      case kPort_Display: {
        Tuning tuning;
        tuning.corrections.fill(10000);
        return tuning;
      }
    }
  }
  if (output == kPort_Headphones && input == kPort_HeadsetMicrophone) return {0, kHeadsetCorrections};
  if (output == kPort_WirelessHeadset && input == kPort_WirelessMicrophone) return {0};
  if (output == kPort_USBOutput && input == kPort_USBInput) return {4};
  return kUnknownRoute;
}

}  // namespace

VoiceDefaults::VoiceDefaults(UInt32 outputPort, UInt32 inputPort, Float64 sampleRate, bool isBridge) {
  const Model& model = HardwareModel();
  const Tuning tuning = TuningFor(model, outputPort, inputPort);
  suppression = tuning.suppression;
  microphoneChannel = tuning.microphoneChannel;
  outputGain = tuning.outputGain;
  const auto rate = std::ranges::find(kRates, std::round(sampleRate));
  if (rate != std::end(kRates)) latencyCorrection = tuning.corrections[rate - kRates];
  if (isBridge && &model == &kUsualModel && outputPort == kPort_Speaker && inputPort == kPort_Microphone) {
    echoDelay = 0.5f;
    echoLength = 35;
  }

  // For demonstrations, of which one end has a display.
  const bool isNearEnd = outputPort == kPort_Display && inputPort == kPort_Microphone;
  const auto isOn = [](const char* key) { return HvQLPreferencesGetAppBooleanValue(key, kHalvaneDomain); };
  if (!isOn("vp_demo_enable_overrides") || !(isNearEnd || isOn("vp_demo_is_remote_end"))) return;
  const auto override = [](const char* key, Float32& value) {
    bool isSet = false;
    const Float64 preference = HvQLPreferencesGetAppFloatValue(key, kHalvaneDomain, &isSet);
    if (isSet && std::abs(preference) < 1e6) value = static_cast<Float32>(preference);
  };
  override("vp_demo_hw_rw_correction", latencyCorrection);
  override("vp_demo_ec_delay", echoDelay);
  override("vp_demo_ec_length", echoLength);
}
