#pragma once

#include <string>

#include "Sonorix/AudioFormat.h"

// Names for people, localized, in UTF-8. '!fmt' is thrown for a label or tag that has none.

/// An unknown channel is told by its position, if it has one.
std::string AudioFormatProperty_ChannelName(const AudioChannelDescription& description);
std::string AudioFormatProperty_ChannelShortName(UInt32 label);

/// "5.1 (L R C LFE Ls Rs)" or "Quadraphonic".
std::string AudioFormatProperty_ChannelLayoutName(const AudioChannelLayout& layout);
/// "5.1" or "Quadraphonic".
std::string AudioFormatProperty_ChannelLayoutSimpleName(const AudioChannelLayout& layout);
