#pragma once

#include <optional>
#include <string>
#include <vector>

#include "units/sampler/banks/DlsInstrument.h"
#include "units/sampler/banks/PageAllocator.h"
#include "utility/ByteReader.h"

/// The sound of one or more regions. It does not change once the bank has handed it out.
struct DlsWave {
  /// Silence behind the last frame, for those who interpolate.
  static constexpr size_t kSpareFrames = 32;

  std::string name;
  std::string copyright;
  UInt32 sampleRate = 0;
  UInt32 channels = 0;
  size_t frames = 0;
  std::vector<Float32, PageAllocator<Float32>> samples;  // interleaved, with the spare frames; empty when damaged
  std::optional<WaveSampleInfo> sampleInfo;

  bool IsValid() const { return !samples.empty(); }
  /// Takes little-endian samples: 8 bits without a sign, 16 and 24 with one, or 32-bit floats. The wave stays
  /// invalid when they are of another width.
  void SetSamples(ByteSpan bytes, UInt32 bitsPerSample, UInt32 channelCount);
};
