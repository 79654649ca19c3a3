#include "platform/hardware/CyclePlan.h"

#include <algorithm>
#include <cstring>

CycleBuffers::CycleBuffers(const std::vector<AudioStreamBasicDescription>& streams) {
  size_t size = 0;
  for (const auto& format : streams) {
    for (UInt32 i = 0; i < BufferCount(format); ++i) {
      mPlaces.push_back({format, size});
      size += (BufferSize(format, kMostCycleFrames) + 63) / 64 * 64;
    }
  }
  mList = std::make_unique<std::byte[]>(sizeof(AudioBufferList) + mPlaces.size() * sizeof(AudioBuffer));
  mData = std::make_unique<std::byte[]>(size);
}

void CycleBuffers::Clear(UInt32 frames) {
  AudioBufferList& list = List();
  list.numberBuffers = static_cast<UInt32>(mPlaces.size());
  for (size_t i = 0; i < mPlaces.size(); ++i) {
    const auto& [format, offset] = mPlaces[i];
    list.buffers[i] = {BufferCount(format) > 1 ? 1 : format.channelsPerFrame, 0, mData.get() + offset};
  }
  Complete(frames);
}

void CycleBuffers::Complete(UInt32 frames) {
  AudioBufferList& list = List();
  for (size_t i = 0; i < mPlaces.size(); ++i) {
    const auto& [format, offset] = mPlaces[i];
    std::byte* const data = mData.get() + offset;
    AudioBuffer& buffer = list.buffers[i];
    const UInt32 size = BufferSize(format, frames);
    const UInt32 filled = buffer.data ? std::min(buffer.dataByteSize, size) : 0;
    if (buffer.data != data && filled) std::memcpy(data, buffer.data, filled);  // the procedure gave its own memory
    const bool isAround128 = format.formatID == kFormatID_LinearPCM && format.bitsPerChannel == 8 &&
                             !(format.formatFlags & kStreamFormat_SignedInteger);
    std::memset(data + filled, isAround128 ? 0x80 : 0, size - filled);
    buffer.data = data;
    buffer.dataByteSize = size;
  }
}
