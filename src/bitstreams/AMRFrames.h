#pragma once

#include <algorithm>
#include <string_view>

#include "utility/ByteReader.h"

// What files and streams of AMR narrowband speech have in common.

constexpr std::string_view kAMRMagic = "#!AMR\n";

/// Sample frames in a speech frame.
constexpr UInt32 kAMRFrameSamples = 160;
/// Speech frames in a packet, when nobody says otherwise.
constexpr UInt32 kAMRFramesPerPacket = 15;
constexpr UInt32 kLargestAMRFrame = 32;

/// Bytes of a speech frame by its first byte, which is counted. 0: there is no such frame.
constexpr UInt32 AMRFrameSize(UInt8 header) {
  constexpr UInt8 kSizes[] = {13, 14, 16, 18, 20, 21, 27, kLargestAMRFrame, 6, 6, 6, 6, 0, 0, 0, 1};
  return kSizes[header >> 3 & 15];
}

constexpr UInt32 kAMRMagicCookieSize = 47;

/// Sample frames in the packets of the stream that a whole cookie belongs to.
inline UInt32 AMRPacketFrames(ByteSpan cookie) {
  constexpr size_t kSpeechFrames = 38;
  return std::max<UInt32>(1, cookie[kSpeechFrames]) * kAMRFrameSamples;
}

/// The same cookie for all files of speech frames. There must be room for kAMRMagicCookieSize bytes.
inline void InitAMRMagicCookie(void* cookie) {
  // clang-format off
  constexpr UInt8 kAtoms[kAMRMagicCookieSize] = {
      0, 0, 0, 12, 'f', 'r', 'm', 'a', 's', 'a', 'm', 'r',
      0, 0, 0, 10, 'e', 'n', 'd', 'a', 0, 0,  // big-endian
      0, 0, 0, 17, 'd', 'a', 'm', 'r', 'q', 'v', 'r', 'l',
      1, 0x81, 0xFF, 0, kAMRFramesPerPacket,  // decoder version, all modes, which may change at any frame
      0, 0, 0, 8, 0, 0, 0, 0};
  // clang-format on
  std::memcpy(cookie, kAtoms, sizeof kAtoms);
}
