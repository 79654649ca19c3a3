#include "queue/service/protocol/QueuePropertyValues.h"

#include <cstring>

#include "Sonorix/AudioQueue.h"

namespace {

const Marshaller& MarshallerOf(UInt32 propertyID) {
  const Marshaller* marshaller = AQGetPropertyMarshaller(propertyID);
  if (!marshaller) Throw(kQueueError_UnknownProperty);
  return *marshaller;
}

}  // namespace

QLRef AQSerializeProperty(UInt32 propertyID, ByteSpan value) {
  QLRef data;
  if (MarshallerOf(propertyID).Serialize(value, data) != kMarshal_OK) Throw(kQueueError_BadPropertyValue);
  return data;
}

QLRef AQSerializeOwnedProperty(UInt32 propertyID, ByteSpan value) {
  const Marshaller& marshaller = MarshallerOf(propertyID);
  QLTypeRef reference = nullptr;
  const bool isReference = &marshaller == &kStringMarshaller || &marshaller == &kPropertyListMarshaller;
  if (isReference && value.size() == sizeof reference) std::memcpy(&reference, value.data(), sizeof reference);
  const QLRef owned = QLRef::Adopt(reference);
  return AQSerializeProperty(propertyID, value);
}

MarshalledValue AQDeserializeProperty(UInt32 propertyID, ByteSpan data) {
  MarshalledValue value;
  if (MarshallerOf(propertyID).Deserialize(data, value) != kMarshal_OK) Throw(kQueueError_BadPropertyValue);
  return value;
}

void AQDeserializeProperty(UInt32 propertyID, ByteSpan data, void* outValue, UInt32& ioSize) {
  MarshalledValue value = AQDeserializeProperty(propertyID, data);
  if (value.Bytes().empty() || !outValue) Throw(kParameterError);
  value.CopyTo(outValue, ioSize);
}
