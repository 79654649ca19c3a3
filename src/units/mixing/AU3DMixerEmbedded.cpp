#include "units/mixing/AU3DMixerEmbedded.h"

#include <algorithm>
#include <cmath>

#include "kernels/VectorKernels.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

extern constexpr BuiltInUnit k3DMixerUnit{kComponentType_MixerUnit, kUnitSubtype_3DMixer, "Quorvel: AU3DMixerEmbedded",
                                          APFactory<AUBaseLookup, AU3DMixerEmbedded>::Factory};

namespace {

constexpr UInt32 kReadWrite = kParameterFlags_ReadWrite;

constexpr AUParameterRow kSpatialMixerParameters[] = {
    {k3DMixerParameter_Azimuth, "azimuth", kParameterUnit_Degrees, -180, 180, 0, kReadWrite, 0, kUnitScope_Input},
    {k3DMixerParameter_Elevation, "elevation", kParameterUnit_Degrees, -90, 90, 0, kReadWrite, 0, kUnitScope_Input},
    {k3DMixerParameter_Distance, "distance", kParameterUnit_Meters, 0, 10000, 0, kReadWrite, 0, kUnitScope_Input},
    {k3DMixerParameter_Gain, "gain", kParameterUnit_Decibels, -120, 20, 0, kReadWrite, 0, kUnitScope_Input},
    {k3DMixerParameter_PlaybackRate, "playback rate", kParameterUnit_Rate, 0, 8, 1, kReadWrite, 0, kUnitScope_Input},
    {k3DMixerParameter_Enable, "enable", kParameterUnit_Boolean, 0, 1, 1, kReadWrite, 0, kUnitScope_Input},
    {k3DMixerParameter_MinimumGain, "min gain", kParameterUnit_LinearGain, 0, 10, 0, kReadWrite, 0, kUnitScope_Input},
    {k3DMixerParameter_MaximumGain, "max gain", kParameterUnit_LinearGain, 0, 10, 10, kReadWrite, 0, kUnitScope_Input},
    {k3DMixerParameter_ReverbBlend, "reverb blend", kParameterUnit_Percent, 0, 100, 30, kReadWrite, 0,
     kUnitScope_Input},
    {k3DMixerParameter_Occlusion, "occlusion attenuation", kParameterUnit_Decibels, -100, 0, 0, kReadWrite, 0,
     kUnitScope_Input},
    {k3DMixerParameter_Obstruction, "obstruction attenuation", kParameterUnit_Decibels, -100, 0, 0, kReadWrite, 0,
     kUnitScope_Input},

    {k3DMixerParameter_Gain, "gain", kParameterUnit_Decibels, -120, 20, 0, kReadWrite, 0, kUnitScope_Output},

    {k3DMixerParameter_ReverbGain, "reverb gain", kParameterUnit_Decibels, -120, 20, 0},
    {k3DMixerParameter_ReverbFilterFrequency, "reverb filter frequency", kParameterUnit_Hertz, 0, 20000, 2000},
    {k3DMixerParameter_ReverbFilterBandwidth, "reverb filter bandwidth", kParameterUnit_Octaves, 0, 10, 0.25f},
    {k3DMixerParameter_ReverbFilterGain, "reverb filter gain", kParameterUnit_Decibels, -100, 20, 0},
};

Float32 FactorOf(Float32 decibels) { return static_cast<Float32>(std::pow(10, 0.05 * decibels)); }

}  // namespace

AU3DMixerEmbedded::AU3DMixerEmbedded(AudioComponentInstance instance) : AUBase(instance, 32, 1) {
  using Self = AU3DMixerEmbedded;
  static constexpr AUPropertyRow kProperties[] = {
      AUProperty<&Self::GetReverbRoom, &Self::SetReverbRoom>(kUnitProperty_ReverbRoom, kGlobalScope, true),
      AUProperty<&Self::HasReverb, &Self::SetHasReverb>(kUnitProperty_HasReverb, kGlobalScope, true),
      AUProperty<&Self::GetRenderQuality, &Self::SetRenderQuality>(kUnitProperty_RenderQuality, kGlobalScope, true),
      AUProperty<&Self::GetPanningAlgorithm, &Self::SetPanningAlgorithm>(kUnitProperty_PanningAlgorithm, kInputScope),
      AUProperty<&Self::GetDistanceParameters, &Self::SetDistanceParameters>(kUnitProperty_DistanceParameters,
                                                                             kInputScope, true),
      AUProperty<&Self::GetDistanceModel, &Self::SetDistanceModel>(kUnitProperty_DistanceModel, kInputScope, true),
  };
  UseParameters(kSpatialMixerParameters);
  UseProperties(kProperties);
  Globals().TakeNoOtherParameters();
  SetMaxFramesPerSlice(4096);
}

std::unique_ptr<AUElement> AU3DMixerEmbedded::CreateElement(UInt32 scope, UInt32 element) {
  auto created = scope == kUnitScope_Input ? std::make_unique<AU3DMixerEmbeddedInputElement>(*this)
                                           : AUBase::CreateElement(scope, element);
  created->TakeNoOtherParameters();
  return created;
}

// Lifecycle

void AU3DMixerEmbedded::Initialize() {
  // Gains lose 60 dB of their way in 22 ms, counted in slices of 512 frames.
  const Float64 slices = OutputRate() / 512 * 0.022;
  mSmoothing = slices < 0.00001 ? 0 : static_cast<Float32>(std::exp(-6.907755278982137 / slices));
  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) MixerInput(bus).Initialize();
  mReverb.SetFilter(ReverbFilter(), OutputRate());
  if (mHasReverb) BuildRoom();
}

void AU3DMixerEmbedded::Reset(UInt32 scope, UInt32 element) {
  AUBase::Reset(scope, element);
  if (scope == kUnitScope_Input) return MixerInput(element).Reset();
  if (scope != kUnitScope_Global) return;
  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) MixerInput(bus).Reset();
  mReverb.Clear();
}

void AU3DMixerEmbedded::ReallocateBuffers() {
  AUBase::ReallocateBuffers();
  const UInt32 frames = GetMaxFramesPerSlice();
  mEchoes.resize(frames);
  for (UInt32 side : {0, 1}) {
    mMix[side].resize(frames);
    mPulled[side].resize(LinearConverterInt32::kHistory + frames);
    mConverted[side].resize(frames);
  }
}

// Formats and sources

/// Linear PCM of one frame a packet, little-endian integers without padding between samples.
bool AU3DMixerEmbedded::ValidFormat(UInt32 scope, UInt32, const HvStreamBasicDescription& format) {
  const UInt32 channels = format.channelsPerFrame, bits = format.bitsPerChannel;
  const bool isPlain = format.IsPCM() && !format.IsFloat() && !format.IsBigEndian() && format.framesPerPacket == 1 &&
                       format.bytesPerPacket == format.bytesPerFrame &&
                       format.bytesPerFrame == bits / 8 * format.ChannelsPerBuffer();
  if (!isPlain) return false;
  if (scope == kUnitScope_Input) return (channels == 1 || channels == 2) && (bits == 8 || bits == 16);
  return channels == 2 && bits == (format.IsInterleaved() ? 16 : 32);
}

std::span<const AUChannelInfo> AU3DMixerEmbedded::SupportedNumChannels() {
  static constexpr AUChannelInfo kChannels[] = {{1, 2}, {2, 2}};
  return kChannels;
}

void AU3DMixerEmbedded::ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                                           const HvStreamBasicDescription& format) {
  if (!(format.sampleRate > 0)) Throw(kParameterError);
  AUBase::ChangeStreamFormat(scope, element, previous, format);
  if (scope != kUnitScope_Input && IsInitialized()) Initialize();
}

void AU3DMixerEmbedded::SetConnection(const AudioUnitConnection& connection) {
  MixerInput(connection.destinationInput).BeginSource();
  AUBase::SetConnection(connection);
}

void AU3DMixerEmbedded::SetInputCallback(UInt32 property, UInt32 element, AURenderCallback procedure,
                                         void* clientData) {
  MixerInput(element).BeginSource();
  AUBase::SetInputCallback(property, element, procedure, clientData);
}

// Reverb

void AU3DMixerEmbedded::SetReverbRoom(UInt32 room) {
  mRoom = room;
  if (mHasReverb && IsInitialized()) BuildRoom();
}

void AU3DMixerEmbedded::SetHasReverb(UInt32 hasReverb) {
  if (hasReverb != 0 && !mHasReverb && IsInitialized()) BuildRoom();
  mHasReverb = hasReverb != 0;
}

/// Leaves the room without echoes. One that is not known changes nothing else.
void AU3DMixerEmbedded::BuildRoom() {
  FeedbackDelayNetwork<SInt32> room;
  const bool isKnown = mRoom < MixerReverb::kRooms;
  if (isKnown) room = MixerReverb::MakeRoom(mRoom, OutputRate());
  const RenderGate::Pause pause(Gate());
  if (isKnown) std::swap(mReverb.room, room);
  mReverb.Clear();
}

MixerReverb::Filter AU3DMixerEmbedded::ReverbFilter() {
  // Beyond these ends the filter would not come back from its way to infinity.
  const auto get = [&](UInt32 id, Float32 lowest, Float32 highest) {
    return std::clamp(Globals().GetParameter(id), lowest, highest);
  };
  return {.frequency = get(k3DMixerParameter_ReverbFilterFrequency, 0, 1e6f),
          .bandwidth = get(k3DMixerParameter_ReverbFilterBandwidth, 0.001f, 100),
          .gain = get(k3DMixerParameter_ReverbFilterGain, -200, 200)};
}

// Parameters

/// Does nothing for an input that there is not.
void AU3DMixerEmbedded::SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) {
  if (scope == kUnitScope_Input && element >= Inputs().GetNumberOfElements()) return;
  const bool isRate = scope == kUnitScope_Input && id == k3DMixerParameter_PlaybackRate;
  AUBase::SetParameter(id, scope, element, isRate ? std::min(value, kHighestPlaybackRate) : value, bufferOffset);
}

AudioUnitParameterInfo AU3DMixerEmbedded::GetParameterInfo(UInt32 scope, UInt32 id) {
  if (scope != kUnitScope_Input && scope != kUnitScope_Output) return {.flags = kParameterFlags_ReadWrite};
  if (id == k3DMixerParameter_PlaybackRate) Throw(kUnitError_InvalidParameter);
  return AUBase::GetParameterInfo(kUnitScope_Input, id);
}

// Rendering

OSStatus AU3DMixerEmbedded::Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) {
  const UInt32 flags = ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
  AUOutputElement& output = Output(0);
  const AudioBufferList& data = output.GetBufferList();
  const bool is16Bit = output.GetStreamFormat().bitsPerChannel == 16;
  SpatialMix mix{.sampleRate = OutputRate(),
                 .maximumFrames = GetMaxFramesPerSlice(),
                 .gain = FactorOf(output.GetParameter(k3DMixerParameter_Gain)),
                 .smoothing = mSmoothing,
                 .output = {},
                 .echoes = mHasReverb ? mEchoes.data() : nullptr,
                 .pulled = {},
                 .converted = {}};
  for (UInt32 side : {0, 1}) {
    mix.output[side] = is16Bit ? mMix[side].data() : static_cast<SInt32*>(data.buffers[side].data);
    mix.pulled[side] = mPulled[side].data() + LinearConverterInt32::kHistory;
    mix.converted[side] = mConverted[side].data();
    std::fill_n(mix.output[side], frames, 0);
  }
  if (mix.echoes) std::fill_n(mix.echoes, frames, 0);

  for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) {
    MixerInput(bus).Render(bus, flags, timeStamp, frames, mix);
  }
  if (mix.echoes) {
    mReverb.room.SetGain(FactorOf(Globals().GetParameter(k3DMixerParameter_ReverbGain)));
    mReverb.Process(frames, mix.echoes, ReverbFilter(), mix.sampleRate, mix.output[0], mix.output[1]);
  }
  if (is16Bit) VectorKernels::Get().splitInt824ToInt16(mix.output[0], mix.output[1], data.buffers[0].data, frames);
  return kNoError;
}
