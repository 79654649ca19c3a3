#pragma once

#include "units/io/AUConverterBase.h"
#include "utility/FrameQueue.h"

/// The input side of an I/O unit: presents what was captured on bus 1, at the sample rate of output bus 1.
class AUIOHelper {
 public:
  explicit AUIOHelper(AUConverterBase& unit) : mUnit(unit) {}

  /// To be called when the unit is initialized and when its formats have changed, while it does not render.
  void Initialize();
  /// Is called when there is input to be had, with the time and the number of frames.
  void SetInputAvailableCallback(const AURenderCallbackRecord& callback) { mInputAvailable = callback; }
  const AURenderCallbackRecord& GetInputAvailableCallback() const { return mInputAvailable; }

  /// With the unit: nothing is left of what was recorded before.
  void Reset() { mWaiting.Clear(); }

  /// From the I/O thread. The buffers stay valid until the input callback of this cycle has returned. A cycle that
  /// meets a change of the unit is lost.
  void NotifyInputAvailable(const AudioTimeStamp& timeStamp, UInt32 frames, const AudioBufferList& captured);

  /// For input that is fetched in another way.
  void CallInputAvailable(const AudioTimeStamp& timeStamp, UInt32 frames) const;

  bool NeedsRateConversion() const { return mNeedsRateConversion; }
  /// What the unit's RenderBus does for bus 1 when that is so. The input callback gets the frames that it was told of;
  /// whoever else fetches them, such as the output's callback, may want more or less than a cycle brings.
  OSStatus RenderBus(UInt32 frames);

 private:
  static constexpr UInt32 kBus = 1;

  AudioTimeStamp Convert(const AudioTimeStamp& timeStamp, UInt32& ioFrames);
  static OSStatus AudioInputProc(void* self, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 bus,
                                 UInt32 frames, AudioBufferList* ioData);
  static OSStatus ConverterInputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                                     AudioStreamPacketDescription** outPacketDescriptions, void* self);

  AUConverterBase& mUnit;
  AURenderCallbackRecord mInputAvailable{};
  AUBufferList mCaptured;
  UInt32 mCapturedFrames = 0;
  bool mNeedsRateConversion = false;
  bool mIsConsumed = false;
  AUBufferList mConverted;
  UInt32 mConvertedCapacity = 0;  // frames
  UInt32 mConvertedFrames = 0;
  bool mIsInCallback = false;
  FrameQueue mWaiting;  // converted, for the others
  bool mIsWaitedFor = false;
};
