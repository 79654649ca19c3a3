#include "file/DataFormats.h"

#include <algorithm>

#include "Sonorix/AudioFile.h"
#include "Sonorix/AudioFormat.h"

namespace {

/// Sizes for one channel.
struct PacketLayout {
  UInt32 formatID;
  UInt32 bytesPerPacket;
  UInt32 framesPerPacket;
  UInt32 bytesPerFrame;
  UInt32 bits;
};
constexpr PacketLayout kLayouts[] = {
    {FourCC("twos"), 2, 1, 2, 16}, {FourCC("sowt"), 2, 1, 2, 16},  {FourCC("in24"), 3, 1, 3, 24},
    {FourCC("in32"), 4, 1, 4, 32}, {FourCC("23ni"), 4, 1, 4, 32},  {FourCC("fl32"), 4, 1, 4, 32},
    {FourCC("fl64"), 8, 1, 8, 64}, {FourCC("raw "), 1, 1, 1, 8},   {kFormatID_MuLaw, 1, 1, 1, 8},
    {kFormatID_ALaw, 1, 1, 1, 8},  {kFormatID_IMA4, 34, 64, 0, 0}, {FourCC("ZEB3"), 2, 6, 2, 0},
    {FourCC("ZEB6"), 1, 6, 1, 0},
};

UInt32 LinearFlags(UInt32 bits, bool isFloat) {
  if (bits == 8) return kStreamFormat_Packed;
  if (bits % 8 != 0) return kStreamFormat_SignedInteger | kStreamFormat_HighAligned;
  return kStreamFormat_Packed | (isFloat ? kStreamFormat_Float : kStreamFormat_SignedInteger);
}

}  // namespace

std::vector<UInt32> GetAllFormatIDs() {
  UInt32 size = 0;
  ThrowIfError(AudioFormatGetPropertyInfo(kFormatProperty_DecodableFormats, 0, nullptr, &size));
  std::vector<UInt32> formatIDs(size / sizeof(UInt32));
  ThrowIfError(AudioFormatGetProperty(kFormatProperty_DecodableFormats, 0, nullptr, &size, formatIDs.data()));
  formatIDs.resize(size / sizeof(UInt32));
  return formatIDs;
}

OSStatus FillOutAudioDescription(AudioStreamBasicDescription& description, ByteSpan magicCookie, bool isFloat) {
  const UInt32 channels = description.channelsPerFrame;
  const auto set = [&](const PacketLayout& layout, UInt32 flags) {
    description.formatFlags = flags;
    description.bytesPerPacket = layout.bytesPerPacket * channels;
    description.framesPerPacket = layout.framesPerPacket;
    description.bytesPerFrame = layout.bytesPerFrame * channels;
    description.bitsPerChannel = layout.bits;
  };
  if (description.formatID == kFormatID_LinearPCM || description.formatID == FourCC("NONE")) {
    const UInt32 bits = description.bitsPerChannel;
    const UInt32 sampleBytes = bits / 8 + (bits % 8 != 0);
    set({0, sampleBytes, 1, sampleBytes, bits}, LinearFlags(bits, isFloat));
    return kNoError;
  }
  if (const auto* layout = std::ranges::find(kLayouts, description.formatID, &PacketLayout::formatID);
      layout != std::end(kLayouts)) {
    set(*layout, 0);
    return kNoError;
  }

  AudioStreamBasicDescription answer{};
  answer.sampleRate = description.sampleRate;
  answer.formatID = description.formatID;
  answer.channelsPerFrame = channels;
  UInt32 size = sizeof answer;
  const OSStatus status = AudioFormatGetProperty(kFormatProperty_FormatInfo, static_cast<UInt32>(magicCookie.size()),
                                                 magicCookie.empty() ? nullptr : magicCookie.data(), &size, &answer);
  if (status != kNoError) {
    set({}, 0);
    return status;
  }
  answer.sampleRate = description.sampleRate;
  answer.formatID = description.formatID;
  answer.channelsPerFrame = channels;
  description = answer;
  return kNoError;
}

std::vector<AudioStreamBasicDescription> FormatToList(std::span<const UInt32> formatIDs, UInt32 formatID) {
  if (std::ranges::count(formatIDs, formatID) == 0) Throw(kFileError_UnsupportedDataFormat);
  return {{.formatID = formatID}};
}

AudioStreamBasicDescription LinearPCMToList(UInt32 flags, UInt32 bits) {
  AudioStreamBasicDescription description{};
  description.formatID = kFormatID_LinearPCM;
  description.formatFlags = flags;
  description.framesPerPacket = 1;
  description.bitsPerChannel = bits;
  return description;
}

AudioStreamBasicDescription CompressedFormatToList(UInt32 formatID) {
  AudioStreamBasicDescription description{};
  description.formatID = formatID;
  UInt32 size = sizeof description;
  ThrowIfError(AudioFormatGetProperty(kFormatProperty_FormatInfo, 0, nullptr, &size, &description));
  return description;
}
