#include "server/engine/voice/VoiceDownlink.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/hardware/AudioHardware.h"
#include "server/engine/ClientTime.h"
#include "server/engine/FiniteSamples.h"

namespace {

Float32 LinearGain(Float32 decibels) { return std::pow(10.0f, decibels / 20); }

}  // namespace

VoiceDownlink::VoiceDownlink(AQIONodeClient& client, Float64 sampleRate, const VoiceDefaults& defaults,
                             const std::atomic<Float32>& volume)
    : mClient(client),
      mVolume(volume),
      mOthersGain(LinearGain(defaults.mixAttenuation + defaults.outputGain)),
      mOutputGain(LinearGain(defaults.outputGain)),
      mPulled("", client.ioFormat),
      mVoice(kMostCycleFrames) {
  mPulled.AllocateBuffers(kMostCycleFrames * client.ioFormat.bytesPerFrame);
  if (client.ioFormat.sampleRate == sampleRate) return;
  const HvStreamBasicDescription voice(sampleRate, HvStreamBasicDescription::kFloat32, 1, false);
  ThrowIfError(AudioConverterNew(&client.ioFormat, &voice, &mConverter));
  constexpr UInt32 kQuality = kSampleRateQuality_Highest;
  AudioConverterSetProperty(mConverter, kConverterProperty_SampleRateQuality, sizeof kQuality, &kQuality);
}

VoiceDownlink::~VoiceDownlink() {
  if (mConverter) AudioConverterDispose(mConverter);
}

/// The client's next frames. All buffers are silent when it has none.
AudioBufferList& VoiceDownlink::Pull(UInt32 frames) {
  AudioBufferList& list = mPulled.GetBufferList();
  for (AudioBuffer& buffer : Buffers(list)) buffer.dataByteSize = frames * mClient.ioFormat.bytesPerFrame;
  StepClientTime(mClient, frames);
  SInt64 sampleTime = kNoSampleTime;
  const UInt32 result = mClient.DequeueOutput(mClient.nodeTime, frames, list, false, sampleTime);
  mClient.wasServiced = true;
  if (result & kDequeue_NoData) {
    for (AudioBuffer& buffer : Buffers(list)) std::memset(buffer.data, 0, buffer.dataByteSize);
  }
  SilenceNonNumbers(mClient.ioFormat, list);
  return list;
}

OSStatus VoiceDownlink::InputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                  AudioStreamPacketDescription**, void* client) {
  *ioPackets = std::min(*ioPackets, kMostCycleFrames);
  const AudioBufferList& pulled = static_cast<VoiceDownlink*>(client)->Pull(*ioPackets);
  std::copy_n(pulled.buffers, std::min(ioData->numberBuffers, pulled.numberBuffers), ioData->buffers);
  return kNoError;
}

VoiceMix::Voice VoiceDownlink::Fetch(UInt32 frames) {
  const bool isSilent = IsBeginning() && mClient.preparesOutput;  // an application is asked from the next cycle on
  if (mConverter) {
    AudioBufferList list{1, {{1, static_cast<UInt32>(frames * sizeof(Float32)), mVoice.data()}}};
    UInt32 converted = frames;
    AudioConverterFillComplexBuffer(mConverter, InputProc, this, &converted, &list, nullptr);
    std::fill(mVoice.begin() + std::min(converted, frames), mVoice.begin() + frames, 0.0f);
  } else {
    std::copy_n(static_cast<const Float32*>(Pull(frames).buffers[0].data), frames, mVoice.data());
  }
  return {mVoice.data(), isSilent ? 0 : mVolume * mOutputGain, mOthersGain};
}
