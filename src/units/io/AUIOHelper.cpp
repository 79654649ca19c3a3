#include "units/io/AUIOHelper.h"

#include <algorithm>
#include <cstring>

void AUIOHelper::Initialize() {
  mUnit.SetInputCallback(kUnitProperty_RenderCallback, kBus, AudioInputProc, this);
  const HvStreamBasicDescription& input = mUnit.Input(kBus).GetStreamFormat();
  const HvStreamBasicDescription& output = mUnit.Output(kBus).GetStreamFormat();
  mCaptured = AUBufferList(input);
  mCapturedFrames = 0;
  mNeedsRateConversion = input.sampleRate != 0 && output.sampleRate != 0 && input.sampleRate != output.sampleRate;
  if (!mNeedsRateConversion) return;
  mConvertedCapacity = mUnit.GetMaxFramesPerSlice();
  mConverted.Allocate(output, mConvertedCapacity);
  mWaiting.Allocate(output, 2 * mConvertedCapacity);
}

void AUIOHelper::NotifyInputAvailable(const AudioTimeStamp& timeStamp, UInt32 frames, const AudioBufferList& captured) {
  AudioTimeStamp time = timeStamp;
  {
    const RenderGate::Pass pass(mUnit.Gate());
    if (pass != RenderGate::kOpen) return;
    mCaptured.AdoptBufferList(captured);
    mCapturedFrames = frames;
    if (mNeedsRateConversion) time = Convert(timeStamp, frames);
  }
  mIsInCallback = true;
  CallInputAvailable(time, frames);
  mIsInCallback = false;
}

void AUIOHelper::CallInputAvailable(const AudioTimeStamp& timeStamp, UInt32 frames) const {
  if (!mInputAvailable.procedure) return;
  UInt32 flags = 0;
  mInputAvailable.procedure(mInputAvailable.clientData, &flags, &timeStamp, kBus, frames, nullptr);
}

/// Returns the time of the converted frames.
AudioTimeStamp AUIOHelper::Convert(const AudioTimeStamp& timeStamp, UInt32& ioFrames) {
  AUInputFormatConverter2& converter = mUnit.ConverterInput(kBus).Converter();
  converter.Timestamps().AddOutputTime(timeStamp, ioFrames);
  ioFrames = mConvertedCapacity;
  AudioBufferList& converted = mConverted.PrepareBuffer(mUnit.Output(kBus).GetStreamFormat(), ioFrames);
  mIsConsumed = false;
  AudioConverterFillComplexBuffer(converter.Converter(), ConverterInputProc, this, &ioFrames, &converted, nullptr);
  mConvertedFrames = ioFrames;
  // What nobody fetched would only delay the rest.
  if (!std::exchange(mIsWaitedFor, false)) mWaiting.Clear();
  mWaiting.Append(converted, ioFrames);
  return converter.Timestamps().GenerateInputTime(ioFrames);
}

OSStatus AUIOHelper::ConverterInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                        AudioStreamPacketDescription**, void* client) {
  constexpr OSStatus kNoMoreInThisCycle = 1;
  auto& self = *static_cast<AUIOHelper*>(client);
  *ioPackets = 0;
  if (std::exchange(self.mIsConsumed, true)) return kNoMoreInThisCycle;
  self.mCaptured.CopyDescriptorsTo(*ioData);
  *ioPackets = self.mCapturedFrames;
  return kNoError;
}

OSStatus AUIOHelper::AudioInputProc(void* client, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames,
                                    AudioBufferList* ioData) {
  auto& self = *static_cast<AUIOHelper*>(client);
  if (frames != self.mCapturedFrames) return kUnitError_CannotDoInCurrentContext;
  const AudioBufferList& captured = self.mCaptured.GetBufferList();
  ioData->numberBuffers = std::min(ioData->numberBuffers, captured.numberBuffers);
  for (UInt32 i = 0; i < ioData->numberBuffers; ++i) {
    AudioBuffer& buffer = ioData->buffers[i];
    if (captured.buffers[i].data) {
      buffer = captured.buffers[i];
    } else if (buffer.data) {
      std::memset(buffer.data, 0, buffer.dataByteSize);
    }
  }
  return kNoError;
}

OSStatus AUIOHelper::RenderBus(UInt32 frames) {
  AUBufferList& output = mUnit.Output(kBus).Buffers();
  if (mIsInCallback) {
    if (frames > mConvertedFrames) return kUnitError_CannotDoInCurrentContext;
    output.AdoptBufferList(mConverted.GetBufferList());
  } else {
    mIsWaitedFor = true;
    mWaiting.Take(output.GetBufferList(), frames);
  }
  return kNoError;
}
