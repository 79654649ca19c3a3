#include "units/io/AUInputFormatConverter2.h"

#include <algorithm>

namespace {

constexpr UInt32 kFilterTail = 31;  // frames of sound that a rate converter may still hold
constexpr UInt32 kManySilentFrames = 4096;

}  // namespace

void AUInputFormatConverter2::Create(const HvStreamBasicDescription& source,
                                     const HvStreamBasicDescription& destination) {
  mConverter.reset();
  AudioConverterRef converter = nullptr;
  ThrowIfError(AudioConverterNew(&source, &destination, &converter));
  mConverter.reset(converter, AudioConverterDispose);
  mIsAllPCM = source.IsPCM() && destination.IsPCM();
  mChangesRate = source.sampleRate != 0 && destination.sampleRate != 0 && source.sampleRate != destination.sampleRate;
}

OSStatus AUInputFormatConverter2::Reset() {
  mSilentFrames = kManySilentFrames;
  mTimestamps.Reset();
  return mConverter ? AudioConverterReset(mConverter.get()) : OSStatus{kNoError};
}

OSStatus AUInputFormatConverter2::PullAndConvertInput(const AudioTimeStamp& timeStamp, UInt32 frames,
                                                      AudioBufferList& output, bool& outIsSilent) {
  mTimestamps.AddOutputTime(timeStamp, frames);
  mInputIsSilent = true;
  const auto converter = mConverter;  // the source may change the format of the bus, which takes another one
  const OSStatus status = AudioConverterFillComplexBuffer(converter.get(), InputProc, this, &frames, &output, nullptr);
  outIsSilent = mInputIsSilent && mIsAllPCM && (!mChangesRate || mSilentFrames > kFilterTail);
  mSilentFrames = mInputIsSilent ? std::min(mSilentFrames + frames, kManySilentFrames) : 0;
  return status;
}

OSStatus AUInputFormatConverter2::InputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                            AudioStreamPacketDescription**, void* client) {
  auto& self = *static_cast<AUInputFormatConverter2*>(client);
  const UInt32 frames = std::min({*ioPackets, self.mUnit.GetMaxFramesPerSlice(), self.mInput.SourceFrames()});
  *ioPackets = 0;
  return CatchStatus(kMemoryFullError, -1, [&] {
    UInt32 flags = 0;
    const OSStatus status = self.mInput.PullInput(flags, self.mTimestamps.GenerateInputTime(frames), self.mBus, frames);
    if (status != kNoError) return status;
    self.mInput.Buffers().CopyDescriptorsTo(*ioData);
    *ioPackets = frames;
    if (!(flags & kRenderAction_OutputIsSilence)) self.mInputIsSilent = false;
    return status;
  });
}
