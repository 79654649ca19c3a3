#pragma once

#include <optional>
#include <vector>

#include "Sonorix/AudioConverter.h"
#include "format/FormatInformation.h"
#include "utility/HvAudioChannelLayout.h"

/// The channel layouts at the two ends of what is built. A layout without channels is unknown.
struct ChannelLayoutPair {
  HvAudioChannelLayout input;
  HvAudioChannelLayout output;
};

/// What a chain is built from beside its formats.
struct ChainBuildSettings {
  // Of the sample-rate step. Without a complexity there was no such step yet: its defaults hold.
  UInt32 complexity = 0;
  UInt32 quality = 0;
  UInt32 primeMethod = 0;
  Float64 initialPhase = 0;

  UInt32 downmix = 0;          // not 0: mix channels where their numbers differ
  UInt32 ditherAlgorithm = 0;  // 0: none
  UInt32 bitDepthHint = 0;
  std::vector<SInt32> channelMap;  // an input channel for each output channel, -1 for silence; empty: no map

  // Of the codec step. Whoever builds the next one takes the instance over.
  std::optional<AudioConverterPrimeInfo> primeInfo;
  UInt32 framesToSkip = 0;  // leading frames that are still to come
  CodecInstance codec;
};
