#include "queue/protocol/AQClientCallbackMessageQueue.h"

namespace {

constexpr size_t kMostWaiting = 0x10000;  // bytes

void Write(HvSerializer& records, UInt32 item) { records.write(&item, sizeof item, alignof(UInt32)); }
void Write(HvSerializer& records, const XAudioTimeStamp& item) { records.write(&item, sizeof item, alignof(UInt64)); }
void Write(HvSerializer& records, std::span<const AudioStreamPacketDescription> items) {
  Write(records, static_cast<UInt32>(items.size()));
  if (!items.empty()) records.write(items.data(), items.size_bytes(), alignof(UInt64));
}

}  // namespace

template <class... Items>
bool AQClientCallbackMessageQueue::Append(Kind kind, const Items&... items) {
  const HvMutex::Locker lock(mMutex);
  Write(mRecords, UInt32{kind});
  (Write(mRecords, items), ...);
  return Notify();
}

bool AQClientCallbackMessageQueue::OutputCallback(UInt32 bufferID) { return Append(kOutputBufferDone, bufferID); }

bool AQClientCallbackMessageQueue::InputCallback(UInt32 bufferID, UInt32 byteSize, const XAudioTimeStamp& startTime,
                                                 UInt32 packets,
                                                 std::span<const AudioStreamPacketDescription> descriptions) {
  return Append(kInputBufferDone, bufferID, byteSize, startTime, packets, descriptions);
}

bool AQClientCallbackMessageQueue::PropertyChanged(UInt32 propertyID) {
  return !HasRoom() || Append(kPropertyChanged, propertyID);
}

bool AQClientCallbackMessageQueue::HasRoom() {
  const HvMutex::Locker lock(mMutex);
  return !mRecords.GetData() || QLDataGetLength(mRecords.GetData()) < kMostWaiting;
}

bool AQClientCallbackMessageQueue::Notify() {
  const HvMutex::Locker lock(mMutex);
  if (mIsNotified || !mRecords.GetData() || QLDataGetLength(mRecords.GetData()) == 0) return true;
  using AudioQueueCallbacks::CallbackNotificationsAvailable;
  mIsNotified = SendCallback<CallbackNotificationsAvailable>(mCallbackPort, {.queue = mQueueID}) == kNoError;
  return mIsNotified;
}

void AQClientCallbackMessageQueue::GetPendingCallbackMessages(AudioQueueIPC::GetPendingCallbackMessages::Out& out,
                                                              MessageMemory& outCarried) {
  const HvMutex::Locker lock(mMutex);
  mIsNotified = false;  // also when there is no memory to hand them over: then the next record tells again
  const QLDataRef data = mRecords.GetData();
  if (!data) return;
  const ByteSpan records(QLDataGetBytePtr(data), QLDataGetLength(data));
  if (records.size() <= sizeof out.records.items) {
    out.records.count = static_cast<UInt32>(records.size());
    std::ranges::copy(records, out.records.items);
  } else {
    outCarried = MessageMemory(records);
  }
  QLDataSetLength(data, 0);
}
