#include "units/framework/AUBufferList.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "Sonorix/AudioUnit.h"

namespace {

/// Every buffer starts at a multiple of 16 bytes.
UInt64 Stride(const HvStreamBasicDescription& format, UInt32 frames) {
  return (UInt64{format.bytesPerFrame} * frames + 15) & ~UInt64{15};
}

void Point(AudioBufferList& list, const HvStreamBasicDescription& format, UInt32 frames, UInt8* data, UInt64 stride) {
  for (AudioBuffer& buffer : Buffers(list)) {
    buffer = {format.ChannelsPerBuffer(), format.bytesPerFrame * frames, data};
    data += stride;
  }
}

const AudioBuffer& BufferOrLast(const AudioBufferList& list, UInt32 index) {
  return list.buffers[std::min(index, list.numberBuffers - 1)];
}

}  // namespace

void FillWithSilence(AudioBufferList& list) {
  for (AudioBuffer& buffer : Buffers(list)) {
    if (buffer.data) std::memset(buffer.data, 0, buffer.dataByteSize);
  }
}

void AUBusMemory::LendTo(AudioBufferList& list, UInt32 wantedFrames) const {
  Point(list, format, wantedFrames, data, Stride(format, frames));
}

void AUBufferList::Reserve(const HvStreamBasicDescription& format) {
  const UInt32 buffers = format.NumberBuffers();
  if (buffers <= mCapacity) return;
  mList = BufferListStorage(buffers);
  mCapacity = buffers;
}

void AUBufferList::Allocate(const HvStreamBasicDescription& format, UInt32 frames) {
  mIsPrepared = false;
  Reserve(format);
  const UInt64 stride = Stride(format, frames);
  if (stride > UINT32_MAX) throw std::bad_alloc();
  const UInt64 size = stride * format.NumberBuffers();
  if (size > mMemorySize) {
    mMemory.push_back(std::make_unique<UInt8[]>(size));
    mMemorySize = size;
  }
  mFrames = frames;
}

void AUBufferList::Deallocate() {
  mIsPrepared = false;
  mFrames = 0;
}

AudioBufferList& AUBufferList::Prepare(const HvStreamBasicDescription& format, UInt32 frames, UInt8* data,
                                       UInt64 stride) {
  const UInt32 buffers = format.NumberBuffers();
  if (buffers > mCapacity) Throw(kUnitError_FormatNotSupported);
  AudioBufferList& list = mList.List();
  list.numberBuffers = buffers;
  Point(list, format, frames, data, stride);
  mIsPrepared = true;
  return list;
}

AudioBufferList& AUBufferList::PrepareBuffer(const HvStreamBasicDescription& format, UInt32 frames) {
  const UInt64 stride = Stride(format, mFrames);
  if (frames > mFrames || stride * format.NumberBuffers() > mMemorySize) {
    Throw(kUnitError_TooManyFramesToProcess);
  }
  return Prepare(format, frames, OwnData(), stride);
}

AudioBufferList& AUBufferList::PrepareNullBuffer(const HvStreamBasicDescription& format, UInt32 frames) {
  return Prepare(format, frames, nullptr, 0);
}

void AUBufferList::AdoptBufferList(const AudioBufferList& source) {
  if (source.numberBuffers > mCapacity) Throw(-1);
  AudioBufferList& list = mList.List();
  list.numberBuffers = source.numberBuffers;
  std::copy_n(source.buffers, source.numberBuffers, list.buffers);
  mIsPrepared = true;
}

void AUBufferList::Complete(const HvStreamBasicDescription& format, UInt32 frames) {
  const UInt32 size = format.bytesPerFrame * frames;
  AudioBufferList& list = GetBufferList();
  const auto isWhole = [size](const AudioBuffer& buffer) { return buffer.data && buffer.dataByteSize >= size; };
  if (std::ranges::all_of(Buffers(list), isWhole)) return;
  const UInt64 stride = Stride(format, mFrames);
  if (frames > mFrames || stride * list.numberBuffers > mMemorySize) Throw(kUnitError_TooManyFramesToProcess);
  UInt8* own = OwnData();
  for (AudioBuffer& buffer : Buffers(list)) {
    if (!isWhole(buffer)) {
      const UInt32 given = buffer.data ? buffer.dataByteSize : 0;
      if (given != 0) std::memmove(own, buffer.data, given);
      std::memset(own + given, 0, size - given);
      buffer.data = own;
      buffer.dataByteSize = size;
    }
    own += stride;
  }
}

void AUBufferList::CopyDescriptorsTo(AudioBufferList& destination) {
  const AudioBufferList& list = GetBufferList();
  if (list.numberBuffers == 0) return;
  for (UInt32 i = 0; i < destination.numberBuffers; ++i) destination.buffers[i] = BufferOrLast(list, i);
}

void AUBufferList::CopyContentsTo(AudioBufferList& destination) {
  const AudioBufferList& list = GetBufferList();
  if (list.numberBuffers == 0) return;
  for (UInt32 i = 0; i < destination.numberBuffers; ++i) {
    const AudioBuffer& from = BufferOrLast(list, i);
    AudioBuffer& to = destination.buffers[i];
    to.dataByteSize = std::min(to.dataByteSize, from.dataByteSize);
    if (to.data != from.data) std::memmove(to.data, from.data, to.dataByteSize);
  }
}
