#include "server/units/RemoteIOHandlers.h"

#include "Quillon/QLData.h"
#include "server/common/ClientFormat.h"
#include "server/common/OpenRecord.h"
#include "server/units/RemoteIOServer.h"

using namespace RemoteIO;

namespace {

/// The record of a unit that is its sender's own. Making it throws -50 for others.
struct ClientRecord : std::shared_ptr<RemoteIOClient> {
  template <class Fields>
  ClientRecord(const MessageSender& sender, const Fields& fields)
      : shared_ptr(RemoteIOServer::Require()->GetClient<RemoteIOClient>(sender, fields.client)) {}
};

/// The same for what waits for the device: others' requests are served meanwhile.
struct WaitingClientRecord : ClientRecord {
  template <class Fields>
  WaitingClientRecord(const MessageSender& sender, const Fields& fields)
      : ClientRecord(sender.WhereItMayWait(), fields) {}
};

/// The same, and nobody else can work on it meanwhile.
struct ClientAccessor : OpenRecord<RemoteIOClient> {
  template <class Fields>
  ClientAccessor(const MessageSender& sender, const Fields& fields) : OpenRecord(sender, ClientRecord(sender, fields)) {
    if ((*this)->HasEnded()) Throw(kParameterError);
  }
};

OSStatus HandleGetServerPID(const GetServerPID::In&, GetServerPID::Out& out) {
  out.processID = getpid();
  return kNoError;
}

OSStatus HandleNewClient(const MessageSender& sender, const NewClient::In& in, mach_port_t port, NewClient::Out& out) {
  const auto client = std::make_shared<RemoteIOClient>(port, sender, in.token, in.isVoice != 0);
  ThrowIfError(RemoteIOServer::Require()->AddMachClient(client));
  out.client = client->SerialNumber();
  return kNoError;
}

OSStatus HandleDisposeClient(WaitingClientRecord client, const DisposeClient::In&) {
  RemoteIOServer::Require()->RemoveMachClient(*client);
  RemoteIOServer::EndClient(*client);
  return kNoError;
}

OSStatus HandleInitialize(WaitingClientRecord client, const Initialize::In& in, Initialize::Out& out) {
  const UInt32 sides = in.sides & (kRemoteIO_Input | kRemoteIO_Output);
  constexpr ClientFormatRules kRules = {.refusal = kParameterError, .rateMayBeOpen = true};
  if (sides & kRemoteIO_Output) CheckClientFormat(in.output, kRules);
  if (sides & kRemoteIO_Input) CheckClientFormat(in.input, kRules);
  client->SetSides(sides);
  return client->ChangeState(kClientPlayState_Primed, [&] {
    client->ConnectToDevice(sides, in.output, in.input);
    out = client->GetIOFormats();
  });
}

OSStatus HandleNeedToReinitialize(ClientAccessor client, const NeedToReinitialize::In&, NeedToReinitialize::Out& out) {
  out.isNeeded = client->NeedsToReconnect();
  return kNoError;
}

OSStatus HandleStartIO(WaitingClientRecord client, const StartIO::In&, mach_port_t port) {
  return client->ChangeState(kClientPlayState_Running, [&] { client->Start(port); });
}

void StopClient(RemoteIOClient& client) {
  {
    const HvMutex::Locker lock(client.GetMutex());
    client.Stop();
  }
  client.ReportState(kClientPlayState_Stopped);
}

OSStatus HandleStopIO(WaitingClientRecord client, const StopIO::In&) {
  StopClient(*client);
  return kNoError;
}

/// The server's own units call this inside their cycle, which a stop would wait for. The host does not hear of them.
OSStatus HandleStopIOAsync(WaitingClientRecord client, const StopIOAsync::In&) {
  if (client->GetProcessID() == getpid()) {
    client->StopSoon();
  } else {
    StopClient(*client);
  }
  return kNoError;
}

OSStatus HandleFormatChangeAcknowledge(ClientAccessor client, const FormatChangeAcknowledge::In& in) {
  client->FormatChangeAcknowledged(in.serial);
  return kNoError;
}

OSStatus HandleBypassIO(ClientAccessor client, const BypassIO::In& in) {
  client->SetBypass(in.isInput != 0, in.bypass != 0);
  return kNoError;
}

OSStatus HandleGetVoiceParameter(ClientAccessor client, const GetVoiceParameter::In& in, GetVoiceParameter::Out& out) {
  out.value = client->GetVoiceParameter(in.parameter);
  return kNoError;
}

OSStatus HandleSetVoiceParameter(ClientAccessor client, const SetVoiceParameter::In& in) {
  client->SetVoiceParameter(in.parameter, in.value);
  return kNoError;
}

// Properties

OSStatus HandleGetPropertyInfo(ClientAccessor client, const PropertyQuestion& in, PropertyInfoAnswer& out) {
  out.isWritable = true;
  return client->AccessProcessorProperty(in.property, false, out.size, nullptr);
}

OSStatus HandleGetProperty(ClientAccessor client, const PropertyQuestion& in, PropertyAnswer&, MessageMemory& value) {
  constexpr UInt32 kMostBytes = 1 << 20;
  UInt32 size = 0;
  ThrowIfError(client->AccessProcessorProperty(in.property, false, size, nullptr));
  if (size > kMostBytes) Throw(kUnitError_InvalidPropertyValue);
  std::vector<UInt8> bytes(size);
  ThrowIfError(client->AccessProcessorProperty(in.property, false, size, bytes.data()));
  bytes.resize(std::min<size_t>(size, bytes.size()));
  QLRef data;
  if (MarshallerOf(in.property).SerializeOwned(bytes, data) != kMarshal_OK) Throw(kUnitError_InvalidPropertyValue);
  value = MessageMemory(ByteSpan(QLDataGetBytePtr(data), QLDataGetLength(data)));
  return kNoError;
}

OSStatus HandleSetProperty(ClientAccessor client, const PropertyChange& in, ByteSpan data) {
  MarshalledValue value;
  if (MarshallerOf(in.property).Deserialize(data, value) != kMarshal_OK) Throw(kUnitError_InvalidPropertyValue);
  std::vector<UInt8> bytes(value.Bytes().begin(), value.Bytes().end());
  auto size = static_cast<UInt32>(bytes.size());
  return client->AccessProcessorProperty(in.property, true, size, bytes.data());
}

OSStatus HandleSetCodecParameter(ClientAccessor client, const SetCodecParameter::In& in) {
  UInt32 value = in.value, size = sizeof value;
  return client->AccessProcessorProperty(in.parameter, true, size, &value);
}

OSStatus HandleChangeVADChannelCount(ClientAccessor client, const ChangeVADChannelCount::In& in) {
  client->ChangeVADChannelCount(in.channels);
  return kNoError;
}

}  // namespace

constexpr MIGSubsystem kRemoteIOProtocol = MessageProtocol<
    Serves<GetServerPID, HandleGetServerPID>, Serves<NewClient, HandleNewClient>,
    Serves<DisposeClient, HandleDisposeClient>, Serves<Initialize, HandleInitialize>,
    Serves<NeedToReinitialize, HandleNeedToReinitialize>, Serves<StartIO, HandleStartIO>, Serves<StopIO, HandleStopIO>,
    Serves<StopIOAsync, HandleStopIOAsync>, Serves<FormatChangeAcknowledge, HandleFormatChangeAcknowledge>,
    Serves<BypassIO, HandleBypassIO>, Serves<GetVoiceParameter, HandleGetVoiceParameter>,
    Serves<SetVoiceParameter, HandleSetVoiceParameter>, Serves<GetCodecPropertyInfo, HandleGetPropertyInfo>,
    Serves<GetCodecProperty, HandleGetProperty>, Serves<SetCodecProperty, HandleSetProperty>,
    Serves<GetVoicePropertyInfo, HandleGetPropertyInfo>, Serves<GetVoiceProperty, HandleGetProperty>,
    Serves<SetVoiceProperty, HandleSetProperty>, Serves<SetCodecParameter, HandleSetCodecParameter>,
    Serves<ChangeVADChannelCount, HandleChangeVADChannelCount>>::kSubsystem;
