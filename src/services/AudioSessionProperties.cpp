#include <algorithm>
#include <cstring>

#include "Quillon/Quillon.h"
#include "services/AudioSession.h"
#include "services/SessionProperties.h"

namespace {

namespace IPC = SystemSoundIPC;

// Each function returns the status in the server's answer, and throws when there is none.

template <class Message>
OSStatus GetNumber(UInt32 property, void* outValue) {
  typename Message::Out out{};
  const OSStatus status = AudioSession::Get().Request<Message>("AudioSessionGetProperty", {0, property}, out);
  std::memcpy(outValue, &out.value, sizeof out.value);
  return status;
}

template <class Message>
OSStatus SetNumber(UInt32 property, const void* value) {
  typename Message::In in{.specifier = 0, .property = property};
  std::memcpy(&in.value, value, sizeof in.value);
  IPC::StatusAnswer out{};
  return AudioSession::Get().Request<Message>("AudioSessionSetProperty", in, out);
}

OSStatus GetText(UInt32 property, QLTypeRef& outText) {
  IPC::BytesAnswer out{};
  const OSStatus status = AudioSession::Get().Request<IPC::AudioServicesGetPropertyCStringMessage>(
      "AudioSessionGetProperty", {0, property}, out);
  const auto* text = reinterpret_cast<const char*>(out.value.items);
  const size_t length = strnlen(text, out.value.count);
  outText = status == kNoError ? QLStringCreateWithBytes(text, length, kQLEncoding_Roman8) : nullptr;
  return status;
}

OSStatus GetBytes(const char* operation, UInt32 property, IPC::BytesAnswer& out) {
  return AudioSession::Get().Request<IPC::AudioServicesGetPropertyBlobMessage>(operation, {{0, property, {}}}, out);
}

OSStatus SetBytes(const char* operation, UInt32 property, ByteSpan bytes) {
  IPC::AudioServicesSetPropertyBlobMessage::In in{};
  if (bytes.size() > sizeof in.value.items) Throw(kSessionError_BadPropertySize);
  in.property = property;
  in.value.count = static_cast<UInt32>(bytes.size());
  std::ranges::copy(bytes, in.value.items);
  IPC::StatusAnswer out{};
  return AudioSession::Get().Request<IPC::AudioServicesSetPropertyBlobMessage>(operation, in, out);
}

OSStatus GetIntegers(UInt32 property, QLTypeRef& outArray) {
  IPC::BytesAnswer out{};
  const OSStatus status = GetBytes("AudioSessionGetProperty", property, out);
  outArray = ArrayOfIntegers({out.value.items, out.value.count}).Release();
  return status;
}

OSStatus SetIntegers(UInt32 property, QLTypeRef array) {
  const auto numbers = QLAs<QLArrayRef>(array);
  UInt32 values[IPC::kMostValueBytes / sizeof(UInt32)] = {};
  const size_t count = std::min(QLArrayGetCount(numbers), std::size(values));
  for (size_t i = 0; i < count; ++i) {
    QLNumberGetValue(QLAs<QLNumberRef>(QLArrayGetValueAtIndex(numbers, i)), kQLNumber_SInt32, &values[i]);
  }
  return SetBytes("AudioSessionSetProperty", property,
                  {reinterpret_cast<const UInt8*>(values), count * sizeof values[0]});
}

OSStatus FetchPropertyAsQLPropertyList(const SessionProperty& property, QLTypeRef& outList) {
  IPC::BytesAnswer out{};
  const OSStatus status = GetBytes("FetchPropertyAsQLPropertyList", property.id, out);
  const QLRef data = QLRef::Adopt(QLDataCreateWithBytesNoCopy(out.value.items, out.value.count));
  QLRef list = QLRef::Adopt(QLPropertyListCreateWithData(data, 0, nullptr));
  if (QLGetTypeID(list) != property.listType) {
    LogSession("Received corrupt data. Property list is %s NULL", list ? "not" : "");
    return kSessionError_Unspecified;
  }
  outList = list.Release();
  return status;
}

OSStatus SerializeAndSendPropertyData(UInt32 property, QLTypeRef list) {
  constexpr const char* kName = "SerializeAndSendPropertyData";
  const QLRef data = QLRef::Adopt(QLPropertyListCreateData(list, kQLPropertyList_Binary, 0));
  if (!data) {
    LogSession("%s - NULL data passed in.  Message will not be sent", kName);
    return kSessionError_Unspecified;
  }
  return SetBytes(kName, property, {QLDataGetBytePtr(data), QLDataGetLength(data)});
}

OSStatus GetProperty(const SessionProperty& property, void* outValue) {
  switch (property.type) {
    case SessionValue::kUInt32:
      return GetNumber<IPC::AudioServicesGetPropertyUInt32Message>(property.id, outValue);
    case SessionValue::kFloat32:
      return GetNumber<IPC::AudioServicesGetPropertyFloat32Message>(property.id, outValue);
    case SessionValue::kFloat64:
      return GetNumber<IPC::AudioServicesGetPropertyFloat64Message>(property.id, outValue);
    case SessionValue::kText:
      return GetText(property.id, *static_cast<QLTypeRef*>(outValue));
    case SessionValue::kIntegers:
      return GetIntegers(property.id, *static_cast<QLTypeRef*>(outValue));
    case SessionValue::kPropertyList:
      return FetchPropertyAsQLPropertyList(property, *static_cast<QLTypeRef*>(outValue));
  }
  return kSessionError_UnsupportedProperty;
}

OSStatus SetProperty(const SessionProperty& property, const void* value) {
  switch (property.type) {
    case SessionValue::kUInt32:
      return SetNumber<IPC::AudioServicesSetPropertyUInt32Message>(property.id, value);
    case SessionValue::kFloat32:
      return SetNumber<IPC::AudioServicesSetPropertyFloat32Message>(property.id, value);
    case SessionValue::kFloat64:
      return SetNumber<IPC::AudioServicesSetPropertyFloat64Message>(property.id, value);
    case SessionValue::kIntegers:
      return SetIntegers(property.id, *static_cast<const QLTypeRef*>(value));
    case SessionValue::kPropertyList:
      return SerializeAndSendPropertyData(property.id, *static_cast<const QLTypeRef*>(value));
    case SessionValue::kText:
      break;
  }
  return kSessionError_UnsupportedProperty;
}

}  // namespace

OSStatus AudioSessionGetPropertySize(UInt32 id, UInt32* outSize) {
  return SessionCall([=](AudioSession& session) -> OSStatus {
    session.CheckInitialized();
    if (!outSize) return kParameterError;
    const SessionProperty* const property = FindSessionProperty(id, SessionProperty::kSized);
    *outSize = property ? property->Size() : 0;
    return property ? OSStatus{kNoError} : OSStatus{kSessionError_UnsupportedProperty};
  });
}

OSStatus AudioSessionGetProperty(UInt32 id, UInt32* ioSize, void* outValue) {
  return SessionCall([=](AudioSession& session) -> OSStatus {
    session.CheckInitialized();
    if (!ioSize || !outValue) return kParameterError;
    if (id == kSessionProperty_InterruptionType) {
      const UInt32 type = session.GetInterruptionType();
      if (*ioSize < sizeof type) return kSessionError_BadPropertySize;
      std::memcpy(outValue, &type, sizeof type);
      return kNoError;
    }
    const SessionProperty* const property = FindSessionProperty(id, SessionProperty::kGet);
    if (!property) return kSessionError_UnsupportedProperty;
    return *ioSize == property->Size() ? GetProperty(*property, outValue) : OSStatus{kSessionError_BadPropertySize};
  });
}

OSStatus AudioSessionSetProperty(UInt32 id, UInt32 size, const void* value) {
  return SessionCall([=](AudioSession& session) -> OSStatus {
    session.CheckInitialized();
    if (!value) return kParameterError;
    const SessionProperty* const property = FindSessionProperty(id, SessionProperty::kSet);
    if (!property) return kSessionError_UnsupportedProperty;
    return size == property->Size() ? SetProperty(*property, value) : OSStatus{kSessionError_BadPropertySize};
  });
}
