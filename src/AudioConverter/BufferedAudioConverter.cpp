/*
 * Moves audio through a chain by pulling. FillBuffer calls the step's RenderOutput until enough
 * packets are written, and a RenderOutput that needs source data gets it from GetInput, which
 * calls FillBuffer on the step before or, in the first step, takes from the caller's input. Link
 * must run before that, since it sets the chain and allocates the memory that GetInput lends to
 * the step before.
 */
#include "AudioConverter/BufferedAudioConverter.h"

#include <algorithm>

#include "AudioConverter/AudioConverterChain.h"

namespace {

// What passes between two steps at a time stays in the processor's first cache.
constexpr UInt32 kPassBytes = 16384;
constexpr UInt32 kMostPassPackets = 4096;
constexpr UInt32 kLeastPassPackets = 16;

AudioBufferList& Advanced(const AudioBufferList& list, UInt32 bytes, BufferListStorage& storage) {
  for (UInt32 i = 0; i < list.numberBuffers; ++i) {
    const AudioBuffer& buffer = list.buffers[i];
    storage[i] = {buffer.numberChannels, buffer.dataByteSize - bytes, static_cast<UInt8*>(buffer.data) + bytes};
  }
  return storage.List();
}

}  // namespace

BufferedAudioConverter::BufferedAudioConverter(const StreamDescPair& formats)
    : mFormats(formats), mInput("input buffer", formats.source), mRest(formats.destination) {}

void BufferedAudioConverter::Link(AudioConverterChain& chain, BufferedAudioConverter* previous) {
  mChain = &chain;
  mPrevious = previous;
  const UInt32 packetBytes = Source().bytesPerPacket;
  if (!previous || packetBytes == 0) return;
  // Packets of 8 bytes give 2048 per pass. Packets of 2048 bytes would give 8, which is raised to
  // 16, so the buffers then hold 32768 bytes.
  mInputPackets = std::clamp(kPassBytes / packetBytes, kLeastPassPackets, kMostPassPackets);
  mInput.AllocateBuffers(mInputPackets * packetBytes);
}

void BufferedAudioConverter::PrintConverter(FILE* file, const char* indent) const {
  char text[256];
  std::fprintf(file, "%s%s %p\n", indent, ConverterName(), static_cast<const void*>(this));
  std::fprintf(file, "%s  Input:  %s\n", indent, Source().AsString(text, sizeof text));
  std::fprintf(file, "%s  Output: %s\n", indent, Destination().AsString(text, sizeof text));
}

OSStatus BufferedAudioConverter::FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                                            AudioStreamPacketDescription* outDescriptions) {
  const UInt32 wanted = ioPackets;
  const UInt32 packetBytes = Destination().bytesPerPacket;
  UInt32 produced = 0;
  OSStatus status = RenderOutput(ioPackets, ioOutput);
  // The comma adds the last round's packets before the tests, so packets that come with an error
  // count too. If 1000 are wanted and 600 come, the next round asks for 400 and writes behind the
  // first 600.
  while (produced += ioPackets, produced < wanted && ioPackets != 0 && status == kNoError) {
    ioPackets = wanted - produced;
    status = RenderOutput(ioPackets, Advanced(ioOutput, produced * packetBytes, mRest));
  }
  ioPackets = produced;

  const UInt32 channels = Destination().ChannelsPerBuffer();
  const UInt32 bytes = produced * packetBytes;
  for (AudioBuffer& buffer : Buffers(ioOutput)) {
    buffer.numberChannels = channels;
    buffer.dataByteSize = bytes;
  }
  if (outDescriptions) {
    for (UInt32 i = 0; i < produced; ++i) outDescriptions[i] = {SInt64{i} * packetBytes, 0, packetBytes};
  }
  return status;
}

OSStatus BufferedAudioConverter::GetInput(UInt32& ioPackets, const AudioBufferList*& outInput) {
  if (!mPrevious) return mChain->Input().Take(ioPackets, outInput);

  AudioBufferList& input = mInput.GetBufferList();
  outInput = &input;
  ioPackets = std::min(ioPackets, mInputPackets);
  // A count of 0 would read as the end of the stream, so a step without room for input fails
  // instead.
  if (ioPackets == 0) return kConverterError_OperationNotSupported;
  // The last FillBuffer left the sizes at what it wrote, so they are set back to the full room
  // first.
  for (AudioBuffer& buffer : Buffers(input)) buffer.dataByteSize = mInput.Capacity();
  return mPrevious->FillBuffer(ioPackets, input, nullptr);
}
