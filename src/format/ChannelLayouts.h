#pragma once

#include <array>
#include <optional>
#include <span>

#include "format/FormatInformation.h"

/// Where a loudspeaker stands, in degrees: azimuth from the front to the right, elevation upward.
struct ChannelDirection {
  SInt16 azimuth;
  SInt16 elevation;
};

/// What is known of a channel label. Numbered discrete channels have no record.
struct ChannelLabelRecord {
  UInt32 label;
  const char* name;
  const char* shortName;
  UInt32 speaker = 0;  // its bit in SpeakersOfChannels; labels that mean the same place share it
  std::optional<ChannelDirection> direction = {};
};

/// A layout of fixed channels.
struct ChannelLayoutRecord {
  UInt32 tag;
  std::array<UInt16, 21> labels;
  const char* name = nullptr;  // null when the channels are the name: "3.1 (L R C LFE)"
  const char* simpleName = name;
  const ChannelDirection* directions = nullptr;  // of each channel, when they are not those of the labels

  std::span<const UInt16> Labels() const { return {labels.data(), tag & 0xFFFF}; }
};

/// Null for a label that is not known.
const ChannelLabelRecord* FindChannelLabel(UInt32 label);
constexpr bool IsNumberedDiscrete(UInt32 label) { return label >> 16 == kChannelLabel_Discrete0 >> 16; }
/// Labels that mean the same place get the same label: mono is the centre, headphones are left and right.
UInt32 FoldedLabel(UInt32 label);

/// In the order of their tags.
std::span<const ChannelLayoutRecord> AllChannelLayouts();
/// Null for special tags and those that are not known.
const ChannelLayoutRecord* FindChannelLayout(UInt32 tag);
constexpr bool IsDiscreteInOrder(UInt32 tag) { return tag >> 16 == kChannelLayoutTag_DiscreteInOrder >> 16; }

/// Gives a description without a position the usual one of its label.
void SetDefaultChannelPosition(AudioChannelDescription& description);

/// Writes a description of each channel; there are as many as AudioFormatProperty_NumberOfChannelsForLayout says.
/// '!fmt' for a tag that only tells how many.
void DescribeChannels(const AudioChannelLayout& layout, std::span<AudioChannelDescription> channels);
std::vector<AudioChannelDescription> ChannelsOfLayout(const AudioChannelLayout& layout);

/// The layouts of fixed channels with that many.
std::vector<UInt32> AudioFormatProperty_TagsForNumberOfChannels(UInt32 channels);
/// The first tag with these channels, else the first whose channels mean the same, else
/// kChannelLayoutTag_UseDescriptions. '!fmt' for an unknown tag.
UInt32 AudioFormatProperty_TagForChannelLayout(const AudioChannelLayout& layout);
/// -50 for a layout that contradicts itself or its size, '!fmt' for an unknown tag or label.
void AudioFormatProperty_ValidateChannelLayout(const void* layout, UInt32 size);

/// The speakers of a layout, to compare it with others: the bits of its bitmap, and the wide and rear pairs in bits
/// 27 to 30. 0 for layouts that are not made of speakers.
UInt32 AudioFormatProperty_GetABitmapForCompare(const AudioChannelLayout& layout);
UInt32 SpeakersOfChannels(std::span<const AudioChannelDescription> channels);
