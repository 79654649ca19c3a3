/*
 * Converts between sampling rates and their MPEG-4 indices, and answers small questions about
 * object types and SBR headers. The rate table serves both directions, so a rate's position must
 * stay its index.
 */
#include "bitstreams/DecoderConfigDescr.h"

#include <algorithm>
#include <stdexcept>

namespace {

constexpr UInt32 kMP4SampleRateTable[MP4SampleRate::kTableSize] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                                                   22050, 16000, 12000, 11025, 8000,  7350};

}  // namespace

bool MP4AudioObjectType::IsErrorResilientObject() const {
  return value == 17 || (value >= 19 && value <= 27) || value == kERAACELD;
}

// FromIndex skips the check because its 0 for an unknown index would throw here.
MP4SampleRate::MP4SampleRate(UInt32 rate, bool skipCheck) : mRate(rate) {
  if (!skipCheck && Index() == kExplicitIndex) {
    throw std::domain_error("Error in MP4SampleRate::MP4SampleRate(): sample rate value not allowed");
  }
}

MP4SampleRate MP4SampleRate::FromIndex(UInt32 index) {
  return MP4SampleRate(index < kTableSize ? kMP4SampleRateTable[index] : 0, true);
}

UInt32 MP4SampleRate::Index() const {
  // Only exact rates match: 44100 gives 4, 44099 gives kExplicitIndex.
  const auto* found = std::ranges::find(kMP4SampleRateTable, mRate);
  return found == std::end(kMP4SampleRateTable) ? kExplicitIndex : static_cast<UInt32>(found - kMP4SampleRateTable);
}

UInt32 DecoderConfigDescr::NumberLowDelaySBRHeaders() const {
  // No entry may exceed 4, the size of ldSbrHeader.
  constexpr UInt8 kHeaders[] = {1, 1, 1, 2, 3, 3, 3, 4};
  return channelConfiguration < std::size(kHeaders) ? kHeaders[channelConfiguration] : 0;
}
