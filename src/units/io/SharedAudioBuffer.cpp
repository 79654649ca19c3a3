#include "units/io/SharedAudioBuffer.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

constexpr UInt64 kMostBytes = UInt64{1} << 30;
constexpr UInt64 kUnusedEnd = 16;  // of compressed input

UInt64 FrameSize(const HvStreamBasicDescription& format) {
  return UInt64{format.bytesPerFrame} * format.NumberBuffers();
}

UInt64 BlockSize(const HvStreamBasicDescription& format, const AQIOCompressedInputParams& limits) {
  if (format.bytesPerFrame == 0) {
    const UInt64 packet = UInt64{limits.packetSize} + sizeof(AudioStreamPacketDescription);
    return sizeof(SharedAudioBuffer::CompressedCycle) + packet * limits.packets + limits.metadataSize + kUnusedEnd;
  }
  const UInt64 metadata = limits.metadataSize != 0 ? sizeof(UInt32) + UInt64{limits.metadataSize} : 0;
  return FrameSize(format) * SharedAudioBuffer::kMostFrames + metadata;
}

}  // namespace

void SharedAudioBuffer::InitAudio(bool create, bool isInput, UInt32 client, const HvStreamBasicDescription& format,
                                  const AQIOCompressedInputParams& limits, uid_t user) {
  mBlock.Free();
  const bool isUsable = format.bytesPerFrame != 0 || limits.packets != 0;
  const UInt64 size = BlockSize(format, limits);
  if (!isUsable || format.channelsPerFrame == 0 || size > kMostBytes) Throw(kParameterError);
  mFormat = format;
  mLimits = limits;
  mList = BufferListStorage(format);
  char name[64];
  std::snprintf(name, sizeof name, "QuorvelAURemoteIO.%c.%x", isInput ? 'i' : 'o', client);
  ThrowIfError(mBlock.Init(create, name, size, user));
}

void SharedAudioBuffer::Create(bool isInput, UInt32 client, const HvStreamBasicDescription& format,
                               const AQIOCompressedInputParams& limits, uid_t user) {
  InitAudio(true, isInput, client, format, limits, user);
  Clear();
}

void SharedAudioBuffer::Clear() {
  std::memset(mBlock.Address(), 0, mBlock.Size());
  if (IsCompressed()) Cycle() = {mLimits.packets, mLimits.packetSize, 0, 0, 0, 0};
}

void SharedAudioBuffer::Map(bool isInput, UInt32 client, const HvStreamBasicDescription& format,
                            const AQIOCompressedInputParams& limits) {
  InitAudio(false, isInput, client, format, limits, 0);
}

AudioBufferList& SharedAudioBuffer::GetBufferList(UInt32 frames) {
  AudioBufferList& list = mList.List();
  list.numberBuffers = mFormat.NumberBuffers();
  if (IsCompressed()) {
    UInt8* const packets = mBlock.Address() + MetadataOffset() + mLimits.metadataSize;
    list.buffers[0] = {mFormat.channelsPerFrame, mLimits.packets * mLimits.packetSize, packets};
    return list;
  }
  const UInt32 size = mFormat.bytesPerFrame * std::min(frames, kMostFrames);
  for (UInt32 i = 0; i < list.numberBuffers; ++i) {
    list.buffers[i] = {mFormat.ChannelsPerBuffer(), size, mBlock.Address() + size_t{i} * size};
  }
  return list;
}

size_t SharedAudioBuffer::MetadataOffset() const {
  if (IsCompressed()) return sizeof(CompressedCycle) + mLimits.packets * sizeof(AudioStreamPacketDescription);
  return FrameSize(mFormat) * kMostFrames + sizeof(UInt32);
}

UInt32* SharedAudioBuffer::MetadataSize() {
  if (mLimits.metadataSize == 0) return nullptr;
  if (IsCompressed()) return &Cycle().metadataSize;
  return reinterpret_cast<UInt32*>(mBlock.Address() + MetadataOffset() - sizeof(UInt32));
}

UInt8* SharedAudioBuffer::Metadata() {
  return mLimits.metadataSize == 0 ? nullptr : mBlock.Address() + MetadataOffset();
}
