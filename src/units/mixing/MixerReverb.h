#pragma once

#include "units/dsp/Biquad_8dot24.h"
#include "units/dsp/FeedbackDelayNetwork.h"

/// The echoes of a room that all inputs of a mixer share, and a filter behind them. Samples have 24 bits of fraction.
class MixerReverb {
 public:
  struct Filter {
    Float32 frequency;  // hertz
    Float32 bandwidth;  // octaves
    Float32 gain;       // dB; at 0 there is no filter
    bool operator==(const Filter&) const = default;
  };

  static constexpr UInt32 kRooms = 13;
  /// Empty. Not for renders: it takes memory.
  static FeedbackDelayNetwork<SInt32> MakeRoom(UInt32 room, Float64 sampleRate);

  FeedbackDelayNetwork<SInt32> room;

  /// Ends the echoes.
  void Clear() {
    room.Clear();
    for (Biquad_8dot24::State& state : mStates) state.Reset();
  }
  /// Takes the filter there at once.
  void SetFilter(const Filter& filter, Float64 sampleRate);
  /// Adds the echoes to both sides. The filter glides to what it should be from slice to slice.
  void Process(UInt32 frames, const SInt32* input, const Filter& filter, Float64 sampleRate, SInt32* left,
               SInt32* right);

 private:
  void Design(Float64 sampleRate);

  Filter mTarget{}, mCurrent{};
  Biquad_8dot24::State mStates[2];
};
