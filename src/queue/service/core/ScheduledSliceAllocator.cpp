#include "queue/service/core/ScheduledSliceAllocator.h"

ScheduledSliceAllocator::ScheduledSliceAllocator(const HvStreamBasicDescription& format, UInt32 decodedFrames,
                                                 std::shared_ptr<ClientAllowance> allowance)
    : mFormat(format), mAllowance(std::move(allowance)) {
  if (decodedFrames != 0) SetDecodeBufferSizeFrames(decodedFrames);
}

ScheduledSlice& ScheduledSliceAllocator::AllocSlice() {
  if (mFree.empty()) {
    mFree.reserve(mSlices.size() + 1);
    mFree.push_back(&mSlices.emplace_back(*this, mFormat));
  }
  ScheduledSlice* slice = mFree.back();
  mFree.pop_back();
  return *slice;
}

void ScheduledSliceAllocator::FreeSlice(ScheduledSlice& slice) {
  if (slice.memory.frames != 0) mDecodedAudio->GiveBack(slice.memory);
  slice.memory = {};
  slice.buffer = nullptr;
  slice.parameterEvents.clear();
  slice.time = {};
  slice.hasBegun = slice.endedTheStream = false;
  mFree.push_back(&slice);
}

void ScheduledSliceAllocator::SetDecodeBufferSizeFrames(UInt32 frames) {
  const UInt64 bytes = UInt64{mFormat.NumberBuffers()} * frames * mFormat.bytesPerFrame;
  mDecodedAudio.reset();
  mShare = {};
  mShare = ClientAllowance::Share(mAllowance, bytes);
  mDecodedAudio.emplace(mFormat, frames);
}

void ScheduledSliceAllocator::SetConversion(Conversion conversion, AudioConverterRef converter) {
  mConversion = conversion;
  SetConverter(converter);
}

void ScheduledSliceAllocator::SetConverter(AudioConverterRef converter) {
  if (mConverter) AudioConverterDispose(mConverter);
  mConverter = converter;
}
