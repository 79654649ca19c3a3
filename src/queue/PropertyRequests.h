#pragma once

#include "Quillon/QLData.h"
#include "queue/protocol/QueuePropertyValues.h"

// Values of properties of whatever sends requests: queues and mixers.

template <class Message, class Object>
OSStatus RequestProperty(Object& object, const char* function, UInt32 propertyID, void* outValue, UInt32& ioSize) {
  typename Message::Out answer{};
  MessageMemory value;
  const OSStatus status = object.template Send<Message>(function, {.property = propertyID}, answer, value);
  if (status == kNoError) AQDeserializeProperty(propertyID, value.Bytes(), outValue, ioSize);
  return status;
}

template <class Message, class Object>
OSStatus SendProperty(Object& object, const char* function, UInt32 propertyID, const void* value, UInt32 size) {
  const QLRef data = AQSerializeProperty(propertyID, {static_cast<const UInt8*>(value), size});
  return object.template Send<Message>(function, {.property = propertyID},
                                       ByteSpan(QLDataGetBytePtr(data), QLDataGetLength(data)));
}
