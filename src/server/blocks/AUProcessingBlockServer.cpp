#include "server/blocks/AUProcessingBlockServer.h"

#include <algorithm>

#include "Quillon/Quillon.h"
#include "server/blocks/ProcessingBlocks.h"
#include "server/common/MediaServerServices.h"
#include "units/processingblocks/AUPropertyMarshallers.h"
#include "units/processingblocks/ProcessingBlockProtocol.h"
#include "units/processingblocks/RemoteAUPBServer.h"
#include "utility/XLog.h"

namespace {

using namespace AUProcessingBlockIPC;

/// The unit that a request is for.
class OpenUnit : public ProcessingBlocks::UnitAccess {
 public:
  template <class Fields>
  OpenUnit(const MessageSender&, const Fields& fields) : UnitAccess(fields.unit) {}
};

const Marshaller& MarshallerOf(UInt32 propertyID) {
  const Marshaller* marshaller = AUPropertyMarshaller(propertyID);
  if (!marshaller) Throw(kAUPBError_UnknownProperty);
  return *marshaller;
}

MessageMemory CopyBytes(const QLRef& data) { return MessageMemory({QLDataGetBytePtr(data), QLDataGetLength(data)}); }

OSStatus HandleRegisterClientProcess(const MessageSender& sender, const RegisterClientProcess::In&,
                                     mach_port_t callbackPort, RegisterClientProcess::Out& out) {
  const auto server = AUProcessingBlockServer::Require();
  ThrowIfError(server->AddMachClient(std::make_shared<XMachServer::Client>(callbackPort, sender)));
  server->CheckServerRunLoop();
  out.processID = getpid();
  return kNoError;
}

OSStatus HandleCopyProperty(const CopyProperty::In& in, CopyProperty::Out&, MessageMemory& outValue) {
  QLPropertyListRef value = nullptr;
  const OSStatus status = ProcessingBlocks::Get().CopyProperty(in.block, in.property, &value);
  const QLRef owned = QLRef::Adopt(value);
  if (status != kNoError) return status;
  const QLRef data = QLRef::Adopt(QLPropertyListCreateData(value, kQLPropertyList_XML, 0));
  if (!data) return kAUPBError_NoPropertyList;
  outValue = CopyBytes(data);
  return kNoError;
}

OSStatus HandleSetProperty(const SetProperty::In& in, ByteSpan bytes) {
  const QLRef data = QLRef::Adopt(QLDataCreateWithBytesNoCopy(bytes.data(), bytes.size()));
  const QLRef value = QLRef::Adopt(QLPropertyListCreateWithData(data, 0, nullptr));
  if (!value) return kAUPBError_NoPropertyList;
  return ProcessingBlocks::Get().SetProperty(in.block, in.property, value);
}

OSStatus HandleAUGetPropertyInfo(OpenUnit unit, const AUGetPropertyInfo::In& in, AUGetPropertyInfo::Out& out) {
  UInt8 isWritable = false;
  const OSStatus status =
      unit.Call<&AUPBMethods::AUGetPropertyInfo>(in.property, in.scope, in.element, &out.size, &isWritable);
  out.writable = isWritable;
  return status;
}

OSStatus HandleAUGetProperty(OpenUnit unit, const AUGetProperty::In& in, AUGetProperty::Out&, MessageMemory& outValue) {
  const Marshaller& marshaller = MarshallerOf(in.property);
  UInt32 size = 0;
  UInt8 isWritable;
  ThrowIfError(unit.Call<&AUPBMethods::AUGetPropertyInfo>(in.property, in.scope, in.element, &size, &isWritable));
  std::vector<UInt8> value(std::max(size, 1u));
  ThrowIfError(unit.Call<&AUPBMethods::AUGetProperty>(in.property, in.scope, in.element,
                                                      static_cast<void*>(value.data()), &size));
  value.resize(std::min<size_t>(size, value.size()));
  QLRef data;
  const OSStatus status = marshaller.SerializeOwned(value, data, in.capacity);
  if (status == kMarshal_OK) outValue = CopyBytes(data);
  return status;
}

OSStatus HandleAUSetProperty(OpenUnit unit, const AUSetProperty::In& in, ByteSpan data) {
  MarshalledValue value;
  if (const OSStatus status = MarshallerOf(in.property).Deserialize(data, value)) return status;
  const ByteSpan bytes = value.Bytes();
  return unit.Call<&AUPBMethods::AUSetProperty>(
      in.property, in.scope, in.element, static_cast<const void*>(bytes.data()), static_cast<UInt32>(bytes.size()));
}

OSStatus HandleAUGetParameter(OpenUnit unit, const AUGetParameter::In& in, AUGetParameter::Out& out) {
  return unit.Call<&AUPBMethods::AUGetParameter>(in.parameter, in.scope, in.element, &out.value);
}

OSStatus HandleAUSetParameter(OpenUnit unit, const AUSetParameter::In& in) {
  return unit.Call<&AUPBMethods::AUSetParameter>(in.parameter, in.scope, in.element, in.value);
}

constexpr auto kProtocol =
    MessageProtocol<Serves<RegisterClientProcess, HandleRegisterClientProcess>,
                    Serves<CopyProperty, HandleCopyProperty>, Serves<SetProperty, HandleSetProperty>,
                    Serves<AUGetPropertyInfo, HandleAUGetPropertyInfo>, Serves<AUGetProperty, HandleAUGetProperty>,
                    Serves<AUSetProperty, HandleAUSetProperty>, Serves<AUGetParameter, HandleAUGetParameter>,
                    Serves<AUSetParameter, HandleAUSetParameter>>::kSubsystem;

bool Start(const std::shared_ptr<RunLoop>& loop) {
  const bool isServing = loop && AUProcessingBlockServer::Start(loop) == kNoError;
  if (!isServing) XLog::Log(3, "AUProcessingBlockServerInit: failed: null server instance");
  return isServing;
}

}  // namespace

extern const MediaServerService kProcessingBlockService = {
    .start = [](const std::shared_ptr<RunLoop>& loop) { Start(loop); },
    .stop = AUProcessingBlockServer::End,
};

namespace {

/// Runs the body of a public function for the server's host.
template <class Body>
OSStatus HostCall(Body&& body) {
  return CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus { return body(ProcessingBlocks::Get()); });
}

}  // namespace

AUProcessingBlockServer::AUProcessingBlockServer(OSStatus& status)
    : XGuestMachServer(kProcessingBlockServerName, kProtocol, "AUProcessingBlockServer", status) {}

OSStatus AUProcessingBlockServerInit(QLRunLoopRef runLoop) {
  return CatchStatus(-1, -1, [&] { return Start(RunLoop::FromRef(runLoop)) ? 0 : -1; });
}

OSStatus AUPBRegister(const AUPBMethods* methods, void* clientData, AUPBRef* outBlock) {
  if (!methods || !outBlock) return kParameterError;
  return HostCall([&](ProcessingBlocks& blocks) {
    *outBlock = blocks.RegisterBlock(*methods, clientData);
    return kNoError;
  });
}

OSStatus AUPBUnregister(AUPBRef block) {
  return HostCall([&](ProcessingBlocks& blocks) { return blocks.UnregisterBlock(block); });
}

OSStatus AUPBRegisterAU(AUPBRef block, AudioUnit unit, RemoteAudioUnit* outUnit) {
  if (!unit) return kParameterError;
  return HostCall([&](ProcessingBlocks& blocks) {
    const RemoteAudioUnit opened = blocks.OpenUnit(block, unit);
    if (outUnit) *outUnit = opened;
    return kNoError;
  });
}

OSStatus AUPBUnregisterAU(AUPBRef, AudioUnit unit) {
  return HostCall([&](ProcessingBlocks& blocks) {
    blocks.CloseUnit(unit);
    return kNoError;
  });
}

OSStatus AUPBPropertiesChanged(AUPBRef block, UInt32 count, const UInt32* propertyIDs) {
  AUPBCallbacks::PropertiesChanged::In changes = {block, {count, {}}};
  if (!propertyIDs || count > std::size(changes.properties.items)) return kParameterError;
  std::copy_n(propertyIDs, count, changes.properties.items);
  return CatchStatus(kMemoryFullError, -1, [&] {
    const auto server = AUProcessingBlockServer::Instance();
    if (!server) return kNoError;
    // A client that does not read misses it.
    for (const auto& client : server->GetClients()) {
      SendCallback<AUPBCallbacks::PropertiesChanged>(client->GetPort(), changes);
    }
    RemoteAUPBServer::TellOwnListeners(block, {propertyIDs, count});
    return kNoError;
  });
}
