#include "units/players/AUStretchBase.h"

AUStretchBase::AUStretchBase(AudioComponentInstance instance) : AUBase(instance, 1, 1) {
  static constexpr AUPropertyRow kProperties[] = {
      AUProperty<&AUStretchBase::GetBypass, &AUStretchBase::SetBypass>(kUnitProperty_Bypass, kGlobalScope, true),
  };
  UseProperties(kProperties);
}

void AUStretchBase::Initialize() {
  const HvStreamBasicDescription& input = Input(0).GetStreamFormat();
  const HvStreamBasicDescription& output = Output(0).GetStreamFormat();
  if (input.channelsPerFrame != output.channelsPerFrame || input.ChannelsPerBuffer() != output.ChannelsPerBuffer() ||
      input.IsFloat() != output.IsFloat() || input.sampleRate != output.sampleRate || !IsSampleRate(input.sampleRate)) {
    Throw(kUnitError_FormatNotSupported);
  }
}

void AUStretchBase::Reset(UInt32 scope, UInt32 element) {
  mTimestamps.Reset();
  mInputIsSilent = false;
  AUBase::Reset(scope, element);
}

std::span<const AUChannelInfo> AUStretchBase::SupportedNumChannels() {
  static constexpr AUChannelInfo kMonoOrStereo[] = {{1, 1}, {2, 2}};
  return kMonoOrStereo;
}

bool AUStretchBase::ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) {
  const auto samples = SamplesOf(format);
  return (samples == HvStreamBasicDescription::kFloat32 || samples == HvStreamBasicDescription::kFixed824) &&
         format.channelsPerFrame <= 2;
}

OSStatus AUStretchBase::PullPiece(UInt32 frames) {
  AudioTimeStamp time = mTimestamps.GenerateInputTime(frames);
  time.flags &= ~UInt32{kAudioTimeStamp_HostTimeValid};  // what is fetched now is heard at no one time
  UInt32 flags = 0;
  const OSStatus status = Input(0).PullWholeInput(flags, time, frames);
  mInputIsSilent = flags & kRenderAction_OutputIsSilence;
  return status;
}
