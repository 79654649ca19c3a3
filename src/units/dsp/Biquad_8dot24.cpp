#include "units/dsp/Biquad_8dot24.h"

#include <algorithm>
#include <cstdlib>

#include "platform/Saturate.h"

namespace {

using State = Biquad_8dot24::State;

constexpr SInt32 kOne = 1 << 24;

SInt32 ToFixed(Float64 coefficient) { return SaturateTo<SInt32>(coefficient * kOne); }

SInt32 Load(SInt32 sample) { return sample; }
SInt32 Load(SInt16 sample) { return sample * 512; }

void Store(SInt32 result, SInt32& sample) { sample = result; }
void Store(SInt32 result, SInt16& sample) { sample = ClipTo<SInt16>(result >> 9); }

/// The next result. Sums wrap, and the division rounds toward zero.
SInt32 Next(const State& section, State::History& history, SInt32 x) {
  const auto product = [](SInt32 a, SInt32 b) { return static_cast<UInt64>(SInt64{a} * b); };
  const auto sum =
      static_cast<SInt64>(product(section.minusA2, history.y2) + product(section.minusA1, history.y1) +
                          product(section.b2, history.x2) + product(section.b1, history.x1) + product(section.b0, x));
  const auto y = static_cast<SInt32>((sum + (sum >> 63 & 0xFFFFFF)) >> 24);
  history = {x, history.x1, y, history.y1};
  return y;
}

/// One channel, written to kCopies samples side by side.
template <class Source, class Destination, UInt32 kCopies = 1>
void RunChannel(const void* source, void* destination, UInt32 frames, UInt32 channel, UInt32 stride, State& state) {
  const auto* in = static_cast<const Source*>(source);
  auto* out = static_cast<Destination*>(destination);
  const State section = state;
  State::History history = state.history[channel];
  for (UInt32 frame = 0; frame < frames; ++frame, in += stride, out += kCopies) {
    const SInt32 result = Next(section, history, Load(*in));
    for (UInt32 copy = 0; copy < kCopies; ++copy) Store(result, out[copy]);
  }
  state.history[channel] = history;
}

template <class Source, class Destination>
void RunStereo(const void* source, void* destination, UInt32 frames, State& state) {
  const auto* in = static_cast<const Source*>(source);
  auto* out = static_cast<Destination*>(destination);
  const State section = state;
  State::History left = state.history[0], right = state.history[1];
  for (UInt32 frame = 0; frame < frames; ++frame, in += 2, out += 2) {
    const SInt32 leftResult = Next(section, left, Load(in[0]));
    const SInt32 rightResult = Next(section, right, Load(in[1]));
    Store(leftResult, out[0]);
    Store(rightResult, out[1]);
  }
  state.history[0] = left;
  state.history[1] = right;
}

}  // namespace

void Biquad_8dot24::State::SetCoefficients(Float64 a1, Float64 a2, Float64 newB0, Float64 newB1, Float64 newB2) {
  minusA1 = ToFixed(-a1);
  minusA2 = ToFixed(-a2);
  b0 = ToFixed(newB0);
  b1 = ToFixed(newB1);
  b2 = ToFixed(newB2);
}

void Biquad_8dot24::State::SetDefaultCoefficients() { SetCoefficients(0, 0, 1, 0, 0); }

void Biquad_8dot24::State::EndOverflow() {
  constexpr SInt64 kLoudest = 64 * SInt64{kOne};  // half of what there is room for
  for (History& each : history) {
    if (std::max(std::abs(SInt64{each.y1}), std::abs(SInt64{each.y2})) >= kLoudest) each = {};
  }
}

void Biquad_8dot24::Process16mTo16m(const void* source, void* destination, UInt32 frames, State& state) {
  RunChannel<SInt16, SInt16>(source, destination, frames, 0, 1, state);
}
void Biquad_8dot24::Process16mTo824m(const void* source, void* destination, UInt32 frames, State& state) {
  RunChannel<SInt16, SInt32>(source, destination, frames, 0, 1, state);
}
void Biquad_8dot24::Process824mTo824m(const void* source, void* destination, UInt32 frames, State& state) {
  RunChannel<SInt32, SInt32>(source, destination, frames, 0, 1, state);
}
void Biquad_8dot24::Process16mTo16sInterleaved(const void* source, void* destination, UInt32 frames, State& state) {
  RunChannel<SInt16, SInt16, 2>(source, destination, frames, 0, 1, state);
}
void Biquad_8dot24::Process824mTo824sInterleaved(const void* source, void* destination, UInt32 frames, State& state) {
  RunChannel<SInt32, SInt32, 2>(source, destination, frames, 0, 1, state);
}
void Biquad_8dot24::Process16sInterleavedTo16sInterleaved(const void* source, void* destination, UInt32 frames,
                                                          State& state) {
  RunStereo<SInt16, SInt16>(source, destination, frames, state);
}
void Biquad_8dot24::Process16sInterleavedTo824sInterleaved(const void* source, void* destination, UInt32 frames,
                                                           State& state) {
  RunStereo<SInt16, SInt32>(source, destination, frames, state);
}
void Biquad_8dot24::Process824sInterleavedTo824sInterleaved(const void* source, void* destination, UInt32 frames,
                                                            State& state) {
  RunStereo<SInt32, SInt32>(source, destination, frames, state);
}
void Biquad_8dot24::Process824DeinterleavedTo824Deinterleaved(const void* source, void* destination, UInt32 frames,
                                                              UInt32 channel, State& state) {
  RunChannel<SInt32, SInt32>(source, destination, frames, channel, 1, state);
}
void Biquad_8dot24::Process16InterleavedTo824Deinterleaved(const void* source, void* destination, UInt32 frames,
                                                           UInt32 channel, UInt32 stride, State& state) {
  RunChannel<SInt16, SInt32>(source, destination, frames, channel, stride, state);
}

Biquad_8dot24::ProcessProc Biquad_8dot24::CreateProcessProcForFormats(const HvStreamBasicDescription& source,
                                                                      const HvStreamBasicDescription& destination) {
  struct Layout {
    HvStreamBasicDescription::CommonPCMFormat samples;
    UInt32 channels;
    bool interleaved;
    bool operator==(const Layout&) const = default;
  };
  constexpr Layout kMono16{HvStreamBasicDescription::kInt16, 1, true};
  constexpr Layout kMono824{HvStreamBasicDescription::kFixed824, 1, true};
  constexpr Layout kStereo16{HvStreamBasicDescription::kInt16, 2, true};
  constexpr Layout kStereo824{HvStreamBasicDescription::kFixed824, 2, true};
  constexpr Layout kTwoBuffers824{HvStreamBasicDescription::kFixed824, 2, false};
  struct Row {
    Layout source, destination;
    ProcessProc kernel;
  };
  static const Row kRows[] = {
      {kMono16, kMono16, Process16mTo16m},
      {kMono16, kMono824, Process16mTo824m},
      {kMono824, kMono824, Process824mTo824m},
      {kMono16, kStereo16, Process16mTo16sInterleaved},
      {kMono824, kStereo824, Process824mTo824sInterleaved},
      {kStereo16, kStereo16, Process16sInterleavedTo16sInterleaved},
      {kStereo16, kStereo824, Process16sInterleavedTo824sInterleaved},
      {kStereo824, kStereo824, Process824sInterleavedTo824sInterleaved},
      {kStereo16, kTwoBuffers824, Process16InterleavedTo824Deinterleaved},
      {kTwoBuffers824, kTwoBuffers824, Process824DeinterleavedTo824Deinterleaved},
  };

  const auto layoutOf = [](const HvStreamBasicDescription& format) {
    Layout layout{HvStreamBasicDescription::kOther, format.channelsPerFrame, true};
    if (!format.IdentifyCommonPCMFormat(layout.samples, &layout.interleaved)) return Layout{};
    if (layout.channels == 1) layout.interleaved = true;  // one buffer either way
    return layout;
  };
  if (source.sampleRate != destination.sampleRate) return {};
  const Layout from = layoutOf(source), to = layoutOf(destination);
  for (const Row& row : kRows) {
    if (row.source == from && row.destination == to) return row.kernel;
  }
  return {};
}
