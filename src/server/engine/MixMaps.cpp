#include "server/engine/MixMaps.h"

#include <algorithm>
#include <cmath>

#include "Sonorix/AudioFormat.h"
#include "utility/HvQLPreferences.h"
#include "utility/Status.h"

StereoBalance StereoBalance::FromPreferences() {
  const Float64 balance = HvQLPreferencesGetAppFloatValue("MasterStereoBalance", kHalvaneDomain);
  return {std::isnan(balance) ? 0 : static_cast<Float32>(std::clamp(balance, -1.0, 1.0)),
          HvQLPreferencesGetAppBooleanValue("InvertStereoChannels", kHalvaneDomain)};
}

MixMaps::MixMaps(const std::vector<UInt32>& channels, const std::array<UInt32, 2>& leftAndRight,
                 const HvAudioChannelLayout& layout, const std::vector<UInt32>& surroundChannels)
    : mono(1, static_cast<UInt32>(channels.size())), stereo(2, static_cast<UInt32>(channels.size())) {
  for (UInt32 column = 0; column < channels.size(); ++column) {
    for (UInt32 side = 0; side < 2; ++side) {
      if (channels[column] == leftAndRight[side]) stereo.At(side, column) = mono.At(0, column) = 1;
    }
  }
  if (const UInt32 count = layout.NumberChannels()) {
    HvMixMap map(count, count);
    const AudioChannelLayout* const both[2] = {layout, layout};
    auto size = static_cast<UInt32>(map.levels.size() * sizeof(Float32));
    if (AudioFormatGetProperty(kFormatProperty_MatrixMixMap, sizeof both, both, &size, map.levels.data()) != kNoError) {
      for (UInt32 i = 0; i < count; ++i) map.At(i, i) = 1;
    }
    multichannel = HvMixMap(count, static_cast<UInt32>(channels.size()));
    for (UInt32 column = 0; column < channels.size(); ++column) {
      const auto place = std::ranges::find(surroundChannels, channels[column]) - surroundChannels.begin();
      for (UInt32 row = 0; place < count && row < count; ++row) multichannel.At(row, column) = map.At(row, place);
    }
  }
}

MixMaps MixMaps::With(const StereoBalance& balance) const {
  MixMaps result = *this;
  const auto columnOf = [this](UInt32 side) {
    UInt32 column = 0;
    while (column < stereo.columns && stereo.At(side, column) == 0) ++column;
    return column;
  };
  if (stereo.rows < 2) return result;
  const UInt32 left = columnOf(0), right = columnOf(1);
  if (left == stereo.columns || right == stereo.columns) return result;

  const UInt32 quieter = balance.balance < 0 ? right : left;
  const Float32 gain = std::sqrt(1 - std::abs(balance.balance));
  for (HvMixMap* map : {&result.mono, &result.stereo}) {
    for (UInt32 row = 0; row < map->rows; ++row) {
      map->At(row, quieter) *= gain;
      if (balance.isInverted) std::swap(map->At(row, left), map->At(row, right));
    }
  }
  return result;
}
