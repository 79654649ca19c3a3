#pragma once

#include <memory>

#include "AudioConverter/CBRConverter.h"

/// Turns 8.24 fixed-point numbers into 16-bit integers with noise in place of the steps that rounding would leave. The
/// noise lies near half the sample rate, where it is heard least.
class DitherConverter : public CBRConverter {
 public:
  /// Null when there is no such ditherer: for other samples, fewer bits than the output has, or another algorithm.
  static std::unique_ptr<DitherConverter> Create(const StreamDescPair& formats, UInt32 algorithm, UInt32 bitDepth);

  const char* ConverterName() const override { return "UV22DitherConverter"; }
  void PrintConverter(FILE* file, const char* indent) const override;
  const PropertyRow* FindProperty(UInt32 id) const override;

 private:
  struct Noise;
  static const Noise& GetNoise();

  DitherConverter(const StreamDescPair& formats, UInt32 bitDepth);

  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override;

  UInt32 GetBitDepth() const { return mBitDepth; }
  void SetBitDepth(UInt32 bits);

  const Noise& mNoise = GetNoise();
  UInt32 mBitDepth;  // as reported; the noise keeps the strength that it started with
  SInt32 mNoiseStep;
  SInt32 mRounding;

  // All channels take turns at the same noise.
  UInt32 mSequence = 0;  // in the order of play
  UInt32 mPosition = 0;
};
