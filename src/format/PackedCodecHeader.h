#pragma once

#include <optional>
#include <vector>

#include "Sonorix/AudioFormat.h"
#include "utility/ByteReader.h"

/// A codec's configuration in a few bytes, as the ID3 tag in front of a raw AAC or AC-3 stream carries it. Functions
/// throw a status; for other formats they give nothing.
class PackedCodecHeader {
 public:
  static constexpr UInt32 kFixedSize = 8;

  /// Throws '!spc' when the bytes are fewer than the header says. They must outlive it.
  explicit PackedCodecHeader(ByteSpan bytes);

  /// Empty for other formats.
  static std::vector<UInt8> Pack(const CodecHeaderRequest& request);

  UInt16 Value() const { return mValue; }
  std::optional<AudioStreamBasicDescription> Description() const;
  /// A layout that is only a tag.
  std::optional<AudioChannelLayout> ChannelLayout() const;
  std::vector<UInt8> MagicCookie() const;

 private:
  UInt32 mFormatID;
  UInt16 mValue;
  ByteSpan mConfiguration;
};
