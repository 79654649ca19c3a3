/*
 * Fills each output channel from the input channel that mChannelMap names, or with silence, and
 * mixes stereo to mono instead when mMix is set. The constructor picks a copy loop by sample size
 * and starts with a map that keeps channels in place; TakeChannelMap and SetLayouts change it
 * later. ConvertBufferList looks at mMix first, so the map has no effect while mixing.
 */
#include "AudioConverter/Reinterleaver.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "format/FormatInformation.h"
#include "kernels/BufferChannel.h"
#include "kernels/PlainKernels.h"
#include "utility/HvBufferList.h"

namespace {

// Three bytes without padding, so packed 24-bit samples can be indexed like the built-in words.
struct Word24 {
  UInt8 bytes[3];
};

}  // namespace

// Two channels into four start with the map 0, 1, -1, -1. Only the size of a sample picks the word
// type, as its bits are moved unchanged.
Reinterleaver::Reinterleaver(const StreamDescPair& formats)
    : CBRConverter(formats), mChannelMap(formats.destination.channelsPerFrame, -1) {
  const UInt32 common = std::min(Source().channelsPerFrame, Destination().channelsPerFrame);
  std::iota(mChannelMap.begin(), mChannelMap.begin() + common, 0);
  switch (Destination().SampleWordSize()) {
    case 1:
      mMove = &MoveChannels<UInt8>;
      break;
    case 2:
      mMove = &MoveChannels<UInt16>;
      break;
    case 3:
      mMove = &MoveChannels<Word24>;
      break;
    case 4:
      mMove = &MoveChannels<UInt32>;
      break;
    case 8:
      mMove = &MoveChannels<UInt64>;
      break;
    default:
      Throw(kConverterError_FormatNotSupported);
  }
}

// The frame sizes rule out padding and separate stereo buffers: at 16 bits a stereo frame must
// have 4 bytes and a mono frame 2.
Reinterleaver::MixKernel Reinterleaver::FindMixKernel(const StreamDescPair& formats) {
  constexpr UInt32 kSampleFlags =
      kStreamFormat_Float | kStreamFormat_BigEndian | kStreamFormat_SignedInteger | kStreamFormat_Packed;
  constexpr UInt32 kNativeInteger = kStreamFormat_SignedInteger | kStreamFormat_Packed;
  constexpr UInt32 kNativeFloat = kStreamFormat_Float | kStreamFormat_Packed;
  const HvStreamBasicDescription& from = formats.source;
  const HvStreamBasicDescription& to = formats.destination;
  const UInt32 flags = from.formatFlags & kSampleFlags;
  const UInt32 bits = from.bitsPerChannel;
  const bool isStereoToMono = from.IsPCM() && to.IsPCM() && from.channelsPerFrame == 2 && to.channelsPerFrame == 1 &&
                              flags == (to.formatFlags & kSampleFlags) && to.bitsPerChannel == bits &&
                              from.bytesPerFrame == bits / 4 && to.bytesPerFrame == bits / 8;
  if (!isStereoToMono) return nullptr;
  if (flags == kNativeFloat && bits == 32) return &MixStereoReals;
  // 23170 / 32768 is about 0.7071: two samples of 20000 give 40000 * 23170 >> 15 = 28283, while
  // two of 32767 would give 46338 and are held at 32767.
  if (flags == kNativeInteger && bits == 16) return &MixStereoIntegers<SInt16, 23170>;
  if (flags == kNativeInteger && bits == 32) return &MixStereoIntegers<SInt32, 1518500250>;
  return nullptr;
}

bool Reinterleaver::StereoDownmixPossible(const StreamDescPair& formats) { return FindMixKernel(formats) != nullptr; }
// Without a fitting kernel mMix is null, and the channel map stays in use.
void Reinterleaver::MixStereoToMono() { mMix = FindMixKernel(mFormats); }

// Checks the whole map before copying, so a bad entry changes nothing: with two inputs, 1, 0, 2 is
// refused. A shorter map leaves the later channels as they were; entries beyond the last output
// channel are checked but not used.
bool Reinterleaver::TakeChannelMap(std::span<const SInt32> map) {
  const auto inputs = static_cast<SInt32>(Source().channelsPerFrame);
  const bool isValid = std::all_of(map.begin(), map.end(), [=](SInt32 input) { return input >= -1 && input < inputs; });
  if (isValid) std::copy_n(map.begin(), std::min(map.size(), mChannelMap.size()), mChannelMap.begin());
  return isValid;
}

void Reinterleaver::SetLayouts(const ChannelLayoutPair& layouts) {
  if (layouts.input.NumberChannels() == 0 && layouts.output.NumberChannels() == 0) {
    // A single channel goes everywhere; others keep their places.
    if (Source().channelsPerFrame == 1) std::fill(mChannelMap.begin(), mChannelMap.end(), 0);
    return;
  }
  // When just one side has a layout, the other counts as stereo for two channels and as mono
  // otherwise.
  const auto orUsual = [](const HvAudioChannelLayout& layout, UInt32 channels) {
    const UInt32 usual = channels == 2 ? kChannelLayoutTag_Stereo : kChannelLayoutTag_Mono;
    return layout.NumberChannels() != 0 ? layout : HvAudioChannelLayout(usual);
  };
  try {
    // The result can be ignored, because a refused map leaves the present one in force.
    TakeChannelMap(AudioFormatProperty_ChannelMap(*orUsual(layouts.input, Source().channelsPerFrame),
                                                  *orUsual(layouts.output, Destination().channelsPerFrame)));
  } catch (OSStatus) {
    // No channel of one layout is in the other: better some sound than none.
  }
}

void Reinterleaver::PrintConverter(FILE* file, const char* indent) const {
  CBRConverter::PrintConverter(file, indent);
  if (mMix) {
    std::fprintf(file, "%s  Downmixing\n", indent);
    return;
  }
  std::fprintf(file, "%s  Channel map:", indent);
  for (const SInt32 input : mChannelMap) std::fprintf(file, " %d", input);
  std::fprintf(file, "\n");
}

template <class Word>
void Reinterleaver::MoveChannels(const Reinterleaver& self, UInt32 frames, const AudioBufferList& input,
                                 const AudioBufferList& output) {
  const HvStreamBasicDescription& from = self.Source();
  const HvStreamBasicDescription& to = self.Destination();
  const std::vector<SInt32>& map = self.mChannelMap;
  // Both halves of each frame come from real inputs, so one pass writes them together. The map 0,
  // 0 also goes this way and puts one input on both sides.
  if (map.size() == 2 && to.IsInterleaved() && map[0] >= 0 && map[1] >= 0) {
    InterleaveStereo<Word>(frames, {input, from, static_cast<UInt32>(map[0])},
                           {input, from, static_cast<UInt32>(map[1])}, static_cast<Word*>(output.buffers[0].data));
    return;
  }
  // Eight bits without a sign have their middle at 0x80.
  Word silence{};
  if (sizeof(Word) == 1 && !to.IsSignedInteger()) std::memset(&silence, 0x80, 1);
  for (UInt32 i = 0; i < map.size(); ++i) {
    const BufferChannel<Word> destination(output, to, i);
    if (map[i] < 0) {
      FillChannel(frames, destination, silence);
    } else {
      CopyChannel(frames, {input, from, static_cast<UInt32>(map[i])}, destination);
    }
  }
}

void Reinterleaver::ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) {
  if (mMix) {
    mMix(input.buffers[0].data, output.buffers[0].data, frames);
  } else {
    mMove(*this, frames, input, output);
  }
}

const Reinterleaver::PropertyRow* Reinterleaver::FindProperty(UInt32 id) const {
  static constexpr PropertyRow kProperties[] = {
      Property<&Reinterleaver::GetChannelMap, &Reinterleaver::SetChannelMap>(kConverterProperty_ChannelMap,
                                                                             {PropertyRoom::kWholeItems}),
  };
  const PropertyRow* property = ::FindProperty(kProperties, id);
  return property ? property : CBRConverter::FindProperty(id);
}

// Turns a refused map into an error for the caller; the old map is still in place.
void Reinterleaver::SetChannelMap(std::span<const SInt32> map) {
  if (!TakeChannelMap(map)) Throw(kParameterError);
}
