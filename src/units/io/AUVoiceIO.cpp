#include "units/io/AUVoiceIO.h"

#include <algorithm>
#include <cstring>

#include "Quillon/QLData.h"
#include "Sonorix/AudioSession.h"
#include "platform/Saturate.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

using namespace RemoteIO;

namespace {

constexpr UInt32 kFirstEncoderProperty = 0x10000;
constexpr UInt32 kVoiceProperty_FarEndVersion = 0x8006;

}  // namespace

extern constexpr BuiltInUnit kVoiceIOUnit{kComponentType_OutputUnit,
                                          kUnitSubtype_VoiceIO,
                                          "Quorvel: AUVoiceIO",
                                          APFactory<AUComplexOutputLookup, AUVoiceIO>::Factory,
                                          0,
                                          0x10100};

const AUPropertyRow AUVoiceIO::kProperties[] = {
    AUProperty<&AUVoiceIO::GetSetting<kVoiceParameter_Bypass>, &AUVoiceIO::SetSetting<kVoiceParameter_Bypass>>(
        kUnitProperty_VoiceBypass, kAllScopes, true),
    AUProperty<&AUVoiceIO::GetGainControl, &AUVoiceIO::SetSetting<kVoiceParameter_GainControl>>(
        kUnitProperty_VoiceGainControl, kAllScopes, true),
    AUProperty<&AUVoiceIO::GetSetting<kVoiceParameter_DuckOthers>, &AUVoiceIO::SetSetting<kVoiceParameter_DuckOthers>>(
        kUnitProperty_VoiceDucksOthers, kAllScopes, true),
    AUProperty<&AUVoiceIO::GetSetting<kVoiceParameter_Quality>, &AUVoiceIO::SetSetting<kVoiceParameter_Quality>>(
        kUnitProperty_VoiceQuality, kAllScopes, true),
    AUProperty<&AUVoiceIO::GetSetting<kVoiceParameter_MuteOutput>, &AUVoiceIO::SetSetting<kVoiceParameter_MuteOutput>>(
        kUnitProperty_VoiceMuteOutput, kAllScopes, true),
    AUProperty<&AUVoiceIO::GetSetting<kVoiceParameter_Metadata>, &AUVoiceIO::SetMetadata>(kUnitProperty_VoiceMetadata,
                                                                                          kAllScopes),
    AUProperty<&AUVoiceIO::GetSetting<kVoiceParameter_Processing>, &AUVoiceIO::SetSetting<kVoiceParameter_Processing>>(
        kUnitProperty_VoiceProcessing, kAllScopes, true),
    AUProperty<&AUVoiceIO::GetFarEndVersion, &AUVoiceIO::SetFarEndVersion>(kUnitProperty_VoiceFarEndVersion, kAllScopes,
                                                                           true),
    AUProperty<&AUVoiceIO::GetMaximumPackets>(kUnitProperty_VoiceMaximumPackets, kAllScopes),
    AUProperty<&AUVoiceIO::GetMaximumPacketSize>(kUnitProperty_VoiceMaximumPacketSize, kAllScopes),
    AUProperty<&AUVoiceIO::GetMetadataSize>(kUnitProperty_VoiceMetadataSize, kAllScopes),
};

AUVoiceIO::AUVoiceIO(AudioComponentInstance instance) : AURemoteIO(instance, true) { UseProperties(kProperties); }

void AUVoiceIO::Initialize() {
  constexpr UInt32 kSessionProperty_Mode = FourCC("dfcm"), kVoiceChat = FourCC("vcct");
  AURemoteIO::Initialize();
  AudioSessionSetProperty(kSessionProperty_Mode, sizeof kVoiceChat, &kVoiceChat);
}

// Settings

AUVoiceIO::Setting& AUVoiceIO::Find(VoiceParameter parameter) {
  return *std::ranges::find(mSettings, UInt32{parameter}, &Setting::parameter);
}

void AUVoiceIO::SendSetting(const Setting& setting) {
  Send<SetVoiceParameter>("SetProperty",
                          {.parameter = setting.parameter, .value = static_cast<Float32>(setting.value.load())});
}

void AUVoiceIO::Connected() {
  AURemoteIO::Connected();
  for (const Setting& setting : mSettings) {
    if (setting.isSet) SendSetting(setting);
  }
}

UInt32 AUVoiceIO::GetGainControl() {
  GetVoiceParameter::Out answer{};
  ThrowIfError(Send<GetVoiceParameter>("GetProperty", {.parameter = kVoiceParameter_GainControl}, answer));
  return SaturateTo<UInt32>(answer.value);
}

void AUVoiceIO::SetMetadata(UInt32 wantsMetadata) {
  if (IsInitialized()) Throw(kUnitError_Initialized);
  SetSetting<kVoiceParameter_Metadata>(wantsMetadata);
}

AUVoiceIO::FarEndVersion AUVoiceIO::GetFarEndVersion() {
  FarEndVersion version{};
  FetchValue<GetVoiceProperty>(kVoiceProperty_FarEndVersion, &version, sizeof version);
  return version;
}

void AUVoiceIO::SetFarEndVersion(FarEndVersion version) {
  SendValue<SetVoiceProperty>(kVoiceProperty_FarEndVersion, version.bytes);
}

const AQIOCompressedInputParams& AUVoiceIO::Limits() {
  if (!InputBuffer().IsThere()) Throw(kUnitError_Uninitialized);
  return InputBuffer().Limits();
}

// The encoder

template <class Message>
void AUVoiceIO::FetchValue(UInt32 id, void* outValue, UInt32 room) {
  const Marshaller& marshaller = MarshallerOf(id);
  typename Message::Out answer{};
  MessageMemory data;
  ThrowIfError(Send<Message>("GetProperty", {.property = id}, answer, data));
  MarshalledValue value;
  const bool isSound = marshaller.Deserialize(data.Bytes(), value) == kMarshal_OK;
  if (!isSound || value.Bytes().size() > room) Throw(kUnitError_InvalidPropertyValue);
  value.CopyTo(outValue, room);
}

template <class Message>
void AUVoiceIO::SendValue(UInt32 id, ByteSpan value) {
  QLRef data;
  if (MarshallerOf(id).Serialize(value, data) != kMarshal_OK) Throw(kUnitError_InvalidPropertyValue);
  ThrowIfError(Send<Message>("SetProperty", {.property = id}, ByteSpan(QLDataGetBytePtr(data), QLDataGetLength(data))));
}

AUBase::PropertyInfo AUVoiceIO::GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) {
  if (id < kFirstEncoderProperty) return AURemoteIO::GetPropertyInfo(id, scope, element);
  GetCodecPropertyInfo::Out answer{};
  ThrowIfError(Send<GetCodecPropertyInfo>("GetPropertyInfo", {.property = id}, answer));
  mEncoderPropertySize = answer.size;
  return {answer.size, answer.isWritable != 0};
}

void AUVoiceIO::GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue) {
  RefuseInCycle();
  if (id < kFirstEncoderProperty) return AURemoteIO::GetProperty(id, scope, element, outValue);
  FetchValue<GetCodecProperty>(id, outValue, mEncoderPropertySize);
}

void AUVoiceIO::SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) {
  RefuseInCycle();
  if (id < kFirstEncoderProperty) return AURemoteIO::SetProperty(id, scope, element, value, size);
  SendValue<SetCodecProperty>(id, {static_cast<const UInt8*>(value), size});
}

void AUVoiceIO::SetParameter(UInt32 id, UInt32, UInt32, Float32 value, UInt32) {
  ThrowIfError(Send<SetCodecParameter>("SetParameter", {.parameter = id, .value = SaturateTo<UInt32>(value)}));
}

// Input

bool AUVoiceIO::ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) {
  const bool isUplink = scope == kUnitScope_Output && element == kInputBus;
  return isUplink || AURemoteIO::ValidFormat(scope, element, format);
}

AQIOCompressedInputParams AUVoiceIO::InputLimits(const IOFormats& formats) const { return formats.compressedInput; }

OSStatus AUVoiceIO::ComplexRender(UInt32&, const AudioTimeStamp&, UInt32 bus, UInt32 packets, UInt32* outPackets,
                                  AudioStreamPacketDescription* outPacketDescriptions, AudioBufferList& ioData,
                                  void* outMetadata, UInt32* outMetadataSize) {
  if (bus != kInputBus) return kUnitError_InvalidElement;
  SharedAudioBuffer& buffer = InputBuffer();
  if (!buffer.IsThere()) return InputSequence() == 0 ? OSStatus{kNoError} : kUnitError_CannotDoInCurrentContext;
  const AQIOCompressedInputParams& limits = buffer.Limits();
  const bool wantsCompressed = Output(kInputBus).GetStreamFormat().bytesPerFrame == 0;
  if (wantsCompressed != buffer.IsCompressed()) return kParameterError;

  const AudioBufferList& input = buffer.GetBufferList(packets);
  UInt32 size = input.buffers[0].dataByteSize;
  UInt32 sequence = InputSequence();
  if (wantsCompressed) {
    // The server may have begun the next cycle: what is read here is read once.
    const SharedAudioBuffer::CompressedCycle cycle = buffer.Cycle();
    if (cycle.packets != packets || packets > limits.packets || cycle.dataSize > size) return kParameterError;
    size = cycle.dataSize;
    sequence = cycle.sequence;
  } else if (packets > SharedAudioBuffer::kMostFrames) {
    return kParameterError;
  }
  if (ioData.numberBuffers != input.numberBuffers) return kParameterError;

  if (wantsCompressed) {
    if (outPackets) *outPackets = packets;
    if (outPacketDescriptions) std::copy_n(buffer.PacketDescriptions(), packets, outPacketDescriptions);
  }
  for (UInt32 i = 0; i < input.numberBuffers; ++i) {
    AudioBuffer& to = ioData.buffers[i];
    if (to.data && to.dataByteSize >= size) {
      std::memcpy(to.data, input.buffers[i].data, size);
    } else {
      to.data = input.buffers[i].data;
    }
    to.dataByteSize = size;
  }
  if (outMetadata && outMetadataSize) {
    *outMetadataSize = buffer.MetadataSize() ? std::min(*buffer.MetadataSize(), limits.metadataSize) : 0;
    if (*outMetadataSize > 0) std::memcpy(outMetadata, buffer.Metadata(), *outMetadataSize);
  }
  return sequence == InputSequence() ? OSStatus{kNoError} : kUnitError_CannotDoInCurrentContext;
}
