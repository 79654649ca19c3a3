#pragma once

#include <array>

#include "units/framework/MidiControls.h"
#include "units/sampler/voice/ControlSource.h"

/// What the messages of the sampler's channel say, as sources for its voices. All sources are there from the start: a
/// layer's connections need not ask for them.
class MIDIControlDelegate : public MidiControls {
 public:
  // Sources from 0 to 127 are the controllers of these numbers.
  enum Source : UInt32 {
    kPolyPressure = 160,
    kChannelPressure = 208,
    kPitchWheel = 224,
    kPitchBendRange = 241,       // registered parameter 0
    kFineTuning = 242,           // 1
    kCoarseTuning = 243,         // 2
    kModulationDepthRange = 246  // 5
  };

  MIDIControlDelegate() { MIDIControlDelegate::Reset(); }

  void Reset() override;

  bool SetController(UInt8 controller, UInt8 value) override;
  bool SetPolyPressure(UInt8 key, UInt8 pressure) override;
  bool SetChannelPressure(UInt8 pressure) override;
  bool SetProgramChange(UInt16) override { return false; }
  bool SetPitchWheel(UInt16 position) override;

  /// For a voice on that key. Null for what no message sets.
  const ControlSource* GetControlSource(UInt32 id, UInt8 key) const;
  /// In semitones.
  SInt32 GetCoarseTuning() const { return mCoarseTuning - 64; }

 private:
  static constexpr UInt32 kSources = 256;
  static constexpr UInt32 kKeys = 128;

  /// The two halves of a number that comes in two messages, 7 bits each.
  struct Halves {
    std::atomic<UInt8> low{0};
    std::atomic<UInt8> high{0};
    UInt32 Value() const { return low + 128u * high; }
  };

  void SetSource(UInt32 id, UInt32 value) { mSources[id] = static_cast<Float32>(value) / 16384; }
  void SetRegisteredParameter(std::atomic<UInt8> Halves::*half, UInt8 value);

  std::array<ControlSource, kSources> mSources;
  std::array<ControlSource, kKeys> mPolyPressures;
  Halves mParameterNumber;
  std::atomic<bool> mIsRegistered{true};  // whether data entry is for that number: the kind chosen last counts
  Halves mFineTuning;
  Halves mModulationDepth;
  std::atomic<UInt8> mCoarseTuning{64};
};
