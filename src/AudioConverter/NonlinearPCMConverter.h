#pragma once

#include "AudioConverter/CBRConverter.h"
#include "AudioConverter/ConverterFactory.h"

/// Between 16-bit samples and one byte a sample: A-law and mu-law as telephones use them.
class NonlinearPCMConverter : public CBRConverter {
 public:
  using Kernel = void (*)(const void* source, void* destination, UInt32 samples);

  NonlinearPCMConverter(const StreamDescPair& formats, Kernel kernel) : CBRConverter(formats), mKernel(kernel) {}

  const char* ConverterName() const override { return "NonlinearPCMConverter"; }

 private:
  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override;

  Kernel mKernel;
};

/// Builds that step and the linear-PCM steps to or from the application's format.
class NonlinearPCMConverterFactory : public ConverterFactory {
 public:
  /// One of the two is 'lpcm', the other 'alaw' or 'ulaw'.
  NonlinearPCMConverterFactory(UInt32 inputFormatID, UInt32 outputFormatID);

  static bool Handles(UInt32 formatID) { return formatID == kFormatID_ALaw || formatID == kFormatID_MuLaw; }

  void BuildConverterChain(const StreamDescPair& formats, ChainBuildSettings& settings,
                           AudioConverterChain& chain) override;
};
