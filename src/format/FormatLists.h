#pragma once

#include <span>

#include "format/FormatInformation.h"

class ConverterFactory;

// What codecs know of formats. Functions throw a status.

using AudioFormatList = std::vector<AudioFormatListItem>;

/// The lists of the decoder and of the encoder for the format, as far as there are such; with a codec named, its list
/// alone.
std::vector<AudioFormatList> FormatListsOfCodecs(const AudioFormatInfo& info, const AudioClassDescription* codec);
/// The same for the formats that codecs put out when they take the given one. Without layouts.
std::vector<AudioFormatList> OutputFormatListsOfCodecs(const AudioFormatInfo& info, const AudioClassDescription* codec);

constexpr UInt32 kNoPlayableFormat = 0xFFFFFFFF;
/// The index of the first format that can be decoded, or kNoPlayableFormat.
UInt32 AudioFormatProperty_FirstPlayableFormatFromList(std::span<const AudioFormatListItem> items);

/// Completes a description of which at least the format ID is known.
void AudioFormatProperty_FormatInfo(const void* magicCookie, UInt32 magicCookieSize,
                                    AudioStreamBasicDescription& ioDescription);

/// The converter that decodes the format, else the one that encodes it. 'fmt?' when there is neither.
ConverterFactory& FactoryOfFormat(UInt32 formatID);
bool AudioFormatProperty_FormatIsVBR(UInt32 formatID);
bool AudioFormatProperty_FormatIsEncrypted(UInt32 formatID);
