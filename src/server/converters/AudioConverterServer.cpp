#include "server/converters/AudioConverterServer.h"

#include "Quillon/Quillon.h"
#include "server/common/MediaServerServices.h"
#include "server/common/OpenRecord.h"
#include "server/converters/CodecAccess.h"
#include "server/queues/AQServer.h"
#include "utility/HvFormatter.h"
#include "utility/XLog.h"
#include "utility/ipc/Marshaller.h"

namespace {

using namespace AudioConverterIPC;

std::shared_ptr<RemoteConverterClient> Find(const MessageSender& sender, UInt32 converter) {
  return AudioConverterServer::Require()->GetClient<RemoteConverterClient>(sender, converter);
}

class OpenConverter : public OpenRecord<RemoteConverterClient> {
 public:
  template <class Fields>
  OpenConverter(const MessageSender& sender, const Fields& fields)
      : OpenRecord(sender, Find(sender, fields.converter)) {}

  operator AudioConverterRef() const { return (*this)->GetConverter(); }
};

const Marshaller& FindMarshaller(UInt32 propertyID) {
  const Marshaller* marshaller = AQGetPropertyMarshaller(propertyID);
  if (!marshaller) Throw(kConverterError_Unspecified);
  return *marshaller;
}

OSStatus HandleGetServerPID(const GetServerPID::In&, GetServerPID::Out& out) {
  out.processID = getpid();
  return kNoError;
}

OSStatus HandleNew(const MessageSender& sender, const New::In& in, mach_port_t callbackPort, New::Out& out) {
  const auto server = AudioConverterServer::Instance();
  const auto queues = AQServer::Instance();
  if (!server || !queues || sender.IsThisProcess()) {
    XLog::Log(3, "RemoteConverterClient: internal logic error; client is in plenumd");
    return -1;
  }
  const auto client = std::make_shared<RemoteConverterClient>(callbackPort, sender, queues->GetLimits(sender),
                                                              StreamDescPair{in.source, in.destination},
                                                              std::span(in.classes.items, in.classes.count));
  ThrowIfError(server->AddMachClient(client));
  server->CheckServerRunLoop();
  out.converter = client->SerialNumber();
  return kNoError;
}

OSStatus HandleDispose(const MessageSender& sender, const Dispose::In& in) {
  const auto client = Find(sender, in.converter);
  const auto server = AudioConverterServer::Require();
  server->RemoveMachClient(*client);
  server->CheckServerRunLoop();
  return kNoError;
}

OSStatus HandleReset(OpenConverter converter, const Reset::In&) { return AudioConverterReset(converter); }

OSStatus HandleAcquireOrReleaseHardware(OpenConverter converter, const AcquireOrReleaseHardware::In& in) {
  return in.acquire ? AudioConverterAcquireHardwareCodec(converter) : AudioConverterReleaseHardwareCodec(converter);
}

OSStatus HandleGetPropertyInfo(OpenConverter converter, const GetPropertyInfo::In& in, GetPropertyInfo::Out& out) {
  UInt8 isWritable = false;
  const OSStatus status = AudioConverterGetPropertyInfo(converter, in.property, &out.size, &isWritable);
  out.writable = isWritable;
  return status;
}

std::vector<UInt8> CopyProperty(AudioConverterRef converter, UInt32 propertyID, UInt32 capacity) {
  if (propertyID == kConverterProperty_ServerDescription) {
    const QLStringRef text = QLStringCreateWithUTF8(HvFormatter::InitHvShowable(converter, "AudioConverter"));
    const auto* bytes = reinterpret_cast<const UInt8*>(&text);
    return {bytes, bytes + sizeof text};
  }
  UInt32 size = 0;
  ThrowIfError(AudioConverterGetPropertyInfo(converter, propertyID, &size, nullptr));
  size = std::min(size, capacity);
  std::vector<UInt8> value(std::max(size, 1u));
  ThrowIfError(AudioConverterGetProperty(converter, propertyID, &size, value.data()));
  value.resize(std::min<size_t>(size, value.size()));
  return value;
}

OSStatus HandleGetProperty(OpenConverter converter, const GetProperty::In& in, GetProperty::Out&,
                           MessageMemory& outValue) {
  const Marshaller& marshaller = FindMarshaller(in.property);
  QLRef data;
  if (marshaller.SerializeOwned(CopyProperty(converter, in.property, in.capacity), data) != kMarshal_OK) {
    return kConverterError_BadPropertySize;
  }
  outValue = MessageMemory({QLDataGetBytePtr(data), QLDataGetLength(data)});
  return kNoError;
}

OSStatus HandleSetProperty(OpenConverter converter, const SetProperty::In& in, ByteSpan data) {
  MarshalledValue value;
  if (FindMarshaller(in.property).Deserialize(data, value) != kMarshal_OK) return kConverterError_BadPropertySize;
  const ByteSpan bytes = value.Bytes();
  return AudioConverterSetProperty(converter, in.property, static_cast<UInt32>(bytes.size()), bytes.data());
}

OSStatus HandleFillBuffer(const MessageSender& sender, const FillBuffer::In& in) {
  Find(sender, in.converter)->StartFill(in);
  return kNoError;
}

constexpr auto kProtocol =
    MessageProtocol<Serves<GetServerPID, HandleGetServerPID>, Serves<New, HandleNew>, Serves<Dispose, HandleDispose>,
                    Serves<Reset, HandleReset>, Serves<AcquireOrReleaseHardware, HandleAcquireOrReleaseHardware>,
                    Serves<GetPropertyInfo, HandleGetPropertyInfo>, Serves<GetProperty, HandleGetProperty>,
                    Serves<SetProperty, HandleSetProperty>, Serves<FillBuffer, HandleFillBuffer>>::kSubsystem;

void ActivateProcess(SInt32 process, bool activate) {
  if (const auto server = AudioConverterServer::Instance()) server->ActivatePID(process, activate);
}

void Stop() {
  const auto server = AudioConverterServer::Instance();
  if (!server) return;
  const auto clients = server->GetClients<RemoteConverterClient>();
  AudioConverterServer::End();
  for (const auto& client : clients) client->End();
}

}  // namespace

extern const MediaServerService kConverterService = {
    .start =
        [](const std::shared_ptr<RunLoop>& loop) {
          GetMediaServerRPCTimeout();  // for requests to clients
          if (AudioConverterServer::Start(loop) != kNoError) XLog::Log(3, "AudioConverterServerInit: failed");
        },
    .stop = Stop,
    .deactivateConverters = [](SInt32 process) { ActivateProcess(process, false); },
    .sessionBecameActive = [](SInt32 process) { ActivateProcess(process, true); },
    .checkCodecAccess = ValidateCodecAccess,
};

AudioConverterServer::AudioConverterServer(OSStatus& status)
    : XGuestMachServer(kAudioConverterServerName, kProtocol, "AudioConverterServer", status) {}

void AudioConverterServer::ActivatePID(SInt32 process, bool activate) {
  for (const auto& client : GetClients<RemoteConverterClient>()) {
    if (client->GetProcessID() == process) client->SetHardwareIsMine(activate);
  }
}
