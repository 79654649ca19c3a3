#pragma once

#include <memory>
#include <span>
#include <vector>

#include "kernels/MixLoop.h"
#include "units/mixing/MixMatrix.h"
#include "utility/HvBufferList.h"

/// Sums the inputs of a mixer into its output, whatever samples they have.
class MixDown {
 public:
  using Samples = MixLoop::Samples;

  /// What an input gives. Its levels, a row for each of its channels, glide to those of the matrix times the gain.
  struct Sound {
    const AudioBufferList& data;
    Samples samples;
    bool isInterleaved;
    const MixMatrix& matrix;
    Float32 gain;
    std::span<Float32> levels;
  };

  void Allocate(const HvStreamBasicDescription& output, Samples samples, UInt32 maximumFrames);

  /// A 16-bit output takes one or two sounds as they come. More are summed with 24 bits of fraction first.
  void Begin(const AudioBufferList& output, bool hasManySounds, UInt32 frames);
  /// Of no more frames than the output gets.
  void Add(const Sound& sound, UInt32 frames, bool isLast);
  /// Silences the channels to which nothing was added. False when that are all.
  bool Finish();

 private:
  const AudioBufferList& Take(const Sound& sound, UInt32 firstChannel, UInt32 channels, UInt32 frames);
  void AddStereo(const AudioBufferList& source, Samples samples, MixLoop::Level& level, UInt32 frames, bool isLast);
  void FinishSum();
  /// The channels of the list to which nothing was added.
  void SilenceRest(const AudioBufferList& list, Samples samples);

  Samples DestinationSamples() const { return mUsesSum ? HvStreamBasicDescription::kFixed824 : mSamples; }
  const AudioBufferList& Destination() const { return mUsesSum ? mSum.GetBufferList() : mOutput.List(); }

  Samples mSamples = HvStreamBasicDescription::kOther;
  UInt32 mChannels = 0;
  MCDezipper mDezipper;

  UInt32 mFrames = 0;
  BufferListStorage mOutput;
  std::unique_ptr<bool[]> mIsWritten;  // by channel
  bool mUsesSum = false;
  bool mSumIsFinished = false;
  HvBufferList mSum{"", {}};

  // The channels of a sound that are being added, two at a time, and room for them in other samples.
  BufferListStorage mSource{2};
  std::vector<SInt32> mConverted[2];
};
