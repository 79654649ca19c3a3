#pragma once

#include <span>
#include <vector>

#include "AudioConverter/CBRConverter.h"
#include "AudioConverter/ChainBuildSettings.h"

/// Moves channels between interleaved and separate buffers and reorders, drops, repeats or silences them by a map. Can
/// mix stereo to mono instead. Source and destination have the same sample format.
class Reinterleaver : public CBRConverter {
 public:
  explicit Reinterleaver(const StreamDescPair& formats);

  /// Whether there is a direct way to mix the pair's interleaved stereo to mono.
  static bool StereoDownmixPossible(const StreamDescPair& formats);
  void MixStereoToMono();

  /// An input channel for each output channel, -1 for silence. False, without a change, for a map that names a channel
  /// there is not.
  bool TakeChannelMap(std::span<const SInt32> map);
  /// The map that brings each channel to its label in the other layout; unchanged when none fits.
  void SetLayouts(const ChannelLayoutPair& layouts);

  const char* ConverterName() const override { return "Reinterleaver"; }
  void PrintConverter(FILE* file, const char* indent) const override;

  const PropertyRow* FindProperty(UInt32 id) const override;

 private:
  using MixKernel = void (*)(const void* stereo, void* mono, UInt32 frames);
  using MoveKernel = void (*)(const Reinterleaver& self, UInt32 frames, const AudioBufferList& input,
                              const AudioBufferList& output);
  template <class Word>
  static void MoveChannels(const Reinterleaver& self, UInt32 frames, const AudioBufferList& input,
                           const AudioBufferList& output);
  static MixKernel FindMixKernel(const StreamDescPair& formats);

  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override;

  const std::vector<SInt32>& GetChannelMap() const { return mChannelMap; }
  void SetChannelMap(std::span<const SInt32> map);

  std::vector<SInt32> mChannelMap;  // one entry for each output channel
  MoveKernel mMove;
  MixKernel mMix = nullptr;  // when it mixes instead
};
