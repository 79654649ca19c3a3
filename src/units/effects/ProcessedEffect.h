#pragma once

#include <algorithm>
#include <cstring>

#include "units/framework/AUBase.h"

/// Base of the effects on one channel of floats that work in AudioUnitProcess and AudioUnitProcessMultiple only:
/// what is rendered through them stays as it is.
class ProcessedEffect : public AUBase {
 public:
  ProcessedEffect(AudioComponentInstance instance, UInt32 inputs, Float64 sampleRate)
      : AUBase(instance, inputs, 1), mInputs(inputs) {
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<&ProcessedEffect::GetBypass, &ProcessedEffect::SetBypass>(kUnitProperty_Bypass, kGlobalScope, true),
    };
    UseFormat({sampleRate, HvStreamBasicDescription::kFloat32, 1, false});
    UseProperties(kProperties);
  }

  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override {
    if (const OSStatus status = Input(0).PullWholeInput(ioActionFlags, timeStamp, frames)) return status;
    Input(0).Buffers().CopyContentsTo(Output(0).GetBufferList());
    return kNoError;
  }

  /// Nothing but who may read and write it is told by the flags.
  AudioUnitParameterInfo GetParameterInfo(UInt32 scope, UInt32 id) override {
    AudioUnitParameterInfo info = AUBase::GetParameterInfo(scope, id);
    info.flags &= ~kParameterFlag_HasNameString;
    return info;
  }

  bool SupportsTail() override { return true; }
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMono[] = {{1, 1}};
    return kMono;
  }
  bool ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) override {
    return SamplesOf(format) == HvStreamBasicDescription::kFloat32 && format.channelsPerFrame == 1;
  }
  bool BusCountWritable(UInt32 scope) override { return scope == kUnitScope_Input || scope == kUnitScope_Output; }
  /// No other count than there is.
  void SetBusCount(UInt32 scope, UInt32 count) override {
    if (!BusCountWritable(scope) || count != (scope == kUnitScope_Input ? mInputs : 1)) {
      Throw(kUnitError_InvalidPropertyValue);
    }
  }

 protected:
  bool IsBypassed() const { return mBypass; }

  static void CopyBuffer(const AudioBuffer& source, const AudioBuffer& destination, UInt32 frames) {
    if (source.data != destination.data) std::memcpy(destination.data, source.data, frames * sizeof(Float32));
  }

 private:
  UInt32 GetBypass() const { return mBypass; }
  void SetBypass(UInt32 bypass) { mBypass = bypass != 0; }

  const UInt32 mInputs;
  std::atomic<bool> mBypass{false};
};
