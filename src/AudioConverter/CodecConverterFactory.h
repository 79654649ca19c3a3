#pragma once

#include <memory>
#include <optional>

#include "AudioConverter/ConverterFactory.h"
#include "platform/runtime/QLRef.h"

/// Makes converters with one codec component: the codec's step, and linear-PCM steps between it and the application's
/// format where the two differ.
class CodecConverterFactory : public ConverterFactory {
 public:
  /// Null for a component that is neither a decoder nor an encoder.
  static std::unique_ptr<ConverterFactory> Create(AudioComponent component);

  QLStringRef GetName() override;
  bool IsVBR() override;
  std::vector<AudioValueRange> GetAvailableEncodeBitRates() override;
  std::vector<AudioValueRange> GetAvailableEncodeSampleRates() override;
  std::vector<UInt32> GetAvailableEncodeChannelLayouts(const AudioStreamBasicDescription& output) override;
  std::vector<UInt32> GetAvailableEncodeNumberChannels(const AudioStreamBasicDescription& output) override;

 protected:
  CodecConverterFactory(UInt32 inputFormatID, UInt32 outputFormatID, const AudioComponentDescription& description,
                        AudioComponent component);

  /// The instance that a chain had before it was built anew, or a new one.
  CodecInstance TakeCodec(ChainBuildSettings& settings) const;

 private:
  CodecInstance OpenCodec() const;

  const AudioComponent mComponent;
  QLRef mName;
  bool mNameIsFetched = false;
  std::optional<bool> mIsVBR;
};
