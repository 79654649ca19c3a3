#pragma once

#include <atomic>

#include "units/io/VoiceParameter.h"

class AQIONode;
class AQIONodeClient;

/// What an application has set for its voice processing. It is set anew whenever the unit's place or the route changes.
/// Any thread may read it.
class VoiceParameters {
 public:
  /// False for one that does not exist.
  bool Keep(UInt32 id, Float32 value);
  void ApplyTo(AQIONode& node, AQIONodeClient& recorder) const;

  std::atomic<bool> ducksOthers{true};

 private:
  static constexpr Float32 kNeverSet = -1;

  struct Parameter {
    UInt32 id;
    bool isSwitch;  // on or off
    std::atomic<Float32> value{0};
  };
  Parameter mParameters[6] = {{kVoiceParameter_Bypass, true},
                              {kVoiceParameter_MuteOutput, true},
                              {kVoiceParameter_GainControl, false, kNeverSet},
                              {kVoiceParameter_Quality, false, 64},
                              {kVoiceParameter_Metadata, true},
                              {kVoiceParameter_Processing, true}};
};
