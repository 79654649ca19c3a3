#include "server/engine/MixerChannel.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Sonorix/AudioQueue.h"
#include "platform/Saturate.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/ClientTime.h"
#include "server/engine/FiniteSamples.h"
#include "utility/HvBufferList.h"
#include "utility/HvHostTimeBase.h"

namespace {

constexpr Float64 kGlideSeconds = 0.05;     // what the mixer takes to arrive at a new volume
constexpr Float64 kFadeOutSeconds = 0.015;  // what it takes to come 40 dB down

/// Which gain a volume or ramp-time parameter belongs to; -1 for others.
constexpr SInt32 kStageOfVolume[] = {-1, 0, -1, -1, -1, 1, -1, -1, -1, 2, -1, 3, -1, -1, 4};
constexpr SInt32 kStageOfRampTime[] = {-1, -1, -1, -1, 0, -1, 1, -1, -1, -1, 2, -1, 3, -1, -1};

/// What a control thread has to do: it takes locks, or waits for a cycle.
constexpr bool NeedsControlThread(UInt32 parameter) {
  return parameter == kQueueParameter_EqualizerPreset || parameter == kQueueParameter_Ducking ||
         parameter == kQueueParameter_Pan;
}

}  // namespace

MixerChannel::MixerChannel(AQIONodeClient& client, SubmixGraph& graph, UInt32 bus)
    : mClient(client), mGraph(graph), mDevice(graph.Device()), mBus(bus) {}

// Parameters

OSStatus MixerChannel::SetParameter(UInt32 id, Float32 value) {
  if (id < 1 || id > ParameterSchedule::kParameters) return kQueueError_UnknownParameter;
  if (!std::isfinite(value)) return kParameterError;
  if (kStageOfVolume[id] >= 0) return SetGain(kStageOfVolume[id], value);
  if (kStageOfRampTime[id] >= 0) {
    mRampTimes[kStageOfRampTime[id]] = std::max(value, 0.0f);
    return kNoError;
  }
  switch (id) {
    case kQueueParameter_PlayRate:
      return SetPlaybackRate(value);
    case kQueueParameter_EqualizerPreset:
      return SetEQPreset(SaturateTo<SInt32>(value));
    case kQueueParameter_Ducking:
      return SetDuckingAmount(value);
    case kQueueParameter_Pan:
      return SetPan(value);
    default:  // the pitch is the unit's own
      return mTimePitch.IsOpen() ? OSStatus{kNoError} : OSStatus{kQueueError_NoProcessor};
  }
}

OSStatus MixerChannel::SetParameterInCycle(UInt32 id, Float32 value) {
  if (id < 1 || id > ParameterSchedule::kParameters) return kQueueError_UnknownParameter;
  if (!std::isfinite(value)) return kParameterError;
  if (NeedsControlThread(id)) {
    mDeferredValues[id - 1] = value;
    mDeferred |= 1u << (id - 1);
    mDevice.ApplyParametersSoon();
    return kNoError;
  }
  if (kStageOfVolume[id] < 0) return SetParameter(id, value);
  const UInt32 stage = kStageOfVolume[id];
  mGains.SetNow(stage, value, SaturateTo<UInt32>(mRampTimes[stage] * mGraph.Key().sampleRate));
  return kNoError;
}

void MixerChannel::ApplyDeferredParameters() {
  const UInt32 parameters = mDeferred.exchange(0);
  for (UInt32 i = 0; i < ParameterSchedule::kParameters; ++i) {
    if (parameters >> i & 1) SetParameter(i + 1, mDeferredValues[i]);
  }
}

OSStatus MixerChannel::SetGain(UInt32 stage, Float32 gain) {
  mGains.Set(stage, gain, SaturateTo<UInt32>(mRampTimes[stage] * mGraph.Key().sampleRate));
  if (!mIsConnected) {
    mGains.TakeChanges();
    UpdateVolume();
  }
  return kNoError;
}

OSStatus MixerChannel::SetDuckingAmount(Float32 amount) {
  amount = std::clamp(amount, 0.0f, 1.0f);
  if (std::exchange(mDuckingAmount, amount) != amount) mDevice.ApplyDucking();
  return kNoError;
}

void MixerChannel::SetDuckingFactor(Float32 factor) {
  mDuckingFactor = factor;
  if (!mIsConnected) UpdateVolume();
}

OSStatus MixerChannel::SetPlaybackRate(Float32 rate) {
  if (!mTimePitch.IsOpen()) return kQueueError_NoProcessor;
  const OSStatus status = mTimePitch.SetParameter(0, kUnitScope_Global, 0, rate);
  if (status == kNoError) mPlaybackRate = rate;
  return status;
}

OSStatus MixerChannel::SetPan(Float32 pan) {
  mPan = pan;
  mGraph.Mixer().SetParameter(kMixerParameter_Pan, kUnitScope_Input, mBus, pan);
  return kNoError;
}

OSStatus MixerChannel::ScheduleParameters(const XAudioTimeStamp& when, int count, const UInt32* ids,
                                          const Float32* values) {
  if (!std::all_of(values, values + count, [](Float32 value) { return std::isfinite(value); })) return kParameterError;
  return mSchedule.Schedule(when, count, ids, values);
}

void MixerChannel::ClearScheduledParameters() {
  mSchedule.Clear();
  if (!mIsConnected) mSchedule.AddPendingEvents();
}

/// The mixer glides from one volume to the next.
void MixerChannel::UpdateVolume() {
  const Float32 gain = mDuckingFactor * mGains.Product();
  if (gain == mAppliedGain) return;
  mAppliedGain = gain;
  BeginGlide();
  mGraph.Mixer().SetParameter(kMixerParameter_Gain, kUnitScope_Input, mBus, gain);
}

void MixerChannel::BeginGlide() { mGlideFrames = SaturateTo<UInt32>(mGraph.Key().sampleRate * kGlideSeconds); }

void MixerChannel::SetSilent(bool isSilent) {
  if (mIsSilent == isSilent) return;
  mGraph.Mixer().SetParameter(kMixerParameter_Enable, kUnitScope_Input, mBus, !isSilent);
  mIsSilent = isSilent;
  // Only whole cycles count, and the number is odd during one.
  const UInt32 cycle = mDevice.GetIOCycleNumber();
  mSilentSince = cycle + cycle % 2;
}

bool MixerChannel::IsFadingOut() const {
  if (!mIsSilent || !mIsConnected || !mHasSound) return false;
  const SInt32 cycles = static_cast<SInt32>(mDevice.GetIOCycleNumber() - mSilentSince) / 2;
  return static_cast<Float64>(cycles) * mDevice.GetIOCycleSizeFrames() <
         kFadeOutSeconds * mDevice.GetDeviceSampleRate();
}

// Rendering

OSStatus MixerChannel::Connect() {
  mGains.TakeChanges();
  mAppliedGain = std::nanf("");  // the bus may have been another channel's
  UpdateVolume();
  mGlideFrames = 0;  // the mixer begins with these levels
  mHasSound = false;
  if (mPan != 0) SetPan(mPan);
  const XAUMixer& mixer = mGraph.Mixer();
  mIsConnected = true;
  const OSStatus status = mLast ? mixer.Connect(mBus, *mLast) : mixer.Connect(mBus, Source());
  mIsConnected = status == kNoError;
  return status;
}

void MixerChannel::Disconnect() {
  mGraph.Mixer().Disconnect(mBus);
  mIsConnected = false;
  mDevice.EvaluateGraphForOptimizations();  // which leaves this channel out
  mDevice.IOUnit().AwaitCycleEnd();
}

bool MixerChannel::AllowsFastPath(HvStreamBasicDescription::CommonPCMFormat master) const {
  // A time-pitch unit holds sound that would be lost.
  if (mTimePitch.IsOpen()) return false;
  // The equaliser gives the device's own samples only when it gets them, and they are no floats.
  return !(mEQ.IsOpen() && (mEQConverter.IsOpen() || master == HvStreamBasicDescription::kFloat32));
}

bool MixerChannel::IsSteady() {
  mGains.TakeChanges();
  UpdateVolume();
  if (mIsSilent || mPan != 0) BeginGlide();  // to where a single player is heard
  return mGlideFrames == 0 && !mGains.IsRamping();
}

bool MixerChannel::RenderDirectly(const AudioTimeStamp& time, UInt32 frames, AudioBufferList& data) {
  // Also without a filter: it hears what passes, and glides from there to the next one.
  if (mEQDirectRender.client) {
    return mEQDirectRender.procedure(mEQDirectRender.client, &time, &data, frames) == kNoError;
  }
  return Render(time, frames, data, true);
}

OSStatus MixerChannel::MixInputProc(void* self, UInt32* ioActionFlags, const AudioTimeStamp* time, UInt32,
                                    UInt32 frames, AudioBufferList* ioData) {
  if (!static_cast<MixerChannel*>(self)->Render(*time, frames, *ioData, false)) {
    *ioActionFlags |= kRenderAction_OutputIsSilence;
  }
  return kNoError;
}

/// Directly: into the device's own buffers. False when there is nothing but silence.
bool MixerChannel::Render(const AudioTimeStamp& time, UInt32 frames, AudioBufferList& data, bool isDirect) {
  mGains.TakeChanges();
  const Float32 rate = mPlaybackRate;
  StepClientTime(mClient, frames, rate == 0 ? 1 : rate);

  SInt64 sampleTime = kNoSampleTime;
  mDevice.SetChannelInCall(this);
  // What is to be made sound may not lie in the client's own memory.
  const bool handOverAllowed = !isDirect && !mClient.ioFormat.IsFloat();
  const UInt32 result = mClient.DequeueOutput(mClient.nodeTime, frames, data, handOverAllowed, sampleTime);
  mDevice.SetChannelInCall(nullptr);
  mClient.wasServiced = true;
  if (result & kDequeue_Ended) NoteOutputEnd(mClient, time, mDevice.OutputLatency());

  mSchedule.AddPendingEvents();
  ApplyDueParameters(frames, sampleTime);
  const bool hasData = !(result & kDequeue_NoData);
  mHasSound = hasData;
  if (mIsSilent) {
    BeginGlide();
  } else if (hasData) {
    mGlideFrames -= std::min(mGlideFrames, frames);
  }
  if (!hasData) {
    for (AudioBuffer& buffer : Buffers(data)) std::memset(buffer.data, 0, buffer.dataByteSize);
  } else {
    SilenceNonNumbers(mClient.ioFormat, data);
  }
  mGains.Advance(mClient.nodeTime.sampleTime, frames);
  UpdateVolume();
  mDevice.CountChannel(mClient.ioFormat.bitsPerChannel == 16 && mAppliedGain == 1 && mPan == 0 && !HasEQEffect() &&
                       rate == 1);
  return hasData;
}

void MixerChannel::ApplyDueParameters(UInt32 frames, SInt64 sampleTime) {
  const auto apply = [this](UInt32 id, Float32 value) { SetParameterInCycle(id, value); };
  const Float64 samplesASecond = mClient.ioFormat.sampleRate * mPlaybackRate;
  const Float64 duration = samplesASecond > 0 ? frames / samplesASecond : 0;
  mSchedule.ApplyHostTimeEvents(mClient.nodeTime.hostTime + HvHostTimeBase::FromSeconds(duration), apply);
  if (sampleTime != kNoSampleTime) mSchedule.ApplySampleTimeEvents(sampleTime + frames, apply);
}
