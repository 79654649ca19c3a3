#include "AudioConverter/resampler/SRC.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <type_traits>

#include "kernels/BufferChannel.h"
#include "platform/Saturate.h"

namespace {

constexpr UInt32 kBlockFrames = SRCFilter::kBlockFrames;
constexpr int kFinePhaseBits = 24;

/// Two taps are a line between neighbouring samples.
UInt32 ChooseTaps(UInt32 quality, UInt32 inputRate, UInt32 outputRate) {
  constexpr UInt64 kStep = 16;
  if (quality <= 32) return 2;
  if (inputRate <= outputRate) return quality <= 64 ? 4 : quality <= 96 ? 8 : 16;
  // What lies above half the new rate must go, or it comes back as another tone. The narrower the new bandwidth, the
  // longer the filter.
  const UInt64 tapsPerOutputFrame = quality <= 64 ? 16 : quality <= 96 ? 24 : 32;
  const UInt64 steps = (tapsPerOutputFrame * inputRate + kStep * outputRate - 1) / (kStep * outputRate);
  return static_cast<UInt32>(std::min<UInt64>(kStep * steps, SRCFilter::kMostTaps));
}

UInt32 ClipCount(SInt64 count) {
  return static_cast<UInt32>(std::clamp<SInt64>(count, 0, std::numeric_limits<UInt32>::max()));
}

}  // namespace

SRC::SRC(const StreamDescPair& formats, UInt32 quality, UInt32 primeMethod, Float64 initialPhase)
    : mFormats(formats), mPrimeMethod(primeMethod), mInitialPhase(initialPhase) {
  const auto inputRate = SaturateTo<UInt32>(formats.source.sampleRate);
  const auto outputRate = SaturateTo<UInt32>(formats.destination.sampleRate);
  const UInt32 channels = formats.source.channelsPerFrame;
  if (inputRate == 0 || outputRate == 0 || channels == 0) Throw(kConverterError_FormatNotSupported);

  const UInt32 divisor = std::gcd(inputRate, outputRate);
  mParts = outputRate / divisor;
  mStep = inputRate / divisor;
  const UInt32 taps = ChooseTaps(quality, inputRate, outputRate);
  if (taps > 2 && mParts <= SRCFilter::kMostPhases) {
    mTaps = taps;
    mFilter = SRCFilter::Get(static_cast<UInt32>(mStep), mParts, taps);
  } else {
    mParts = 1 << kFinePhaseBits;
    mStep = (UInt64{inputRate} << kFinePhaseBits) / outputRate;
    if (taps > 2 && inputRate > outputRate) {
      mTaps = taps;
      const auto nearbyRate = static_cast<UInt32>(UInt64{inputRate} * SRCFilter::kFinePhases / outputRate) | 1;
      mFilter = SRCFilter::Get(nearbyRate, SRCFilter::kFinePhases, taps);
      mGatheredPositions.resize(kBlockFrames + SRCFilter::kVectorFrames);
      mGatheredTaps.resize(size_t{taps} * mGatheredPositions.size());
    }
  }

  // Kernels read past the last frame, as far as some more output frames reach.
  const auto stepFrames = static_cast<UInt32>(mStep / mParts) + 1;
  const UInt32 overrun = SRCFilter::kVectorFrames * stepFrames + 16;
  mHistoryLength = 1 + mTaps + kMostInputFrames + stepFrames + overrun;
  mHistory.resize(size_t{channels} * Halves() * mHistoryLength);
  Reset();
}

void SRC::SetPrimeMethod(UInt32 primeMethod) {
  mPrimeMethod = primeMethod;
  Reset();
}

void SRC::SetInitialPhase(Float64 initialPhase) {
  mInitialPhase = initialPhase;
  mPhase = static_cast<UInt32>(mParts * initialPhase);
}

void SRC::Reset() {
  const auto taps = static_cast<SInt32>(mTaps);
  mReadOffset = mPrimeMethod == kConverterPrimeMethod_Pre    ? -taps
                : mPrimeMethod == kConverterPrimeMethod_None ? 0
                                                             : -taps / 2;
  SetInitialPhase(mInitialPhase);
  std::fill(mHistory.begin(), mHistory.end(), SInt16{0});
}

UInt32 SRC::InputFramesForOutputFrames(UInt32 frames) const {
  return ClipCount(static_cast<SInt64>((mStep * frames + mPhase + mParts - 1) / mParts) - mReadOffset);
}

UInt32 SRC::OutputFramesForInputFrames(UInt32 frames) const {
  const SInt64 parts = (SInt64{frames} + mReadOffset) * mParts - mPhase;
  return parts <= 0 ? 0 : ClipCount(parts / static_cast<SInt64>(mStep));
}

void SRC::Append(const AudioBufferList& input, UInt32 frames) {
  IsWide() ? AppendSamples<SInt32>(input, frames) : AppendSamples<SInt16>(input, frames);
}

template <class Sample>
void SRC::AppendSamples(const AudioBufferList& input, UInt32 frames) {
  const SInt32 position = AppendPosition();
  for (UInt32 channel = 0; channel < mFormats.source.channelsPerFrame; ++channel) {
    const BufferChannel<Sample> source(input, mFormats.source, channel);
    if constexpr (std::is_same_v<Sample, SInt16>) {
      CopyChannel<SInt16>(frames, source, {History(channel) + position, 1});
    } else {
      mKernels.split32(source.data, source.stride, frames, History(channel, 0) + position,
                       History(channel, 1) + position);
    }
  }
  mReadOffset += static_cast<SInt32>(frames);
}

void SRC::ZeroFlush() {
  const UInt32 frames = mPrimeMethod == kConverterPrimeMethod_Pre    ? 0
                        : mPrimeMethod == kConverterPrimeMethod_None ? mTaps
                                                                     : mTaps / 2;
  for (UInt32 channel = 0; channel < mFormats.source.channelsPerFrame; ++channel) {
    for (UInt32 half = 0; half < Halves(); ++half) {
      std::fill_n(History(channel, half) + AppendPosition(), frames, SInt16{0});
    }
  }
  mReadOffset += static_cast<SInt32>(frames);
}

UInt32 SRC::Convert(UInt32 frames, const AudioBufferList& output) {
  frames = std::min(frames, OutputFramesForInputFrames(0));
  if (frames != 0) IsWide() ? ConvertSamples<SInt32>(frames, output) : ConvertSamples<SInt16>(frames, output);
  return frames;
}

template <class Sample>
void SRC::ConvertSamples(UInt32 frames, const AudioBufferList& output) {
  const HvStreamBasicDescription& format = mFormats.destination;
  const UInt32 channels = format.channelsPerFrame;
  const bool isStereo = channels == 2 && format.IsInterleaved();
  Sample blocks[2][kBlockFrames + SRCFilter::kVectorFrames];
  UInt32 position = 0;
  for (UInt32 done = 0; done < frames;) {
    const UInt32 count = std::min(frames - done, kBlockFrames);
    if (!mGatheredTaps.empty()) GatherRows(count);
    for (UInt32 channel = 0; channel < channels; ++channel) {
      Sample* block = blocks[isStereo ? channel : 0];
      ConvertBlock(channel, position, count, block);
      if (isStereo) continue;
      const BufferChannel<Sample> destination(output, format, channel);
      CopyChannel<Sample>(count, {block, 1}, {destination.data + done * destination.stride, destination.stride});
    }
    if (isStereo) {
      InterleaveStereo<Sample>(count, {blocks[0], 1}, {blocks[1], 1},
                               static_cast<Sample*>(output.buffers[0].data) + 2 * done);
    }
    const UInt64 place = mPhase + mStep * count;
    mPhase = static_cast<UInt32>(place % mParts);
    position += static_cast<UInt32>(place / mParts);
    done += count;
  }

  mReadOffset -= static_cast<SInt32>(position);
  for (UInt32 channel = 0; channel < channels; ++channel) {
    for (UInt32 half = 0; half < Halves(); ++half) {
      SInt16* samples = History(channel, half);
      std::copy_n(samples + position, AppendPosition(), samples);
    }
  }
}

SRC::Rows SRC::FindRows() const {
  if (!mGatheredTaps.empty()) return {mGatheredPositions.data(), mGatheredTaps.data(), 0};
  const UInt32 row = mFilter->rowOfPhase[mPhase];
  return {&mFilter->positions[row], &mFilter->rows[row * mFilter->rowLength], mFilter->positions[row]};
}

void SRC::GatherRows(UInt32 frames) {
  constexpr UInt32 kPartsOfPhase = (1 << kFinePhaseBits) / SRCFilter::kFinePhases;
  UInt64 place = mPhase + kPartsOfPhase / 2;
  for (UInt32 i = 0; i < frames; ++i, place += mStep) {
    // The last tap is 0 for a frame that lies on a sample: it may be one that is still to come.
    mGatheredPositions[i] = static_cast<UInt32>(place >> kFinePhaseBits);
    const UInt32 row = mFilter->rowOfPhase[(place & (mParts - 1)) / kPartsOfPhase];
    std::copy_n(&mFilter->rows[row * mTaps], mTaps, &mGatheredTaps[i * mTaps]);
  }
}

void SRC::ConvertBlock(UInt32 channel, UInt32 position, UInt32 frames, SInt16* output) {
  const SInt16* samples = History(channel) + position;
  if (!mFilter) return mKernels.interpolate16(samples, mPhase, mStep, frames, output);
  const Rows rows = FindRows();
  mKernels.filter16(samples - rows.firstPosition, rows.positions, rows.taps, mFilter->rowLength, frames, output);
}

void SRC::ConvertBlock(UInt32 channel, UInt32 position, UInt32 frames, SInt32* output) {
  const SInt16* high = History(channel, 0) + position;
  const SInt16* low = History(channel, 1) + position;
  if (!mFilter) return Interpolate(high, low, frames, output);
  const Rows rows = FindRows();
  mKernels.filter32(high - rows.firstPosition, low - rows.firstPosition, rows.positions, rows.taps, mFilter->rowLength,
                    frames, output);
}

void SRC::Interpolate(const SInt16* high, const SInt16* low, UInt32 frames, SInt32* output) const {
  UInt64 place = mPhase;
  for (UInt32 i = 0; i < frames; ++i, place += mStep) {
    const size_t index = place >> kFinePhaseBits;
    const SInt64 first = SInt64{high[index]} * 65536 + low[index];
    const SInt64 second = SInt64{high[index + 1]} * 65536 + low[index + 1];
    const auto part = static_cast<SInt64>(place & (mParts - 1));
    output[i] = static_cast<SInt32>(first + ((second - first) * part >> kFinePhaseBits));
  }
}
