#pragma once

#include <vector>

#include "AudioConverter/AudioConverter.h"
#include "AudioConverter/ChainBuildSettings.h"

class AudioConverterChain;

/// Builds the steps between two format IDs, and says what it can encode. Its functions throw a status.
class ConverterFactory {
 public:
  ConverterFactory(UInt32 inputFormatID, UInt32 outputFormatID, const AudioClassDescription& classDescription)
      : mInputFormatID(inputFormatID), mOutputFormatID(outputFormatID), mClass(classDescription) {}
  virtual ~ConverterFactory() = default;
  ConverterFactory(const ConverterFactory&) = delete;
  ConverterFactory& operator=(const ConverterFactory&) = delete;

  UInt32 InputFormatID() const { return mInputFormatID; }
  UInt32 OutputFormatID() const { return mOutputFormatID; }
  const AudioClassDescription& ClassDescription() const { return mClass; }

  /// Links the steps into the chain, which has none yet.
  virtual void BuildConverterChain(const StreamDescPair& formats, ChainBuildSettings& settings,
                                   AudioConverterChain& chain) = 0;

  /// The format's name for people, or null. The factory keeps it.
  virtual QLStringRef GetName() { return nullptr; }
  virtual bool IsVBR() { return false; }

  virtual std::vector<AudioValueRange> GetAvailableEncodeBitRates() { Throw(kConverterError_PropertyNotSupported); }
  /// One range from 0 to 0 stands for any rate.
  virtual std::vector<AudioValueRange> GetAvailableEncodeSampleRates() { return {{0, 0}}; }
  /// Layout tags; with the output's channel count when it has one.
  virtual std::vector<UInt32> GetAvailableEncodeChannelLayouts(const AudioStreamBasicDescription& /*output*/) {
    Throw(kConverterError_PropertyNotSupported);
  }
  /// One count of 0xFFFFFFFF stands for any.
  virtual std::vector<UInt32> GetAvailableEncodeNumberChannels(const AudioStreamBasicDescription& /*output*/) {
    return {0xFFFFFFFF};
  }

 private:
  UInt32 mInputFormatID;
  UInt32 mOutputFormatID;
  AudioClassDescription mClass;
};
