#include "format/PackedCodecHeader.h"

#include "bitstreams/AC3Header.h"
#include "bitstreams/ACMP4BitStreams.h"
#include "bitstreams/MP4ESDStream.h"

namespace {

enum class Family { kOther, kAAC, kAC3 };

Family FamilyOf(UInt32 formatID) {
  switch (formatID) {
    case kFormatID_AAC:
    case kFormatID_HEAAC:
    case kFormatID_HEAACv2:
    case FourCC("paac"):
    case FourCC("pach"):
    case FourCC("pacp"):
    case FourCC("zaac"):
    case FourCC("zach"):
    case FourCC("zacp"):
      return Family::kAAC;
    case kFormatID_AC3:
    case FourCC("pac3"):
    case FourCC("zac3"):
      return Family::kAC3;
    default:
      return Family::kOther;
  }
}

[[noreturn]] void ThrowUnsupported() { Throw(kFormatError_UnsupportedFormat); }

/// The audio specific configuration of an ES descriptor.
ByteSpan SpecificConfigOf(ByteSpan descriptor) {
  UInt32 size = descriptor.size(), offset = 0;
  ThrowIfError(ACMP4BitStreams::GetDecoderSpecificBitStreamFromESDS(HvBitStreamReader(descriptor), size, offset));
  ByteReader reader(descriptor, ACMP4BitStreams::kBadDescriptor);
  reader.Seek(offset);
  return reader.Bytes(size);
}

std::vector<UInt8> AC3HeaderFromCookie(ByteSpan cookie) {
  std::vector<UInt8> header(cookie.begin(), cookie.end());
  if (cookie.size() == kAC3HeaderSize) return header;
  UInt32 size = kAC3HeaderSize;
  if (cookie.size() != kAC3CookieSize || LoadBig<UInt32>(&cookie[4]) != FourCC("dac3")) {
    Throw(kFormatError_UnknownFormat);
  }
  ThrowIfError(ConvertAC3MP4CookieToAC3Header(cookie.data(), cookie.size(), header.data(), &size));
  header.resize(size);
  return header;
}

DecoderConfigDescr ReadSpecificConfig(ByteSpan configuration) {
  DecoderConfigDescr config;
  if (ACMP4BitStreams::ReadAudioSpecificConfig(configuration, config) != 0) ThrowUnsupported();
  return config;
}

AudioStreamBasicDescription DescriptionFromCookie(const DecoderConfigDescr& config) {
  AudioStreamBasicDescription description = {};
  if (ACMP4BitStreams::ASBDFromDecoderConfig(config, description) != 0) ThrowUnsupported();
  return description;
}

}  // namespace

PackedCodecHeader::PackedCodecHeader(ByteSpan bytes) {
  ByteReader reader(bytes, kFormatError_BadSpecifierSize);
  mFormatID = reader.Be32();
  mValue = reader.Be16();
  reader.Skip(1);
  mConfiguration = reader.Bytes(reader.U8());
}

std::vector<UInt8> PackedCodecHeader::Pack(const CodecHeaderRequest& request) {
  const Family family = FamilyOf(request.format.formatID);
  if (family == Family::kOther) return {};
  if (!request.magicCookie) Throw(kParameterError);
  const ByteSpan cookie(static_cast<const UInt8*>(request.magicCookie), request.magicCookieSize);
  std::vector<UInt8> ac3Header;
  if (family == Family::kAC3) ac3Header = AC3HeaderFromCookie(cookie);
  const ByteSpan configuration = family == Family::kAC3 ? ByteSpan(ac3Header) : SpecificConfigOf(cookie);
  if (configuration.size() > 0xFF) Throw(kFormatError_UnknownFormat);

  ByteWriter header;
  header.Be32(request.format.formatID);
  header.Be16(request.value);
  header.U8(1);
  header.U8(configuration.size());
  header.Bytes(configuration);
  return header.Release();
}

std::optional<AudioStreamBasicDescription> PackedCodecHeader::Description() const {
  AudioStreamBasicDescription description = {};
  switch (FamilyOf(mFormatID)) {
    case Family::kAC3:
      if (ParseAC3Header(mConfiguration.data(), mConfiguration.size(), &description) != 0) ThrowUnsupported();
      break;
    case Family::kAAC:
      description = DescriptionFromCookie(ReadSpecificConfig(mConfiguration));
      break;
    case Family::kOther:
      return std::nullopt;
  }
  description.formatID = mFormatID;
  return description;
}

std::optional<AudioChannelLayout> PackedCodecHeader::ChannelLayout() const {
  AudioChannelLayout layout = {};
  OSStatus status = kNoError;
  switch (FamilyOf(mFormatID)) {
    case Family::kAC3:
      status = ParseAC3Header(mConfiguration.data(), mConfiguration.size(), nullptr, &layout.layoutTag);
      break;
    case Family::kAAC:
      status =
          ACMP4BitStreams::GetChannelLayoutTagFromDecoderConfig(ReadSpecificConfig(mConfiguration), layout.layoutTag);
      break;
    case Family::kOther:
      return std::nullopt;
  }
  if (status != kNoError) ThrowUnsupported();
  return layout;
}

std::vector<UInt8> PackedCodecHeader::MagicCookie() const {
  constexpr UInt32 kDecoderBytesPerChannel = 6144;
  std::vector<UInt8> cookie;
  switch (FamilyOf(mFormatID)) {
    case Family::kAC3: {
      UInt32 size = kAC3CookieSize;
      cookie.resize(size);
      ThrowIfError(ConvertAC3HeaderToAC3MP4Cookie(mConfiguration.data(), mConfiguration.size(), cookie.data(), &size));
      break;
    }
    case Family::kAAC: {
      DecoderConfigDescr config = ReadSpecificConfig(mConfiguration);
      config.objectTypeIndication = DecoderConfigDescr::kMPEG4Audio;
      config.streamType = DecoderConfigDescr::kAudioStream;
      config.bufferSizeDB = kDecoderBytesPerChannel * DescriptionFromCookie(config).channelsPerFrame;
      if (MP4ESDStream::writeESDS(config, cookie) != 0) ThrowUnsupported();
      break;
    }
    case Family::kOther:
      break;
  }
  return cookie;
}
