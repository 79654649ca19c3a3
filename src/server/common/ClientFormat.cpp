#include "server/common/ClientFormat.h"

#include <algorithm>

namespace {

constexpr Float64 kLowestSampleRate = 1, kSampleRateEnd = 3'000'000;
constexpr UInt32 kMostPacketBytesOrFrames = 1 << 20;
constexpr UInt32 kMostSampleBytes = sizeof(Float64);

bool HasWholeSamples(const HvStreamBasicDescription& format) {
  return format.framesPerPacket == 1 && format.bytesPerPacket == format.bytesPerFrame && format.bytesPerFrame != 0 &&
         format.bytesPerFrame % format.ChannelsPerBuffer() == 0 && format.bitsPerChannel != 0 &&
         format.bitsPerChannel <= 8 * format.SampleWordSize();
}

}  // namespace

HvStreamBasicDescription CheckClientFormat(const HvStreamBasicDescription& format, const ClientFormatRules& rules) {
  const bool hasRate = format.sampleRate == 0
                           ? rules.rateMayBeOpen
                           : format.sampleRate >= kLowestSampleRate && format.sampleRate < kSampleRateEnd;
  const bool hasChannels =
      format.channelsPerFrame == 0 ? rules.channelsMayBeOpen : format.channelsPerFrame <= kMostClientChannels;
  const bool hasSizes = format.bytesPerPacket <= kMostPacketBytesOrFrames &&
                        format.framesPerPacket <= kMostPacketBytesOrFrames &&
                        format.bytesPerFrame <= std::max(format.channelsPerFrame, 1u) * kMostSampleBytes;
  const bool isSound =
      hasRate && hasChannels && hasSizes &&
      (!format.IsPCM() || rules.samplesMayBeOpen || (format.channelsPerFrame != 0 && HasWholeSamples(format)));
  if (!isSound) Throw(rules.refusal);
  return format;
}
