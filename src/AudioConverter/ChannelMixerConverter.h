#pragma once

#include <vector>

#include "AudioConverter/CBRConverter.h"
#include "AudioConverter/ChainBuildSettings.h"

/// Changes the number of channels of 32-bit floats: each output channel is a sum of input channels, each with its gain.
class ChannelMixerConverter : public CBRConverter {
 public:
  /// The gains follow from the layouts. Without a layout two channels are stereo.
  ChannelMixerConverter(const StreamDescPair& formats, const ChannelLayoutPair& layouts);

  /// The samples that the step works on, with the source's channels.
  static HvStreamBasicDescription GetInputFormat(const HvStreamBasicDescription& source);

  const char* ConverterName() const override { return "ChannelMixerConverter"; }

 private:
  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override;

  Float32& Gain(UInt32 input, UInt32 output) { return mGains[size_t{input} * Destination().channelsPerFrame + output]; }

  std::vector<Float32> mGains;
};
