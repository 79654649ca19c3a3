#pragma once

#include "units/mixing/AU3DMixerEmbeddedInputElement.h"
#include "units/mixing/MixerReverb.h"

/// Places sounds round the listener, in a room with echoes.
class AU3DMixerEmbedded : public AUBase {
 public:
  explicit AU3DMixerEmbedded(AudioComponentInstance instance);

  void Initialize() override;
  void Reset(UInt32 scope, UInt32 element) override;
  void ReallocateBuffers() override;

  void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) override;
  AudioUnitParameterInfo GetParameterInfo(UInt32 scope, UInt32 id) override;

  std::unique_ptr<AUElement> CreateElement(UInt32 scope, UInt32 element) override;
  bool BusCountWritable(UInt32 scope) override { return scope == kUnitScope_Input; }
  void SetConnection(const AudioUnitConnection& connection) override;
  void SetInputCallback(UInt32 property, UInt32 element, AURenderCallback procedure, void* clientData) override;

  bool StreamFormatWritable(UInt32, UInt32) override { return true; }
  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override;
  std::span<const AUChannelInfo> SupportedNumChannels() override;
  void ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                          const HvStreamBasicDescription& format) override;

  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override;

 private:
  AU3DMixerEmbeddedInputElement& MixerInput(UInt32 bus) {
    return static_cast<AU3DMixerEmbeddedInputElement&>(Input(bus));
  }
  Float64 OutputRate() { return Output(0).GetStreamFormat().sampleRate; }

  // Of the whole unit.
  UInt32 GetReverbRoom() const { return mRoom; }
  void SetReverbRoom(UInt32 room);
  UInt32 HasReverb() const { return mHasReverb; }
  void SetHasReverb(UInt32 hasReverb);
  UInt32 GetRenderQuality() const { return mRenderQuality; }
  void SetRenderQuality(UInt32 quality) { mRenderQuality = quality; }
  // Of an input.
  UInt32 GetPanningAlgorithm(UInt32, UInt32 bus) { return MixerInput(bus).GetPanningAlgorithm(); }
  void SetPanningAlgorithm(UInt32, UInt32 bus, UInt32 algorithm) { MixerInput(bus).SetPanningAlgorithm(algorithm); }
  AUDistanceParameters GetDistanceParameters(UInt32, UInt32 bus) { return MixerInput(bus).GetDistanceParameters(); }
  void SetDistanceParameters(UInt32, UInt32 bus, AUDistanceParameters parameters) {
    MixerInput(bus).SetDistanceParameters(parameters);
  }
  UInt32 GetDistanceModel(UInt32, UInt32 bus) { return MixerInput(bus).GetDistanceModel(); }
  void SetDistanceModel(UInt32, UInt32 bus, UInt32 model) { MixerInput(bus).SetDistanceModel(model); }

  void BuildRoom();
  MixerReverb::Filter ReverbFilter();

  std::atomic<UInt32> mRenderQuality{64};  // has no effect
  std::atomic<UInt32> mRoom{3};
  std::atomic<bool> mHasReverb{false};
  MixerReverb mReverb;
  Float32 mSmoothing = 0;

  // For the longest slice.
  std::vector<SInt32> mEchoes, mMix[2];
  std::vector<SInt16> mPulled[2], mConverted[2];
};
