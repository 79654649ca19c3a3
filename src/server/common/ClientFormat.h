#pragma once

#include "utility/HvStreamBasicDescription.h"

inline constexpr UInt32 kMostClientChannels = 64;

/// What a client may leave 0 in a format, because somebody else decides it.
struct ClientFormatRules {
  OSStatus refusal;  // what he gets for a format that is none
  bool rateMayBeOpen = false;
  bool channelsMayBeOpen = false;
  bool samplesMayBeOpen = false;  // how linear PCM lies in memory
};

/// The format, once it is certain that it takes neither memory nor time that no sound needs. Throws the refusal.
HvStreamBasicDescription CheckClientFormat(const HvStreamBasicDescription& format, const ClientFormatRules& rules);
