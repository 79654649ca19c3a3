/*
 * Answers questions about stream formats by asking codecs first and the converter registry where
 * they cannot help. The list functions open a codec, let it fill a buffer of formats and collect
 * one list for each codec asked. AudioFormatProperty_FormatInfo completes a partial description
 * through a chain of fallbacks: fixed rules for simple formats, then a codec, then the format
 * list, then the registry. Codecs are held in CodecInstance, which disposes of them also when a
 * status is thrown.
 */
#include "format/FormatLists.h"

#include <algorithm>
#include <limits>

#include "AudioConverter/ConverterRegistry.h"
#include "Sonorix/AudioComponent.h"
#include "format/StreamHeaders.h"

namespace {

constexpr OSType kOwnManufacturer = kComponentManufacturer_Quorvel;

// Null both when no component matches and when the one found does not open; the disposer is not
// run on null.
CodecInstance OpenComponent(const AudioComponentDescription& description) {
  AudioComponentInstance instance = nullptr;
  const AudioComponent component = AudioComponentFindNext(nullptr, &description);
  if (component && AudioComponentInstanceNew(component, &instance) != kNoError) instance = nullptr;
  return CodecInstance(instance);
}

using ListOfCodec = AudioFormatList (*)(AudioCodec codec, const AudioFormatInfo& info);

// Runs the given query on the one codec described or, with a null description, on the decoder and
// the encoder of the format. The result has one list for each codec that answered, the decoder's
// first. An empty list still counts as an answer; kFormatError_NoCodec means that no codec could
// be opened.
std::vector<AudioFormatList> FetchFormatListFromCodecs(ListOfCodec listOf, const AudioFormatInfo& info,
                                                       const AudioClassDescription* codec) {
  std::vector<AudioFormatList> lists;
  if (codec) {
    const CodecInstance instance = OpenComponent({codec->type, codec->subtype, codec->manufacturer, 0, 0});
    if (instance) lists.push_back(listOf(instance.get(), info));
  } else {
    for (const OSType type : {kComponentType_Decoder, kComponentType_Encoder}) {
      const CodecInstance instance = OpenCodecComponent(info.format.formatID, type);
      if (!instance) continue;
      try {
        lists.push_back(listOf(instance.get(), info));
      } catch (OSStatus status) {
        // The decoder's list is an answer, also when the encoder has none.
        if (status != kCodecError_UnknownProperty || lists.empty()) throw;
      }
    }
  }
  if (lists.empty()) Throw(kFormatError_NoCodec);
  return lists;
}

AudioFormatList GetOutputFormatListFromCodec(AudioCodec codec, const AudioFormatInfo& info) {
  UInt32 size = 0;
  ThrowIfError(AudioCodecGetPropertyInfo(codec, kCodecProperty_OutputFormatsForInput, &size, nullptr));
  std::vector<AudioStreamBasicDescription> formats(size / sizeof(AudioStreamBasicDescription));
  // Without room for one description the input format could not be handed over.
  if (formats.empty()) return {};
  // The buffer serves both ways: the codec reads the input format from its first element and then
  // writes the output formats over it.
  formats[0] = info.format;
  size = formats.size() * sizeof formats[0];
  ThrowIfError(AudioCodecGetProperty(codec, kCodecProperty_OutputFormatsForInput, &size, formats.data()));

  // The codec may write fewer formats than it announced, so the size it returned decides, limited
  // to what was allocated.
  AudioFormatList items(std::min(formats.size(), size / sizeof formats[0]));
  for (size_t i = 0; i < items.size(); ++i) items[i] = {formats[i], 0};
  return items;
}

/// The coding inside 'mp4a', which only the magic cookie tells.
UInt32 CodingOfMPEG4Audio(const AudioFormatInfo& info) {
  UInt32 formatID = 0;
  if (info.magicCookie) {
    // The status is not looked at. A formatID that is still 0 tells of failure, just as it does
    // without a cookie.
    CatchStatus(0, 0, [&] {
      formatID = FormatFromESDS({static_cast<const UInt8*>(info.magicCookie), info.magicCookieSize});
      return kNoError;
    });
  }
  if (formatID == 0) Throw(kFormatError_UnknownFormat);
  return formatID;
}

void CompleteLinearPCM(AudioStreamBasicDescription& description) {
  description.framesPerPacket = 1;
  // Sizes cannot be worked out without both values, so the rest of the description stays as it
  // came.
  if (description.bitsPerChannel == 0 || description.channelsPerFrame == 0) return;
  UInt32& frame = description.bytesPerFrame;
  UInt32& packet = description.bytesPerPacket;
  if (description.formatFlags & kStreamFormat_Packed) {
    const bool isInterleaved = !(description.formatFlags & kStreamFormat_NonInterleaved);
    // Packed 24-bit stereo takes 3 * 2 = 6 bytes a frame when interleaved and 3 when not, as each
    // buffer then holds one channel. The product is made in 64 bits so that the check below sees
    // an overflow instead of a wrapped value.
    const UInt64 bytes = UInt64{description.bitsPerChannel / 8} * (isInterleaved ? description.channelsPerFrame : 1);
    if (description.bitsPerChannel % 8 != 0 || bytes > std::numeric_limits<UInt32>::max()) {
      Throw(kFormatError_UnsupportedFormat);
    }
    frame = packet = static_cast<UInt32>(bytes);
  } else {
    // Samples that are not packed may sit in wider containers, whose size the bits do not tell.
    // The two sizes fill in for each other and must agree, since a packet is one frame; if both
    // are 0 they stay 0.
    if (frame == 0) frame = packet;
    if (packet == 0) packet = frame;
    if (frame != packet) Throw(kFormatError_UnsupportedFormat);
  }
}

/// False when no codec can complete descriptions.
bool CompleteWithCodec(AudioFormatInfo info, AudioStreamBasicDescription& ioDescription) {
  CodecInstance codec;
  for (const OSType type : {kComponentType_Decoder, kComponentType_Encoder, kComponentType_Codec}) {
    // The first kind that opens is kept, and it alone is asked.
    if (!codec) codec = OpenCodecComponent(info.format.formatID, type);
  }
  UInt32 size = 0;
  // A codec without this property is no error: the caller goes on to its next way. A failure to
  // deliver an announced property is thrown.
  if (!codec || AudioCodecGetPropertyInfo(codec.get(), kCodecProperty_FormatInfo, &size, nullptr) != kNoError) {
    return false;
  }
  size = sizeof info;
  ThrowIfError(AudioCodecGetProperty(codec.get(), kCodecProperty_FormatInfo, &size, &info));
  ioDescription = info.format;
  return true;
}

/// False when no codec lists the formats of the stream.
bool CompleteWithFormatList(const AudioFormatInfo& info, AudioStreamBasicDescription& ioDescription) {
  try {
    const AudioFormatList items = AudioFormatProperty_FormatList(info);
    // The first item is the best one.
    if (!items.empty()) ioDescription = items[0].format;
    return !items.empty();
  } catch (OSStatus status) {
    // These two mean that there is no list to be had. Others, such as the '!fmt' for an 'mp4a'
    // cookie that tells no coding, reach the caller.
    if (status == kFormatError_NoCodec || status == kCodecError_UnknownProperty) return false;
    throw;
  }
}

}  // namespace

CodecInstance OpenCodecComponent(UInt32 formatID, OSType componentType) {
  CodecInstance own = OpenComponent({componentType, formatID, kOwnManufacturer, 0, 0});
  // A manufacturer of 0 matches any. This is also the way on when the own codec exists but does
  // not open.
  return own ? std::move(own) : OpenComponent({componentType, formatID, 0, 0, 0});
}

AudioFormatList GetFormatListFromCodec(AudioCodec codec, const AudioFormatInfo& info) {
  UInt32 size = 0;
  ThrowIfError(AudioCodecGetPropertyInfo(codec, kCodecProperty_FormatList, &size, nullptr));
  AudioFormatList items(size / sizeof(AudioFormatListItem));
  if (items.empty()) return items;
  // The request travels in the buffer that receives the answer: the codec finds the cookie's size
  // and address at its start and overwrites them with items. The assertion makes sure that a list
  // of one item has room for it.
  const CodecFormatListRequest request = {info.magicCookieSize, info.magicCookie};
  static_assert(sizeof request <= sizeof items[0]);
  std::memcpy(items.data(), &request, sizeof request);
  size = items.size() * sizeof items[0];
  ThrowIfError(AudioCodecGetProperty(codec, kCodecProperty_FormatList, &size, items.data()));
  items.resize(std::min(items.size(), size / sizeof items[0]));
  return items;
}

// 'mp4a' does not name the coding, so it is read from the cookie and the lists are fetched again
// under that format ID, from its decoder and encoder rather than from the codec given.
std::vector<AudioFormatList> FormatListsOfCodecs(const AudioFormatInfo& info, const AudioClassDescription* codec) {
  if (info.format.formatID == FourCC("mp4a")) {
    const AudioStreamBasicDescription coding = {.formatID = CodingOfMPEG4Audio(info)};
    return FormatListsOfCodecs({coding, info.magicCookie, info.magicCookieSize}, nullptr);
  }
  std::vector<AudioFormatList> lists = FetchFormatListFromCodecs(GetFormatListFromCodec, info, codec);
  for (AudioFormatList& list : lists) {
    for (AudioFormatListItem& item : list) {
      // A 0 means that the codec left the value open, so that of the stream is taken.
      if (item.format.sampleRate == 0) item.format.sampleRate = info.format.sampleRate;
      if (item.format.channelsPerFrame == 0) item.format.channelsPerFrame = info.format.channelsPerFrame;
    }
  }
  return lists;
}

std::vector<AudioFormatList> OutputFormatListsOfCodecs(const AudioFormatInfo& info,
                                                       const AudioClassDescription* codec) {
  return FetchFormatListFromCodecs(GetOutputFormatListFromCodec, info, codec);
}

AudioFormatList AudioFormatProperty_FormatList(const AudioFormatInfo& info) {
  AudioFormatList all;
  for (const AudioFormatList& list : FormatListsOfCodecs(info, nullptr))
    all.insert(all.end(), list.begin(), list.end());
  return all;
}

// Returns an index into items, or kNoPlayableFormat, also for an empty list. Linear PCM as the
// only item is accepted without asking the registry.
UInt32 AudioFormatProperty_FirstPlayableFormatFromList(std::span<const AudioFormatListItem> items) {
  constexpr Float64 kMaximumSBRRate = 48000;
  constexpr UInt32 kMaximumSBRChannels = 2;
  if (items.size() == 1 && items[0].format.formatID == kFormatID_LinearPCM) return 0;

  const std::vector<UInt32> decodable = ConverterRegistry::Instance().GetInputFormats();
  const auto isPlayable = [&](const AudioFormatListItem& item) {
    const AudioStreamBasicDescription& format = item.format;
    const bool hasSBR = format.formatID == kFormatID_HEAAC || format.formatID == kFormatID_HEAACv2;
    // HE-AAC at 48000 Hz in stereo passes, but with six channels or at 96000 Hz it is passed over
    // and a later item, such as a plain AAC one, may be chosen.
    if (hasSBR && (format.sampleRate > kMaximumSBRRate || format.channelsPerFrame > kMaximumSBRChannels)) return false;
    return std::ranges::find(decodable, format.formatID) != decodable.end();
  };
  const auto playable = std::ranges::find_if(items, isPlayable);
  return playable != items.end() ? playable - items.begin() : kNoPlayableFormat;
}

void AudioFormatProperty_FormatInfo(const void* magicCookie, UInt32 magicCookieSize,
                                    AudioStreamBasicDescription& ioDescription) {
  const UInt32 channels = ioDescription.channelsPerFrame;
  const AudioFormatInfo info = {ioDescription, magicCookie, magicCookieSize};
  switch (ioDescription.formatID) {
    case kFormatID_ALaw:
    case kFormatID_MuLaw:
      // One byte a sample and one frame a packet: stereo has 2 bytes in each packet and frame.
      ioDescription = {ioDescription.sampleRate, ioDescription.formatID, 0, channels, 1, channels, channels, 8, 0};
      return;
    case kFormatID_IMA4:
      // Each channel has 34 bytes for 64 frames, so a stereo packet has 68. A frame has no whole
      // number of bytes, hence the 0 for bytes per frame and bits per channel.
      ioDescription = {ioDescription.sampleRate, ioDescription.formatID, 0, 34 * channels, 64, 0, channels, 0, 0};
      return;
    case kFormatID_LinearPCM:
      CompleteLinearPCM(ioDescription);
      return;
  }
  if (CompleteWithCodec(info, ioDescription)) return;
  // Asked only with a cookie, as the list describes the stream that the cookie tells of.
  if (magicCookie && magicCookieSize != 0 && CompleteWithFormatList(info, ioDescription)) return;
  ConverterRegistry::Instance().GetFormatInfo(magicCookieSize, magicCookie, ioDescription);
}

// Looks for a converter from the format to linear PCM first, then for one that makes the format
// from it, so a format that can only be encoded is found too.
ConverterFactory& FactoryOfFormat(UInt32 formatID) {
  ConverterRegistry& registry = ConverterRegistry::Instance();
  ConverterFactory* factory = registry.FindFactoryByFormatIDs(formatID, kFormatID_LinearPCM);
  if (!factory) factory = registry.FindFactoryByFormatIDs(kFormatID_LinearPCM, formatID);
  if (!factory) Throw(kFormatError_UnsupportedFormat);
  return *factory;
}

bool AudioFormatProperty_FormatIsVBR(UInt32 formatID) { return FactoryOfFormat(formatID).IsVBR(); }

// Goes by this fixed list alone. Unlike the question about VBR it needs no factory, and an unknown
// format gives false instead of a thrown status.
bool AudioFormatProperty_FormatIsEncrypted(UInt32 formatID) {
  constexpr UInt32 kEncrypted[] = {FourCC("paac"), FourCC("pac3"), FourCC("zaac"), FourCC("zac3"),
                                   FourCC("zach"), FourCC("zacp"), FourCC("qvlz")};
  return std::ranges::find(kEncrypted, formatID) != std::end(kEncrypted);
}
