#include "queue/protocol/QueuePropertyValues.h"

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
  QLRef data;
  if (MarshallerOf(propertyID).SerializeOwned(value, data) != kMarshal_OK) Throw(kQueueError_BadPropertyValue);
  return data;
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
