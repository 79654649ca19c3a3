#pragma once

#include <memory>

#include "AudioConverter/BufferedAudioConverter.h"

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
  const PropertyRow* FindProperty(UInt32 id) const override;
  void GetChainBuildSettings(ChainBuildSettings& settings) override;
  bool HasPrimeInfo() const override { return true; }
  bool HasPropertySettings() override { return true; }
  QLRef GetPropertySettings() override;
  void SetPropertySettings(QLDictionaryRef settings) override;

 private:
  using Self = SampleRateConverter;

  OSStatus RenderOutput(UInt32& ioPackets, const AudioBufferList& output) override;
  void ReplaceResampler();

  void AskInputSize(UInt32& ioBytes) const;
  void AskOutputSize(UInt32& ioBytes) const;
  AudioConverterPrimeInfo GetPrimeInfo() const { return {0, 0}; }
  UInt32 GetPrimeMethod() const { return mPrimeMethod; }
  void SetPrimeMethod(UInt32 method);
  Float64 GetInitialPhase() const { return mInitialPhase; }
  void SetInitialPhase(Float64 phase);
  UInt32 GetQuality() const { return mQuality; }
  void SetQuality(UInt32 quality);
  UInt32 GetInputPacketSize() const { return Source().bytesPerPacket; }
  UInt32 GetOutputPacketSize() const { return Destination().bytesPerPacket; }

  UInt32 mComplexity;  // kept for whoever asks
  UInt32 mQuality = 0xFFFFFFFF;
  UInt32 mPrimeMethod;
  Float64 mInitialPhase;
  std::unique_ptr<SRC> mResampler;
  bool mFlushed = false;  // the silence after the last input frame is in the resampler
};
