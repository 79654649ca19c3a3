#pragma once

#include <memory>
#include <vector>

#include "AudioConverter/AudioConverter.h"
#include "AudioConverter/resampler/FilterKernels.h"
#include "AudioConverter/resampler/SRCFilter.h"

/// Changes the sample rate of 16-bit integers or of 32-bit fixed-point numbers. Frames are appended to a history, from
/// which output frames are made. Both rates count in whole hertz.
class SRC {
 public:
  static constexpr UInt32 kMostInputFrames = 16384;

  /// The formats differ in sample rate and interleaving only. A quality is 0 to 127; throws 'fmt?' for rates below 1.
  SRC(const StreamDescPair& formats, UInt32 quality, UInt32 primeMethod, Float64 initialPhase);

  UInt32 GetPrimeMethod() const { return mPrimeMethod; }
  Float64 GetInitialPhase() const { return mInitialPhase; }
  /// Starts anew.
  void SetPrimeMethod(UInt32 primeMethod);
  /// Where the first output frame lies between two input frames: from 0, below 1.
  void SetInitialPhase(Float64 initialPhase);
  void Reset();

  /// The input still to be appended before so many frames can be made.
  UInt32 InputFramesForOutputFrames(UInt32 frames) const;
  /// The frames that can be made once so much more input is there.
  UInt32 OutputFramesForInputFrames(UInt32 frames) const;

  /// At most kMostInputFrames, and only when no more output can be made from what there is.
  void Append(const AudioBufferList& input, UInt32 frames);
  /// Appends the silence that lets the last frames of a stream through the filter.
  void ZeroFlush();
  /// Makes up to that many frames and says how many.
  UInt32 Convert(UInt32 frames, const AudioBufferList& output);

 private:
  /// The rows of taps for the output frames from the current phase on.
  struct Rows {
    const UInt32* positions;
    const SInt16* taps;
    UInt32 firstPosition;  // what the positions count from
  };
  Rows FindRows() const;
  void GatherRows(UInt32 frames);

  template <class Sample>
  void AppendSamples(const AudioBufferList& input, UInt32 frames);
  template <class Sample>
  void ConvertSamples(UInt32 frames, const AudioBufferList& output);
  void ConvertBlock(UInt32 channel, UInt32 position, UInt32 frames, SInt16* output);
  void ConvertBlock(UInt32 channel, UInt32 position, UInt32 frames, SInt32* output);
  void Interpolate(const SInt16* high, const SInt16* low, UInt32 frames, SInt32* output) const;

  bool IsWide() const { return mFormats.source.bitsPerChannel != 16; }
  UInt32 Halves() const { return IsWide() ? 2 : 1; }
  /// A channel's samples, or one half of each 32-bit sample. Starts with those of the next output frame.
  SInt16* History(UInt32 channel, UInt32 half = 0) {
    return mHistory.data() + 1 + size_t{channel * Halves() + half} * mHistoryLength;
  }
  SInt32 AppendPosition() const { return mReadOffset + static_cast<SInt32>(mTaps) - 1; }

  const StreamDescPair mFormats;
  const FilterKernels& mKernels = FilterKernels::Get();
  std::shared_ptr<const SRCFilter> mFilter;  // none: lines between neighbouring samples
  UInt32 mTaps = 2;
  // For a block, where they do not lie one behind the other in the filter.
  std::vector<UInt32> mGatheredPositions;
  std::vector<SInt16> mGatheredTaps;

  // The place of an output frame between two input frames is counted in parts of the space between them.
  UInt32 mParts;
  UInt64 mStep;  // from one output frame to the next
  UInt32 mPhase = 0;

  UInt32 mPrimeMethod;
  Float64 mInitialPhase;
  SInt32 mReadOffset = 0;  // samples in the history, less the taps, plus 1
  UInt32 mHistoryLength;
  std::vector<SInt16> mHistory;
};
