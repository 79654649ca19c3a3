#include "units/io/AUConverterBase.h"

#include <cstring>

#include "Quillon/Quillon.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/HvFormatter.h"

namespace {

constexpr UInt32 kConverterDescription = FourCC("$acd");  // QLDataRef: text for debugging

/// The state of a conversion lies at its input bus, but can be asked for at either end.
constexpr UInt32 kConversionScopes = kGlobalScope | kInputScope | kOutputScope;

class AUConverter final : public AUConverterBase {
 public:
  explicit AUConverter(AudioComponentInstance instance) : AUConverterBase(instance, 1, 1) {}
};

/// Applications built against old versions of the framework give formats of all kinds.
bool LiberallyAcceptAllFormatsForBackwardCompatibility() {
  constexpr SInt32 kFirstStrictVersion = 296;
  static const bool isOld = QLVersionOfLinkTimeLibrary("Sonorix") >> 16 < kFirstStrictVersion;
  return isOld;
}

}  // namespace

extern constexpr BuiltInUnit kConverterUnit{kComponentType_FormatConverterUnit, kUnitSubtype_FormatConverter,
                                            "Quorvel: AUConverter", APFactory<AUBaseLookup, AUConverter>::Factory};

const AUPropertyRow AUConverterBase::kProperties[] = {
    AUProperty<&AUConverterBase::GetRenderQuality, &AUConverterBase::SetRenderQuality>(kUnitProperty_RenderQuality),
    AUProperty<&AUConverterBase::GetComplexity, &AUConverterBase::SetComplexity>(kUnitProperty_RateConverterComplexity,
                                                                                 kGlobalScope, true),
    AUProperty<&AUConverterBase::GetStartInputTimeAtZero, &AUConverterBase::SetStartInputTimeAtZero>(
        kUnitProperty_StartInputTimeAtZero, kAllScopes),
    AUProperty<&AUConverterBase::GetChannelMap, &AUConverterBase::SetChannelMap>(kUnitProperty_ChannelMap,
                                                                                 kConversionScopes),
    AUProperty<&AUConverterBase::CopyConverterDescription>(kConverterDescription, kConversionScopes),
};

AUConverterBase::AUConverterBase(AudioComponentInstance instance, UInt32 inputs, UInt32 outputs)
    : AUBase(instance, inputs, outputs), mRequestedMaximumFrames(GetMaxFramesPerSlice()) {
  UseProperties(kProperties);
}

std::unique_ptr<AUElement> AUConverterBase::CreateElement(UInt32 scope, UInt32 element) {
  if (scope == kUnitScope_Input) return std::make_unique<AUConverterInputElement>(*this, element);
  return AUBase::CreateElement(scope, element);
}

void AUConverterBase::Initialize() { SetupAllConverters(true); }

void AUConverterBase::Cleanup() {
  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) ConverterInput(bus).CloseConversion();
}

void AUConverterBase::Reset(UInt32 scope, UInt32 element) {
  switch (scope) {
    case kUnitScope_Global:
      for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) {
        ThrowIfError(ConverterInput(bus).Converter().Reset());
      }
      break;
    case kUnitScope_Input:
      ThrowIfError(ConverterInput(element).Converter().Reset());
      break;
    default:
      Throw(kUnitError_InvalidScope);
  }
  AUBase::Reset(scope, element);
}

// Conversion

void AUConverterBase::SetupConverter(UInt32 bus, bool force) {
  if (!force && !IsInitialized()) return;
  AUConverterInputElement& input = ConverterInput(bus);
  input.Converter().Timestamps().SetStartInputAtZero(mStartInputTimeAtZero);
  input.SetupConversion(Output(bus).GetStreamFormat(), mRenderQuality);
}

/// One bus that cannot be converted does not keep the others from it.
void AUConverterBase::SetupAllConverters(bool force, UInt32 maximumFrames) {
  if (!force && !IsInitialized()) return;
  OSStatus first = kNoError;
  for (UInt32 bus = 0; bus < Outputs().GetNumberOfElements(); ++bus) {
    const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
      SetupConverter(bus, force);
      return kNoError;
    });
    if (first == kNoError) first = status;
  }
  SetMaxFramesPerSlice(maximumFrames);
  ThrowIfError(first);
}

void AUConverterBase::SetMaxFramesPerSlice(UInt32 frames) {
  const RenderGate::Pause pause(Gate());
  if (frames != 0) mRequestedMaximumFrames = frames;
  frames = mRequestedMaximumFrames;
  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) {
    if (!ConverterInput(bus).IsReady()) continue;
    frames = ConverterInput(bus).MaximumFrames(frames, Output(bus).GetStreamFormat());
  }
  AUBase::SetMaxFramesPerSlice(frames);
}

OSStatus AUConverterBase::RenderBus(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames) {
  auto* const input = static_cast<AUConverterInputElement*>(Inputs().GetElement(bus));
  if (!input) return kUnitError_InvalidElement;
  if (!input->HasSource()) return kUnitError_NoConnection;
  const OSStatus status = input->RenderTo(Output(bus), ioActionFlags, timeStamp, frames);
  if (status == kNoError) PostProcessRenderedOutput(timeStamp, frames, Output(bus).GetBufferList());
  return status;
}

Float64 AUConverterBase::GetLatency() {
  const Float64 rate = Input(0).GetStreamFormat().sampleRate;
  return rate > 0 ? ConverterInput(0).PrimeInfo().trailingFrames / rate : 0;
}

Float64 AUConverterBase::GetTailTime() {
  const Float64 rate = Input(0).GetStreamFormat().sampleRate;
  const AudioConverterPrimeInfo info = ConverterInput(0).PrimeInfo();
  return rate > 0 ? (static_cast<Float64>(info.leadingFrames) + info.trailingFrames) / rate : 0;
}

// Formats

bool AUConverterBase::ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) {
  return format.framesPerPacket == 1 || LiberallyAcceptAllFormatsForBackwardCompatibility();
}

std::span<const AUChannelInfo> AUConverterBase::SupportedNumChannels() {
  static constexpr AUChannelInfo kAny[] = {{-1, -2}};
  return kAny;
}

void AUConverterBase::ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                                         const HvStreamBasicDescription& format) {
  AUBase::ChangeStreamFormat(scope, element, previous, format);
  SetupConverter(element, false);
}

// Properties

AUConverterInputElement& AUConverterBase::InputOfProperty(UInt32 scope, UInt32 element) {
  if (scope > kUnitScope_Output) Throw(kUnitError_InvalidScope);
  return ConverterInput(scope == kUnitScope_Global ? 0 : element);
}

const std::vector<SInt32>& AUConverterBase::GetChannelMap(UInt32 scope, UInt32 element) {
  const auto& map = InputOfProperty(scope, element).ChannelMap();
  if (map.empty()) Throw(kUnitError_PropertyNotInUse);
  return map;
}

QLDataRef AUConverterBase::CopyConverterDescription(UInt32 scope, UInt32 element) {
  std::optional<RenderGate::Pause> pause;
  if (!Gate().IsInsideRender()) pause.emplace(Gate());
  const AudioConverterRef converter = InputOfProperty(scope, element).Converter().Converter();
  if (!converter) Throw(-1);
  const HvFormatter text = HvFormatter::InitHvShowable(converter, "AudioConverterRef");
  return QLDataCreate(text.get(), std::strlen(text.get()) + 1);
}

/// What was set stays set when a converter cannot be made for it, so the listeners hear of it in any case.
template <class Body>
void AUConverterBase::Rebuild(UInt32 property, UInt32 scope, UInt32 element, Body&& setup) {
  try {
    setup();
  } catch (...) {
    PropertyChanged(property, scope, element);
    throw;
  }
}

void AUConverterBase::SetRenderQuality(UInt32 scope, UInt32 element, UInt32 quality) {
  mRenderQuality = quality;
  Rebuild(kUnitProperty_RenderQuality, scope, element, [&] { SetupAllConverters(false); });
}

void AUConverterBase::SetStartInputTimeAtZero(UInt32 scope, UInt32 element, UInt32 startAtZero) {
  mStartInputTimeAtZero = startAtZero != 0;
  Rebuild(kUnitProperty_StartInputTimeAtZero, scope, element, [&] { SetupAllConverters(false); });
}

void AUConverterBase::RemovePropertyValue(UInt32 id, UInt32 scope, UInt32 element) {
  if (id != kUnitProperty_ChannelMap) return AUBase::RemovePropertyValue(id, scope, element);
  SetChannelMap(scope, element, {});
  PropertyChanged(id, scope, element);
}

void AUConverterBase::SetChannelMap(UInt32 scope, UInt32 element, std::span<const SInt32> map) {
  AUConverterInputElement& input = InputOfProperty(scope, element);
  Output(input.Bus());  // must be there
  const RenderGate::Pause pause(Gate());
  input.SetChannelMap({map.begin(), map.end()});
  Rebuild(kUnitProperty_ChannelMap, scope, element, [&] { SetupConverter(input.Bus(), false); });
}
