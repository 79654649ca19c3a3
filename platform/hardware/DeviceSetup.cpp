#include "platform/hardware/DeviceSetup.h"

#include <algorithm>
#include <cstring>

AudioStreamBasicDescription PCMStreamFormat(Float64 sampleRate, UInt32 channels, UInt32 bits, bool isFloat) {
  const UInt32 kind = isFloat ? kStreamFormat_Float : bits > 8 ? kStreamFormat_SignedInteger : 0;
  const UInt32 frameBytes = channels * bits / 8;
  return {sampleRate, kFormatID_LinearPCM, kind | kStreamFormat_Packed, frameBytes, 1, frameBytes, channels, bits, 0};
}

DeviceSetup PlainSetup(const AudioStreamBasicDescription& format) {
  DeviceSetup setup;
  setup.sampleRate = format.sampleRate;
  setup.output.streams = setup.input.streams = {format};
  setup.output.ports = {kPort_Speaker};
  setup.input.ports = {kPort_Microphone};
  return setup;
}

UInt32 BufferCount(const AudioStreamBasicDescription& format) {
  const bool isSplit = format.formatID == kFormatID_LinearPCM && (format.formatFlags & kStreamFormat_NonInterleaved);
  return isSplit ? format.channelsPerFrame : 1;
}

UInt32 BufferSize(const AudioStreamBasicDescription& format, UInt32 frames) {
  if (format.bytesPerFrame) return format.bytesPerFrame * frames;
  return format.framesPerPacket ? frames * format.bytesPerPacket / format.framesPerPacket : 0;
}

bool AreSameStreams(const std::vector<AudioStreamBasicDescription>& left,
                    const std::vector<AudioStreamBasicDescription>& right) {
  return std::ranges::equal(
      left, right, [](const auto& one, const auto& other) { return std::memcmp(&one, &other, sizeof one) == 0; });
}
