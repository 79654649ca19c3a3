/*
 * Mixes channels of float samples through a matrix of gains, one for each pair of input and output
 * channel. The constructor fills the matrix from the two layouts, or one to one where they give no
 * fitting map, and then scales it. ConvertBufferList reads it for each block and turns the nonzero
 * gains into vector calls on whole channels.
 */
#include "AudioConverter/ChannelMixerConverter.h"

#include <algorithm>
#include <cmath>

#include "kernels/BufferChannel.h"
#include "kernels/Zarn.h"

namespace {

using Channel = BufferChannel<Float32>;

HvAudioChannelLayout KnownLayout(const HvAudioChannelLayout& layout, UInt32 channels) {
  if (layout.NumberChannels() != 0) return layout;
  return HvAudioChannelLayout(channels == 2 ? kChannelLayoutTag_Stereo : kChannelLayoutTag_Mono);
}

}  // namespace

ChannelMixerConverter::ChannelMixerConverter(const StreamDescPair& formats, const ChannelLayoutPair& layouts)
    : CBRConverter(formats) {
  const UInt32 inputs = Source().channelsPerFrame;
  const UInt32 outputs = Destination().channelsPerFrame;
  try {
    mGains =
        AudioFormatProperty_MatrixMixMap(*KnownLayout(layouts.input, inputs), *KnownLayout(layouts.output, outputs));
  } catch (OSStatus) {
    // No rule mixes the two: then channels keep their places.
  }
  // An empty map after a throw and a map of another size both end here. From 2 to 4 channels,
  // outputs 0 and 1 copy their input while 2 and 3 stay silent.
  if (mGains.size() != size_t{inputs} * outputs) {
    mGains.assign(size_t{inputs} * outputs, 0);
    for (UInt32 channel = 0; channel < std::min(inputs, outputs); ++channel) Gain(channel, channel) = 1;
  }

  // The loudest output may just reach full scale.
  Float32 largestSum = 0;
  for (UInt32 output = 0; output < outputs; ++output) {
    Float32 sum = 0;
    for (UInt32 input = 0; input < inputs; ++input) sum += std::abs(Gain(input, output));
    largestSum = std::max(largestSum, sum);
  }
  // With no gain at all the division below would turn the zeros into NaN.
  if (largestSum == 0) return;
  // One divisor for the whole matrix keeps the balance between outputs: gains of 1 and 1 into mono
  // sum to 2 and become 0.5 each.
  for (Float32& gain : mGains) gain /= largestSum;
}

HvStreamBasicDescription ChannelMixerConverter::GetInputFormat(const HvStreamBasicDescription& source) {
  return {0, HvStreamBasicDescription::kFloat32, source.channelsPerFrame, source.IsInterleaved()};
}

void ChannelMixerConverter::ConvertBufferList(UInt32 frames, const AudioBufferList& input,
                                              const AudioBufferList& output) {
  const UInt32 inputs = Source().channelsPerFrame;
  const UInt32 outputs = Destination().channelsPerFrame;
  // With one output the first two gains belong to left and right; if they are equal, one call can
  // both add and scale.
  if (inputs == 2 && outputs == 1 && mGains[0] == mGains[1] && mGains[0] != 0) {
    const Channel left(input, Source(), 0);
    const Channel right(input, Source(), 1);
    const Channel mono(output, Destination(), 0);
    Zarn_vasm(left.data, left.stride, right.data, right.stride, &mGains[0], mono.data, mono.stride, frames);
    return;
  }
  for (UInt32 j = 0; j < outputs; ++j) {
    const Channel to(output, Destination(), j);
    bool isWritten = false;
    for (UInt32 i = 0; i < inputs; ++i) {
      const Float32 gain = Gain(i, j);
      if (gain == 0) continue;
      const Channel from(input, Source(), i);
      // The first input that counts overwrites what the output buffer held; later ones add to it.
      if (!isWritten) {
        Zarn_vsmul(from.data, from.stride, &gain, to.data, to.stride, frames);
      } else if (gain == 1) {
        Zarn_vadd(to.data, to.stride, from.data, from.stride, to.data, to.stride, frames);
      } else {
        Zarn_vsma(from.data, from.stride, &gain, to.data, to.stride, to.data, to.stride, frames);
      }
      isWritten = true;
    }
    if (!isWritten) FillChannel(frames, to, 0.0f);
  }
}
