#pragma once

#include <memory>
#include <vector>

#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioFormat.h"

// What other rooms ask of format information directly. AudioFormatGetProperty answers the same and more.
// Functions throw a status of AudioFormat.h.

/// '!fmt' for a tag that is not known.
UInt32 AudioFormatProperty_NumberOfChannelsForLayout(const AudioChannelLayout& layout);

/// The tag of the bitmap's channels in their order, or kChannelLayoutTag_UseBitmap.
UInt32 AudioFormatProperty_LayoutTagForBitmap(UInt32 bitmap);
/// 0 for a tag without a bitmap.
UInt32 AudioFormatProperty_BitmapForLayoutTag(UInt32 layoutTag);

/// For each output channel the input channel that feeds it, or -1. 'fmt?' when nothing feeds anything.
std::vector<SInt32> AudioFormatProperty_ChannelMap(const AudioChannelLayout& input, const AudioChannelLayout& output);

/// The gain from each input channel (row) to each output channel (column). 'fmt?' when no rule mixes the two layouts.
std::vector<Float32> AudioFormatProperty_MatrixMixMap(const AudioChannelLayout& input,
                                                      const AudioChannelLayout& output);

struct CodecDisposer {
  void operator()(AudioCodec codec) const { AudioComponentInstanceDispose(codec); }
};
using CodecInstance = std::unique_ptr<std::remove_pointer_t<AudioCodec>, CodecDisposer>;

/// A codec of one kind (kComponentType_Decoder, ...), the system's own before others. Null when there is none that
/// opens: callers that must have one throw kFormatError_NoCodec.
CodecInstance OpenCodecComponent(UInt32 formatID, OSType componentType);

/// The formats in which a codec can decode the stream that the cookie describes, the best first.
std::vector<AudioFormatListItem> GetFormatListFromCodec(AudioCodec codec, const AudioFormatInfo& info);
/// The same from whichever codecs there are for the format. kFormatError_NoCodec when there are none.
std::vector<AudioFormatListItem> AudioFormatProperty_FormatList(const AudioFormatInfo& info);
