#pragma once

#include <deque>
#include <memory>

#include "Sonorix/AudioConverter.h"
#include "server/common/ClientAllowance.h"
#include "server/queues/ScheduledSlice.h"

/// The slices of one format, with the memory for what is decoded ahead. Only the converter thread, or who keeps it out,
/// takes and gives back.
class ScheduledSliceAllocator {
 public:
  /// Without decoded frames the slices show memory of somebody else's.
  ScheduledSliceAllocator(const HvStreamBasicDescription& format, UInt32 decodedFrames,
                          std::shared_ptr<ClientAllowance> allowance);
  ~ScheduledSliceAllocator() { SetConverter(nullptr); }
  ScheduledSliceAllocator(const ScheduledSliceAllocator&) = delete;
  ScheduledSliceAllocator& operator=(const ScheduledSliceAllocator&) = delete;

  const HvStreamBasicDescription& Format() const { return mFormat; }

  /// Throws -108 when too many are in use.
  ScheduledSlice& AllocSlice();
  void FreeSlice(ScheduledSlice& slice);
  bool IsInUse() const { return mFree.size() != mSlices.size(); }

  /// Null without memory for decoded audio.
  AudioRingAllocator* DecodedAudio() { return mDecodedAudio.get(); }
  /// Only while no slice is in use. A failure leaves it as it was.
  void SetDecodeBufferSizeFrames(UInt32 frames);

  // How the player turns the slices into its own format. Changed only while it does not render.
  enum Conversion { kNone, kConverted, kImpossible };
  void SetConversion(Conversion conversion, AudioConverterRef converter = nullptr);
  Conversion GetConversion() const { return mConversion; }
  AudioConverterRef Converter() const { return mConverter; }

 private:
  void SetConverter(AudioConverterRef converter);

  const HvStreamBasicDescription mFormat;
  const std::shared_ptr<ClientAllowance> mAllowance;
  ClientAllowance::Share mShare;
  std::unique_ptr<AudioRingAllocator> mDecodedAudio;
  std::deque<ScheduledSlice> mSlices;
  std::vector<ClientAllowance::Share> mSliceShares;
  std::vector<ScheduledSlice*> mFree;
  Conversion mConversion = kNone;
  AudioConverterRef mConverter = nullptr;
};
