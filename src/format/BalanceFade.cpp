/*
 * Computes one gain per channel from a left-right balance and a back-front fade. The channels are
 * described, folded and placed first; then each channel's azimuth selects a sector, whose gain is
 * a side's gain or the product of two.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "format/ChannelLayouts.h"
#include "format/ChannelMixing.h"
#include "utility/Status.h"

namespace {

/// Gains of two opposite sides for a position between them, from -1 to 1.
struct Sides {
  double low, high;
};

Sides SharedBetweenSides(UInt32 type, double position) {
  position = std::clamp(position, -1.0, 1.0);
  // At 0.5 this gives 0.5 and 1: the far side drops, the near one stays at 1.
  if (type == kBalanceFade_Linear) return {std::min(1 - position, 1.0), std::min(1 + position, 1.0)};
  if (type != kBalanceFade_EqualPower) Throw(kParameterError);
  // The cosine of a rounded quarter turn is not exactly 0, so the end is given directly. In the
  // middle both gains are 1.
  if (position == 1) return {0, std::numbers::sqrt2};
  const double angle = (position + 1) * std::numbers::pi / 4;
  return {std::numbers::sqrt2 * std::cos(angle), std::numbers::sqrt2 * std::sin(angle)};
}

/// From 0 to 360 degrees, clockwise from the front.
double AzimuthOf(const AudioChannelDescription& channel) {
  const double azimuth = std::fmod(channel.coordinates[0], 360);
  return azimuth < 0 ? azimuth + 360 : azimuth;
}

bool HasPosition(const AudioChannelDescription& channel) {
  return channel.channelFlags & (kChannelFlag_Rectangular | kChannelFlag_Spherical);
}

bool IsBehind(const AudioChannelDescription& channel) {
  return HasPosition(channel) && AzimuthOf(channel) > 100 && AzimuthOf(channel) <= 260;
}

}  // namespace

void AudioFormatProperty_BalanceFade(const AudioBalanceFade& balanceFade, std::span<Float32> gains) {
  if (gains.size() > kMaximumPannedChannels) Throw(kFormatError_UnsupportedFormat);
  std::array<AudioChannelDescription, kMaximumPannedChannels> room;
  const std::span channels(room.data(), gains.size());
  DescribeChannels(*balanceFade.layout, channels);
  FoldLabels(channels);
  PlaceChannels(channels);

  const auto [left, right] = SharedBetweenSides(balanceFade.type, balanceFade.leftRightBalance);
  auto [back, front] = SharedBetweenSides(balanceFade.type, balanceFade.backFrontFade);
  // Without a channel behind, a fade would only change the front's loudness, so it is ignored.
  if (std::ranges::none_of(channels, IsBehind)) back = front = 1;

  const struct {
    double upTo;  // degrees
    double gain;
  } sectors[] = {{10, front}, {80, front * right}, {100, right}, {170, back * right},
                 {190, back}, {260, back * left},  {280, left},  {350, front * left}};
  for (size_t i = 0; i < gains.size(); ++i) {
    // The first limit not below the azimuth wins: -110 degrees becomes 250 and gets back * left.
    // Beyond 350 nothing matches, which is the front again.
    const auto sector = std::ranges::find_if(
        sectors, [azimuth = AzimuthOf(channels[i])](const auto& candidate) { return azimuth <= candidate.upTo; });
    gains[i] = !HasPosition(channels[i]) ? 1 : sector != std::end(sectors) ? sector->gain : front;
  }
}
