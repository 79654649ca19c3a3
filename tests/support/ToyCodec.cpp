#include "support/ToyCodec.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include "Quillon/QLString.h"
#include "units/framework/AudioComponentPluginMgr.h"

namespace {

constexpr UInt32 kAbandon = SONORIX_4CC("abtd");
constexpr UInt32 kHardwareName = SONORIX_4CC("hwrz");

template <class Value>
std::vector<UInt8> AsBytes(const std::vector<Value>& values) {
  std::vector<UInt8> bytes(values.size() * sizeof(Value));
  if (!bytes.empty()) std::memcpy(bytes.data(), values.data(), bytes.size());
  return bytes;
}

HvStreamBasicDescription Samples(Float64 rate, UInt32 channels) {
  return {rate, HvStreamBasicDescription::kInt16, channels, true};
}

std::vector<UInt8> MakePacket(const UInt8* samples, UInt32 bytes, UInt32 number) {
  std::vector<UInt8> packet(1 + number % 3);
  packet[0] = static_cast<UInt8>(number % 3);
  packet.insert(packet.end(), samples, samples + bytes);
  return packet;
}

}  // namespace

void ToyCodec::Prepare() {
  sWishes = {};
  RegisterAs(kFormatID, SONORIX_4CC("test"));
}

void ToyCodec::RegisterAs(OSType formatID, OSType manufacturer) {
  for (const OSType type : {kComponentType_Decoder, kComponentType_Encoder}) {
    AudioComponentPluginMgr::Instance().Register({type, formatID, manufacturer, 0, 0}, nullptr, 1, Open);
  }
}

HvStreamBasicDescription ToyCodec::Format(Float64 rate, UInt32 channels) {
  return {rate, kFormatID, 0, kPacketFrames, 0, channels, 0, 0};
}

std::vector<std::vector<UInt8>> ToyCodec::Pack(const std::vector<UInt8>& samples, UInt32 channels) {
  const UInt32 packetBytes = kPacketFrames * 2 * channels;
  std::vector<std::vector<UInt8>> packets;
  for (size_t at = 0; at + packetBytes <= samples.size(); at += packetBytes) {
    packets.push_back(MakePacket(&samples[at], packetBytes, static_cast<UInt32>(packets.size())));
  }
  return packets;
}

AudioComponentPlugInInterface* ToyCodec::Open(const AudioComponentDescription* description) {
  ++sInstances;
  auto* codec = new ToyCodec;
  static_cast<Self&>(*codec) = {[](Self*, AudioComponentInstance) { return OSStatus{0}; },
                                [](Self* self) {
                                  delete static_cast<ToyCodec*>(self);
                                  return OSStatus{0};
                                },
                                Find, nullptr};
  codec->mIsDecoder = description->type == kComponentType_Decoder;
  codec->mFormatID = description->subtype;
  codec->mIsHardware = description->manufacturer == kComponentManufacturer_Hardware;
  return codec;
}

AudioComponentMethod ToyCodec::Find(SInt16 selector) {
  const auto method = [](auto* function) { return reinterpret_cast<AudioComponentMethod>(function); };
  switch (selector) {
    case kCodecSelector_GetPropertyInfo:
      return method(GetInfo);
    case kCodecSelector_GetProperty:
      return method(Get);
    case kCodecSelector_SetProperty:
      return method(Set);
    case kCodecSelector_Initialize:
      return method(Initialize);
    case kCodecSelector_Uninitialize:
      return method(Uninitialize);
    case kCodecSelector_AppendInputData:
      return method(Append);
    case kCodecSelector_ProduceOutputPackets:
      return method(Produce);
    case kCodecSelector_Reset:
      return method(Reset);
    case kCodecSelector_AcquireHardware:
      return method(AcquireHardware);
    case kCodecSelector_ReleaseHardware:
      return method(ReleaseHardware);
    default:
      return nullptr;
  }
}

UInt32 ToyCodec::Buffered() const {
  if (!mIsDecoder) return static_cast<UInt32>(mSamples.size());
  return std::accumulate(mPackets.begin(), mPackets.end(), 0u,
                         [](UInt32 sum, const Packet& packet) { return sum + static_cast<UInt32>(packet.size()); });
}

void ToyCodec::Restart() {
  mPackets.clear();
  mSamples.assign(kLeadingFrames * FrameBytes(), 0);
  mEncoded = 0;
  mEnded = mIsAbandoned = false;
}

std::vector<UInt8> ToyCodec::Answer(UInt32 propertyID) const {
  const auto number = [](UInt32 value) { return AsBytes(std::vector{value}); };
  const auto format = [&](bool isCoded) {
    HvStreamBasicDescription coded = Format(mRate, mChannels);
    coded.formatID = mFormatID;
    return AsBytes(std::vector<AudioStreamBasicDescription>{isCoded ? coded : Samples(mRate, mChannels)});
  };
  switch (propertyID) {
    case kCodecProperty_IsInitialized:
      return number(mIsInitialized);
    case kCodecProperty_CurrentInputFormat:
      return format(mIsDecoder);
    case kCodecProperty_CurrentOutputFormat:
      return format(!mIsDecoder);
    case kCodecProperty_InputFormats:
    case kCodecProperty_OutputFormats:
      return AsBytes(std::vector<AudioStreamBasicDescription>{Samples(0, 0)});
    case kCodecProperty_OutputFormatsForInput:
      if (!sWishes.listsOutputs) return {};
      return AsBytes(std::vector<AudioStreamBasicDescription>{Samples(mRate, 2)});
    case kCodecProperty_InputBufferSize:
      return number(sWishes.inputBufferSize);
    case kCodecProperty_UsedInputBufferSize:
      return number(std::min(Buffered(), sWishes.inputBufferSize));
    case kCodecProperty_PacketFrames:
      return number(kPacketFrames);
    case kCodecProperty_MaximumPacketSize:
      return number(3 + kPacketFrames * FrameBytes());
    case kCodecProperty_MinimumOutputPackets:
      return number(2);
    case kCodecProperty_VariablePacketSizes:
    case kAbandon:
      return number(1);
    case kCodecProperty_PrimeInfo:
      return AsBytes(std::vector<UInt32>{mIsDecoder ? 0 : kLeadingFrames, 0});
    case kCodecProperty_AvailableOutputRates:
      return AsBytes(sWishes.outputRates);
    case kCodecProperty_AvailableChannelCounts:
      return AsBytes(sWishes.channelCounts);
    case kCodecProperty_InputChannelLayout:
    case kCodecProperty_OutputChannelLayout:
      return sWishes.layoutTag != 0 ? AsBytes(std::vector<UInt32>{sWishes.layoutTag, 0, 0}) : std::vector<UInt8>{};
    case kHardwareName: {
      static const QLStringRef name = QLStringCreateWithUTF8("toy hardware");
      return mIsHardware ? AsBytes(std::vector{QLRetain(name)}) : std::vector<UInt8>{};
    }
    default:
      return {};
  }
}

OSStatus ToyCodec::GetInfo(Self* self, UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  const auto answer = static_cast<ToyCodec*>(self)->Answer(propertyID);
  if (outSize) *outSize = static_cast<UInt32>(answer.size());
  if (outWritable) *outWritable = propertyID == kCodecProperty_PrimeInfo;
  return answer.empty() ? kCodecError_UnknownProperty : 0;
}

OSStatus ToyCodec::Get(Self* self, UInt32 propertyID, UInt32* ioSize, void* outValue) {
  if (sIsBusy) {
    ++sRefusals;
    return SONORIX_4CC("hwiu");
  }
  const auto answer = static_cast<ToyCodec*>(self)->Answer(propertyID);
  if (answer.empty() || answer.size() > *ioSize) return kCodecError_UnknownProperty;
  std::memcpy(outValue, answer.data(), *ioSize = static_cast<UInt32>(answer.size()));
  return 0;
}

OSStatus ToyCodec::Set(Self* self, UInt32 propertyID, UInt32, const void*) {
  if (propertyID == kAbandon) {
    static_cast<ToyCodec*>(self)->mIsAbandoned = true;
    return 0;
  }
  const bool isKnown = propertyID == kCodecProperty_PrimeInfo ||
                       (propertyID == kCodecProperty_CurrentOutputFormat && sWishes.listsOutputs);
  return isKnown ? 0 : kCodecError_UnknownProperty;
}

OSStatus ToyCodec::Initialize(Self* self, const AudioStreamBasicDescription* input,
                              const AudioStreamBasicDescription* output, const void* cookie, UInt32 cookieSize) {
  auto& codec = *static_cast<ToyCodec*>(self);
  if (input && output) {
    const HvStreamBasicDescription samples = codec.mIsDecoder ? *output : *input;
    if (!samples.IsEqual(Samples(samples.sampleRate, samples.channelsPerFrame), false)) return kCodecError_Refused;
    codec.mRate = samples.sampleRate;
    codec.mChannels = samples.channelsPerFrame;
  }
  if (cookieSize != 0) codec.mChannels = *static_cast<const UInt8*>(cookie);
  codec.mIsInitialized = true;
  codec.Restart();
  return 0;
}

OSStatus ToyCodec::Uninitialize(Self* self) {
  static_cast<ToyCodec*>(self)->mIsInitialized = false;
  return 0;
}

OSStatus ToyCodec::Reset(Self* self) {
  static_cast<ToyCodec*>(self)->Restart();
  return 0;
}

OSStatus ToyCodec::AcquireHardware(Self* self) {
  auto& codec = *static_cast<ToyCodec*>(self);
  if (!codec.mIsHardware) return kGenericError_Unimplemented;
  if (!std::exchange(codec.mHasHardware, true)) ++sAcquired;
  return 0;
}

OSStatus ToyCodec::ReleaseHardware(Self* self) {
  auto& codec = *static_cast<ToyCodec*>(self);
  if (!codec.mIsHardware) return kGenericError_Unimplemented;
  if (std::exchange(codec.mHasHardware, false)) --sAcquired;
  return 0;
}

OSStatus ToyCodec::Append(Self* self, const void* data, UInt32* ioSize, UInt32* ioPackets,
                          const AudioStreamPacketDescription* descriptions) {
  auto& codec = *static_cast<ToyCodec*>(self);
  const auto* bytes = static_cast<const UInt8*>(data);
  const UInt32 offered = *ioPackets;
  *ioPackets = *ioSize = 0;
  if (offered == 0) codec.mEnded = true;
  for (; *ioPackets < offered && !sWishes.takesNothing; ++*ioPackets) {
    const UInt32 size = codec.mIsDecoder ? descriptions[*ioPackets].dataByteSize : codec.FrameBytes();
    if (codec.Buffered() + size > sWishes.inputBufferSize) break;
    if (codec.mIsDecoder) {
      const UInt8* packet = bytes + descriptions[*ioPackets].startOffset;
      codec.mPackets.emplace_back(packet, packet + size);
    } else {
      codec.mSamples.insert(codec.mSamples.end(), bytes + *ioSize, bytes + *ioSize + size);
    }
    *ioSize += size;
  }
  return 0;
}

OSStatus ToyCodec::Produce(Self* self, void* data, UInt32* ioSize, UInt32* ioPackets,
                           AudioStreamPacketDescription* outDescriptions, UInt32* outStatus) {
  if (sWishes.failure != 0) return sWishes.failure;
  auto& codec = *static_cast<ToyCodec*>(self);
  sIsWorking = sWishes.worksForLong;
  for (int i = 0; i < 10'000 && sIsWorking && !codec.mIsAbandoned; ++i) usleep(1000);
  if (codec.mIsHardware && !codec.mHasHardware) return SONORIX_4CC("hwiu");
  auto* out = static_cast<UInt8*>(data);
  const UInt32 room = *ioSize;
  const UInt32 wanted = *ioPackets;
  const UInt32 packetBytes = kPacketFrames * codec.FrameBytes();
  *ioSize = *ioPackets = 0;
  *outStatus = kCodecProduced_Success;
  if (!codec.mIsDecoder && codec.mEnded && !codec.mSamples.empty()) {
    codec.mSamples.resize((codec.mSamples.size() + packetBytes - 1) / packetBytes * packetBytes);
  }
  const auto packetsLeft = [&] {
    const size_t whole = codec.mIsDecoder ? codec.mPackets.size() : codec.mSamples.size() / packetBytes;
    return codec.mEnded ? whole : whole - std::min<size_t>(whole, 1);
  };
  for (; packetsLeft() != 0 && *ioPackets < wanted; ++*ioPackets) {
    std::vector<UInt8> written;
    if (codec.mIsDecoder) {
      if (codec.mPackets.front()[0] == kDamaged && *ioPackets != 0) break;  // the next call tells of it
      const Packet packet = codec.mPackets.front();
      codec.mPackets.pop_front();
      if (packet[0] == kDamaged) {
        *outStatus = kCodecProduced_Failure;
        return 0;
      }
      written.assign(packet.begin() + packet[0] + 1, packet.end());
    } else {
      written = MakePacket(codec.mSamples.data(), packetBytes, codec.mEncoded++);
      codec.mSamples.erase(codec.mSamples.begin(), codec.mSamples.begin() + packetBytes);
    }
    if (written.size() > room - *ioSize) std::abort();  // room for all packets is the caller's promise
    std::copy(written.begin(), written.end(), out + *ioSize);
    if (outDescriptions) outDescriptions[*ioPackets] = {*ioSize, 0, static_cast<UInt32>(written.size())};
    *ioSize += static_cast<UInt32>(written.size());
  }
  if (*ioPackets == 0) *outStatus = kCodecProduced_NeedsInput;
  if (packetsLeft() != 0) *outStatus = kCodecProduced_MorePending;
  return 0;
}
