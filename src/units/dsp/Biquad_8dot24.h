#pragma once

#include <variant>

#include "utility/HvStreamBasicDescription.h"

/// One second-order filter section in 8.24 fixed point, and the loops that run it from one sample layout to another.
/// All results are exact: they do not depend on the loop that made them.
class Biquad_8dot24 {
 public:
  /// The coefficients and what the section remembers of two channels.
  struct State {
    struct History {
      SInt32 x1 = 0, x2 = 0, y1 = 0, y2 = 0;
    };

    /// Of (b0 + b1/z + b2/z²) / (1 + a1/z + a2/z²). The history stays.
    void SetCoefficients(Float64 a1, Float64 a2, Float64 b0, Float64 b1, Float64 b2);
    /// Lets everything pass unchanged. The history stays.
    void SetDefaultCoefficients();
    void Reset() { history[0] = history[1] = {}; }
    /// To be called between slices: results that ran over may go around for ever. A channel so loud begins anew.
    void EndOverflow();

    SInt32 minusA1 = 0, minusA2 = 0, b0 = 1 << 24, b1 = 0, b2 = 0;
    History history[2];
  };

  // Names say the samples (16-bit or 8.24) and the channels (m, s) of source and destination, which may be the same
  // memory. Mono kernels use the first history; from mono to stereo both sides get the same.

  static void Process16mTo16m(const void* source, void* destination, UInt32 frames, State& state);
  static void Process16mTo824m(const void* source, void* destination, UInt32 frames, State& state);
  static void Process824mTo824m(const void* source, void* destination, UInt32 frames, State& state);
  static void Process16mTo16sInterleaved(const void* source, void* destination, UInt32 frames, State& state);
  static void Process824mTo824sInterleaved(const void* source, void* destination, UInt32 frames, State& state);
  static void Process16sInterleavedTo16sInterleaved(const void* source, void* destination, UInt32 frames, State& state);
  static void Process16sInterleavedTo824sInterleaved(const void* source, void* destination, UInt32 frames,
                                                     State& state);
  static void Process824sInterleavedTo824sInterleaved(const void* source, void* destination, UInt32 frames,
                                                      State& state);
  /// One channel of two, with the history of that channel.
  static void Process824DeinterleavedTo824Deinterleaved(const void* source, void* destination, UInt32 frames,
                                                        UInt32 channel, State& state);
  /// The source points at the channel's first sample; the next ones lie stride samples apart.
  static void Process16InterleavedTo824Deinterleaved(const void* source, void* destination, UInt32 frames,
                                                     UInt32 channel, UInt32 stride, State& state);

  /// The kernel for a pair of layouts, or none.
  class ProcessProc {
   public:
    using AllChannels = void (*)(const void* source, void* destination, UInt32 frames, State& state);
    using OneChannel = void (*)(const void* source, void* destination, UInt32 frames, UInt32 channel, State& state);
    using OneChannelOfMany = void (*)(const void* source, void* destination, UInt32 frames, UInt32 channel,
                                      UInt32 stride, State& state);
    enum CallForm : UInt32 { kNone, kAllChannels, kOneChannel, kOneChannelOfMany };

    ProcessProc() = default;
    template <class Kernel>
    constexpr ProcessProc(Kernel* kernel) : mKernel(kernel) {}

    /// Which of the calls below fits.
    CallForm Form() const { return static_cast<CallForm>(mKernel.index()); }

    void operator()(const void* source, void* destination, UInt32 frames, State& state) const {
      std::get<AllChannels>(mKernel)(source, destination, frames, state);
    }
    void operator()(const void* source, void* destination, UInt32 frames, UInt32 channel, State& state) const {
      std::get<OneChannel>(mKernel)(source, destination, frames, channel, state);
    }
    void operator()(const void* source, void* destination, UInt32 frames, UInt32 channel, UInt32 stride,
                    State& state) const {
      std::get<OneChannelOfMany>(mKernel)(source, destination, frames, channel, stride, state);
    }

   private:
    std::variant<std::monostate, AllChannels, OneChannel, OneChannelOfMany> mKernel;
  };
  static ProcessProc CreateProcessProcForFormats(const HvStreamBasicDescription& source,
                                                 const HvStreamBasicDescription& destination);
};
