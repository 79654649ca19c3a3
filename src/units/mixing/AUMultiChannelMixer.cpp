#include "units/mixing/AUMultiChannelMixer.h"

#include <cmath>
#include <cstring>

#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

extern constexpr BuiltInUnit kMultiChannelMixerUnit{kComponentType_MixerUnit, kUnitSubtype_MultiChannelMixer,
                                                    "Quorvel: AUMultiChannelMixer",
                                                    APFactory<AUBaseLookup, AUMultiChannelMixer>::Factory};

namespace {

constexpr AUParameterRow kMultiChannelMixerParameters[] = {
    {.id = kMixerParameter_Gain,
     .name = "gain",
     .unit = kParameterUnit_LinearGain,
     .minimum = 0,
     .maximum = 1,
     .defaultValue = 0,
     .scope = kUnitScope_Input},
    {.id = kMixerParameter_Enable,
     .name = "enable",
     .unit = kParameterUnit_Boolean,
     .minimum = 0,
     .maximum = 1,
     .defaultValue = 1,
     .scope = kUnitScope_Input},
    {.id = kMixerParameter_Pan,
     .name = "pan",
     .unit = kParameterUnit_Pan,
     .minimum = 0,
     .maximum = 1,
     .defaultValue = 0,
     .scope = kUnitScope_Input},
    {.id = kMixerParameter_Gain,
     .name = "gain",
     .unit = kParameterUnit_LinearGain,
     .minimum = 0,
     .maximum = 1,
     .defaultValue = 0,
     .scope = kUnitScope_Output},
};

constexpr UInt32 kMetersOfAKind = 1000;  // a channel each

constexpr Float32 kLowestDecibels = -120;
constexpr Float32 kNoMeterDecibels = -160;

Float32 ToDecibels(Float32 level) { return level > 1e-6f ? 20 * std::log10(level) : kLowestDecibels; }

bool IsMeter(UInt32 id) {
  return id >= kMixerParameter_AverageBeforeGain && id < kMixerParameter_Peak + kMetersOfAKind;
}

}  // namespace

AUMultiChannelMixer::AUMultiChannelMixer(AudioComponentInstance instance) : AUBase(instance, 8, 1) {
  static constexpr AUPropertyRow kProperties[] = {
      AUProperty<&AUMultiChannelMixer::GetMetering, &AUMultiChannelMixer::SetMetering>(
          kUnitProperty_Metering, kGlobalScope | kInputScope | kOutputScope, true),
  };
  UseParameters(kMultiChannelMixerParameters);
  UseProperties(kProperties);
  Inputs().SetDynamic();
}

void AUMultiChannelMixer::PostConstructor() {
  AUBase::PostConstructor();
  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) MixerInput(bus).AllocMixMap();
}

std::unique_ptr<AUElement> AUMultiChannelMixer::CreateElement(UInt32 scope, UInt32 element) {
  if (scope == kUnitScope_Input) return std::make_unique<AUMultiChannelMixerInputElement>(*this);
  if (scope == kUnitScope_Output) return std::make_unique<AUMultiChannelMixerOutputElement>(*this);
  return AUBase::CreateElement(scope, element);
}

// Lifecycle

void AUMultiChannelMixer::Initialize() {
  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) MixerInput(bus).SetUpMeters();
  MixerOutput().SetUpMeters();
  mHasRendered = false;
}

void AUMultiChannelMixer::Reset(UInt32 scope, UInt32 element) {
  AUBase::Reset(scope, element);
  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) MixerInput(bus).Meters().Reset();
  MixerOutput().Meters().Reset();
  mHasRendered = false;
}

void AUMultiChannelMixer::ReallocateBuffers() {
  AUBase::ReallocateBuffers();
  mMixDown.Allocate(MixerOutput().GetStreamFormat(), MixerOutput().GetSamples(), GetMaxFramesPerSlice());
}

// Formats and sources

bool AUMultiChannelMixer::ValidFormat(UInt32 scope, UInt32, const HvStreamBasicDescription& format) {
  const bool isInterleaved = format.IsInterleaved(), isSmall = format.channelsPerFrame <= 2;
  switch (SamplesOf(format)) {
    case HvStreamBasicDescription::kFloat32:
      return !isInterleaved;
    case HvStreamBasicDescription::kFixed824:
      return !isInterleaved || isSmall;
    case HvStreamBasicDescription::kInt16:
      return isInterleaved ? isSmall : scope == kUnitScope_Input;
    default:
      return false;
  }
}

std::span<const AUChannelInfo> AUMultiChannelMixer::SupportedNumChannels() {
  static constexpr AUChannelInfo kAny[] = {{-1, -2}};
  return kAny;
}

void AUMultiChannelMixer::ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                                             const HvStreamBasicDescription& format) {
  AUBase::ChangeStreamFormat(scope, element, previous, format);
  if (scope != kUnitScope_Input && HasBuffers()) ReallocateBuffers();
}

void AUMultiChannelMixer::SetBusCount(UInt32 scope, UInt32 count) {
  const UInt32 previous = Inputs().GetNumberOfElements();
  AUBase::SetBusCount(scope, count);
  if (IsInitialized()) return;
  // The buses stay, without sound.
  for (UInt32 bus = count; bus < previous; ++bus) Input(bus).SetInputCallback(nullptr, nullptr);
}

// A new source does not begin with a glide from the levels of the one before. The bus is silent until all of it is
// there.

void AUMultiChannelMixer::SetConnection(const AudioUnitConnection& connection) {
  AUMultiChannelMixerInputElement& input = MixerInput(connection.destinationInput);
  const RenderGate::Pause pause(input.Gate());
  input.CopyToDezippered(GainOf(input));
  AUBase::SetConnection(connection);
}

void AUMultiChannelMixer::SetInputCallback(UInt32 property, UInt32 element, AURenderCallback procedure,
                                           void* clientData) {
  AUMultiChannelMixerInputElement& input = MixerInput(element);
  const RenderGate::Pause pause(input.Gate());
  input.CopyToDezippered(GainOf(input));
  AUBase::SetInputCallback(property, element, procedure, clientData);
}

// Properties

UInt32 AUMultiChannelMixer::GetMetering(UInt32 scope, UInt32) const {
  return (scope == kUnitScope_Output || mInputMeteringOn) && (scope == kUnitScope_Input || mOutputMeteringOn);
}

void AUMultiChannelMixer::SetMetering(UInt32 scope, UInt32, UInt32 isOn) {
  if (scope != kUnitScope_Output) mInputMeteringOn = isOn != 0;
  if (scope != kUnitScope_Input) mOutputMeteringOn = isOn != 0;
}

AUBase::PropertyInfo AUMultiChannelMixer::GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) {
  if (id != kUnitProperty_MixMatrix) return AUBase::GetPropertyInfo(id, scope, element);
  if (scope != kUnitScope_Input) Throw(kUnitError_InvalidScope);
  return {static_cast<UInt32>(MixerInput(element).GetMixMap()->Size() * sizeof(Float32)), true};
}

void AUMultiChannelMixer::GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue) {
  if (id != kUnitProperty_MixMatrix) return AUBase::GetProperty(id, scope, element, outValue);
  const auto map = MixerInput(element).GetMixMap();
  for (size_t i = 0; i < map->Size(); ++i) static_cast<Float32*>(outValue)[i] = (*map)[i];
}

void AUMultiChannelMixer::SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) {
  if (id == kUnitProperty_Metering && size < sizeof(UInt32)) Throw(kParameterError);
  if (id != kUnitProperty_MixMatrix) return AUBase::SetProperty(id, scope, element, value, size);
  if (size != GetPropertyInfo(id, scope, element).size) Throw(kUnitError_InvalidPropertyValue);
  const auto current = MixerInput(element).GetMixMap();
  HvMixMap map(current->Inputs(), current->Outputs());
  std::memcpy(map.levels.data(), value, size);
  if (std::ranges::any_of(map.levels, [](Float32 level) { return std::isnan(level); })) {
    Throw(kUnitError_InvalidPropertyValue);
  }
  MixerInput(element).SetMixMap(std::move(map));
}

// Parameters

AudioUnitParameterInfo AUMultiChannelMixer::GetParameterInfo(UInt32 scope, UInt32 id) {
  const bool isMeter =
      id == kMixerParameter_Peak || (id == kMixerParameter_Average && scope != kUnitScope_Global) ||
      (scope == kUnitScope_Input && (id == kMixerParameter_AverageBeforeGain || id == kMixerParameter_PeakBeforeGain));
  if (!isMeter) return AUBase::GetParameterInfo(scope, id);
  return Describe({.id = id,
                   .name = "metering value",
                   .unit = kParameterUnit_Decibels,
                   .minimum = kLowestDecibels,
                   .maximum = 15,
                   .defaultValue = kLowestDecibels,
                   .flags = kParameterFlag_Readable});
}

Float32 AUMultiChannelMixer::GetParameter(UInt32 id, UInt32 scope, UInt32 element) {
  if (scope == kUnitScope_Global) return 0;
  const bool isBus = scope == kUnitScope_Input || scope == kUnitScope_Output;
  SafeGetElement(scope, element);
  if (!isBus || !IsMeter(id)) return AUBase::GetParameter(id, scope, element);

  const UInt32 channel = id % kMetersOfAKind, kind = id - channel;
  const bool isInput = scope == kUnitScope_Input;
  MixerMeters& meters = isInput ? MixerInput(element).Meters() : MixerOutput().Meters();
  if (meters.NumberChannels() == 0) return kNoMeterDecibels;
  if (channel >= meters.NumberChannels()) Throw(kUnitError_InvalidParameter);
  if (isInput && !IsInitialized()) return kNoMeterDecibels;
  const auto [average, peak] = meters.Get(channel);
  switch (kind) {
    case kMixerParameter_Average:
    case kMixerParameter_Peak: {
      const Float32 level = kind == kMixerParameter_Average ? average : peak;
      return isInput ? 20 * std::log10(Input(element).GetParameter(kMixerParameter_Gain) * level) : ToDecibels(level);
    }
    default:
      if (!isInput) Throw(kUnitError_InvalidParameter);
      return ToDecibels(kind == kMixerParameter_AverageBeforeGain ? average : peak);
  }
}

void AUMultiChannelMixer::SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) {
  AUBase::SetParameter(id, scope, element, value, bufferOffset);
  if (scope == kUnitScope_Input && id == kMixerParameter_Pan) MixerInput(element).Pan(value);
}

void AUMultiChannelMixer::RestoreState(QLPropertyListRef state) {
  AUBase::RestoreState(state);
  PanToParameters();
}

/// Has positions heard that were changed past SetParameter.
void AUMultiChannelMixer::PanToParameters() {
  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) {
    AUMultiChannelMixerInputElement& input = MixerInput(bus);
    const Float32 position = input.GetEndValue(kMixerParameter_Pan);
    if (position == input.Position()) continue;
    // With an output on which nothing can be panned the parameter alone changes.
    CatchStatus(kMemoryFullError, -1, [&] { return input.Pan(position), kNoError; });
  }
}

Float32 AUMultiChannelMixer::GainOf(const AUElement& input) {
  return input.GetEndValue(kMixerParameter_Gain) * input.GetParameter(kMixerParameter_Enable) *
         Output(0).GetEndValue(kMixerParameter_Gain);
}

// Rendering

/// Whether there are more sounds than a 16-bit output takes without a sum of its own.
bool AUMultiChannelMixer::HasManySounds(UInt32 buses) {
  UInt32 sounds = 0;
  for (UInt32 bus = 0; bus < buses && sounds <= 2; ++bus) {
    const AUMultiChannelMixerInputElement& input = MixerInput(bus);
    if (!input.HasSource()) continue;
    if (input.GetSamples() != HvStreamBasicDescription::kInt16) return true;
    const auto map = input.GetMixMap();
    sounds += map->Inputs() <= 2 && map->Outputs() == 2 ? 1 : map->Size();
  }
  return sounds > 2;
}

OSStatus AUMultiChannelMixer::Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) {
  if (HasScheduledEvents()) {
    // Levels glide by themselves. What counts is where the events take them.
    for (UInt32 start = 0; start < frames;) start = BeginSlice(start, frames);
    PanToParameters();
  }
  const UInt32 buses = Inputs().GetNumberOfElements();
  UInt32 last = 0;
  for (UInt32 bus = 0; bus < buses; ++bus) {
    if (Input(bus).HasSource()) last = bus;
  }

  AUMultiChannelMixerOutputElement& output = MixerOutput();
  const AudioBufferList& data = output.GetBufferList();
  mMixDown.Begin(data, HasManySounds(buses), frames);
  const UInt32 flags = ioActionFlags & ~UInt32{kRenderAction_OutputIsSilence};
  for (UInt32 bus = 0; bus < buses; ++bus) RenderInput(bus, flags, timeStamp, frames, bus == last);
  mHasRendered = true;
  ioActionFlags = mMixDown.Finish() ? flags : flags | kRenderAction_OutputIsSilence;
  if (mOutputMeteringOn) output.Meters().Process(data, output.GetStreamFormat(), output.GetSamples(), frames);
  return kNoError;
}

/// An input that fails is silent. In silence levels take effect at once: sound does not begin with the way there.
void AUMultiChannelMixer::RenderInput(UInt32 bus, UInt32 actionFlags, const AudioTimeStamp& timeStamp, UInt32 frames,
                                      bool isLast) {
  AUMultiChannelMixerInputElement& input = MixerInput(bus);
  const RenderGate::Pass pass(input.Gate());
  if (pass != RenderGate::kOpen) return;
  if (!input.HasSource()) {
    if (mInputMeteringOn) input.Meters().Reset();
    return;
  }
  const Float32 gain = GainOf(input);
  if (!mHasRendered) input.CopyToDezippered(gain);
  if (input.PullInput(actionFlags, timeStamp, bus, frames) != kNoError) return input.CopyToDezippered(gain);

  const AudioBufferList& data = input.GetBufferList();
  const HvStreamBasicDescription& format = input.GetStreamFormat();
  frames = FramesIn(data, format, frames);  // the rest is left over from earlier
  if (mInputMeteringOn) input.Meters().Process(data, format, input.GetSamples(), frames);
  if (actionFlags & kRenderAction_OutputIsSilence || frames == 0) return input.CopyToDezippered(gain);
  mMixDown.Add({data, input.GetSamples(), format.IsInterleaved(), *input.GetMixMap(), gain, input.Levels()}, frames,
               isLast);
}
