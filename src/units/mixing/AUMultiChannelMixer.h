/*
 * Declares a mixer unit whose inputs can vary in number while there is one output, bus 0. Each
 * input element owns its matrix and the levels it has reached, and the output element holds the
 * format and layout those matrices are made for. One MixDown does the summing: it needs Allocate
 * for the output format first, then Begin, an Add for each sound and Finish in each render. The
 * two metering flags are atomic, so one thread can switch them while another reads them.
 */
#pragma once

#include "units/framework/AUBase.h"
#include "units/mixing/MixDown.h"
#include "units/mixing/MixerElements.h"

/// Mixes any number of inputs, each through a matrix of its own, into one output.
class AUMultiChannelMixer : public AUBase {
 public:
  explicit AUMultiChannelMixer(AudioComponentInstance instance);

  using AUBase::SamplesOf;

  void PostConstructor() override;
  void Initialize() override;
  void Reset(UInt32 scope, UInt32 element) override;

  PropertyInfo GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) override;
  void GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue) override;
  void SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) override;

  Float32 GetParameter(UInt32 id, UInt32 scope, UInt32 element) override;
  void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) override;
  AudioUnitParameterInfo GetParameterInfo(UInt32 scope, UInt32 id) override;
  void RestoreState(QLPropertyListRef state) override;

  std::unique_ptr<AUElement> CreateElement(UInt32 scope, UInt32 element) override;
  // Clients may change the number of inputs only, which fits the fixed Output(0) below.
  bool BusCountWritable(UInt32 scope) override { return scope == kUnitScope_Input; }
  void SetBusCount(UInt32 scope, UInt32 count) override;
  void SetConnection(const AudioUnitConnection& connection) override;
  void SetInputCallback(UInt32 property, UInt32 element, AURenderCallback procedure, void* clientData) override;

  bool StreamFormatWritable(UInt32, UInt32) override { return true; }
  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override;
  std::span<const AUChannelInfo> SupportedNumChannels() override;
  void ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                          const HvStreamBasicDescription& format) override;
  void ReallocateBuffers() override;

  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override;

 private:
  // The cast is unchecked: it holds only while every input element is an
  // AUMultiChannelMixerInputElement, which CreateElement has to provide for.
  AUMultiChannelMixerInputElement& MixerInput(UInt32 bus) {
    return static_cast<AUMultiChannelMixerInputElement&>(Input(bus));
  }
  AUMultiChannelMixerOutputElement& MixerOutput() { return static_cast<AUMultiChannelMixerOutputElement&>(Output(0)); }
  Float32 GainOf(const AUElement& input);
  void PanToParameters();
  UInt32 GetMetering(UInt32 scope, UInt32 element) const;
  void SetMetering(UInt32 scope, UInt32 element, UInt32 isOn);

  bool HasManySounds(UInt32 buses);
  void RenderInput(UInt32 bus, UInt32 actionFlags, const AudioTimeStamp& timeStamp, UInt32 frames, bool isLast);

  std::atomic<bool> mInputMeteringOn{false};
  std::atomic<bool> mOutputMeteringOn{false};
  MixDown mMixDown;
  bool mHasRendered = false;  // until then levels take effect at once
};
