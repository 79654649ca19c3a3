#include "server/queues/ScheduledSliceAllocator.h"

namespace {

constexpr size_t kMostSlices = 0x10000;
constexpr size_t kSlicesAtOnce = 32;

}  // namespace

ScheduledSliceAllocator::ScheduledSliceAllocator(const HvStreamBasicDescription& format, UInt32 decodedFrames,
                                                 std::shared_ptr<ClientAllowance> allowance)
    : mFormat(format), mAllowance(std::move(allowance)) {
  if (decodedFrames != 0) SetDecodeBufferSizeFrames(decodedFrames);
}

ScheduledSlice& ScheduledSliceAllocator::AllocSlice() {
  if (mFree.empty()) {
    if (mSlices.size() >= kMostSlices) Throw(kMemoryFullError);
    mSliceShares.emplace_back(mAllowance, kSlicesAtOnce * sizeof(ScheduledSlice));
    mFree.reserve(mSlices.size() + kSlicesAtOnce);
    for (size_t i = 0; i < kSlicesAtOnce; ++i) mFree.push_back(&mSlices.emplace_back(*this, mFormat));
  }
  ScheduledSlice* slice = mFree.back();
  mFree.pop_back();
  return *slice;
}

void ScheduledSliceAllocator::FreeSlice(ScheduledSlice& slice) {
  if (slice.memory.frames != 0) mDecodedAudio->GiveBack(slice.memory);
  slice.memory = {};
  slice.buffer = nullptr;
  slice.parameterEvents = {};
  slice.time = {};
  slice.hasBegun = false;
  mFree.push_back(&slice);
}

void ScheduledSliceAllocator::SetDecodeBufferSizeFrames(UInt32 frames) {
  const UInt64 bytes = UInt64{mFormat.NumberBuffers()} * frames * mFormat.bytesPerFrame;
  ClientAllowance::Share share(mAllowance, bytes);
  mDecodedAudio = std::make_unique<AudioRingAllocator>(mFormat, frames);
  mShare = std::move(share);
}

void ScheduledSliceAllocator::SetConversion(Conversion conversion, AudioConverterRef converter) {
  mConversion = conversion;
  SetConverter(converter);
}

void ScheduledSliceAllocator::SetConverter(AudioConverterRef converter) {
  if (mConverter) AudioConverterDispose(mConverter);
  mConverter = converter;
}
