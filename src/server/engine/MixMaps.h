#pragma once

#include <array>
#include <vector>

#include "utility/HvAudioChannelLayout.h"
#include "utility/HvMixMap.h"

/// The listener's settings for the two sides.
struct StereoBalance {
  static StereoBalance FromPreferences();

  bool IsActive() const { return balance != 0 || isInverted; }

  Float32 balance = 0;  // -1 only left, 1 only right
  bool isInverted = false;
};

/// How mono, stereo and multichannel sound reaches the channels that a device uses.
struct MixMaps {
  /// The used channels, counted from 0, with the left and the right one among them. An empty layout is not
  /// multichannel; the channels of another one are the surround channels, in their order.
  MixMaps(const std::vector<UInt32>& channels, const std::array<UInt32, 2>& leftAndRight,
          const HvAudioChannelLayout& layout, const std::vector<UInt32>& surroundChannels);
  MixMaps() = default;

  MixMaps With(const StereoBalance& balance) const;

  HvMixMap mono;
  HvMixMap stereo;
  HvMixMap multichannel;
};
