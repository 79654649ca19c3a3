#include "queue/protocol/AQClientCallbackMessageReader.h"

#include "queue/protocol/AQClientCallbackMessageQueue.h"
#include "utility/ipc/HvSerializer.h"

namespace {

bool Read(HvDeserializer& records, UInt32& item) { return records.read(&item, sizeof item, alignof(UInt32)); }

bool DispatchOne(AQClientCallbackMessageReader::Handler& handler, HvDeserializer& records) {
  UInt32 kind, id;
  if (!Read(records, kind)) return false;
  switch (kind) {
    case AQClientCallbackMessageQueue::kOutputBufferDone:
      if (!Read(records, id)) return false;
      handler.OutputBufferComplete(id);
      return true;
    case AQClientCallbackMessageQueue::kInputBufferDone: {
      UInt32 byteSize, packets, count;
      XAudioTimeStamp startTime;
      if (!Read(records, id) || !Read(records, byteSize) ||
          !records.read(&startTime, sizeof startTime, alignof(UInt64)) || !Read(records, packets) ||
          !Read(records, count)) {
        return false;
      }
      const void* descriptions = nullptr;
      if (count > 0) {
        descriptions =
            records.getAndAdvanceReadPtr(size_t{count} * sizeof(AudioStreamPacketDescription), alignof(UInt64));
        if (!descriptions) return false;
      }
      handler.InputBufferComplete(id, byteSize, startTime, packets,
                                  {static_cast<const AudioStreamPacketDescription*>(descriptions), count});
      return true;
    }
    case AQClientCallbackMessageQueue::kPropertyChanged:
      if (!Read(records, id)) return false;
      handler.PropertyChanged(id);
      return true;
    default:
      return true;
  }
}

}  // namespace

void AQClientCallbackMessageReader::DispatchCallbacks(Handler& handler,
                                                      const AudioQueueIPC::GetPendingCallbackMessages::Out& answer,
                                                      const MessageMemory& carried) {
  // Descriptions are handed on where they lie.
  alignas(UInt64) UInt8 aligned[sizeof answer.records.items];
  const UInt32 size = std::min<UInt32>(answer.records.count, sizeof aligned);
  std::copy_n(answer.records.items, size, aligned);
  HvDeserializer records =
      carried.size() > 0 ? HvDeserializer(carried.data(), carried.size()) : HvDeserializer(aligned, size);
  while (DispatchOne(handler, records)) {
  }
}
