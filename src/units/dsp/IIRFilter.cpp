#include "units/dsp/IIRFilter.h"

#include <algorithm>
#include <cmath>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/Saturate.h"
#include "units/dsp/Biquad_8dot24.h"

namespace {

// So few that nobody hears a band come or go in steps.
constexpr UInt32 kMixStepFrames = 8;

/// What a filter may keep from one call to the next: neither numbers that slow it down nor ones that it never gets rid
/// of again.
template <class Real>
Real Remembered(Real value) {
  const Real size = std::abs(value);
  return size > Real{1e-15} && size < Real{1e15} ? value : Real{0};
}

/// For IIRFilter::Fade. What a section adds is the difference between its result and its sound.
template <class History>
void FadeHistory(History& history, Float64 factor, Float64 moreTreble) {
  if (factor == 0) {
    history = {};
    return;
  }
  using Value = decltype(history.y1);
  const Float64 steeper = moreTreble * (static_cast<Float64>(history.x1) - static_cast<Float64>(history.x2)) / 2;
  const auto fade = [&](Value sound, Value& result, Float64 change) {
    const Float64 faded = std::lerp(static_cast<Float64>(sound), static_cast<Float64>(result), factor) + change;
    if constexpr (std::is_integral_v<Value>) {
      result = SaturateTo<Value>(faded);
    } else {
      result = Remembered(static_cast<Value>(faded));
    }
  };
  fade(history.x1, history.y1, steeper);
  fade(history.x2, history.y2, -steeper);
}

/// For Float32 samples, one buffer a channel. The loops keep two sums a section, which mean nothing to other
/// coefficients. So the last frames of a call go band by band, and each notes what passes it.
class IIRFilterFloat32 final : public IIRFilter {
 public:
  IIRFilterFloat32(const HvStreamBasicDescription& format, UInt32 capacity)
      : IIRFilter(format, format, capacity),
        mChannels(format.channelsPerFrame),
        mCapacity(capacity),
        mIsActive(capacity),
        mSections(capacity),
        mStates(size_t{mChannels} * capacity),
        mHistories(size_t{mChannels} * capacity) {}

 private:
  void Apply(std::span<const Band> bands) override {
    mActiveSections = 0;
    mBands = static_cast<UInt32>(bands.size());
    for (UInt32 band = 0; band < mBands; ++band) {
      mIsActive[band] = bands[band].part > 0;
      if (!mIsActive[band]) continue;
      const BiquadCoefficients b = bands[band].Mix();
      const Section section{static_cast<Float32>(b.b0), static_cast<Float32>(b.b1), static_cast<Float32>(b.b2),
                            static_cast<Float32>(-b.a1), static_cast<Float32>(-b.a2)};
      for (UInt32 channel = 0; channel < mChannels; ++channel) {
        const auto& [x1, x2, y1, y2] = mHistories[channel * mCapacity + band];
        mStates[channel * mCapacity + mActiveSections] = {
            section.forward1 * x1 + section.back1 * y1 + section.forward2 * x2 + section.back2 * y2,
            section.forward2 * x1 + section.back2 * y1};
      }
      mSections[mActiveSections++] = section;
    }
  }

  void Fade(size_t band, Float64 factor, Float64 moreTreble) override {
    for (; band < mHistories.size(); band += mCapacity) FadeHistory(mHistories[band], factor, moreTreble);
  }

  void Clear() override {
    std::fill(mStates.begin(), mStates.end(), State());
    std::fill(mHistories.begin(), mHistories.end(), BiquadHistory<Float32>());
  }

  OSStatus ProcessPiece(UInt32 frames, const AudioBufferList& input, AudioBufferList& output) override {
    if (input.numberBuffers != output.numberBuffers || input.numberBuffers != mChannels) return kParameterError;
    const UInt32 noted = std::min(frames, 2u);
    for (UInt32 channel = 0; channel < mChannels; ++channel) {
      const auto* source = static_cast<const Float32*>(input.buffers[channel].data);
      auto* destination = static_cast<Float32*>(output.buffers[channel].data);
      State* const states = &mStates[channel * mCapacity];
      const UInt32 first = frames - noted;
      RunAll(first, source, destination, states);
      RunNoting(noted, source + first, destination + first, states, &mHistories[channel * mCapacity]);
    }
    return kNoError;
  }

  struct Section {
    Float32 forward0, forward1, forward2, back1, back2;
  };
  struct State {
    Float32 s1 = 0, s2 = 0;
  };

  void RunAll(UInt32 frames, const Float32* source, Float32* destination, State* state) const {
    const Section* section = mSections.data();
    UInt32 left = mActiveSections;
    if (left == 0 && source != destination) std::copy_n(source, frames, destination);
    const auto run = [&]<UInt32 kCount>(std::integral_constant<UInt32, kCount>) {
      for (; left >= kCount; left -= kCount, section += kCount, state += kCount) {
        Run<kCount>(frames, source, destination, section, state);
        source = destination;
      }
    };
    run(std::integral_constant<UInt32, 4>());
    run(std::integral_constant<UInt32, 2>());
    run(std::integral_constant<UInt32, 1>());
  }

  /// For two frames at most.
  void RunNoting(UInt32 frames, const Float32* source, Float32* destination, State* state,
                 BiquadHistory<Float32>* history) const {
    const Section* section = mSections.data();
    Float32 samples[2], before[2];
    std::copy_n(source, frames, samples);
    for (UInt32 band = 0; band < mBands; ++band, ++history) {
      if (!mIsActive[band]) continue;
      std::copy_n(samples, frames, before);
      Run<1>(frames, samples, samples, section++, state++);
      for (UInt32 i = 0; i < frames; ++i) {
        *history = {Remembered(before[i]), history->x1, Remembered(samples[i]), history->y1};
      }
    }
    std::copy_n(samples, frames, destination);
  }

  /// Several sections in one pass, so that what lies between them stays out of memory.
  template <UInt32 kCount>
  static void Run(UInt32 frames, const Float32* source, Float32* destination, const Section* sections, State* states) {
    Section section[kCount];
    State state[kCount];
    std::copy_n(sections, kCount, section);
    std::copy_n(states, kCount, state);
    for (UInt32 frame = 0; frame < frames; ++frame) {
      Float32 sample = source[frame];
      for (UInt32 i = 0; i < kCount; ++i) {
        const Float32 result = section[i].forward0 * sample + state[i].s1;
        // In this order the next frame waits least.
        state[i].s1 = section[i].forward1 * sample + state[i].s2 + section[i].back1 * result;
        state[i].s2 = section[i].forward2 * sample + section[i].back2 * result;
        sample = result;
      }
      destination[frame] = sample;
    }
    for (UInt32 i = 0; i < kCount; ++i) states[i] = {Remembered(state[i].s1), Remembered(state[i].s2)};
  }

  const UInt32 mChannels, mCapacity;
  UInt32 mBands = 0;
  std::vector<UInt8> mIsActive;                    // of each band
  std::vector<Section> mSections;                  // of the active ones
  std::vector<State> mStates;                      // a row of sections a channel
  std::vector<BiquadHistory<Float32>> mHistories;  // a row of bands a channel
};

/// For 16-bit and 8.24 samples. The first active section brings them into the destination's layout. What a section
/// remembers does not depend on the layouts.
class IIRFilter824 final : public IIRFilter {
 public:
  using ProcessProc = Biquad_8dot24::ProcessProc;

  IIRFilter824(const HvStreamBasicDescription& source, const HvStreamBasicDescription& destination, UInt32 capacity,
               const ProcessProc& first, const ProcessProc& later)
      : IIRFilter(source, destination, capacity),
        mBands(capacity),
        mIsMono(source.channelsPerFrame == 1),
        mFirst(first),
        mLater(later) {}

  OSStatus CopyStateFrom(const IIRFilter& filter) override {
    const auto* other = dynamic_cast<const IIRFilter824*>(&filter);
    if (!other || other->mBands.size() != mBands.size()) return kUnitError_FormatNotSupported;
    CopyGlideFrom(filter);
    mBands = other->mBands;
    return kNoError;
  }

 private:
  void Apply(std::span<const Band> bands) override {
    mActiveSections = 0;
    for (size_t i = 0; i < mBands.size(); ++i) {
      mBands[i].isActive = i < bands.size() && bands[i].part > 0;
      if (!mBands[i].isActive) continue;
      const BiquadCoefficients section = bands[i].Mix();
      mBands[i].state.SetCoefficients(section.a1, section.a2, section.b0, section.b1, section.b2);
      ++mActiveSections;
    }
  }

  void Fade(size_t band, Float64 factor, Float64 moreTreble) override {
    for (auto& history : mBands[band].state.history) FadeHistory(history, factor, moreTreble);
  }

  void Clear() override {
    for (FixedBand& band : mBands) band.state.Reset();
  }

  OSStatus ProcessPiece(UInt32 frames, const AudioBufferList& input, AudioBufferList& output) override {
    const AudioBufferList* source = &input;
    for (FixedBand& band : mBands) {
      if (!band.isActive) continue;
      Run(source == &input ? mFirst : mLater, frames, *source, output, band.state);
      source = &output;
    }
    if (source == &input) Run(mFirst, frames, input, output, mPlain);
    return kNoError;
  }

  struct FixedBand {
    Biquad_8dot24::State state;
    bool isActive = false;
  };

  void Run(const ProcessProc& kernel, UInt32 frames, const AudioBufferList& input, AudioBufferList& output,
           Biquad_8dot24::State& state) const {
    if (kernel.Form() == ProcessProc::kAllChannels) {
      kernel(input.buffers[0].data, output.buffers[0].data, frames, state);
    } else {
      for (UInt32 channel = 0; channel < 2; ++channel) {
        kernel(input.buffers[channel].data, output.buffers[channel].data, frames, channel, state);
      }
    }
    state.EndOverflow();
    if (mIsMono) state.history[1] = state.history[0];  // the next one to go on may be stereo
  }

  std::vector<FixedBand> mBands;
  Biquad_8dot24::State mPlain;  // lets everything pass while no band is active
  const bool mIsMono;
  const ProcessProc mFirst, mLater;
};

template <class Real>
void ProcessSection(UInt32 frames, const Float32* source, UInt32 sourceStride, Float32* destination,
                    UInt32 destinationStride, const BiquadCoefficients& section, BiquadHistory<Real>& history) {
  const auto a1 = static_cast<Real>(section.a1), a2 = static_cast<Real>(section.a2);
  const auto b0 = static_cast<Real>(section.b0), b1 = static_cast<Real>(section.b1), b2 = static_cast<Real>(section.b2);
  auto [x1, x2, y1, y2] = history;
  for (UInt32 frame = 0; frame < frames; ++frame) {
    const Real x = source[size_t{frame} * sourceStride];
    const Real y = b0 * x + (b1 * x1 + b2 * x2 - a2 * y2) - a1 * y1;
    x2 = std::exchange(x1, x);
    y2 = std::exchange(y1, y);
    destination[size_t{frame} * destinationStride] = static_cast<Float32>(y);
  }
  history = {Remembered(x1), Remembered(x2), Remembered(y1), Remembered(y2)};
}

}  // namespace

/// While nothing of a section is heard, its zeros lie on its poles.
BiquadCoefficients IIRFilter::Band::Mix() const {
  const auto [a1, a2, b0, b1, b2] = section;
  return {a1, a2, std::lerp(1, b0, part), std::lerp(a1, b1, part), std::lerp(a2, b2, part)};
}

bool IIRFilter::Band::IsMixedFor(const BiquadCoefficients& target) const {
  return part == (target.IsGainOnly() ? 0 : 1);
}

bool IIRFilter::Band::IsAt(const BiquadCoefficients& target) const {
  return IsMixedFor(target) && (part == 0 || section == target);
}

void IIRFilter::Band::Approach(const BiquadCoefficients& target, UInt32 frames) {
  const Float64 way = frames / 2048.;
  if (part == 0) section = target;
  if (target.IsGainOnly()) {
    part = std::max(part - way, 0.);
  } else {
    part = std::min(part + way, 1.);
    section.Approach(target, frames);
  }
}

IIRFilter::IIRFilter(const HvStreamBasicDescription& source, const HvStreamBasicDescription& destination,
                     UInt32 capacity)
    : mSourceFrameSize(source.bytesPerFrame),
      mDestinationFrameSize(destination.bytesPerFrame),
      mInputPiece(source),
      mOutputPiece(destination) {
  mPresent.reserve(capacity);
  mTarget.reserve(capacity);
}

OSStatus IIRFilter::Set(std::span<const BiquadCoefficients> sections, bool isUnderWay) {
  if (sections.size() > mTarget.capacity()) return kParameterError;
  mTarget.assign(sections.begin(), sections.end());
  mPresent.resize(sections.size());
  mHasSound = mHasSound || isUnderWay;
  if (!mHasSound) Arrive();
  mIsGliding = !HasArrived();
  return kNoError;
}

void IIRFilter::Reset() {
  Clear();
  mHasSound = false;
  Arrive();
}

bool IIRFilter::HasArrived() const { return std::ranges::equal(mPresent, mTarget, &Band::IsAt); }

void IIRFilter::Arrive() {
  for (size_t i = 0; i < mPresent.size(); ++i) mPresent[i] = {mTarget[i], mTarget[i].IsGainOnly() ? 0. : 1.};
  mIsGliding = false;
  Apply(mPresent);
}

void IIRFilter::Approach() {
  const bool isMixed = std::ranges::equal(mPresent, mTarget, &Band::IsMixedFor);
  mFramesOfStep = isMixed ? BiquadCoefficients::kStepFrames : kMixStepFrames;
  for (size_t i = 0; i < mPresent.size(); ++i) {
    const Band before = mPresent[i];
    Band& band = mPresent[i];
    if (band.IsAt(mTarget[i])) continue;
    band.Approach(mTarget[i], mFramesOfStep);
    // Sound far above a low corner would else become the beginning of a slow wave, many times as loud.
    const Float64 moreTreble = band.section.GainAtTop() - before.section.GainAtTop();
    Fade(i, before.part > 0 ? band.part / before.part : 0, band.part * moreTreble);
  }
  mIsGliding = !HasArrived();
  Apply(mPresent);
}

void IIRFilter::CopyGlideFrom(const IIRFilter& other) {
  mPresent = other.mPresent;
  mTarget = other.mTarget;
  mIsGliding = other.mIsGliding;
  mFramesOfStep = other.mFramesOfStep;
  mHasSound = other.mHasSound;
  mActiveSections = other.mActiveSections;
}

OSStatus IIRFilter::Process(UInt32 frames, const AudioBufferList& input, AudioBufferList& output) {
  mHasSound = mHasSound || frames > 0;
  if (!mIsGliding) return ProcessPiece(frames, input, output);
  const auto cut = [](const AudioBufferList& whole, UInt32 start, UInt32 count, UInt32 frameSize,
                      BufferListStorage& piece) -> AudioBufferList& {
    for (UInt32 i = 0; i < std::min(whole.numberBuffers, piece.List().numberBuffers); ++i) {
      const AudioBuffer& buffer = whole.buffers[i];
      piece[i] = {buffer.numberChannels, count * frameSize,
                  static_cast<UInt8*>(buffer.data) + size_t{start} * frameSize};
    }
    return piece.List();
  };
  for (UInt32 start = 0, count; start < frames; start += count) {
    if (mIsGliding && mFramesOfStep == 0) Approach();
    count = mIsGliding ? std::min(frames - start, mFramesOfStep) : frames - start;
    mFramesOfStep -= std::min(count, mFramesOfStep);
    const OSStatus status = ProcessPiece(count, cut(input, start, count, mSourceFrameSize, mInputPiece),
                                         cut(output, start, count, mDestinationFrameSize, mOutputPiece));
    if (status != kNoError) return status;
  }
  return kNoError;
}

std::unique_ptr<IIRFilter> NewIIRFilter(const HvStreamBasicDescription& source,
                                        const HvStreamBasicDescription& destination, UInt32 sectionCapacity) {
  if (source.sampleRate != destination.sampleRate) return nullptr;
  HvStreamBasicDescription::CommonPCMFormat from, to;
  bool fromInterleaved = true, toInterleaved = true;
  if (!source.IdentifyCommonPCMFormat(from, &fromInterleaved) ||
      !destination.IdentifyCommonPCMFormat(to, &toInterleaved)) {
    return nullptr;
  }
  const UInt32 channels = source.channelsPerFrame;
  const bool sameChannels = channels == destination.channelsPerFrame;

  switch (from) {
    case HvStreamBasicDescription::kFloat32:
      if (to != from || !sameChannels || (channels > 1 && (fromInterleaved || toInterleaved))) return nullptr;
      return std::make_unique<IIRFilterFloat32>(source, sectionCapacity);
    case HvStreamBasicDescription::kInt16:
    case HvStreamBasicDescription::kFixed824: {
      const bool becomesStereo = channels == 1 && destination.channelsPerFrame == 2 && toInterleaved;
      if (!becomesStereo && !(sameChannels && fromInterleaved == toInterleaved)) return nullptr;
      const auto first = Biquad_8dot24::CreateProcessProcForFormats(source, destination);
      const auto later = Biquad_8dot24::CreateProcessProcForFormats(destination, destination);
      if (first.Form() == Biquad_8dot24::ProcessProc::kNone || later.Form() == Biquad_8dot24::ProcessProc::kNone) {
        return nullptr;
      }
      return std::make_unique<IIRFilter824>(source, destination, sectionCapacity, first, later);
    }
    default:
      return nullptr;
  }
}

void Biquad_Process_Float32(UInt32 frames, const Float32* source, UInt32 sourceStride, Float32* destination,
                            UInt32 destinationStride, const BiquadCoefficients& section,
                            BiquadHistory<Float32>& history) {
  ProcessSection(frames, source, sourceStride, destination, destinationStride, section, history);
}

void Biquad_Process_Float64(UInt32 frames, const Float32* source, UInt32 sourceStride, Float32* destination,
                            UInt32 destinationStride, const BiquadCoefficients& section,
                            BiquadHistory<Float64>& history) {
  ProcessSection(frames, source, sourceStride, destination, destinationStride, section, history);
}
