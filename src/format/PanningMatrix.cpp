/*
 * Works out how loudly one panned source sounds in each channel of an output layout. The entry
 * point has the channels described and placed, clears the gains, and hands both to one of two
 * methods: panning between the two neighbouring speakers, or sampling a sound field in the
 * speakers' directions. Speaker i and gain i belong to the same channel throughout, and the length
 * of the gains sets the number of channels. Modes and layouts that neither method can serve end in
 * a thrown status.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "format/ChannelLayouts.h"
#include "format/ChannelMixing.h"
#include "utility/Status.h"

namespace {

constexpr double kSqrtHalf = std::numbers::sqrt2 / 2;

double Radians(double degrees) { return degrees * std::numbers::pi / 180; }

/// An angle in degrees as one from 0 to below 360.
double Turn(double degrees) {
  // The remainder keeps the sign of its dividend: -30 stays -30 and becomes 330, while 380 becomes
  // 20.
  const double rest = std::fmod(degrees, 360);
  return rest < 0 ? rest + 360 : rest;
}

struct Vector {
  double x = 0, y = 0, z = 0;  // front, left, up
};

// Azimuth grows to the right but y points left, hence the negated angle: azimuth 90 gives y = -1.
Vector Direction(double azimuth, double elevation) {
  const double a = Radians(-azimuth), e = Radians(elevation);
  return {std::cos(a) * std::cos(e), std::sin(a) * std::cos(e), std::sin(e)};
}

bool IsSpherical(const AudioChannelDescription& channel) { return channel.channelFlags & kChannelFlag_Spherical; }

double AzimuthOf(const Float32 (&coordinates)[3]) {
  // The negated comparison also refuses what is not a number.
  if (!(std::abs(coordinates[0]) <= 360)) Throw(kFormatError_UnsupportedFormat);
  return coordinates[0];
}

// The gain scale itself at distance 1, twice that at 0 and a fifth of it at 3, so a source close
// to the listener stays finite.
double GainAtDistance(const AudioPanningInfo& info, double distance) {
  return 2 * info.gainScale / (distance * distance + 1);
}

/// The source sounds from the two speakers that it stands between.
void PanBetweenNeighbours(const AudioPanningInfo& info, std::span<const AudioChannelDescription> speakers,
                          std::span<Float32> gains) {
  if (!(info.coordinateFlags & kChannelFlag_Spherical)) Throw(kFormatError_UnsupportedFormat);
  const double source = AzimuthOf(info.coordinates);

  constexpr size_t kNone = kMaximumPannedChannels;
  size_t left = kNone, right = kNone;
  double toLeft = 360, toRight = 360;
  for (size_t i = 0; i < speakers.size(); ++i) {
    if (!IsSpherical(speakers[i])) continue;
    const double azimuth = AzimuthOf(speakers[i].coordinates);
    // Azimuth alone decides here. For a source at 0 and speakers at -30 and 30, the first is 30
    // degrees to the left and 330 to the right, so it becomes the left neighbour. Of speakers at
    // the same azimuth the first stays.
    if (const double angle = Turn(source - azimuth); angle < toLeft) left = i, toLeft = angle;
    if (const double angle = Turn(azimuth - source); angle < toRight) right = i, toRight = angle;
  }
  if (left == kNone || right == kNone) Throw(kFormatError_UnsupportedFormat);

  const auto gainOf = [&](size_t speaker) {
    const double distance = speakers[speaker].coordinates[2];
    return GainAtDistance(info, info.coordinates[2]) * distance * distance;
  };
  const double span = Turn(speakers[right].coordinates[0] - speakers[left].coordinates[0]);
  // Sine and cosine keep the summed power constant: halfway through a span of 60 degrees the share
  // is a quarter of pi, and both factors are 0.707. A lone speaker is its own neighbour on both
  // sides; its span is 0, which must not be divided by, and it gets the full gain.
  const double share = span >= 0.001 ? toLeft / span * std::numbers::pi / 2 : 0;
  gains[right] = span >= 0.001 ? std::sin(share) * gainOf(right) : gainOf(right);
  gains[left] = std::cos(share) * gainOf(left);
}

/// The source becomes a sound field around the listener, which the speakers pick up in their directions.
void PanInSoundField(const AudioPanningInfo& info, std::span<const AudioChannelDescription> speakers,
                     std::span<Float32> gains) {
  Vector source;
  double distance;
  const Float32(&at)[3] = info.coordinates;
  if (info.coordinateFlags & kChannelFlag_Spherical) {
    source = Direction(at[0], at[1]);
    distance = at[2];
  } else if (info.coordinateFlags & kChannelFlag_Rectangular) {
    distance = std::hypot(double{at[0]}, double{at[1]}, double{at[2]});
    // A source at the listener has no direction. The vector stays zero, which leaves just w, the
    // part that is equal on all sides.
    if (distance > 0) source = {at[1] / distance, at[0] / distance, at[2] / distance};
  } else {
    Throw(kFormatError_UnsupportedFormat);
  }
  const double gain = GainAtDistance(info, distance);
  const double w = kSqrtHalf * gain, x = source.x * gain, y = source.y * gain, z = source.z * gain;

  const auto set = [&](std::initializer_list<double> values) { std::ranges::copy(values, gains.begin()); };
  switch (info.outputLayout->layoutTag) {
    case kChannelLayoutTag_AmbisonicBFormat:
      return set({w, x, y, z});
    case kChannelLayoutTag_Stereo:
    case kChannelLayoutTag_StereoHeadphones:
      // Two cardioids, facing left and right. As kSqrtHalf * w is half the gain, a source at the
      // far left gives the full gain in the first channel and nothing in the second.
      return set({kSqrtHalf * w + 0.5 * y, kSqrtHalf * w - 0.5 * y});
    case kChannelLayoutTag_MidSide:
      return set({w, y});
    case kChannelLayoutTag_XY:
      return set({kSqrtHalf * (x + y), kSqrtHalf * (x - y)});
  }
  if (std::ranges::count_if(speakers, IsSpherical) < 3) Throw(kFormatError_UnsupportedFormat);
  for (size_t i = 0; i < speakers.size(); ++i) {
    if (!IsSpherical(speakers[i])) continue;
    const auto& [azimuth, elevation, speakerDistance] = speakers[i].coordinates;
    const Vector speaker = Direction(azimuth, elevation);
    const double radius = speakerDistance != 0 ? speakerDistance : 1;
    // A cardioid aimed at the speaker: the full gain for a source in its direction, half at a
    // right angle, nothing from behind.
    gains[i] = (kSqrtHalf * w + 0.5 * (speaker.x * x + speaker.y * y + speaker.z * z)) / (radius * radius);
  }
}

}  // namespace

void PlaceChannels(ChannelDescriptions channels) {
  const auto isEmpty = [](const AudioChannelDescription& channel) {
    return channel.channelFlags & kChannelFlag_Rectangular &&
           std::ranges::all_of(channel.coordinates, [](Float32 coordinate) { return coordinate == 0; });
  };
  // Several channels cannot all stand at the origin, so such coordinates count as not given. A
  // single channel there keeps its flag.
  if (channels.size() > 1 && std::ranges::all_of(channels, isEmpty)) {
    for (AudioChannelDescription& channel : channels) channel.channelFlags = 0;
  }
  std::ranges::for_each(channels, SetDefaultChannelPosition);
}

void AudioFormatProperty_PanningMatrix(const AudioPanningInfo& info, std::span<Float32> gains) {
  if (gains.size() > kMaximumPannedChannels) Throw(kFormatError_UnsupportedFormat);
  std::array<AudioChannelDescription, kMaximumPannedChannels> room;
  const std::span speakers(room.data(), gains.size());
  DescribeChannels(*info.outputLayout, speakers);
  PlaceChannels(speakers);

  // The methods write just the channels that they use; the others must already be silent.
  std::ranges::fill(gains, 0.0f);
  switch (info.panningMode) {
    case kPanningMode_VectorBased:
      PanBetweenNeighbours(info, speakers, gains);
      break;
    case kPanningMode_SoundField:
      PanInSoundField(info, speakers, gains);
      break;
    default:
      Throw(kFormatError_UnsupportedFormat);
  }
  for (Float32& gain : gains) {
    // Turns rounding residue into true silence, such as the 6e-17 that the cosine of 90 degrees
    // leaves.
    if (std::abs(gain) < 1e-7f) gain = 0;
  }
}
