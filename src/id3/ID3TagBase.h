#pragma once

#include <array>
#include <optional>
#include <vector>

#include "Sonorix/ID3Parser.h"
#include "utility/ByteReader.h"

/// At least three bytes must be there.
bool IsV2Tag(const void* bytes);
bool IsV1Tag(const void* bytes);

constexpr UInt32 kID3V1TagSize = 128;

/// The size of the tag that the bytes start with, to find what lies behind it; 0 without a tag, and for a version 2
/// tag when its first ten bytes are not there.
UInt32 ID3Size(ByteSpan bytes);

/// Writers may put a 0 behind each byte 0xFF, so that players do not take a tag for sound. Gives the bytes without
/// these, or nothing when that was not done to them.
std::optional<std::vector<UInt8>> ResynchronizeID3(ByteSpan bytes);

constexpr UInt32 kID3GenreCount = 148;

/// Whether a text is the exact name of a genre, and which.
bool IsGenreString(const char* text, UInt32& outIndex);
/// The name of a genre below kID3GenreCount.
const char* GetID3GenreString(UInt32 index);

/// Reads an ID3v2 tag frame by frame while its bytes arrive from elsewhere: the owner offers frame headers in
/// order, the reader remembers where each frame lies, and turns the bytes of a frame into an object on request.
class ID3TagBase {
 public:
  static constexpr UInt32 kTagHeaderSize = 10;

  /// The tag's first kTagHeaderSize bytes are copied.
  explicit ID3TagBase(const void* tagHeader);

  /// False when this is no tag or too small for a frame. Comes before everything else.
  bool Init();

  bool IsValid() const { return mIsValid; }
  /// No further frame can follow.
  bool IsComplete() const { return mIsComplete; }
  void MarkComplete() { mIsComplete = true; }
  UInt32 GetMajorVersion() const { return mMajorVersion; }
  UInt32 GetTagSize() const { return mTagSize; }  // header, frames, padding and footer
  UInt32 GetFrameHeaderSize() const { return mFrameHeaderSize; }
  /// Whether the tag says that ResynchronizeID3 is needed: up to version 2.3 for all behind its header, then for the
  /// payload of each frame.
  bool IsUnsynchronized() const { return mTagHeader[5] & 0x80; }
  const std::vector<ID3FrameInfo>& Frames() const { return mFrames; }
  /// Where the frame after the last recorded one starts.
  UInt32 GetNextFrameOffset() const;

  bool IsValidFrameID(UInt32 frameID) const;
  static UInt32 TranslateV3IDToV2(UInt32 frameID);
  static UInt32 TranslateV2IDToV3(UInt32 frameID);

  /// 0 when the bytes are too few.
  UInt32 GetFrameID(const void* frameHeader, UInt32 length) const;
  /// Of the payload. The stored size differs in version 2.4 tags, where some writers do not leave out the top bits.
  UInt32 GetFrameDataSize(const void* frameHeader, UInt32 length, UInt32* outStoredSize = nullptr) const;

  /// Offers the bytes at GetNextFrameOffset. True where they were an extended header: the frames start behind it.
  bool PassExtendedHeader(ByteSpan bytes);
  /// Offers the bytes from a frame header on: 0, or -1 when no frame is recorded there.
  OSStatus ProvideFrameData(const void* bytes, UInt32 length, UInt32 offset, UInt32* outFrameSize,
                            bool useStoredSize = false);
  OSStatus GetFrameInfoByOffset(UInt32 offset, ID3FrameInfo* outInfo) const;

 private:
  std::array<UInt8, kTagHeaderSize> mTagHeader;
  std::vector<ID3FrameInfo> mFrames;  // in the order of the tag
  bool mIsValid = false;
  bool mIsComplete = false;
  UInt32 mTagSize = 0;
  UInt32 mFrameHeaderSize = 0;
  UInt32 mMajorVersion = 0;
  UInt32 mFirstFrameOffset = kTagHeaderSize;
  bool mMayHaveExtendedHeader = false;
};
