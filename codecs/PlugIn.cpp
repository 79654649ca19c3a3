// The component side of the codecs: their registration, and the calls as the framework makes them.

#include <Quillon/Quillon.h>

#include <algorithm>

#include "AC3Packer.h"
#include "Codec.h"
#include "Sonorix/AudioComponent.h"
#include "utility/Status.h"

namespace {

using Interface = AudioComponentPlugInInterface;

template <class Body>
OSStatus Call(Interface* self, Body&& body) {
  return CatchStatus(kMemoryFullError, kCodecError_Unspecified, [&] { return body(*static_cast<Codec*>(self)); });
}

/// The same for what only a codec that is initialised can do.
template <class Body>
OSStatus CallRunning(Interface* self, Body&& body) {
  return Call(self, [&](Codec& codec) -> OSStatus {
    if (!codec.IsInitialized()) return kCodecError_Refused;
    body(codec);
    return kNoError;
  });
}

OSStatus Open(Interface*, AudioComponentInstance) { return kNoError; }

OSStatus Close(Interface* self) {
  delete static_cast<Codec*>(self);
  return kNoError;
}

/// The same for one of its properties.
template <class Body>
OSStatus CallProperty(Interface* self, UInt32 propertyID, Body&& body) {
  return Call(self, [&](Codec& codec) -> OSStatus {
    const Codec::PropertyRow* property = codec.FindProperty(propertyID);
    if (!property) return kCodecError_UnknownProperty;
    body(codec, *property);
    return kNoError;
  });
}

OSStatus GetPropertyInfo(Interface* self, UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  return CallProperty(self, propertyID, [&](Codec& codec, const Codec::PropertyRow& property) {
    const PropertyInfo info = property.Info(codec);
    if (outSize) *outSize = info.size;
    if (outWritable) *outWritable = info.writable;
  });
}

OSStatus GetProperty(Interface* self, UInt32 propertyID, UInt32* ioSize, void* ioValue) {
  if (!ioSize || !ioValue) return kParameterError;
  return CallProperty(self, propertyID,
                      [&](Codec& codec, const Codec::PropertyRow& property) { property.Get(codec, *ioSize, ioValue); });
}

OSStatus SetProperty(Interface* self, UInt32 propertyID, UInt32 size, const void* value) {
  if (!value) return kParameterError;
  return CallProperty(self, propertyID, [&](Codec& codec, const Codec::PropertyRow& property) {
    if (size == 0) Throw(kCodecError_Refused);
    property.Set(codec, {static_cast<const UInt8*>(value), size});
  });
}

OSStatus Initialize(Interface* self, const AudioStreamBasicDescription* input,
                    const AudioStreamBasicDescription* output, const void* cookie, UInt32 cookieSize) {
  return Call(self, [&](Codec& codec) {
    codec.Initialize(input, output, {static_cast<const UInt8*>(cookie), cookie ? cookieSize : 0});
    return kNoError;
  });
}

OSStatus Uninitialize(Interface* self) {
  return Call(self, [](Codec& codec) {
    codec.Uninitialize();
    return kNoError;
  });
}

OSStatus Reset(Interface* self) {
  return Call(self, [](Codec& codec) {
    codec.Reset();
    return kNoError;
  });
}

OSStatus AppendInputBufferList(Interface* self, const AudioBufferList* data, UInt32* ioPackets,
                               const AudioStreamPacketDescription* descriptions, UInt32* ioBytes) {
  if (!data || !ioPackets || !ioBytes) return kParameterError;
  return CallRunning(self, [&](Codec& codec) { codec.AppendInput(*data, *ioBytes, *ioPackets, descriptions); });
}

OSStatus AppendInputData(Interface* self, const void* data, UInt32* ioBytes, UInt32* ioPackets,
                         const AudioStreamPacketDescription* descriptions) {
  if (!ioBytes) return kParameterError;
  const AudioBufferList list{1, {{0, *ioBytes, const_cast<void*>(data)}}};
  return AppendInputBufferList(self, &list, ioPackets, descriptions, ioBytes);
}

OSStatus ProduceOutputBufferList(Interface* self, AudioBufferList* ioData, UInt32* ioPackets,
                                 AudioStreamPacketDescription* outDescriptions, UInt32* outStatus) {
  if (!ioData || !ioPackets || !outStatus) return kParameterError;
  *outStatus = kCodecProduced_Failure;
  return CallRunning(self,
                     [&](Codec& codec) { *outStatus = codec.ProduceOutput(*ioData, *ioPackets, outDescriptions); });
}

OSStatus ProduceOutputPackets(Interface* self, void* outData, UInt32* ioBytes, UInt32* ioPackets,
                              AudioStreamPacketDescription* outDescriptions, UInt32* outStatus) {
  if (!outData || !ioBytes) return kParameterError;
  AudioBufferList list{1, {{0, *ioBytes, outData}}};
  const OSStatus status = ProduceOutputBufferList(self, &list, ioPackets, outDescriptions, outStatus);
  *ioBytes = list.buffers[0].dataByteSize;
  return status;
}

template <class Function>
AudioComponentMethod Method(Function* function) {
  return reinterpret_cast<AudioComponentMethod>(function);
}

AudioComponentMethod Lookup(SInt16 selector) {
  switch (selector) {
    case kCodecSelector_GetPropertyInfo:
      return Method(GetPropertyInfo);
    case kCodecSelector_GetProperty:
      return Method(GetProperty);
    case kCodecSelector_SetProperty:
      return Method(SetProperty);
    case kCodecSelector_Initialize:
      return Method(Initialize);
    case kCodecSelector_Uninitialize:
      return Method(Uninitialize);
    case kCodecSelector_AppendInputData:
      return Method(AppendInputData);
    case kCodecSelector_ProduceOutputPackets:
      return Method(ProduceOutputPackets);
    case kCodecSelector_Reset:
      return Method(Reset);
    case kCodecSelector_AppendInputBufferList:
      return Method(AppendInputBufferList);
    case kCodecSelector_ProduceOutputBufferList:
      return Method(ProduceOutputBufferList);
    default:
      return nullptr;
  }
}

Interface* NewCodec(const AudioComponentDescription* description) {
  const auto row = std::ranges::find(CodecTable(), description->subtype, &CodecRow::formatID);
  std::unique_ptr<Codec> codec = Codec::Create(*row, description->type);
  if (!codec) return nullptr;
  static_cast<Interface&>(*codec) = {Open, Close, Lookup, nullptr};
  return codec.release();
}

void Register(const CodecRow& row, OSType type) {
  constexpr UInt32 kVersion = 0x10000;
  const AudioComponentDescription description{type, row.formatID, kComponentManufacturer_Quorvel, 0, 0};
  const QLStringRef name = QLStringCreateWithUTF8(row.name);
  AudioComponentRegister(&description, name, kVersion, NewCodec);
  QLRelease(name);
}

}  // namespace

extern "C" SONORIX_EXPORT void RegisterExternalAudioCodecs(void*) {
  for (const CodecRow& row : CodecTable()) {
    if (avcodec_find_decoder(row.codecID)) Register(row, kComponentType_Decoder);
    if (row.maximumEncodedChannels != 0 && avcodec_find_encoder(row.codecID)) Register(row, kComponentType_Encoder);
  }
  RegisterAC3Packer();
}
