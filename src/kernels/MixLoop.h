#pragma once

#include "utility/HvStreamBasicDescription.h"

/// How levels glide to their targets: in 22 ms they come 60 dB nearer.
struct MCDezipper {
  explicit MCDezipper(Float64 sampleRate = 44100);

  Float32 coefficient;  // what a frame leaves of the distance
};

/// The loops that sum sound of one kind of samples into another. Buffers with several channels are interleaved ones;
/// otherwise each holds a channel. 16-bit sums are held at the ends of the range; 8.24 has room for 128 times full
/// scale.
///
/// A loop replaces what the destination holds, or adds to it when ioIsWritten says so. At a silent level it writes
/// nothing. The level moves on by that many frames. Source and destination may be the same buffers.
struct MixLoop {
  using Samples = HvStreamBasicDescription::CommonPCMFormat;

  struct Level {
    Float32 current;
    Float32 target;
    MCDezipper dezipper;
  };

  /// From floats to floats, and between 16-bit and 8.24 samples.
  static const MixLoop& Get(Samples source, Samples destination);

  void (*channel)(UInt32 frames, const AudioBufferList& source, UInt32 sourceChannel,
                  const AudioBufferList& destination, UInt32 destinationChannel, Level& level, bool& ioIsWritten);
  /// A single source channel goes to both sides.
  void (*stereo)(UInt32 frames, const AudioBufferList& source, const AudioBufferList& destination, Level& level,
                 bool& ioIsWritten);
  /// Writes the sum of the source and of interleaved 8.24 stereo. Only into 16-bit samples. False at a silent level.
  bool (*stereoOntoSum)(UInt32 frames, const AudioBufferList& source, const AudioBufferList& sum,
                        const AudioBufferList& destination, Level& level);
};
