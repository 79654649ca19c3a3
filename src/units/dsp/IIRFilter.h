#pragma once

#include <memory>
#include <span>
#include <vector>

#include "units/dsp/BiquadCoefficients.h"
#include "utility/HvBufferList.h"

/// A cascade of second-order sections that runs over whole buffer lists of one format and remembers where it was.
/// One thread at a time uses it. Process allocates nothing.
class IIRFilter {
 public:
  IIRFilter(const HvStreamBasicDescription& source, const HvStreamBasicDescription& destination, UInt32 capacity);
  virtual ~IIRFilter() = default;

  /// Sound that is under way glides to the new sections. The filter does not know of any that was heard without it.
  /// kParameterError, and nothing done, for more sections than it was made for.
  OSStatus Set(std::span<const BiquadCoefficients> sections, bool isUnderWay = false);
  void Reset();
  /// Input and output may be the same list.
  OSStatus Process(UInt32 frames, const AudioBufferList& input, AudioBufferList& output);
  /// Goes on where another filter was. Only filters of the same kind can.
  virtual OSStatus CopyStateFrom(const IIRFilter&) { return kUnimplementedError; }

  /// Those that do something just now.
  UInt32 ActiveSections() const { return mActiveSections; }
  /// Whether it would only pass on its input.
  bool IsIdle() const { return mActiveSections == 0 && !mIsGliding; }

 protected:
  /// A section, and how much of it is heard: it comes and goes as a mix of the sound with it and the sound without it.
  struct Band {
    BiquadCoefficients section;
    Float64 part = 0;

    BiquadCoefficients Mix() const;
    /// Whether as much of it is heard as shall be.
    bool IsMixedFor(const BiquadCoefficients& target) const;
    bool IsAt(const BiquadCoefficients& target) const;
    void Approach(const BiquadCoefficients& target, UInt32 frames);
  };

  /// The bands go on from the sound that passed them last.
  virtual void Apply(std::span<const Band> bands) = 0;
  /// What a band remembers of the sound that it adds gets that much louder. After a factor of 0 it has heard nothing.
  /// Of the sound's highest frequencies it then has heard that much more.
  virtual void Fade(size_t band, Float64 factor, Float64 moreTreble) = 0;
  virtual void Clear() = 0;
  virtual OSStatus ProcessPiece(UInt32 frames, const AudioBufferList& input, AudioBufferList& output) = 0;
  void CopyGlideFrom(const IIRFilter& other);

  UInt32 mActiveSections = 0;

 private:
  bool HasArrived() const;
  void Arrive();
  void Approach();

  std::vector<Band> mPresent;
  std::vector<BiquadCoefficients> mTarget;
  bool mIsGliding = false;
  UInt32 mFramesOfStep = 0;  // that are left
  bool mHasSound = false;    // since the last reset
  const UInt32 mSourceFrameSize, mDestinationFrameSize;
  BufferListStorage mInputPiece, mOutputPiece;
};

/// Null for formats that cannot be filtered into one another: sample rates must be equal; float keeps its layout, one
/// buffer a channel; 16-bit and 8.24 samples have up to two channels, and mono may become stereo.
std::unique_ptr<IIRFilter> NewIIRFilter(const HvStreamBasicDescription& source,
                                        const HvStreamBasicDescription& destination, UInt32 sectionCapacity);

/// What one section remembers of a channel.
template <class Real>
struct BiquadHistory {
  Real x1 = 0, x2 = 0, y1 = 0, y2 = 0;
};

// One section over one channel, in the precision that the name says. Strides are in samples.

void Biquad_Process_Float32(UInt32 frames, const Float32* source, UInt32 sourceStride, Float32* destination,
                            UInt32 destinationStride, const BiquadCoefficients& section,
                            BiquadHistory<Float32>& history);
void Biquad_Process_Float64(UInt32 frames, const Float32* source, UInt32 sourceStride, Float32* destination,
                            UInt32 destinationStride, const BiquadCoefficients& section,
                            BiquadHistory<Float64>& history);
