#pragma once

#include "AudioConverter/ConverterFactory.h"

/// From any linear-PCM layout to any other: sample format, byte order, interleaving, channels and sample rate.
class PCMConverterFactory : public ConverterFactory {
 public:
  PCMConverterFactory();

  void BuildConverterChain(const StreamDescPair& formats, ChainBuildSettings& settings,
                           AudioConverterChain& chain) override;
};

/// Adds the same steps to a chain that another factory builds.
void AddPCMSteps(const StreamDescPair& formats, const ChainBuildSettings& settings, AudioConverterChain& chain);
