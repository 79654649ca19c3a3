#include "AudioConverter/remote/RemoteAudioConverter.h"

#include <algorithm>

#include "AudioConverter/ConverterRegistry.h"
#include "AudioConverter/remote/RemoteConverterCreationCheck.h"
#include "Quillon/Quillon.h"
#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioSession.h"
#include "platform/threads/PerProcess.h"
#include "utility/HvFormatter.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"
#include "utility/ipc/Marshaller.h"
#include "utility/ipc/XRemoteMachServer.h"

namespace {

using namespace AudioConverterCallbacks;

constexpr OSStatus kTooManyPackets = StatusCC("pkc?");

class RemoteAudioConverterServer final : public XRemoteMachServer {
 public:
  RemoteAudioConverterServer() : XRemoteMachServer(kAudioConverterServerName, "remote AudioConverters") {
    GetMediaServerRPCTimeout();
  }

 private:
  SInt32 Introduce(const MessageTarget& server) override {
    AudioConverterIPC::GetServerPID::Out out{};
    SendRequest<AudioConverterIPC::GetServerPID>(server, {}, out);
    return out.processID;
  }
  void ServerPortDied(SInt32) override {}  // each converter hears of it itself
};

/// The proxy that the server's request is for.
class CallbackReceiver {
 public:
  template <class Fields>
  CallbackReceiver(const MessageSender&, const Fields& fields)
      : mConverter(dynamic_cast<RemoteAudioConverter*>(OpaqueObject::FromOpaqueRef(fields.cookie))) {
    if (!mConverter) Throw(kParameterError);
  }
  RemoteAudioConverter* operator->() const { return mConverter; }

 private:
  RemoteAudioConverter* const mConverter;
};

OSStatus HandleProvideInput(CallbackReceiver converter, const ProvideInput::In& in, ProvideInput::Out& out,
                            MessageMemory& outData) {
  out.packets = in.packets;
  out.status = CatchStatus(kMemoryFullError, kMemoryFullError,
                           [&] { return converter->ProvideInput(in.block, out.packets, outData); });
  if (out.status != kNoError) out.packets = 0;
  return kNoError;
}

OSStatus HandleFillBufferComplete(CallbackReceiver converter, const FillBufferComplete::In& in) {
  converter->FillBufferComplete(in);
  return kNoError;
}

constexpr auto kCallbacks = MessageProtocol<Serves<ProvideInput, HandleProvideInput>,
                                            Serves<FillBufferComplete, HandleFillBufferComplete>>::kSubsystem;

}  // namespace

RemoteAudioConverter::Server::Server(const MessageTarget& found) : target(found) {
  mach_port_mod_refs(target.port, PortRight::kSend, 1);
}

RemoteAudioConverter::Server::~Server() { mach_port_mod_refs(target.port, PortRight::kSend, -1); }

RemoteAudioConverter::RemoteAudioConverter(const StreamDescPair& formats,
                                           std::span<const AudioClassDescription> classes)
    : AudioConverter(formats),
      mServer(PerProcess<RemoteAudioConverterServer>().GetServer()),
      mCallerInput(GetRef(), formats.source, mInInputProc),
      mInputList(formats.source) {
  AudioConverterIPC::New::In request = {formats.source, formats.destination, {static_cast<UInt32>(classes.size()), {}}};
  if (classes.size() > std::size(request.classes.items)) Throw(kMIG_ArrayTooLarge);
  std::copy(classes.begin(), classes.end(), request.classes.items);

  ThrowIfError(mCallbackPort.CreateMachPort());
  AudioConverterIPC::New::Out answer{};
  ThrowIfError(
      CheckRPCTimeout(SendRequest<AudioConverterIPC::New>(mServer.target, request, mCallbackPort.GetMachPort(), answer),
                      "RemoteAudioConverter", mServer.target.processID));
  mConverterID = answer.converter;
  RequestDeadNameNotice(mServer.target.port, mCallbackPort.GetMachPort());
  LearnFormats();
}

RemoteAudioConverter::~RemoteAudioConverter() { Send<AudioConverterIPC::Dispose>("~RemoteAudioConverter", {}); }

template <class Message, class... Arguments>
OSStatus RemoteAudioConverter::Send(const char* function, typename Message::In fields, Arguments&&... arguments) {
  fields.converter = mConverterID;
  const OSStatus status = SendRequest<Message>(mServer.target, fields, arguments...);
  if (status == kSend_InvalidDestination) return kConverterError_ServerDied;
  return CheckRPCTimeout(status, function, mServer.target.processID);
}

/// The server fills in what the application left open, and properties can change the rest.
void RemoteAudioConverter::LearnFormats() {
  UInt32 size = sizeof(AudioStreamBasicDescription);
  GetProperty(kConverterProperty_SourceFormat, size, &mFormats.source);
  GetProperty(kConverterProperty_DestinationFormat, size, &mFormats.destination);
  mCallerInput.SetFormat(mFormats.source);
  mInputList = BufferListStorage(mFormats.source);
}

void RemoteAudioConverter::PrintObject(FILE* file) {
  std::fprintf(file, "RemoteAudioConverter %p (%p):\n", static_cast<void*>(GetRef()), static_cast<void*>(this));
  QLStringRef description = nullptr;
  UInt32 size = sizeof description;
  if (GetProperty(kConverterProperty_ServerDescription, size, &description) != kNoError) return;
  const QLRef owned = QLRef::Adopt(description);
  WriteLinesIndented(file, HvQLString::GetText(description, kQLEncoding_UTF8).c_str(), "    ");
}

OSStatus RemoteAudioConverter::Reset() { return Send<AudioConverterIPC::Reset>("Reset", {}); }

OSStatus RemoteAudioConverter::AcquireOrReleaseHardware(bool acquire) {
  return Send<AudioConverterIPC::AcquireOrReleaseHardware>("AcquireOrReleaseHardware", {.acquire = acquire});
}

OSStatus RemoteAudioConverter::GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  AudioConverterIPC::GetPropertyInfo::Out info{};
  const OSStatus status = Send<AudioConverterIPC::GetPropertyInfo>("GetPropertyInfo", {.property = propertyID}, info);
  if (outSize) *outSize = info.size;
  if (outWritable && status == kNoError) *outWritable = info.writable != 0;
  return status;
}

OSStatus RemoteAudioConverter::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) {
  AudioConverterIPC::GetProperty::Out answer{};
  MessageMemory data;
  const OSStatus status =
      Send<AudioConverterIPC::GetProperty>("GetProperty", {.property = propertyID, .capacity = ioSize}, answer, data);
  if (status != kNoError) return status;
  const Marshaller* marshaller = AQGetPropertyMarshaller(propertyID);
  if (!marshaller) return kConverterError_Unspecified;
  MarshalledValue value;
  const bool isWhole = marshaller->Deserialize(data.Bytes(), value) == kMarshal_OK && value.CopyTo(outValue, ioSize);
  return isWhole ? kNoError : OSStatus{kConverterError_BadPropertySize};
}

OSStatus RemoteAudioConverter::SetProperty(UInt32 propertyID, UInt32 size, const void* value) {
  const Marshaller* marshaller = AQGetPropertyMarshaller(propertyID);
  if (!marshaller) return kConverterError_Unspecified;
  QLRef data;
  if (marshaller->Serialize({static_cast<const UInt8*>(value), size}, data) != kMarshal_OK) {
    return kConverterError_BadPropertySize;
  }
  const OSStatus status = Send<AudioConverterIPC::SetProperty>("SetProperty", {.property = propertyID},
                                                               ByteSpan(QLDataGetBytePtr(data), QLDataGetLength(data)));
  if (status == kNoError) LearnFormats();
  return status;
}

OSStatus RemoteAudioConverter::FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                                          AudioStreamPacketDescription* outDescriptions) {
  const UInt32 wanted = std::exchange(ioPackets, 0);
  const auto buffers = Buffers(ioOutput);
  const UInt32 capacity = std::ranges::min_element(buffers, {}, &AudioBuffer::dataByteSize)->dataByteSize;
  mIsComplete = false;
  ThrowIfError(Send<AudioConverterIPC::FillBuffer>("FillBuffer", {.capacity = capacity,
                                                                  .packets = wanted,
                                                                  .wantsDescriptions = outDescriptions != nullptr,
                                                                  .cookie = SerialNumber()}));
  while (!mIsComplete) ServeCallback();

  if (mResult.packets > wanted) return kTooManyPackets;
  if (mResult.packets == 0) {
    for (AudioBuffer& buffer : buffers) buffer.dataByteSize = 0;
    return mResult.status;
  }
  ThrowIfError(mOutput.Map(mResult.block));
  ThrowIfError(mOutput.CopyDataTo(mResult.packets, ioOutput, wanted, outDescriptions));
  ioPackets = mResult.packets;
  return mResult.status;
}

void RemoteAudioConverter::ServeCallback() {
  alignas(8) UInt8 buffer[TrailerOffset(kCallbacks.requestSize) + sizeof(MessageTrailer)];
  auto* message = new (buffer) MessageHeader;
  ThrowIfError(mach_msg(
      message, {.receiveFrom = mCallbackPort.GetMachPort(), .receiveSize = sizeof buffer, .withSender = true}));
  if (message->identifier == kNotice_DeadName) {
    mach_port_mod_refs(mServer.target.port, PortRight::kSend, -1);  // came with the notice
    Throw(kConverterError_ServerDied);
  }
  MSHMIGDispatchMessage(message, kCallbacks);
}

void RemoteAudioConverter::FillBufferComplete(const FillBufferComplete::In& result) {
  mResult = result;
  mIsComplete = true;
}

OSStatus RemoteAudioConverter::ProvideInput(const SharedABLToken& block, UInt32& ioPackets, MessageMemory& outCarried) {
  AudioBufferList& given = mInputList.List();
  const AudioStreamPacketDescription* descriptions;
  const OSStatus status = mCallerInput.CallInputProcForPackets(ioPackets, given, descriptions);
  if (status != kNoError || ioPackets == 0) return status;

  const UInt32 bytes = given.buffers[0].dataByteSize;
  const UInt32 descriptionCount = descriptions ? ioPackets : 0;
  const auto writeTo = [&](SharedAudioBufferList& list) {
    AudioBufferList* room;
    AudioStreamPacketDescription* roomForDescriptions;
    ThrowIfError(list.PrepareToWrite(mFormats.source, bytes, descriptionCount, room, roomForDescriptions));
    for (UInt32 i = 0; i < given.numberBuffers; ++i) std::memcpy(room->buffers[i].data, given.buffers[i].data, bytes);
    std::copy_n(descriptions, descriptionCount, roomForDescriptions);
  };
  const UInt64 needed = SharedAudioBufferList::BlockSize(given.numberBuffers, bytes, descriptionCount);
  if (needed <= block.size && mInput.Map(block) == 0) {
    writeTo(mInput);
  } else {
    outCarried = MessageMemory(needed);
    SharedAudioBufferList outside;
    outside.Set(outCarried.data(), needed);
    writeTo(outside);
  }
  return kNoError;
}

namespace {

/// How early the codec stands in the list; 0 when it is not there. The last of equal entries counts.
size_t Preference(std::span<const AudioClassDescription> classes, const AudioClassDescription& codec) {
  size_t preference = 0;
  for (size_t i = 0; i < classes.size(); ++i) {
    const AudioClassDescription& each = classes[i];
    const bool isMeant =
        each.type == codec.type && each.subtype == codec.subtype && each.manufacturer == codec.manufacturer;
    if (isMeant) preference = classes.size() - i;
  }
  return preference;
}

bool IsServed() {
  mach_port_t server;
  if (bootstrap_look_up(kAudioConverterServerName, &server) != kPort_OK) return false;
  mach_port_mod_refs(server, PortRight::kSend, -1);
  return true;
}

}  // namespace

std::unique_ptr<AudioConverter> RemoteConverterCreationCheck(const StreamDescPair& formats,
                                                             std::span<const AudioClassDescription> classes) {
  const bool encodes = formats.source.IsPCM();
  if (InMediaServer() || encodes == formats.destination.IsPCM()) return nullptr;

  const UInt32 formatID = (encodes ? formats.destination : formats.source).formatID;
  const auto makeRemote = [&](std::span<const AudioClassDescription> chosen) {
    AudioSessionCreateForPID();
    return std::make_unique<RemoteAudioConverter>(formats, chosen);
  };
  if (formatID == kFormatID_AMR || formatID == kFormatID_Speex) return IsServed() ? makeRemote(classes) : nullptr;

  const OSType type = encodes ? kComponentType_Encoder : kComponentType_Decoder;
  const AudioClassDescription software = {type, formatID, kComponentManufacturer_Quorvel};
  const AudioClassDescription hardware = {type, formatID, kComponentManufacturer_Hardware};
  ConverterRegistry& registry = ConverterRegistry::Instance();
  const auto installed = encodes ? registry.GetEncoders(formatID) : registry.GetDecoders(formatID);
  if (Preference(installed, hardware) == 0) return nullptr;
  if (Preference(installed, software) == 0) return makeRemote(classes);

  const size_t forSoftware = Preference(classes, software), forHardware = Preference(classes, hardware);
  if (forSoftware != forHardware) return forHardware > forSoftware ? makeRemote(classes) : nullptr;
  if (encodes && formatID == kFormatID_AAC) return makeRemote({&hardware, 1});
  return nullptr;
}
