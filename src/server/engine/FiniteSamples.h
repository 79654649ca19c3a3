#pragma once

#include <cmath>

#include "utility/HvBufferList.h"
#include "utility/HvStreamBasicDescription.h"

/// Whether a sample can be sound: a number, and one whose sums and filters stay numbers.
inline bool IsFiniteSample(Float32 sample) { return std::abs(sample) < 0x1p40f; }

/// Makes silence of all other samples that a client gave: mixers, filters and converters would keep them. The list is
/// out of the client's reach.
inline void SilenceNonNumbers(const HvStreamBasicDescription& format, AudioBufferList& list) {
  if (!format.IsFloat() || format.bitsPerChannel != 32) return;
  for (AudioBuffer& buffer : Buffers(list)) {
    auto* const samples = static_cast<Float32*>(buffer.data);
    const size_t count = buffer.dataByteSize / sizeof(Float32);
    for (size_t i = 0; i < count; ++i) samples[i] = IsFiniteSample(samples[i]) ? samples[i] : 0;
  }
}
