#include <cmath>

#include "platform/Saturate.h"
#include "units/effects/ProcessedEffect.h"
#include "units/effects/VipEchoController.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/MediaServer.h"

namespace {

enum : UInt32 {
  kEngineType = 0,
  kEngineBlockSize = 1,
  kSuppressionLevel = 2,
  kFilterLength = 3,
  kFilterSize = 4,
  kSuppressorType = 5,
  kDenoise = 20,
  kGainControl = 21,
  kNoiseSuppressionMode = 33,
  kNoiseSuppressionLevel = 34,
  kEchoSuppressionLevel = 35,
  kActiveEchoSuppressionLevel = 36,
  kGateEnable = 40,
  kGateGain = 41,
  kGateGainTarget = 42,
  kGateSpeechProbability = 43,
  kGateDisableDelta = 44
};

constexpr const char* kSuppressionLevelNames[] = {"Minimum",   "Low",        "Medium", "High",
                                                  "Very High", "Ultra High", "Maximum"};
constexpr const char* kSuppressorTypeNames[] = {"Speex", "Res", "None"};

constexpr auto kGeneric = kParameterUnit_Generic, kDecibels = kParameterUnit_Decibels;
constexpr UInt32 kShown = kParameterFlag_Readable;
constexpr AUParameterRow kEchoControllerParameters[] = {
    {kEngineType, "type", kGeneric, 0, 1, 1, kShown},
    {kEngineBlockSize, "blk sz", kParameterUnit_SampleFrames, 0, 500, 480},
    {.id = kSuppressionLevel,
     .name = "lnr supp lev",
     .unit = kParameterUnit_Indexed,
     .minimum = 0,
     .maximum = 6,
     .defaultValue = 6,
     .valueNames = kSuppressionLevelNames},
    {kFilterLength, "canc req filt len", kParameterUnit_Milliseconds, 0, 500, 79},
    {kFilterSize, "canc filt sz", kParameterUnit_SampleFrames, 0, 1000, 0, kShown},
    {.id = kSuppressorType,
     .name = "res supp type",
     .unit = kParameterUnit_Indexed,
     .minimum = 0,
     .maximum = 0,
     .defaultValue = 0,
     .valueNames = kSuppressorTypeNames},
    {kDenoise, "speex denoise", kParameterUnit_Boolean, 0, 1, 1},
    {kGainControl, "speex AGC", kParameterUnit_Boolean, 0, 1, 0},
    {kNoiseSuppressionMode, "speex noise supp mode", kParameterUnit_Indexed, 0, 1, 0},
    {kNoiseSuppressionLevel, "speex noise supp level", kDecibels, -100, 100, -6},
    {kEchoSuppressionLevel, "speex echo supp level", kDecibels, -100, 100, -40},
    {kActiveEchoSuppressionLevel, "speex echo supp active", kDecibels, -100, 100, -15},
    // The gate is its callers' own: no engine hears of it.
    {kGateEnable, "gate enable", kParameterUnit_Boolean, 0, 1, 0},
    {kGateGain, "gate curr dl gain", kDecibels, -100, 100, 0},
    {kGateGainTarget, "gate dl gain target", kDecibels, -100, 100, 0, kShown},
    {kGateSpeechProbability, "gate speech prob", kGeneric, 0, 1, 0, kShown},
    {kGateDisableDelta, "gate delta EIR disable", kGeneric, 0, 1, 0},
};

constexpr AUPresetRow kEchoControllerPresets[] = {{"TypeDefault"}, {"Type1"}, {"Type2"},
                                                  {"Type3"},       {"Type4"}, {"Type5"}};

/// Gives a microphone (the first input) and what the loudspeaker plays (the second) to an echo-control engine.
class AUEchoController : public ProcessedEffect {
 public:
  explicit AUEchoController(AudioComponentInstance instance) : ProcessedEffect(instance, 2, 22050) {
    UseParameters(kEchoControllerParameters);
    UsePresets(kEchoControllerPresets);
  }

  void Initialize() override {
    const Float64 sampleRate = Output(0).GetStreamFormat().sampleRate;
    if (Input(0).GetStreamFormat().sampleRate != sampleRate || Input(1).GetStreamFormat().sampleRate != sampleRate ||
        !IsSampleRate(sampleRate)) {
      Throw(kUnitError_FormatNotSupported);
    }
    MakeEngine();
  }
  void Cleanup() override { mEngine.reset(); }

  void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) override {
    if (IsInitialized() && (id == kNoiseSuppressionMode || id == kGateDisableDelta)) return;
    ProcessedEffect::SetParameter(id, scope, element, value, bufferOffset);
    if (id == kEngineType || id == kEngineBlockSize || id == kFilterLength || id == kSuppressorType) RemakeEngine();
  }
  void RestoreState(QLPropertyListRef state) override {
    ProcessedEffect::RestoreState(state);
    RemakeEngine();
  }

  /// A parameter that does not count for the present type has no flags.
  AudioUnitParameterInfo GetParameterInfo(UInt32 scope, UInt32 id) override {
    AudioUnitParameterInfo info = ProcessedEffect::GetParameterInfo(scope, id);
    if (!Counts(id)) info.flags = 0;
    return info;
  }

  OSStatus ProcessBufferLists(UInt32&, const AudioBufferList& input, AudioBufferList& output, UInt32 frames) override {
    CopyBuffer(input.buffers[0], output.buffers[0], frames);
    return kNoError;
  }

  /// What the engine cannot work on stays as the microphone gave it.
  OSStatus ProcessMultipleBufferLists(UInt32& ioActionFlags, UInt32 frames,
                                      std::span<const AudioBufferList* const> inputs,
                                      std::span<AudioBufferList* const> outputs) override {
    if (inputs.empty() || !inputs[0] || outputs.empty() || !outputs[0]) return kParameterError;
    const AudioBufferList* const reference = inputs.size() > 1 ? inputs[1] : nullptr;
    if (!mEngine || !reference || frames != mBlockFrames || IsBypassed()) {
      return ProcessBufferLists(ioActionFlags, *inputs[0], *outputs[0], frames);
    }
    const UInt32 changes = ParameterChanges();
    if (std::exchange(mSeenChanges, changes) != changes) ApplyParameters();
    const void* const loudspeaker = reference->buffers[0].data;
    const void* const microphone = inputs[0]->buffers[0].data;
    if (HasLevels()) {
      mEngine->Process(loudspeaker, microphone, outputs[0]->buffers[0].data);
    } else {
      UInt32 status[2] = {};
      mEngine->ProcessWithStatus(loudspeaker, microphone, outputs[0]->buffers[0].data, status);
    }
    return kNoError;
  }

 private:
  UInt32 GetCount(UInt32 id) { return SaturateTo<UInt32>(GetInRange(id)); }
  SInt32 GetInteger(UInt32 id) { return SaturateTo<SInt32>(GetInRange(id)); }
  /// One type of engine knows levels of suppression, the other one is configured in detail.
  bool HasLevels() { return GetCount(kEngineType) != 0; }
  bool HasSpeex() { return GetCount(kSuppressorType) == 0; }

  bool Counts(UInt32 id) {
    if (id == kEngineType || id == kEngineBlockSize) return true;
    if (HasLevels() || id == kSuppressionLevel) return HasLevels() && id == kSuppressionLevel;
    if (id >= kDenoise && id < kGateEnable) return HasSpeex();
    return id <= kGateEnable || GetCount(kGateEnable) != 0;
  }

  void MakeEngine() {
    mEngine.reset();
    auto engine = VipEchoController::CreateInstance(GetCount(kEngineType));
    mBlockFrames = GetCount(kEngineBlockSize);
    if (!engine || mBlockFrames == 0) Throw(kUnitError_FormatNotSupported);

    const SInt32 speex[] = {GetInteger(kFilterLength), 1, GetInteger(kNoiseSuppressionLevel), 0,
                            GetInteger(kNoiseSuppressionMode)};
    std::span<const SInt32> configuration;
    if (!HasLevels()) {
      if (speex[0] == 0) Throw(kUnitError_FormatNotSupported);
      configuration = std::span(speex).first(HasSpeex() ? std::size(speex) : 1);
    }
    ThrowIfError(
        engine->Initialize(mBlockFrames, Input(1).GetStreamFormat(), Input(0).GetStreamFormat(), configuration));
    if (!HasLevels()) Globals().SetParameter(kFilterSize, static_cast<Float32>(engine->GetFilterSize()));
    mEngine = std::move(engine);
    mSeenChanges = ParameterChanges() - 1;
  }

  /// After a change that only a new engine can follow. Without one the sound passes.
  void RemakeEngine() {
    const RenderGate::Pause pause(Gate());
    if (IsInitialized()) CatchStatus(kMemoryFullError, -1, [this] { return MakeEngine(), kNoError; });
  }

  void ApplyParameters() {
    if (HasLevels()) return mEngine->SetLinearSuppressionLevel(GetCount(kSuppressionLevel));
    if (!HasSpeex()) return;
    static constexpr struct {
      UInt32 id;
      UInt32 parameter;
    } kEngineParameters[] = {{0, kDenoise},
                             {2, kGainControl},
                             {18, kNoiseSuppressionLevel},
                             {20, kEchoSuppressionLevel},
                             {22, kActiveEchoSuppressionLevel}};
    for (const auto& [id, parameter] : kEngineParameters) mEngine->SetParameter(id, GetInteger(parameter));
  }

  std::unique_ptr<VipEchoController> mEngine;
  UInt32 mBlockFrames = 0;
  UInt32 mSeenChanges = 0;
};

}  // namespace

extern constexpr BuiltInUnit kEchoControllerUnit{
    kComponentType_EffectUnit, kUnitSubtype_EchoController, "Quorvel: AUEchoController",
    APFactory<AUBaseProcessMultipleLookup, AUEchoController>::Factory, kComponentFlag_MediaServerOnly};
