#include <algorithm>
#include <numeric>

#include "Quillon/Quillon.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/ClientTime.h"
#include "server/engine/EngineLog.h"
#include "server/engine/HardwareValue.h"
#include "server/engine/VoicePath.h"
#include "utility/HvQLPreferences.h"

namespace {

using PCMFormat = HvStreamBasicDescription::CommonPCMFormat;

constexpr Float64 kUsualRate = 44100;

/// The mixers take interleaved samples of two channels at most, and floats only apart.
HvStreamBasicDescription MixableFormat(Float64 rate, PCMFormat samples, UInt32 channels) {
  const bool isSmall = channels <= 2;
  if (samples == HvStreamBasicDescription::kInt16 && !isSmall) samples = HvStreamBasicDescription::kFixed824;
  return {rate, samples, channels, isSmall && samples != HvStreamBasicDescription::kFloat32};
}

}  // namespace

// The formats of mixers and clients

/// What suits the hardware best.
HvStreamBasicDescription AQMEDevice::HardwareMixFormat(UInt32 channels, Float64 sampleRate) const {
  const HvStreamBasicDescription& device = mOutput.deviceFormat;
  PCMFormat samples = HvStreamBasicDescription::kInt16;
  if (mBitDepth >= 32) {
    samples = HvStreamBasicDescription::kFloat32;
  } else if (mBitDepth >= 24) {
    samples = HvStreamBasicDescription::kFixed824;
  } else if (mBitDepth == 0 && (device.bitsPerChannel > 16 || mOutput.isHighQuality)) {
    samples = device.IsFloat() ? HvStreamBasicDescription::kFloat32 : HvStreamBasicDescription::kFixed824;
  }
  return MixableFormat(sampleRate, samples, channels);
}

HvStreamBasicDescription AQMEDevice::MixFormat(UInt32 channels, Float64 sampleRate) const {
  if (MixEngineAlwaysFloat()) {
    return {sampleRate, HvStreamBasicDescription::kFloat32, channels, false};
  }
  return HardwareMixFormat(channels, sampleRate);
}

HvStreamBasicDescription AQMEDevice::DetermineClientIOFormat(AQIONodeClient& client) const {
  const bool wantsVoice = client.GetTopologyFlags() & kTopology_VoiceProcessing;
  if (client.isInput) {
    const HvStreamBasicDescription proposal = client.GetProposedIOFormat(mInput.ioFormat, true);
    if (wantsVoice) return proposal;
    HvStreamBasicDescription format = mInput.ioFormat;
    format.sampleRate = proposal.sampleRate;
    if (format.IsPCM()) format.SetChannels(proposal.channelsPerFrame, format.IsInterleaved());
    return format;
  }

  const auto choose = [&](UInt32 channels, Float64 rate, const HvStreamBasicDescription* wish) {
    if (wantsVoice || MixEngineAlwaysFloat()) {
      return HvStreamBasicDescription(rate, HvStreamBasicDescription::kFloat32, channels, false);
    }
    PCMFormat samples = HvStreamBasicDescription::kOther;
    bool isInterleaved = false;
    if (wish && wish->IdentifyCommonPCMFormat(samples, &isInterleaved)) {
      const bool isMixable = samples == HvStreamBasicDescription::kFixed824 ||
                             isInterleaved == (samples == HvStreamBasicDescription::kInt16);
      if (samples != HvStreamBasicDescription::kOther && isMixable) {
        HvStreamBasicDescription format = MixableFormat(rate, samples, channels);
        if (samples == HvStreamBasicDescription::kFixed824 && channels <= 2)
          format.SetChannels(channels, isInterleaved);
        return format;
      }
    }
    return HardwareMixFormat(channels, rate);
  };
  const HvStreamBasicDescription& device = mOutput.ioFormat;
  const HvStreamBasicDescription proposal =
      client.GetProposedIOFormat(choose(device.channelsPerFrame, device.sampleRate, nullptr), true);
  return choose(proposal.channelsPerFrame, proposal.sampleRate, &proposal);
}

void AQMEDevice::SetClientIOFormat(AQIONodeClient& client) {
  client.ioFormat = DetermineClientIOFormat(client);
  IONodeTimestampGenerator& generator = client.timestampGenerator;
  generator.tracker = &(client.isInput ? mInput : mOutput).tracker;
  if (generator.sampleRate == client.ioFormat.sampleRate) return;
  generator.sampleRate = client.ioFormat.sampleRate;
  ResetClientTime(client);
}

// Adaptation

void AQMEDevice::IO_AdaptToDevice(UInt32 generation) {
  const HvMutex::Locker lock(Mutex());
  const auto oldOutput = mOutput.deviceFormat, oldOutputIO = mOutput.ioFormat;
  const auto oldInput = mInput.deviceFormat, oldInputIO = mInput.ioFormat;
  const bool wasHighQuality[] = {mOutput.isHighQuality, mInput.isHighQuality};
  const Float64 oldRate = mDeviceSampleRate;
  {
    const RenderGate::Pause pause(mIOUnit->Gate(), RenderGate::kForEver);
    mIOUnit->FetchStreamFormats();
    for (const bool isInput : {false, true}) {
      if (!CanDo(isInput)) continue;
      Direction& direction = isInput ? mInput : mOutput;
      direction.deviceFormat = {};
      mIOUnit->GetIOFormat(isInput, kStream_Main, direction.deviceFormat, &direction.isHighQuality);
    }
    Float64 rate = oldRate;
    GetHardwareValue(GetRealAudioDeviceID(), kDevice_SampleRate, rate);
    if (IsOffline()) rate = mOutput.deviceFormat.sampleRate;
    if (!(rate > 0)) {
      LogEngine(4, "audio device's sample rate is 0; forcing to 44100");
      rate = kUsualRate;
    }
    mDeviceSampleRate = rate;
    mOutput.tracker.SetSampleRate(mDeviceSampleRate);
    mInput.tracker.SetSampleRate(mDeviceSampleRate);

    AdaptOutput();
    if (CanDo(true)) AdaptInput();
    EvaluateGraphForOptimizations();
  }

  UInt32 changes = 0;
  const auto note = [&](NodeHardwareChange change, bool hasChanged) { changes |= hasChanged ? UInt32{change} : 0; };
  note(kHardwareChange_SampleRate, mDeviceSampleRate != oldRate);
  note(kHardwareChange_OutputChannels, mOutput.deviceFormat.channelsPerFrame != oldOutput.channelsPerFrame);
  note(kHardwareChange_InputChannels, mInput.deviceFormat.channelsPerFrame != oldInput.channelsPerFrame);
  note(kHardwareChange_OutputFormat, !mOutput.deviceFormat.IsEqual(oldOutput, false) ||
                                         !mOutput.ioFormat.IsEqual(oldOutputIO, false) ||
                                         mOutput.isHighQuality != wasHighQuality[0]);
  note(kHardwareChange_InputFormat, !mInput.deviceFormat.IsEqual(oldInput, false) ||
                                        !mInput.ioFormat.IsEqual(oldInputIO, false) ||
                                        mInput.isHighQuality != wasHighQuality[1]);
  if (changes == 0) return;
  {
    const RenderGate::Pause pause(mIOUnit->Gate(), RenderGate::kForEver);
    for (AQIONodeClient* client : mClients) {
      if (client->isInput) SetClientIOFormat(*client);
    }
    mInputManager.AdaptToIOFormat(mInput.ioFormat);
    if (mVoicePath) mVoicePath->AdaptToDevice();
  }
  const auto clients = mClients;
  for (AQIONodeClient* client : clients) {
    if (std::ranges::find(mClients, client) != mClients.end()) client->HardwareFormatChanged(generation, changes);
  }
}

/// Finds out which of the device's channels are used, and for what.
void AQMEDevice::AdaptOutput() {
  const AudioDeviceID device = GetRealAudioDeviceID();
  const UInt32 deviceChannels = mOutput.deviceFormat.channelsPerFrame;
  std::array<UInt32, 2> stereo{1, 2};
  std::vector<UInt32> surround(deviceChannels);
  std::iota(surround.begin(), surround.end(), 0);
  if (!IsOffline()) {
    stereo = {1, 0};
    GetHardwareValue(device, kDevice_StereoChannels, stereo, kHardwareScope_Output);
    mOutputLayout = SurroundLayout(device, deviceChannels, surround);
  }
  // The unit converts to the device's first channels, so others can only be reached by giving it all.
  const bool usesAll = IsOffline() || mOutputLayout.NumberChannels() != 0 || std::max(stereo[0], stereo[1]) > 2;
  std::vector<UInt32> channels;
  for (UInt32 channel = 0; channel < deviceChannels; ++channel) {
    if (usesAll || channel + 1 == stereo[0] || channel + 1 == stereo[1]) channels.push_back(channel);
  }
  mMaps = MixMaps(channels, {stereo[0] - 1, stereo[1] - 1}, mOutputLayout, surround);
  mOutput.ioFormat = MixFormat(static_cast<UInt32>(channels.size()), mOutput.deviceFormat.sampleRate);
  if (!channels.empty()) {
    mIOUnit->ConnectClientToStream(*this, false, kStream_Main);
    mIOUnit->SetClientFormat(false, kStream_Main, mOutput.ioFormat);
  }
  ApplyBalanceToMixMaps();
  ApplyMasterMixFormat();
}

/// What a device with more than two loudspeakers says of them, and which channels they have; empty for others.
HvAudioChannelLayout AQMEDevice::SurroundLayout(AudioDeviceID device, UInt32 deviceChannels,
                                                std::vector<UInt32>& outChannels) {
  constexpr UInt32 kLeastChannels = 3;
  outChannels.clear();
  auto bytes = GetHardwareList<UInt8>(device, kDevice_ChannelLayout, kHardwareScope_Output);
  if (!IsWholeChannelLayout(bytes.data(), bytes.size())) return HvAudioChannelLayout();
  auto& layout = *reinterpret_cast<AudioChannelLayout*>(bytes.data());
  for (UInt32 channel = 0; channel < layout.numberChannelDescriptions; ++channel) {
    const AudioChannelDescription& description = layout.channelDescriptions[channel];
    if (description.channelLabel == kChannelLabel_Unused || description.channelLabel == kChannelLabel_Unknown) continue;
    layout.channelDescriptions[outChannels.size()] = description;
    outChannels.push_back(channel);
  }
  if (outChannels.size() < kLeastChannels || outChannels.back() >= deviceChannels) return HvAudioChannelLayout();
  layout.numberChannelDescriptions = static_cast<UInt32>(outChannels.size());
  return HvAudioChannelLayout(&layout);
}

void AQMEDevice::AdaptInput() {
  const HvStreamBasicDescription& device = mInput.deviceFormat;
  HvStreamBasicDescription format;
  if (device.IsPCM()) {
    PCMFormat samples = HvStreamBasicDescription::kOther;
    if (device.IdentifyCommonPCMFormat(samples) && samples != HvStreamBasicDescription::kOther) {
      format = device;
    } else {
      samples = device.IsFloat()             ? HvStreamBasicDescription::kFloat32
                : device.bitsPerChannel > 16 ? HvStreamBasicDescription::kFixed824
                                             : HvStreamBasicDescription::kInt16;
      format = {device.sampleRate, samples, device.channelsPerFrame, true};
    }
  }
  mInput.ioFormat = format;
  if (format.channelsPerFrame == 0) return;
  mIOUnit->ConnectClientToStream(*this, true, kStream_Main);
  mIOUnit->SetClientFormat(true, kStream_Main, format);
}

void AQMEDevice::ApplyMasterMixFormat() {
  if (!mMaster || mOutput.ioFormat.channelsPerFrame == 0) return;
  const auto report = [this](const char* what, OSStatus status) {
    if (status == kNoError) return;
    LogEngine(3, "AQMEDevice(%p)::ApplyMasterMixFormat: %s: error %s", static_cast<void*>(this), what,
              HvX4CCString(status).get());
  };
  mMaster->Uninitialize();
  report("format", mMaster->SetFormat(kUnitScope_Output, 0, mOutput.ioFormat));
  mOutput.ioFormat.IdentifyCommonPCMFormat(mFastPathVolume.samples);
  mFastPathVolume.level.dezipper = MCDezipper(mOutput.ioFormat.sampleRate);
  for (const auto& graph : mGraphs) {
    if (graph->IsPlaying()) report("graph", graph->ConnectToMaster());
  }
  report("mixer", mMaster->Initialize(kMostFrames));
}

// Balance

void AQMEDevice::ApplyBalanceToMixMaps() {
  if (IsOffline()) {
    mBalancedMaps = mMaps;
    return;
  }
  if (!mBalance) mBalance = StereoBalance::FromPreferences();
  mBalancedMaps = mMaps.With(*mBalance);
  for (const auto& graph : mGraphs) graph->ApplyMixMap();
}

void AQMEDevice::BalanceChanged() {
  const HvMutex::Locker lock(Mutex());
  mBalance.reset();
  QLPreferencesSynchronize(HvQLKey(kHalvaneDomain));
  ApplyBalanceToMixMaps();
  EvaluateGraphForOptimizations();
}
