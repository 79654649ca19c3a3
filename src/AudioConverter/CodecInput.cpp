/*
 * Feeds packets to a codec that may take fewer than it is offered, and remembers the rest between
 * calls. Set points at the caller's buffers and copies the packet descriptions, AppendTo offers
 * what is left, and AppendEndTo offers an empty input. If packets are still waiting when the
 * caller's memory is about to go, Keep has to run first.
 */
#include "AudioConverter/CodecInput.h"

#include <algorithm>

namespace {

void Advance(AudioBufferList& list, UInt32 bytes) {
  for (AudioBuffer& buffer : Buffers(list)) {
    buffer.data = static_cast<UInt8*>(buffer.data) + bytes;
    buffer.dataByteSize -= bytes;
  }
}

}  // namespace

void CodecInput::Set(const AudioBufferList& data, UInt32 bytes, UInt32 packets,
                     const AudioStreamPacketDescription* descriptions) {
  AudioBufferList& shown = mData.GetBufferList();
  // Copies pointers, not audio, so the caller's list needs at least as many buffers as mData has.
  std::copy_n(data.buffers, shown.numberBuffers, shown.buffers);
  for (AudioBuffer& buffer : Buffers(shown)) buffer.dataByteSize = bytes;
  mDescriptions.assign(descriptions, descriptions ? descriptions + packets : nullptr);
  mPackets = packets;
  mIsKept = false;
}

OSStatus CodecInput::Offer(AudioCodec codec, UInt32& ioBytes, UInt32& ioPackets,
                           const AudioStreamPacketDescription* descriptions) {
  const AudioBufferList& data = mData.GetBufferList();
  return data.numberBuffers > 1
             ? AudioCodecAppendInputBufferList(codec, &data, &ioPackets, descriptions, &ioBytes)
             : AudioCodecAppendInputData(codec, data.buffers[0].data, &ioBytes, &ioPackets, descriptions);
}

OSStatus CodecInput::AppendEndTo(AudioCodec codec) {
  static UInt8 sNothing;  // some codecs take a null pointer for a mistake
  for (AudioBuffer& buffer : Buffers(mData.GetBufferList())) buffer = {buffer.numberChannels, 0, &sNothing};
  UInt32 bytes = 0, packets = 0;
  return Offer(codec, bytes, packets, nullptr);
}

OSStatus CodecInput::AppendTo(AudioCodec codec, UInt32& outPackets) {
  AudioBufferList& data = mData.GetBufferList();
  const UInt32 offeredBytes = data.buffers[0].dataByteSize;
  // The packets left are the last mPackets descriptions: with five given and two taken, this
  // points at the third.
  const AudioStreamPacketDescription* descriptions =
      mDescriptions.empty() ? nullptr : &*(mDescriptions.end() - mPackets);
  UInt32 bytes = offeredBytes;
  UInt32 packets = mPackets;
  const OSStatus status = Offer(codec, bytes, packets, descriptions);
  if (status != kNoError) {
    Clear();
    return status;
  }
  // Keeps mPackets from wrapping below zero should the codec report more than it was offered.
  outPackets = std::min(packets, mPackets);
  mPackets -= outPackets;
  // Described packets leave the buffers where they are, because each startOffset counts from the
  // buffer's start.
  if (!descriptions) {  // which say where the rest lies
    Advance(data, std::min(bytes, offeredBytes));
    if (data.buffers[0].dataByteSize == 0) Clear();
  }
  return kNoError;
}

void CodecInput::Keep() {
  if (IsEmpty() || mIsKept) return;
  if (!mDescriptions.empty()) {
    mDescriptions.erase(mDescriptions.begin(), mDescriptions.end() - mPackets);
    const auto startsFirst = [](const auto& left, const auto& right) { return left.startOffset < right.startOffset; };
    // The lowest offset is searched for, so the order of the packets does not matter. With packets
    // left at 100 and 250, the buffers advance by 100 bytes and the offsets become 0 and 150.
    const SInt64 start = std::ranges::min_element(mDescriptions, startsFirst)->startOffset;
    Advance(mData.GetBufferList(), static_cast<UInt32>(start));
    for (AudioStreamPacketDescription& packet : mDescriptions) packet.startOffset -= start;
  }
  mKept.AllocateBuffersAndCopyFrom(0, mData, mData);
  mIsKept = true;
}
