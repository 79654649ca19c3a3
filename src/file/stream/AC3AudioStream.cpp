#include "file/stream/AC3AudioStream.h"

#include "Sonorix/AudioFormat.h"
#include "file/formats/AC3Header.h"
#include "file/id3/ID3TagBase.h"

bool AC3AudioStream::ReadHeader(ByteSpan bytes, Frame& frame) {
  const auto sync = LoadBig<UInt16>(bytes.data());
  if (sync != 0x0B77 && sync != 0x770B) return false;
  frame = {};
  return ParseAC3Header(bytes.data(), static_cast<UInt32>(bytes.size()), &frame.format, nullptr, &frame.size) == 0;
}

UInt32 AC3AudioStream::GetTagSize(ByteSpan bytes) const { return ID3Size(bytes); }

OSStatus AC3AudioStream::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outData) {
  const auto& header = Stream().PackedCodecHeader();
  if (propertyID != kFileProperty_DataFormat || header.empty())
    return FrameStream::GetProperty(propertyID, ioSize, outData);
  const OSStatus status = AudioFormatGetProperty(kFormatProperty_FormatFromPackedHeader,
                                                 static_cast<UInt32>(header.size()), header.data(), &ioSize, outData);
  return ioSize == sizeof(AudioStreamBasicDescription) ? status : OSStatus{kFileStreamError_BadPropertySize};
}
