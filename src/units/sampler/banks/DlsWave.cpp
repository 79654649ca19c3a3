/*
 * Turns the raw sample bytes of a wave into interleaved floats, with spare frames behind them.
 */
#include "units/sampler/banks/DlsWave.h"

#include <cstring>

#include "kernels/PCMKernels.h"

namespace {

PCMSample LayoutOf(UInt32 bits) { return bits == 8 ? kPCMUInt8 : bits == 16 ? kPCMSInt16Native : kPCMSInt24Native; }

}  // namespace

void DlsWave::SetSamples(ByteSpan bytes, UInt32 bitsPerSample, UInt32 channelCount) {
  const bool isKnown = bitsPerSample == 8 || bitsPerSample == 16 || bitsPerSample == 24 || bitsPerSample == 32;
  if (!isKnown || channelCount == 0 || sampleRate == 0) return;
  channels = channelCount;
  // Only whole frames count: 10 bytes of 16-bit stereo make 10 / 4 = 2 frames.
  frames = bytes.size() / (bitsPerSample / 8 * channels);
  const size_t count = frames * channels;
  // New elements are zero, hence the silence. Even a wave without frames gets its spare ones and
  // is valid.
  samples.resize(count + kSpareFrames * channels);
  if (bitsPerSample == 32) {
    std::memcpy(samples.data(), bytes.data(), count * sizeof(Float32));
  } else if (count != 0) {
    constexpr Float32 kFullScale = 0x1p-31f;
    PCMKernels::Get().toFloat32[LayoutOf(bitsPerSample)](bytes.data(), samples.data(), kFullScale,
                                                         static_cast<UInt32>(count));
  }
}
