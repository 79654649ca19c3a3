#pragma once

#include <memory>

#include "AudioConverter/BufferedAudioConverter.h"
#include "AudioConverter/PropertyTable.h"

class SRC;

/// Changes the sample rate. Channels stay as they are.
class SampleRateConverter : public BufferedAudioConverter {
 public:
  /// The formats differ in sample rate and interleaving only. Throws a status for rates that lie too far apart.
  SampleRateConverter(const StreamDescPair& formats, const ChainBuildSettings& settings);
  ~SampleRateConverter() override;

  /// The samples that the step works on, for a source: 16-bit integers or 8.24 fixed-point numbers.
  static HvStreamBasicDescription GetInputFormat(const HvStreamBasicDescription& source);

  const char* ConverterName() const override { return "SampleRateConverter"; }
  void PrintConverter(FILE* file, const char* indent) const override;
  OSStatus Reset() override;
  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) override;
  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) override;
  OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* value) override;
  void GetChainBuildSettings(ChainBuildSettings& settings) override;
  bool HasPrimeInfo() const override { return true; }
  bool HasPropertySettings() override { return true; }
  OSStatus GetPropertySettings(QLDictionaryRef& outSettings) override;
  OSStatus SetPropertySettings(QLDictionaryRef settings) override;

 private:
  using Self = SampleRateConverter;

  OSStatus RenderOutput(UInt32& ioPackets, const AudioBufferList& output) override;
  void ReplaceResampler();

  OSStatus GetInputSizeForOutputSize(UInt32&, void* ioValue);
  OSStatus GetOutputSizeForInputSize(UInt32&, void* ioValue);
  OSStatus GetPrimeInfo(UInt32&, void* outValue);
  OSStatus GetPrimeMethod(UInt32&, void* outValue);
  OSStatus SetPrimeMethod(UInt32, const void* value);
  OSStatus GetInitialPhase(UInt32&, void* outValue);
  OSStatus SetInitialPhase(UInt32, const void* value);
  OSStatus GetQuality(UInt32&, void* outValue);
  OSStatus SetQuality(UInt32, const void* value);
  OSStatus GetInputPacketSize(UInt32&, void* outValue);
  OSStatus GetOutputPacketSize(UInt32&, void* outValue);
  static const PropertyRow<Self> kProperties[];

  UInt32 mComplexity;  // kept for whoever asks
  UInt32 mQuality = 0xFFFFFFFF;
  UInt32 mPrimeMethod;
  Float64 mInitialPhase;
  std::unique_ptr<SRC> mResampler;
  bool mFlushed = false;  // the silence after the last input frame is in the resampler
};
