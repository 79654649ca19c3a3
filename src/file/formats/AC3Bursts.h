#pragma once

#include <array>
#include <optional>

#include "bitstreams/AC3Header.h"
#include "file/DataSource.h"

/// AC-3 in the guise of 16-bit stereo, so that it passes through equipment for linear PCM: one frame in each burst of
/// constant size.
class AC3Bursts {
 public:
  static constexpr UInt32 kFormatID = FourCC("cac3");

  /// Looks at the first bursts of linear PCM that starts there. None when it is just that.
  static std::optional<AC3Bursts> Find(DataSource& source, SInt64 dataOffset);

  const AudioStreamBasicDescription& Format() const { return mFormat; }
  /// Nothing when there is no room for it.
  void GetMagicCookie(UInt32& ioSize, void* outCookie) const;
  void GetChannelLayout(UInt32& ioSize, void* outLayout) const;

 private:
  AudioStreamBasicDescription mFormat{};
  UInt32 mLayoutTag = 0;
  std::array<UInt8, kAC3CookieSize> mCookie{};
};
