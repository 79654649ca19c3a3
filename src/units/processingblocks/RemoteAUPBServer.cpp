#include "units/processingblocks/RemoteAUPBServer.h"

#include "Quillon/Quillon.h"
#include "platform/dispatch/Dispatch.h"
#include "platform/runloop/RunLoop.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/PerProcess.h"
#include "realtime/RemovedListeners.h"
#include "units/processingblocks/AUPropertyMarshallers.h"

namespace {

using namespace AUProcessingBlockIPC;

struct Connection {
  std::mutex mutex;
  std::shared_ptr<RemoteAUPBServer> server;
};

OSStatus HandlePropertiesChanged(const AUPBCallbacks::PropertiesChanged::In& in) {
  RemoteAUPBServer::Get()->PropertiesChanged(in.block, std::span(in.properties.items, in.properties.count));
  return kNoError;
}

constexpr auto kCallbacks =
    MessageProtocol<Serves<AUPBCallbacks::PropertiesChanged, HandlePropertiesChanged>>::kSubsystem;

/// Runs the body of a public function.
template <class Body>
OSStatus ClientCall(Body&& body) {
  return CatchStatus(kMemoryFullError, -1, body);
}

template <class Message, class... Arguments>
OSStatus Send(const char* function, const typename Message::In& fields, Arguments&&... arguments) {
  const MessageTarget server = RemoteAUPBServer::Get()->GetServer();
  return CheckRPCTimeout(SendRequest<Message>(server, fields, arguments...), function, server.processID);
}

ByteSpan BytesOf(const QLRef& data) { return {QLDataGetBytePtr(data), QLDataGetLength(data)}; }

}  // namespace

std::shared_ptr<RemoteAUPBServer> RemoteAUPBServer::Get() {
  Connection& connection = PerProcess<Connection>();
  const std::lock_guard lock(connection.mutex);
  if (!connection.server) connection.server = std::make_shared<RemoteAUPBServer>();
  return connection.server;
}

void RemoteAUPBServer::Destroy() {
  std::shared_ptr<RemoteAUPBServer> ended;
  {
    Connection& connection = PerProcess<Connection>();
    const std::lock_guard lock(connection.mutex);
    ended.swap(connection.server);
  }
  if (!ended) return;
  // A notice that is on its way calls nobody any more.
  AwaitCalls(ended->mListeners.Remove([](const Listener&) { return true; }));
}

void RemoteAUPBServer::TellOwnListeners(AUPBRef block, std::span<const UInt32> propertyIDs) {
  dispatch_async(DispatchMainQueue(), [block, properties = std::vector(propertyIDs.begin(), propertyIDs.end())] {
    Connection& connection = PerProcess<Connection>();
    std::unique_lock lock(connection.mutex);
    const auto own = connection.server;
    lock.unlock();
    if (own) own->PropertiesChanged(block, properties);
  });
}

RemoteAUPBServer::RemoteAUPBServer() : XRemoteMachServer(kProcessingBlockServerName, "remote AUPBs") {
  GetMediaServerRPCTimeout();
  ThrowIfError(mReceiver.CreateMachPort());
  RunLoop::Main()->Add(mReceiver.GetMIGSource(mReceiver.GetMachPort(), kCallbacks), RunLoop::kCommonModes);
}

SInt32 RemoteAUPBServer::Introduce(const MessageTarget& server) {
  RegisterClientProcess::Out out{};
  SendRequest<RegisterClientProcess>(server, {}, mReceiver.GetMachPort(), out);
  return out.processID;
}

void RemoteAUPBServer::AddPropertyListener(const Listener& listener) { mListeners.Add(listener); }

OSStatus RemoteAUPBServer::RemovePropertyListener(const Listener& listener) {
  return AwaitCalls(mListeners.Remove([&](const Listener& other) { return other == listener; }, 1));
}

void RemoteAUPBServer::PropertiesChanged(AUPBRef block, std::span<const UInt32> propertyIDs) {
  for (const UInt32 propertyID : propertyIDs) {
    mListeners.Call(
        [=](const Listener& listener) { return listener.block == block && listener.propertyID == propertyID; },
        [=](const Listener& listener) { listener.function(listener.clientData, block, propertyID); });
  }
}

OSStatus AUPBCopyProperty(AUPBRef block, UInt32 propertyID, QLPropertyListRef* outValue) {
  if (!outValue) return kParameterError;
  *outValue = nullptr;
  return ClientCall([&]() -> OSStatus {
    CopyProperty::Out out{};
    MessageMemory bytes;
    ThrowIfError(Send<CopyProperty>("AUPBCopyProperty", {block, propertyID}, out, bytes));
    const QLRef data = QLRef::Adopt(QLDataCreateWithBytesNoCopy(bytes.data(), bytes.size()));
    *outValue = QLPropertyListCreateWithData(data, 0, nullptr);
    return *outValue ? kNoError : OSStatus{kAUPBError_NoPropertyList};
  });
}

OSStatus AUPBSetProperty(AUPBRef block, UInt32 propertyID, QLPropertyListRef value) {
  if (!value) return kParameterError;
  return ClientCall([&]() -> OSStatus {
    const QLRef data = QLRef::Adopt(QLPropertyListCreateData(value, kQLPropertyList_XML, 0));
    if (!data) return kAUPBError_NoPropertyList;
    return Send<SetProperty>("AUPBSetProperty", {block, propertyID}, BytesOf(data));
  });
}

OSStatus AUPBAddPropertyListener(AUPBRef block, UInt32 propertyID, AUPBPropertyListener listener, void* clientData) {
  if (!listener) return kParameterError;
  return ClientCall([&] {
    RemoteAUPBServer::Get()->AddPropertyListener({block, propertyID, listener, clientData});
    return kNoError;
  });
}

OSStatus AUPBRemovePropertyListener(AUPBRef block, UInt32 propertyID, AUPBPropertyListener listener, void* clientData) {
  return ClientCall([&] {
    return RemoteAUPBServer::Get()->RemovePropertyListener({block, propertyID, listener, clientData});
  });
}

OSStatus AUPBClientDestroy(void) {
  return ClientCall([] {
    RemoteAUPBServer::Destroy();
    return kNoError;
  });
}

OSStatus RemoteAudioUnitGetPropertyInfo(RemoteAudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                        UInt32* outSize, UInt8* outWritable) {
  if (unit == 0) return kParameterError;
  return ClientCall([&] {
    AUGetPropertyInfo::Out out{};
    ThrowIfError(Send<AUGetPropertyInfo>("RemoteAudioUnitGetPropertyInfo", {unit, propertyID, scope, element}, out));
    if (outSize) *outSize = out.size;
    if (outWritable) *outWritable = out.writable != 0;
    return kNoError;
  });
}

OSStatus RemoteAudioUnitGetProperty(RemoteAudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                    void* outData, UInt32* ioSize) {
  if (unit == 0 || !outData || !ioSize) return kParameterError;
  return ClientCall([&]() -> OSStatus {
    AUGetProperty::Out out{};
    MessageMemory data;
    ThrowIfError(
        Send<AUGetProperty>("RemoteAudioUnitGetProperty", {unit, propertyID, scope, element, *ioSize}, out, data));
    const Marshaller* marshaller = AUPropertyMarshaller(propertyID);
    if (!marshaller) return kAUPBError_UnknownProperty;
    MarshalledValue value;
    ThrowIfError(marshaller->Deserialize(data.Bytes(), value));
    return value.CopyTo(outData, *ioSize) ? kNoError : kParameterError;
  });
}

OSStatus RemoteAudioUnitSetProperty(RemoteAudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                    const void* data, UInt32 size) {
  if (unit == 0 || !data || size == 0) return kParameterError;
  return ClientCall([&]() -> OSStatus {
    const Marshaller* marshaller = AUPropertyMarshaller(propertyID);
    if (!marshaller) return kAUPBError_UnknownProperty;
    QLRef bytes;
    const ByteSpan value(static_cast<const UInt8*>(data), size);
    if (marshaller->Serialize(value, bytes) != kMarshal_OK) return kAUPBError_BadPropertySize;
    return Send<AUSetProperty>("RemoteAudioUnitSetProperty", {unit, propertyID, scope, element}, BytesOf(bytes));
  });
}

OSStatus RemoteAudioUnitGetParameter(RemoteAudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element,
                                     Float32* outValue) {
  if (unit == 0 || !outValue) return kParameterError;
  return ClientCall([&] {
    AUGetParameter::Out out{};
    ThrowIfError(Send<AUGetParameter>("RemoteAudioUnitGetParameter", {unit, parameterID, scope, element}, out));
    *outValue = out.value;
    return kNoError;
  });
}

OSStatus RemoteAudioUnitSetParameter(RemoteAudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element,
                                     Float32 value) {
  if (unit == 0) return kParameterError;
  return ClientCall([&] {
    return Send<AUSetParameter>("RemoteAudioUnitSetParameter", {unit, parameterID, scope, element, value});
  });
}
