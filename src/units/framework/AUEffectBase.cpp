#include "units/framework/AUEffectBase.h"

#include <algorithm>

#include "platform/Saturate.h"

AUEffectBase::AUEffectBase(AudioComponentInstance instance, HvStreamBasicDescription::CommonPCMFormat samples,
                           bool processInPlace)
    : AUBase(instance, 1, 1), mProcessInPlace(processInPlace) {
  static constexpr AUPropertyRow kProperties[] = {
      AUProperty<&AUEffectBase::GetBypass, &AUEffectBase::SetBypass>(kUnitProperty_Bypass, kGlobalScope, true),
      AUProperty<&AUEffectBase::GetInPlace, &AUEffectBase::SetInPlace>(kUnitProperty_InPlaceProcessing),
  };
  UseSamples(samples);
  UseProperties(kProperties);
}

AUEffectBase::~AUEffectBase() = default;

void AUEffectBase::Initialize() {
  CheckFormats();
  MaintainKernels();
  mMainInput = &Input(0);
  mMainOutput = &Output(0);
  const HvStreamBasicDescription format = mMainOutput->GetStreamFormat();
  mCommonFormat = SamplesOf(format);
  mBytesPerFrame = format.bytesPerFrame;
  mChannelsPerBuffer = format.ChannelsPerBuffer();
  mInputSlice = BufferListStorage(mMainInput->GetStreamFormat());
  mOutputSlice = BufferListStorage(format);
}

void AUEffectBase::Cleanup() { mKernels.clear(); }

/// Effects convert nothing: input and output differ in the number of channels at most.
void AUEffectBase::CheckFormats() {
  const HvStreamBasicDescription& input = Input(0).GetStreamFormat();
  const HvStreamBasicDescription& output = Output(0).GetStreamFormat();
  const auto inputs = static_cast<SInt16>(input.channelsPerFrame);
  const auto outputs = static_cast<SInt16>(output.channelsPerFrame);
  const auto accepts = [&](const AUChannelInfo& info) {
    if (info.inputChannels < 0 && info.outputChannels < 0) {
      if (info.inputChannels == -1 && info.outputChannels == -1) return inputs == outputs;
      return info.inputChannels + info.outputChannels == -3;
    }
    return (info.inputChannels == -1 || info.inputChannels == inputs) &&
           (info.outputChannels == -1 || info.outputChannels == outputs);
  };
  const auto configurations = SupportedNumChannels();
  const bool fits = configurations.empty() ? inputs == outputs && inputs != 0
                                           : std::any_of(configurations.begin(), configurations.end(), accepts);
  if (!fits || SamplesOf(input) != SamplesOf(output) || input.ChannelsPerBuffer() != output.ChannelsPerBuffer() ||
      !IsSampleRate(input.sampleRate) || !IsSampleRate(output.sampleRate)) {
    Throw(kUnitError_FormatNotSupported);
  }
}

void AUEffectBase::MaintainKernels() {
  mKernels.resize(mOnlyOneKernel ? 1 : Output(0).GetStreamFormat().channelsPerFrame);
  for (UInt32 channel = 0; channel < mKernels.size(); ++channel) {
    auto& kernel = mKernels[channel];
    if (!kernel) kernel = NewKernel();
    if (kernel) kernel->SetChannelNumber(channel);
  }
}

void AUEffectBase::Reset(UInt32 scope, UInt32 element) {
  for (const auto& kernel : mKernels) {
    if (kernel) kernel->Reset();
  }
  AUBase::Reset(scope, element);
}

void AUEffectBase::SetBypass(UInt32 bypass) {
  if ((bypass != 0) == ShouldBypassEffect()) return;
  // The kernels must not go on with what they heard before the bypass.
  if (bypass == 0 && IsInitialized()) DoReset(kUnitScope_Global, 0);
  SetBypassEffect(bypass != 0);
}

OSStatus AUEffectBase::Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) {
  AUInputElement& input = *mMainInput;
  AUOutputElement& output = *mMainOutput;
  if (const OSStatus status = input.PullWholeInput(ioActionFlags, timeStamp, frames)) return status;

  const AudioBufferList& source = input.GetBufferList();
  const bool inPlace =
      mProcessInPlace && output.WillAllocate() && source.numberBuffers == output.GetBufferList().numberBuffers;
  if (inPlace) output.Buffers().AdoptBufferList(source);
  if (ShouldBypassEffect()) {
    if (!inPlace) input.Buffers().CopyContentsTo(output.GetBufferList());
    return kNoError;
  }

  AudioBufferList& destination = output.GetBufferList();
  const OSStatus status = HasScheduledEvents() ? ProcessSlices(ioActionFlags, source, destination, frames)
                                               : ProcessBufferLists(ioActionFlags, source, destination, frames);
  if (ioActionFlags & kRenderAction_OutputIsSilence && !inPlace) FillWithSilence(destination);
  return status;
}

/// Processes piece by piece, with new values of the parameters for each.
OSStatus AUEffectBase::ProcessSlices(UInt32& ioActionFlags, const AudioBufferList& input, const AudioBufferList& output,
                                     UInt32 frames) {
  const UInt32 inputFlags = ioActionFlags;
  UInt32 silent = kRenderAction_OutputIsSilence;
  for (UInt32 start = 0, end; start < frames; start = end) {
    end = BeginSlice(start, frames);
    const auto cut = [&](const AudioBufferList& whole, BufferListStorage& slice) -> AudioBufferList& {
      slice.List().numberBuffers = whole.numberBuffers;
      for (UInt32 i = 0; i < whole.numberBuffers; ++i) {
        const AudioBuffer& buffer = whole.buffers[i];
        slice[i] = {buffer.numberChannels, (end - start) * mBytesPerFrame,
                    static_cast<UInt8*>(buffer.data) + size_t{start} * mBytesPerFrame};
      }
      return slice.List();
    };
    ioActionFlags = inputFlags;
    const OSStatus status =
        ProcessBufferLists(ioActionFlags, cut(input, mInputSlice), cut(output, mOutputSlice), end - start);
    if (status != kNoError) return status;
    silent &= ioActionFlags;
  }
  ioActionFlags = (ioActionFlags & ~UInt32{kRenderAction_OutputIsSilence}) | silent;
  return kNoError;
}

OSStatus AUEffectBase::ProcessBufferLists(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                                          UInt32 frames) {
  switch (mCommonFormat) {
    case HvStreamBasicDescription::kFloat32:
      ProcessBufferListsT<Float32>(ioActionFlags, input, output, frames);
      return kNoError;
    case HvStreamBasicDescription::kInt16:
      ProcessBufferListsT<SInt16>(ioActionFlags, input, output, frames);
      return kNoError;
    case HvStreamBasicDescription::kFixed824:
      ProcessBufferListsT<SInt32>(ioActionFlags, input, output, frames);
      return kNoError;
    default:
      return kUnimplementedError;
  }
}

template <class Sample>
void AUEffectBase::ProcessBufferListsT(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                                       UInt32 frames) {
  const bool inputIsSilent = IsInputSilent(ioActionFlags, frames);
  ioActionFlags |= kRenderAction_OutputIsSilence;
  const UInt32 stride = mChannelsPerBuffer;
  const UInt32 kernelsPerBuffer = mOnlyOneKernel ? 1 : stride;
  for (UInt32 i = 0; i < output.numberBuffers; ++i) {
    const AudioBuffer& buffer = output.buffers[i];
    if (i >= input.numberBuffers) {
      std::memset(buffer.data, 0, buffer.dataByteSize);
      continue;
    }
    const auto* source = static_cast<const Sample*>(input.buffers[i].data);
    auto* destination = static_cast<Sample*>(buffer.data);
    for (UInt32 channel = 0; channel < kernelsPerBuffer; ++channel) {
      const size_t kernel = mOnlyOneKernel ? 0 : i * size_t{stride} + channel;
      if (kernel >= mKernels.size() || !mKernels[kernel]) continue;
      bool silence = inputIsSilent;
      mKernels[kernel]->Process(source + channel, destination + channel, frames, stride, silence);
      if (!silence) ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
    }
  }
}

/// Silent input counts as such only after the effect's own sound has died away.
bool AUEffectBase::IsInputSilent(UInt32 actionFlags, UInt32 frames) {
  if (!(actionFlags & kRenderAction_OutputIsSilence)) {
    mRestartTail = true;
    return false;
  }
  if (mRestartTail) {
    mTailFramesLeft = SaturateTo<UInt32>(GetSampleRate() * (GetLatency() + GetTailTime()));
    mRestartTail = false;
  }
  if (mTailFramesLeft < 1) return true;
  mTailFramesLeft -= frames;
  return false;
}

void AUKernelBase::Process(const Float32*, Float32*, UInt32, UInt32, bool&) { Throw(kUnimplementedError); }
void AUKernelBase::Process(const SInt32*, SInt32*, UInt32, UInt32, bool&) { Throw(kUnimplementedError); }
void AUKernelBase::Process(const SInt16*, SInt16*, UInt32, UInt32, bool&) { Throw(kUnimplementedError); }
