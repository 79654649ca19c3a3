/*
 * Resamples by stepping a fixed-point position through the input. Position and history carry over
 * between calls, so the blocks of a stream must come in order.
 */
#include "units/mixing/LinearConverterInt32.h"

#include <algorithm>

#include "platform/Saturate.h"

void LinearConverterInt32::Reset() {
  mPosition = 0;
  mHistory = {};
}

void LinearConverterInt32::SetRate(Float64 rate) { mStep = SaturateTo<SInt32>(rate * 0x1p24); }

// Rounds the end up: from position 0 at a rate of 1.5, 3 output frames end at 4.5 and need 5 input
// frames.
UInt32 LinearConverterInt32::InputFramesFor(UInt32 outputFrames) const {
  const SInt64 end = mPosition + mStep * outputFrames;
  return mStep > 0 && end > 0 ? static_cast<UInt32>((end + 0xFFFFFF) >> 24) : 0;
}

UInt32 LinearConverterInt32::Convert(std::span<SInt16* const> input, UInt32 inputFrames,
                                     std::span<SInt16* const> output, UInt32 outputFrames) {
  const SInt64 end = SInt64{inputFrames} << 24;
  const SInt64 left = end - mPosition;
  const UInt32 frames = left > 0 && mStep > 0 ? std::min<SInt64>((left + mStep - 1) / mStep, outputFrames) : 0;
  for (size_t channel = 0; channel < input.size(); ++channel) {
    SInt16* source = input[channel];
    std::ranges::copy(mHistory[channel], source - kHistory);
    SInt64 position = mPosition;
    for (UInt32 i = 0; i < frames; ++i, position += mStep) {
      const SInt16* place = source + std::max<SInt64>(position >> 24, -1);
      // 15 bits of weight keep the product within SInt32: 65535 * 32767 is just below 2^31.
      const SInt32 weight = (position & 0xFFFFFF) >> 9;
      output[channel][i] = static_cast<SInt16>(place[-1] + ((place[0] - place[-1]) * weight >> 15));
    }
    // With fewer than 2 input frames this reaches back into the history just copied in front.
    std::copy_n(source + inputFrames - kHistory, kHistory, mHistory[channel].begin());
  }
  // Now relative to the next input, and negative when the output was full first.
  mPosition += mStep * frames - end;
  return frames;
}

void LinearConverterInt32::Pass(std::span<SInt16* const> input, UInt32 frames) {
  Convert(input, frames, {}, 0);
  mPosition = 1 << 24;  // at the first frame of the next input
}
