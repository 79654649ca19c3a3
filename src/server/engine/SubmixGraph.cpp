#include "server/engine/SubmixGraph.h"

#include "Sonorix/AudioConverter.h"
#include "Sonorix/AudioQueue.h"
#include "platform/Saturate.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/EngineLog.h"

namespace {

constexpr UInt32 kSubmixSpareFrames = 20;  // that a converter may ask for

void SetMixMatrix(const XAUMixer& mixer, UInt32 bus, const HvMixMap& map) {
  if (map.levels.empty()) return;
  AudioUnitSetProperty(mixer.Get(), kUnitProperty_MixMatrix, kUnitScope_Input, bus, map.levels.data(),
                       static_cast<UInt32>(map.levels.size() * sizeof(Float32)));
}

/// The order in which sound files have so many channels; 0 when there is no usual one.
UInt32 UsualLayout(UInt32 channels) {
  constexpr UInt32 kLayouts[] = {0,                         // none
                                 kChannelLayoutTag_Mono,    // C
                                 kChannelLayoutTag_Stereo,  // L R
                                 0x710003,                  // L R C
                                 0x840004,                  // L R Ls Rs
                                 0x750005,                  // L R C Ls Rs
                                 0x790006,                  // L R C LFE Ls Rs
                                 0x7D0007,                  // L R C LFE Ls Rs Cs
                                 0x800008};                 // L R C LFE Ls Rs Rls Rrs
  return channels < std::size(kLayouts) ? kLayouts[channels] : 0;
}

}  // namespace

SubmixGraph::SubmixGraph(AQMEDevice& device, const SubmixKey& key) : mDevice(device), mKey(key) {
  ThrowIfError(mMixer.Open());
}

void SubmixGraph::Reuse(const SubmixKey& key) { mKey = key; }

OSStatus SubmixGraph::AddChannel(AQIONodeClient& client, UInt32& outBus) {
  if (const OSStatus status = mMixer.AllocateBus(outBus)) return status;
  if (outBus >= mChannels.size()) mChannels.resize(outBus + 1);
  mChannels[outBus] = std::make_unique<MixerChannel>(client, *this, outBus);
  return kNoError;
}

void SubmixGraph::RemoveChannel(UInt32 bus) {
  mChannels[bus].reset();
  mMixer.FreeBus(bus);
}

// Players

OSStatus SubmixGraph::ConnectChannel(MixerChannel& channel) {
  if (IsPlayer(channel)) return kNoError;
  OSStatus status = IsPlaying() ? OSStatus{kNoError} : ConnectToMaster();
  mDevice.ApplyDucking();  // by those who play already
  if (status == kNoError) status = FeedMixer(channel);
  if (status == kNoError) mPlayers.push_back(&channel);
  if (!IsPlaying()) DisconnectFromMaster();
  return status;
}

/// Everything about the input stands before the I/O thread finds it.
OSStatus SubmixGraph::FeedMixer(MixerChannel& channel) {
  if (const OSStatus status = mMixer.SetFormat(kUnitScope_Input, channel.Bus(), channel.OutputFormat())) return status;
  mMixer.SetParameter(kMixerParameter_Pan, kUnitScope_Input, channel.Bus(), 0);  // the bus may have been another's
  SetInputLayout(channel);
  mMixer.SetParameter(kMixerParameter_Enable, kUnitScope_Input, channel.Bus(), !channel.IsSilent());
  channel.Client().ApplyParameters(&mDevice);
  return channel.Connect();
}

/// A client without a layout has the usual one of its channels, or else each channel goes to the one of its number.
void SubmixGraph::SetInputLayout(const MixerChannel& channel) const {
  const UInt32 channels = channel.Client().ioFormat.channelsPerFrame;
  HvAudioChannelLayout layout = channel.Client().GetChannelLayout();
  if (layout.NumberChannels() == 0) layout.SetWithTag(UsualLayout(channels));
  if (layout.NumberChannels() != 0) {
    mMixer.SetChannelLayout(kUnitScope_Input, channel.Bus(), layout);
    return;
  }
  HvMixMap map(channels, mFormat.channelsPerFrame);
  for (UInt32 i = 0; i < std::min(map.rows, map.columns); ++i) map.At(i, i) = 1;
  SetMixMatrix(mMixer, channel.Bus(), map);
}

void SubmixGraph::DisconnectChannel(MixerChannel& channel) {
  if (!IsPlayer(channel)) return;
  if (channel.IsConnected()) channel.Disconnect();
  std::erase(mPlayers, &channel);
  if (!IsPlaying()) DisconnectFromMaster();
}

// The master

OSStatus SubmixGraph::ConnectToMaster() {
  DisconnectFromMaster();
  const HvStreamBasicDescription& master = mDevice.OutputFormat();
  if (master.channelsPerFrame == 0) return kQueueError_NoDevice;
  const HvAudioChannelLayout& surround = mDevice.OutputLayout();
  const bool isSurround = mKey.isMultichannel && surround.NumberChannels() != 0;
  const HvAudioChannelLayout layout =
      isSurround
          ? surround
          : HvAudioChannelLayout(master.channelsPerFrame > 1 ? kChannelLayoutTag_Stereo : kChannelLayoutTag_Mono);
  mFormat = mDevice.MixFormat(layout.NumberChannels(), mKey.sampleRate);

  if (mKey.sampleRate == master.sampleRate) {
    mConverter.Close();
  } else if (!mConverter.IsOpen()) {
    if (const OSStatus status = OpenConverter(mConverter)) return status;
  }
  if (const OSStatus status = mMixer.SetFormat(kUnitScope_Output, 0, mFormat)) return status;
  mMixer.SetChannelLayout(kUnitScope_Output, 0, layout);

  UInt32 frames = AQMEDevice::kMostFrames;
  if (mConverter.IsOpen()) {
    HvStreamBasicDescription converted = mFormat;
    converted.sampleRate = master.sampleRate;
    OSStatus status = mConverter.Connect(0, mMixer);
    if (status == kNoError) status = mConverter.SetFormat(kUnitScope_Output, 0, converted);
    if (status != kNoError) return status;
    if (const OSStatus error = mConverter.Initialize(frames)) return error;
    frames = SaturateTo<UInt32>(frames * mKey.sampleRate / master.sampleRate) + kSubmixSpareFrames;
  }
  if (const OSStatus status = mMixer.Initialize(frames)) return status;
  for (const auto& channel : mChannels) {
    if (!channel) continue;
    if (const OSStatus status = ChangeChannel(*channel, [&] { channel->Initialize(); })) {
      LogEngine(3, "SubmixGraph::ConnectToMaster: player %d is refused (%s)", static_cast<int>(channel->Bus()),
                HvX4CCString(status).get());
    }
  }

  XAUMixer& mixer = *mDevice.Master();
  UInt32 bus = 0;
  if (const OSStatus status = mixer.AllocateBus(bus)) return status;
  mMasterBus = bus;
  mixer.SetParameter(kMixerParameter_Gain, kUnitScope_Input, bus, 1);
  mixer.SetFormat(kUnitScope_Input, bus, Output().OutputFormat());
  ApplyMixMap();
  return mixer.Connect(bus, Output());
}

void SubmixGraph::ApplyMixMap() const {
  if (!mMasterBus) return;
  const MixMaps& maps = mDevice.Maps();
  const bool isSurround = mKey.isMultichannel && mDevice.OutputLayout().NumberChannels() != 0;
  SetMixMatrix(*mDevice.Master(), *mMasterBus,
               isSurround                     ? maps.multichannel
               : mFormat.channelsPerFrame > 1 ? maps.stereo
                                              : maps.mono);
}

void SubmixGraph::DisconnectFromMaster() {
  if (mMasterBus) {
    mDevice.EvaluateGraphForOptimizations();  // in case the graph plays without the master
    mDevice.Master()->Disconnect(*mMasterBus);
    mDevice.Master()->FreeBus(*mMasterBus);
    mMasterBus.reset();
  }
  if (mConverter.IsOpen()) {
    mConverter.Reset();
    mConverter.Uninitialize();
    mConverter.Disconnect(0);  // or else it keeps the format
  }
  mMixer.Uninitialize();
}

void SubmixGraph::Reset() {
  mMixer.Reset();
  mConverter.Reset();
  for (const auto& channel : mChannels) {
    if (channel) channel->Reset();
  }
}

void SubmixGraph::DebugPrint(FILE* file) const {
  std::fprintf(file, "SubmixGraph %p, %g Hz\n", static_cast<const void*>(this), mKey.sampleRate);
  for (const auto& channel : mChannels) {
    if (!channel) continue;
    channel->DebugPrint(file);
    if (mDevice.HasFastPath(*channel)) std::fprintf(file, "            ***** THIS CHANNEL ON FAST PATH ******\n");
  }
}
