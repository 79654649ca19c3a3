#include "AudioConverter/resampler/Resampler2.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "AudioConverter/resampler/ResamplerInitLocker.h"
#include "AudioConverter/resampler/SincInterpolation.h"
#include "utility/Status.h"
#include "utility/XLog.h"

namespace {

constexpr UInt32 kNormalPhases = 128;
constexpr UInt32 kBestPhases = 512;
constexpr UInt32 kVarispeedPhases = 64;

/// Samples beside those that a filter looks at. A rate must not skip more.
constexpr UInt32 kRoom = 32768;
constexpr UInt32 kBlockInputFrames = 4096;

constexpr SInt32 kHighestQuality = kSampleRateQuality_Highest;

UInt32 NormalLength(SInt32 quality) {
  constexpr UInt32 kLengths[] = {16, 16, 32, 64, 96};
  return kLengths[(quality + 1) / 32];
}
UInt32 BestLength(SInt32 quality) {
  return quality >= kHighestQuality ? 2048 : quality >= 96 ? 1024 : quality >= 64 ? 512 : quality >= 32 ? 256 : 128;
}

/// Filters a semitone apart, for rates from 1 up.
struct VarispeedBank {
  static constexpr int kKernels = 36;

  static VarispeedBank& ForQuality(SInt32 quality) {
    static auto* const banks = new VarispeedBank[4];  // never destroyed: threads may convert until the process ends
    return banks[std::max(0, (quality + 1) / 32 - 1)];
  }

  UInt32 users = 0;
  std::vector<SincKernel> kernels;
};

}  // namespace

Resampler2::Resampler2(Float64 inputRate, Float64 outputRate, UInt32 complexity, SInt32 quality, UInt32 primeMethod,
                       Float64 initialPhase)
    : mQuality(std::clamp(quality, 0, kHighestQuality)), mPrimeMethod(primeMethod), mInitialPhase(initialPhase) {
  if (!(inputRate > 0 && outputRate > 0)) {
    LogError("Resampler2 bad sample rate(s) : %11.2f %11.2f", inputRate, outputRate);
  }
  SetRate(inputRate / outputRate);
  if (complexity != FourCC("line")) {
    const bool isBest = complexity == FourCC("bats");
    mBaseKernel =
        SincKernel::Reference(std::min(1.0, 1 / mRate), isBest ? BestLength(mQuality) : NormalLength(mQuality),
                              isBest ? kBestPhases : kNormalPhases);
    mKernel = mBaseKernel.get();
  }
  for (auto& samples : mSamples) samples.resize(kRoom + Length());
  Reset();
}

void Resampler2::SetInputProc(InputProc proc, void* client) {
  mInputProc = proc;
  mInputProc2 = nullptr;
  mClient = client;
}
void Resampler2::SetInputProc(InputProc2 proc, void* client) {
  mInputProc = nullptr;
  mInputProc2 = proc;
  mClient = client;
}

void Resampler2::SetRate(Float64 rate) { mRate = rate > 0 ? std::min<Float64>(rate, kRoom) : 1; }

void Resampler2::SetPrimeMethod(UInt32 primeMethod) {
  mPrimeMethod = primeMethod;
  mPosition = mKernel ? mInitialPhase : 0;
  mBuffered = !mKernel                                    ? 1
              : primeMethod == kConverterPrimeMethod_None ? Length() - 1
              : primeMethod == kConverterPrimeMethod_Pre  ? 0
                                                          : HalfLength() - 1;
}

AudioConverterPrimeInfo Resampler2::GetPrimeInfo() const {
  if (mPrimeMethod != kConverterPrimeMethod_None) return {0, 0};
  return {HalfLength() - 1, HalfLength() + 1};
}

void Resampler2::Reset() {
  for (auto& samples : mSamples) std::fill(samples.begin(), samples.end(), 0.0f);
  SetPrimeMethod(mPrimeMethod);
  mInputSampleNumber = -(1 + HalfLength() + mPosition);
}

UInt32 Resampler2::GetNumberOfSourceFrames(UInt32 frames) const {
  if (frames == 0) return 0;
  return static_cast<UInt32>(std::max(0.0, std::ceil(frames * mRate - mBuffered + mPosition + (Length() - 1))));
}

void Resampler2::Process2(Float32* output1, Float32* output2, UInt32 frames, ptrdiff_t stride) {
  const auto blockFrames = static_cast<UInt32>(std::clamp<Float64>(kBlockInputFrames / mRate, 1, UINT32_MAX));
  UInt32 sourceFrames = GetNumberOfSourceFrames(frames);
  while (frames != 0) {
    const UInt32 count = std::min(frames, blockFrames);
    const UInt32 wanted = count == frames ? sourceFrames : std::min(sourceFrames, GetNumberOfSourceFrames(count));
    if (wanted != 0) ReadInput(wanted, output2 != nullptr);
    Interpolate(output1, output2, count, stride);
    Consume(count);
    sourceFrames -= wanted;
    frames -= count;
    output1 += count * stride;
    if (output2) output2 += count * stride;
  }
}

void Resampler2::ReadInput(UInt32 frames, bool isStereo) {
  Float32* first = mSamples[0].data() + mBuffered;
  Float32* second = isStereo ? mSamples[1].data() + mBuffered : nullptr;
  if (mInputProc2) {
    mInputProc2(first, second, frames, mClient);
  } else if (mInputProc) {
    mInputProc(first, frames, mClient);
  }
  mBuffered += frames;
}

void Resampler2::Interpolate(Float32* output1, Float32* output2, UInt32 frames, ptrdiff_t stride) const {
  const Float32* samples[] = {mSamples[0].data(), output2 ? mSamples[1].data() : nullptr};
  if (mKernel && !mBypass) {
    return SincInterpolation{*mKernel, {samples[0], samples[1]}, mPosition, mRate, {output1, output2}, stride, frames}
        .Run();
  }
  const UInt32 middle = HalfLength() - 1;
  for (int channel = 0; channel < (output2 ? 2 : 1); ++channel) {
    Float32* output = channel == 0 ? output1 : output2;
    Float64 position = mPosition;
    for (UInt32 i = 0; i < frames; ++i, position += mRate) {
      const auto index = static_cast<SInt64>(position);
      const Float32* sample = samples[channel] + index + middle;
      const auto part = mBypass ? 0 : static_cast<Float32>(position - index);
      output[i * stride] = sample[0] + (sample[1] - sample[0]) * part;
    }
  }
}

/// Drops the samples that lie behind the next output frame.
void Resampler2::Consume(UInt32 outputFrames) {
  mPosition += outputFrames * mRate;
  const UInt32 consumed = std::min(static_cast<UInt32>(mPosition), mBuffered);
  for (auto& samples : mSamples) std::copy(samples.begin() + consumed, samples.begin() + mBuffered, samples.begin());
  mPosition -= consumed;
  mBuffered -= consumed;
  mInputSampleNumber += consumed;
}

void Resampler2::InitializeVarispeedMode(SInt32 quality) {
  const SInt32 held = std::clamp(quality, 0, kHighestQuality);
  const ResamplerInitLocker lock;
  VarispeedBank& bank = VarispeedBank::ForQuality(held);
  if (bank.kernels.empty()) {
    std::vector<SincKernel> kernels;
    for (int i = 0; i < VarispeedBank::kKernels; ++i) {
      kernels.emplace_back(std::exp2(-i / 12.0), NormalLength(held), kVarispeedPhases);
    }
    bank.kernels = std::move(kernels);
  }
  ++bank.users;
}

void Resampler2::ShutdownVarispeedMode(SInt32 quality) {
  const ResamplerInitLocker lock;
  VarispeedBank& bank = VarispeedBank::ForQuality(std::clamp(quality, 0, kHighestQuality));
  if (bank.users != 0 && --bank.users == 0) bank.kernels = {};
}

void Resampler2::SetVarispeedRate(Float64 rate) {
  SetRate(rate);
  const std::vector<SincKernel>& kernels = VarispeedBank::ForQuality(mQuality).kernels;
  if (!mKernel || kernels.empty()) return;
  const int semitones = mRate <= 1 ? 0 : static_cast<int>(12 * std::log2(mRate)) + 1;
  mKernel = &kernels[std::min(semitones, VarispeedBank::kKernels - 1)];
}
