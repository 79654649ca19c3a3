#pragma once

#include "units/io/AUConverterInputElement.h"

/// A unit that turns what each input bus brings into the format of the output bus of the same number. Every format
/// may change at any time; the bus is silent while its converter is rebuilt.
class AUConverterBase : public AUBase {
 public:
  AUConverterBase(AudioComponentInstance instance, UInt32 inputs, UInt32 outputs);

  void Initialize() override;
  void Cleanup() override;
  void Reset(UInt32 scope, UInt32 element) override;
  OSStatus RenderBus(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames) override;

  void RemovePropertyValue(UInt32 id, UInt32 scope, UInt32 element) override;

  Float64 GetLatency() override;
  Float64 GetTailTime() override;
  bool SupportsTail() override { return true; }

  std::unique_ptr<AUElement> CreateElement(UInt32 scope, UInt32 element) override;
  bool StreamFormatWritable(UInt32, UInt32) override { return true; }
  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override;
  std::span<const AUChannelInfo> SupportedNumChannels() override;
  void ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                          const HvStreamBasicDescription& format) override;
  void CanSetMaxFrames() override {}
  /// The unit takes more when a converter needs more for that many. 0: for as many as were asked for last.
  void SetMaxFramesPerSlice(UInt32 frames) override;

  AUConverterInputElement& ConverterInput(UInt32 bus) { return static_cast<AUConverterInputElement&>(Input(bus)); }

 protected:
  /// Rebuilds the way from an input bus to its output bus. An uninitialized unit has none unless forced.
  virtual void SetupConverter(UInt32 bus, bool force);
  /// On the render thread, before the caller gets the output.
  virtual void PostProcessRenderedOutput(const AudioTimeStamp&, UInt32 /*frames*/, AudioBufferList&) {}

  void SetupAllConverters(bool force, UInt32 maximumFrames = 0);

 private:
  static const AUPropertyRow kProperties[];

  AUConverterInputElement& InputOfProperty(UInt32 scope, UInt32 element);
  const std::vector<SInt32>& GetChannelMap(UInt32 scope, UInt32 element);
  void SetChannelMap(UInt32 scope, UInt32 element, std::span<const SInt32> map);
  QLDataRef CopyConverterDescription(UInt32 scope, UInt32 element);

  template <class Body>
  void Rebuild(UInt32 property, UInt32 scope, UInt32 element, Body&& setup);

  UInt32 GetRenderQuality() const { return mRenderQuality; }
  void SetRenderQuality(UInt32 scope, UInt32 element, UInt32 quality);
  UInt32 GetComplexity() const { return mComplexity == 0 ? FourCC("norm") : mComplexity; }
  void SetComplexity(UInt32 complexity) { mComplexity = complexity; }
  UInt32 GetStartInputTimeAtZero() const { return mStartInputTimeAtZero; }
  void SetStartInputTimeAtZero(UInt32 scope, UInt32 element, UInt32 startAtZero);

  UInt32 mRenderQuality = kSampleRateQuality_Highest;
  UInt32 mComplexity = 0;  // kept for whoever asks: converters go by the quality
  UInt32 mRequestedMaximumFrames;
  bool mStartInputTimeAtZero = false;
};
