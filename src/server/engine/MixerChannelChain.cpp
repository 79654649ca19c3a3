#include <algorithm>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioQueue.h"
#include "platform/Saturate.h"
#include "platform/runtime/QLRef.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/EngineLog.h"
#include "utility/HvFormatter.h"

namespace {

constexpr SInt32 kEQPreset_Disabled = 0;
constexpr SInt32 kEQPreset_Flat = 8;

constexpr const char* kIndent = "             ";

/// The subtype of the unit that works like that, or 0.
OSType TimePitchUnit(UInt32 algorithm) {
  switch (algorithm) {
    case 0:
    case kTimePitchAlgorithm_LowQuality:
      return kUnitSubtype_SimpleTime;
    case kTimePitchAlgorithm_TimeDomain:
      return kUnitSubtype_OverlapAddTime;
    default:
      return 0;
  }
}

}  // namespace

bool MixerChannel::HasEQEffect() const { return mEQPreset != kEQPreset_Disabled && mEQPreset != kEQPreset_Flat; }

XAudioUnit* MixerChannel::FindProcessor(EProcessorID processor) {
  return processor == kProcessor_Equalizer ? &mEQ : processor == kProcessor_TimePitch ? &mTimePitch : nullptr;
}

bool MixerChannel::HasProcessor(EProcessorID processor) {
  const XAudioUnit* const unit = FindProcessor(processor);
  return unit && unit->IsOpen();
}

OSStatus MixerChannel::EnableProcessor(EProcessorID processor, bool enable) {
  XAudioUnit* const unit = FindProcessor(processor);
  if (!unit) return kQueueError_ProcessorNotSupported;
  if (unit->IsOpen() == enable) return kNoError;
  OSStatus status = kNoError;
  const OSStatus connection = mGraph.ChangeChannel(*this, [&] {
    if (enable) {
      status = OpenProcessor(processor);
      if (status != kNoError) return;
    } else {
      if (unit == &mEQ) mEQDirectRender = {};
      mLast = nullptr;
      unit->Close();
    }
    status = RebuildMixerChannelChain(processor);
  });
  return status != kNoError ? status : connection;
}

OSStatus MixerChannel::OpenProcessor(EProcessorID processor) {
  OSStatus status;
  if (processor == kProcessor_Equalizer) {
    const Float64 rate = mGraph.Key().sampleRate;
    if (rate != 44100 && rate != 48000) return kQueueError_ProcessorNotSupported;
    status = mEQ.Open(kComponentType_EffectUnit, kUnitSubtype_LyrraEQ);
    if (status == kNoError) mEQ.Get(kUnitProperty_SpecialRenderCallback, kUnitScope_Global, 0, mEQDirectRender);
    mEQPreset = kEQPreset_Disabled;
  } else {
    status = mTimePitch.Open(kComponentType_FormatConverterUnit, TimePitchUnit(mClient.timePitchAlgorithm));
    if (status == kNoError) {
      mTimePitch.Set(kUnitProperty_Bypass, kUnitScope_Global, 0, UInt32{mClient.bypassesTimePitch});
    }
    mPlaybackRate = 1;
  }
  if (status != kNoError) {
    LogEngine(3, "MixerChannel::EnableProcessor: failed to open processor type 0x%x", processor);
  }
  return status;
}

OSStatus MixerChannel::AccessProcessorProperty(EProcessorID processor, UInt32 propertyID, bool set, UInt32& ioSize,
                                               void* ioData) {
  XAudioUnit* const unit = FindProcessor(processor);
  if (!unit) return kQueueError_ProcessorNotSupported;
  if (!unit->IsOpen()) return kQueueError_NoProcessor;
  if (processor == kProcessor_TimePitch && propertyID == kQueueProperty_TimePitchAlgorithm) {
    UInt32 algorithm = mClient.timePitchAlgorithm;
    if (!ioData || ioSize < sizeof algorithm) return kParameterError;
    ioSize = sizeof algorithm;
    if (!set) {
      std::memcpy(ioData, &algorithm, sizeof algorithm);
      return kNoError;
    }
    std::memcpy(&algorithm, ioData, sizeof algorithm);
    if (TimePitchUnit(algorithm) == 0) return kQueueError_ProcessorNotSupported;
    if (std::exchange(mClient.timePitchAlgorithm, algorithm) != algorithm) EnableProcessor(processor, false);
    return EnableProcessor(processor, true);
  }
  if (!set) return AudioUnitGetProperty(unit->Get(), propertyID, kUnitScope_Global, 0, ioData, &ioSize);
  const OSStatus status = AudioUnitSetProperty(unit->Get(), propertyID, kUnitScope_Global, 0, ioData, ioSize);
  UpdateLatency();
  return status;
}

OSStatus MixerChannel::GetTimeCompressionRange(AudioValueRange& outRange) const {
  if (!mTimePitch.IsOpen()) return kQueueError_NoProcessor;
  AudioUnitParameterInfo info{};
  const OSStatus status = mTimePitch.Get(kUnitProperty_ParameterInfo, kUnitScope_Global, 0, info);
  if (status != kNoError) return status;
  if (info.flags & kParameterFlag_ReleaseName) QLRelease(info.nameString);
  outRange = {info.minimum, info.maximum};
  return kNoError;
}

OSStatus MixerChannel::SetEQPreset(SInt32 preset) {
  if (!mEQ.IsOpen()) return kQueueError_NoProcessor;
  QLArrayRef array = nullptr;
  if (const OSStatus status = mEQ.Get(kUnitProperty_FactoryPresets, kUnitScope_Global, 0, array)) return status;
  const QLRef owner = QLRef::Adopt(array);
  if (!array || preset < 0 || static_cast<size_t>(preset) >= QLArrayGetCount(array)) return kParameterError;
  const auto& chosen = *static_cast<const AUPreset*>(QLArrayGetValueAtIndex(array, preset));
  const OSStatus status = mEQ.Set(kUnitProperty_PresentPreset, kUnitScope_Global, 0, chosen);
  if (status == kNoError) mEQPreset = preset;
  return status;
}

// The chain

OSStatus MixerChannel::RebuildMixerChannelChain(EProcessorID changed) {
  OSStatus result = kNoError;
  HvStreamBasicDescription format = mClient.ioFormat;
  mLast = nullptr;
  for (const auto& [processor, unit, converter] : {std::tuple{kProcessor_Equalizer, &mEQ, &mEQConverter},
                                                   {kProcessor_TimePitch, &mTimePitch, &mTimePitchConverter}}) {
    converter->Close();
    if (!unit->IsOpen()) continue;
    unit->Uninitialize();
    const OSStatus status = AddProcessor(*unit, *converter, format);
    if (processor == changed) result = status;
  }
  Initialize();
  return result;
}

/// Puts a processor behind what there is, with a converter when it refuses the format that comes.
OSStatus MixerChannel::AddProcessor(XAudioUnit& processor, XAudioUnit& converter, HvStreamBasicDescription& ioFormat) {
  const auto feed = [this](const XAudioUnit& stage) {
    return mLast ? stage.Connect(0, *mLast) : stage.Connect(0, Source());
  };
  processor.Disconnect(0);
  if (processor.SetFormat(kUnitScope_Input, 0, ioFormat) != kNoError) {
    const HvStreamBasicDescription canonical(ioFormat.sampleRate, HvStreamBasicDescription::kFixed824,
                                             ioFormat.channelsPerFrame, false);
    OSStatus status = OpenConverter(converter);
    if (status == kNoError) status = converter.SetFormat(kUnitScope_Input, 0, ioFormat);
    if (status == kNoError) status = converter.SetFormat(kUnitScope_Output, 0, canonical);
    if (status == kNoError) status = processor.SetFormat(kUnitScope_Input, 0, canonical);
    if (status == kNoError) status = feed(converter);
    if (status != kNoError) {
      converter.Close();
      return status;
    }
    mLast = &converter;
    ioFormat = canonical;
  }

  // The equaliser gives the time-pitch unit what that one works with.
  HvStreamBasicDescription output = ioFormat;
  HvStreamBasicDescription::CommonPCMFormat samples;
  if (&processor == &mEQ && mTimePitch.IsOpen() && ioFormat.IdentifyCommonPCMFormat(samples) &&
      samples == HvStreamBasicDescription::kInt16) {
    output = {ioFormat.sampleRate, HvStreamBasicDescription::kFixed824, ioFormat.channelsPerFrame, true};
  }
  OSStatus status = processor.SetFormat(kUnitScope_Output, 0, output);
  if (status == kNoError) status = feed(processor);
  if (status != kNoError) return status;
  mLast = &processor;
  ioFormat = output;
  return kNoError;
}

void MixerChannel::Initialize() {
  UInt32 frames = mGraph.Mixer().MaximumFrames();
  SInt32 number = 4;
  for (XAudioUnit* unit : {&mTimePitch, &mTimePitchConverter, &mEQ, &mEQConverter}) {
    if (unit->IsOpen()) {
      unit->Uninitialize();
      if (const OSStatus status = unit->Initialize(frames)) {
        LogEngine(3, "AQMEDevice: couldn't initialize processor %d (%s)", static_cast<int>(number),
                  HvX4CCString(status).get());
      }
      if (unit == &mTimePitch) frames *= 2;  // it may need twice as much input
    }
    --number;
  }
  UpdateLatency();
}

void MixerChannel::Reset() {
  for (const XAudioUnit* unit : {&mEQConverter, &mEQ, &mTimePitchConverter, &mTimePitch}) unit->Reset();
  UpdateLatency();
}

OSStatus MixerChannel::ResetProcessors() {
  if (!mLast) return kNoError;
  return mGraph.ChangeChannel(*this, [this] { Reset(); });
}

void MixerChannel::UpdateLatency() {
  const Float64 seconds =
      mGraph.Latency() + mEQConverter.Latency() + mEQ.Latency() + mTimePitchConverter.Latency() + mTimePitch.Latency();
  mClient.timestampGenerator.frameOffset = SaturateTo<SInt32>(mGraph.Key().sampleRate * std::max(seconds, 0.0) + 0.5);
}

void MixerChannel::DebugPrint(FILE* file) const {
  char text[256];
  std::fprintf(file, "%s%s, running: %d\n", kIndent, mClient.AQIONodeClientDescription(text, sizeof text),
               mClient.isRunning.load());
  std::fprintf(file, "%s%-24.24s %s\n", kIndent, "Source", HvFormatter(mClient.ioFormat).get());
  const auto print = [&](const XAudioUnit& unit, const std::string& name) {
    if (!unit.IsOpen()) return;
    std::fprintf(file, "%s%s: ", kIndent, name.c_str());
    unit.DebugPrint(file, kIndent);
  };
  print(mEQConverter, "InputConverter");
  print(mEQ, "EQ, preset=" + std::to_string(mEQPreset));
  print(mTimePitchConverter, "InputConverter");
  print(mTimePitch, "TimePitch, rate=" + std::to_string(mPlaybackRate));
  if (mClient.sampleRateConverterAlgorithm != 0 || mClient.sampleRateConverterQuality >= 0) {
    std::fprintf(file, "%sSample rate converter complexity %s; quality %d\n", kIndent,
                 HvX4CCString(static_cast<SInt32>(mClient.sampleRateConverterAlgorithm)).get(),
                 static_cast<int>(mClient.sampleRateConverterQuality));
  }
}
