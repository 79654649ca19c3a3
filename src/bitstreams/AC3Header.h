#pragma once

#include <array>
#include <optional>

#include "Sonorix/SonorixBase.h"

/// Bytes of a frame that its header takes at most, and of a 'dac3' box.
constexpr UInt32 kAC3HeaderSize = 10;
constexpr UInt32 kAC3CookieSize = 11;

/// Reads the header of an AC-3 frame, in natural or exchanged byte order: 0 or '!dat'. Every output may be null.
OSStatus ParseAC3Header(const void* data, UInt32 size, AudioStreamBasicDescription* outDescription = nullptr,
                        UInt32* outLayoutTag = nullptr, UInt32* outFrameSize = nullptr, UInt32* outBSMod = nullptr,
                        UInt32* outMaximumFrameSize = nullptr);

/// Reads a 'dac3' box, the cookie of AC-3 in MPEG-4 files: 0 or '!dat'. Every output may be null.
OSStatus ParseAC3MP4Cookie(const void* cookie, UInt32 size, AudioStreamBasicDescription* outDescription = nullptr,
                           UInt32* outLayoutTag = nullptr, UInt32* outBitRate = nullptr, UInt32* outBSMod = nullptr);

/// One into the other: 0 or '!dat'. ioSize is the room before and the size after.
OSStatus ConvertAC3HeaderToAC3MP4Cookie(const void* header, UInt32 size, void* outCookie, UInt32* ioSize);
OSStatus ConvertAC3MP4CookieToAC3Header(const void* cookie, UInt32 size, void* outHeader, UInt32* ioSize);

/// The cookie of a recording that has no frame: 0 or '!dat'.
OSStatus MakeAC3MP4Cookie(const AudioStreamBasicDescription& format, void* outCookie, UInt32* ioSize);

constexpr UInt32 GetAC3CookieSize() { return kAC3CookieSize; }

/// Looks at the frame at the start of a buffer, which must outlive the parser.
class AC3PacketParser {
 public:
  AC3PacketParser(const void* data, UInt32 size);

  bool HasSync() const { return mHasSync; }
  /// False when the pairs of bytes are exchanged.
  bool IsNaturalOrder() const { return mIsNaturalOrder; }
  /// Whether the buffer starts with a valid header. The getters below mean something only then.
  bool IsValid();

  OSStatus GetASBD(AudioStreamBasicDescription& description) const {
    description = mDescription;
    return 0;
  }
  UInt32 GetLayoutTag() const { return mLayoutTag; }
  UInt32 GetFrameSize() const { return mFrameSize; }
  /// The largest frame at the stream's sample rate; a safe bound before a header was read.
  UInt32 GetMaximumFrameSize() const { return mMaximumFrameSize; }
  UInt32 GetMagicCookieSize() const { return kAC3CookieSize; }
  /// 0, -50 for a buffer that is too small, or '!dat'.
  OSStatus GetMagicCookie(void* buffer, UInt32& ioSize) const;

 private:
  const void* mData;
  UInt32 mSize;
  bool mHasSync = false;
  bool mIsNaturalOrder = false;
  bool mIsParsed = false;
  AudioStreamBasicDescription mDescription = {};
  UInt32 mLayoutTag = 0;
  UInt32 mFrameSize = 0;
  UInt32 mMaximumFrameSize = 3940;
};
