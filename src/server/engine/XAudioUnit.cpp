#include "server/engine/XAudioUnit.h"

#include <algorithm>
#include <utility>

#include "server/engine/EngineLog.h"
#include "units/framework/HvComponent.h"
#include "utility/HvFormatter.h"

OSStatus XAudioUnit::Open(OSType type, OSType subtype) {
  Close();
  const HvComponent component(type, subtype, kComponentManufacturer_Quorvel);
  const OSStatus status = AudioComponentInstanceNew(component.Component(), &mUnit);
  if (status != kNoError) mUnit = nullptr;
  mDescription = component.Description();
  return status;
}

void XAudioUnit::Close() {
  if (mUnit) AudioComponentInstanceDispose(std::exchange(mUnit, nullptr));
  mIsInitialized = false;
}

OSStatus XAudioUnit::Initialize(UInt32 maximumFrames) {
  Set(kUnitProperty_MaximumFramesPerSlice, kUnitScope_Global, 0, maximumFrames);
  const OSStatus status = AudioUnitInitialize(mUnit);
  mIsInitialized = status == kNoError;
  return status;
}

void XAudioUnit::Uninitialize() {
  if (std::exchange(mIsInitialized, false)) AudioUnitUninitialize(mUnit);
}

void XAudioUnit::Reset() const {
  if (mUnit) AudioUnitReset(mUnit, kUnitScope_Global, 0);
}

UInt32 XAudioUnit::MaximumFrames() const {
  constexpr UInt32 kUsual = 1024;
  UInt32 frames = 0;
  return Get(kUnitProperty_MaximumFramesPerSlice, kUnitScope_Global, 0, frames) == kNoError ? frames : kUsual;
}

Float64 XAudioUnit::Latency() const {
  Float64 seconds = 0;
  return mUnit && Get(kUnitProperty_Latency, kUnitScope_Global, 0, seconds) == kNoError ? seconds : 0;
}

HvStreamBasicDescription XAudioUnit::OutputFormat() const {
  AudioStreamBasicDescription format{};
  Get(kUnitProperty_StreamFormat, kUnitScope_Output, 0, format);
  return format;
}

OSStatus XAudioUnit::SetChannelLayout(UInt32 scope, UInt32 element, const HvAudioChannelLayout& layout) const {
  const bool isEmpty = layout.NumberChannels() == 0;
  const OSStatus status = AudioUnitSetProperty(mUnit, kUnitProperty_ChannelLayout, scope, element,
                                               isEmpty ? nullptr : &layout.Layout(), isEmpty ? 0 : layout.Size());
  if (status != kNoError) {
    LogEngine(3, "AQMEDevice: channel layout of %p: scope %d, element %d, %s: error %s", static_cast<void*>(mUnit),
              static_cast<int>(scope), static_cast<int>(element), HvFormatter(layout).get(),
              HvX4CCString(status).get());
  }
  return status;
}

OSStatus XAudioUnit::Connect(UInt32 input, const XAudioUnit& source) const {
  return Set(kUnitProperty_Connection, kUnitScope_Input, input, AudioUnitConnection{source.Get(), 0, input});
}

OSStatus XAudioUnit::Connect(UInt32 input, const AURenderCallbackRecord& source) const {
  return Set(kUnitProperty_RenderCallback, kUnitScope_Input, input, source);
}

OSStatus XAudioUnit::Disconnect(UInt32 input) const {
  return Set(kUnitProperty_Connection, kUnitScope_Input, input, AudioUnitConnection{nullptr, 0, input});
}

void XAudioUnit::DebugPrint(FILE* file, const char* indent) const {
  std::fprintf(file, "%p (%s, init=%d maxFrames=%d)\n", static_cast<void*>(mUnit), HvFormatter(mDescription).get(),
               mIsInitialized, static_cast<int>(MaximumFrames()));
  for (const auto& [scope, label] : {std::pair{kUnitScope_Input, "input "}, {kUnitScope_Output, "output"}}) {
    AudioStreamBasicDescription format{};
    Get(kUnitProperty_StreamFormat, scope, 0, format);
    std::fprintf(file, "%s%s %s\n", indent, label, HvFormatter(format).get());
  }
}

OSStatus OpenConverter(XAudioUnit& unit) {
  const OSStatus status = unit.Open(kComponentType_FormatConverterUnit, kUnitSubtype_FormatConverter);
  if (status == kNoError) unit.Set(kUnitProperty_StartInputTimeAtZero, kUnitScope_Global, 0, UInt32{0});
  return status;
}

OSStatus XAUMixer::Open() {
  const OSStatus status = XAudioUnit::Open(kComponentType_MixerUnit, kUnitSubtype_MultiChannelMixer);
  return status == kNoError ? SetParameter(kMixerParameter_Gain, kUnitScope_Output, 0, 1) : status;
}

OSStatus XAUMixer::AllocateBus(UInt32& outBus) {
  const auto free = std::ranges::find(mIsTaken, false);
  const auto bus = static_cast<UInt32>(free - mIsTaken.begin());
  const auto count = std::max(static_cast<UInt32>(mIsTaken.size()), bus + 1);
  const OSStatus status = Set(kUnitProperty_ElementCount, kUnitScope_Input, 0, count);
  if (status != kNoError) {
    LogEngine(3, "Error %s setting kUnitProperty_ElementCount on mixer", HvX4CCString(status).get());
    return status;
  }
  mIsTaken.resize(count);
  mIsTaken[bus] = true;
  outBus = bus;
  return kNoError;
}

void XAUMixer::FreeBus(UInt32 bus) { mIsTaken[bus] = false; }

bool XAUMixer::HasBuses() const { return std::ranges::find(mIsTaken, true) != mIsTaken.end(); }
