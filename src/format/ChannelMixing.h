#pragma once

#include <span>

#include "Sonorix/AudioFormat.h"

// How the channels of one layout reach those of another. Functions throw a status.

using ChannelDescriptions = std::span<AudioChannelDescription>;

/// Gives channels that mean the same place the same label.
void FoldLabels(ChannelDescriptions channels);

/// Eight speakers around the listener are labelled in three ways. Relabels those of the first layout as the second
/// has them, so that they meet by label.
void octagonalCompatibility(ChannelDescriptions channels, std::span<const AudioChannelDescription> reference);

/// Gives every channel a position that has one by its label. Positions that are all empty do not count.
void PlaceChannels(ChannelDescriptions channels);

/// Layouts with more channels are neither panned nor balanced: neither function allocates.
constexpr UInt32 kMaximumPannedChannels = 64;

/// The gain of a source of one channel on each speaker of the layout, which has as many as there are gains.
void AudioFormatProperty_PanningMatrix(const AudioPanningInfo& info, std::span<Float32> gains);

/// The gain of each channel of the layout, which has as many as there are gains.
void AudioFormatProperty_BalanceFade(const AudioBalanceFade& balanceFade, std::span<Float32> gains);
