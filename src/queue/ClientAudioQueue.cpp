#include "queue/ClientAudioQueue.h"

#include <algorithm>

#include "platform/threads/HostClock.h"
#include "queue/AQClientMgr.h"
#include "queue/protocol/QueueBufferBlock.h"
#include "realtime/RemovedListeners.h"

MessageTarget ClientAudioQueue::FindServer() {
  const MessageTarget server = AQClientMgr::Get().GetServer();
  if (server.processID != mServerProcessID) Invalidate();
  return server;
}

void ClientAudioQueue::Invalidate() {
  if (mIsGone.exchange(true)) return;
  ExpectNoBuffers();
  mClient->CallSoon([weak = weak_from_this()] {
    if (const auto queue = weak.lock()) queue->PropertyChanged(kQueueProperty_IsRunning);
  });
}

void ClientAudioQueue::EndCallbacks() {
  mBufferCallbacks.Remove();
  (void)RemoveAllListeners();
  ExpectNoBuffers();
}

void ClientAudioQueue::AwaitCallbacks() {
  const UInt64 end = HostTimeAfter(100'000'000);  // for both
  mBufferCallbacks.AwaitOthers(end);
  const UInt64 left = end - std::min(end, mach_absolute_time());
  RemoveAllListeners().AwaitCalls(left);  // among them are those that are still in a call
}

RemovedListeners ClientAudioQueue::RemoveAllListeners() {
  return mListeners.Remove([](const PropertyListener&) { return true; });
}

void ClientAudioQueue::ExpectNoBuffers() {
  const HvMutex::Locker lock(mBufferCountGuard);
  mEnqueuedBuffers = 0;
  mBufferCountGuard.NotifyAll();
}

OSStatus ClientAudioQueue::AllocateBuffer(const AudioQueueIPC::AllocateBuffer::In& request,
                                          AudioQueueBufferRef& outBuffer) {
  auto buffer = std::make_unique<Buffer>();
  AudioQueueIPC::AllocateBuffer::Out answer{};
  if (const OSStatus status = Send<AudioQueueIPC::AllocateBuffer>("AllocateBuffer", request, answer)) return status;

  buffer->id = answer.buffer;
  buffer->capacity = request.capacity;
  buffer->packetDescriptionCapacity = request.descriptionCapacity;
  void* descriptions = nullptr;
  if (request.memory != 0) {
    buffer->data = MessageMemory::Find(request.memory).data();
    descriptions = MessageMemory::Find(request.descriptions).data();
  } else {
    const QueueBufferBlock block(mServerProcessID, answer.buffer, request.capacity, request.descriptionCapacity);
    if (const int error = buffer->memory.Init(false, block.name, block.size)) {
      Send<AudioQueueIPC::FreeBuffer>("AllocateBuffer", {.buffer = answer.buffer});
      return error;
    }
    buffer->data = buffer->memory.Address();
    if (request.descriptionCapacity != 0) descriptions = buffer->memory.Address() + block.descriptionsOffset;
  }
  buffer->packetDescriptions = static_cast<AudioStreamPacketDescription*>(descriptions);
  outBuffer = buffer.get();
  const HvMutex::Locker lock(mLock);
  mBuffers.push_back(std::move(buffer));
  return kNoError;
}

OSStatus ClientAudioQueue::FreeBuffer(AudioQueueBufferRef buffer) {
  UInt32 id;
  if (const OSStatus status = GetBufferID(buffer, id)) return status;
  const OSStatus status = Send<AudioQueueIPC::FreeBuffer>("AudioQueueFreeBuffer", {.buffer = id});
  if (status == kQueueError_BufferEnqueued) return status;
  const HvMutex::Locker lock(mLock);
  std::erase_if(mBuffers, [id](const auto& each) { return each->id == id; });
  return status;
}

OSStatus ClientAudioQueue::GetBufferID(AudioQueueBufferRef buffer, UInt32& outID) const {
  const HvMutex::Locker lock(mLock);
  const auto found = std::ranges::find(mBuffers, buffer, &std::unique_ptr<Buffer>::get);
  if (found == mBuffers.end()) return kParameterError;
  outID = (*found)->id;
  return kNoError;
}

ClientAudioQueue::Buffer* ClientAudioQueue::FindBuffer(UInt32 id) const {
  const HvMutex::Locker lock(mLock);
  const auto found = std::ranges::find(mBuffers, id, &Buffer::id);
  return found == mBuffers.end() ? nullptr : found->get();
}

OSStatus ClientAudioQueue::EnqueueBuffer(const AudioQueueIPC::EnqueueBuffer::In& request, ByteSpan carried,
                                         XAudioTimeStamp& outStartTime) {
  {
    const HvMutex::Locker lock(mBufferCountGuard);
    if (mHandBackCalls > 0) return kQueueError_EnqueueDuringReset;
    ++mEnqueuedBuffers;
    ++mEnqueueCalls;
  }
  AudioQueueIPC::EnqueueBuffer::Out answer{};
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    return Send<AudioQueueIPC::EnqueueBuffer>("AudioQueueEnqueueBufferWithParameters", request, carried, answer);
  });
  if (status == kNoError) outStartTime = answer.startTime;
  if (status != kNoError) BufferCameBack();
  const HvMutex::Locker lock(mBufferCountGuard);
  if (--mEnqueueCalls == 0) mBufferCountGuard.NotifyAll();
  return status;
}

void ClientAudioQueue::BufferCameBack() {
  const HvMutex::Locker lock(mBufferCountGuard);
  if (mEnqueuedBuffers > 0 && --mEnqueuedBuffers == 0) mBufferCountGuard.NotifyAll();
}

OSStatus ClientAudioQueue::HandBackDuring(const std::function<OSStatus()>& request) {
  {
    // What the server enqueued after the request would stay there.
    const HvMutex::Locker lock(mBufferCountGuard);
    ++mHandBackCalls;
    while (mEnqueueCalls > 0) mBufferCountGuard.Wait();
  }
  const OSStatus status = CatchStatus(kMemoryFullError, -1, request);
  if (status == kNoError) ServicePendingCallbacks();
  const HvMutex::Locker lock(mBufferCountGuard);
  --mHandBackCalls;
  return status;
}

void ClientAudioQueue::ServicePendingCallbacks() {
  if (rendersOffline || isInMixer || mInCallback == CurrentThread()) return;
  constexpr int kMostWaits = 14;
  constexpr UInt64 kWait = 500'000'000;
  const HvMutex::Locker lock(mBufferCountGuard);
  if (!mClient->IsOnItsThread()) {
    for (int waits = 0; mEnqueuedBuffers > 0 && waits < kMostWaits;) waits += mBufferCountGuard.WaitFor(kWait);
    return;
  }
  for (int waits = 0; mEnqueuedBuffers > 0 && waits < kMostWaits;) {
    const HvMutex::Unlocker unlock(mBufferCountGuard);
    waits = mClient->ServeCallback() ? 0 : waits + 1;
  }
}

template <class Call>
void ClientAudioQueue::HandBack(Call&& call) {
  const ListenerCalls::Call inCallback(mBufferCallbacks);
  if (!inCallback.MayBegin()) return;
  const ThreadID outer = mInCallback.exchange(CurrentThread());
  call();
  BufferCameBack();
  mInCallback = outer;
}

void ClientAudioQueue::OutputBufferComplete(UInt32 bufferID) {
  Buffer* buffer = FindBuffer(bufferID);
  if (!buffer) return BufferCameBack();  // freed since it was played
  if (mCallback.output) HandBack([&] { mCallback.output(mCallback.userData, GetRef(), buffer); });
}

void ClientAudioQueue::CompleteOutput(std::span<const UInt32> bufferIDs) {
  for (const UInt32 id : bufferIDs) OutputBufferComplete(id);
}

void ClientAudioQueue::InputBufferComplete(UInt32 bufferID, UInt32 byteSize, const XAudioTimeStamp& startTime,
                                           UInt32 packets, std::span<const AudioStreamPacketDescription> descriptions) {
  Buffer* buffer = FindBuffer(bufferID);
  if (!buffer) return BufferCameBack();
  if (!mCallback.input) return;
  AudioTimeStamp time{};
  CopyTime(startTime, time);
  buffer->byteSize = std::min(byteSize, buffer->capacity);
  packets = std::min(packets, buffer->byteSize / mCallback.packetBytes);
  const AudioStreamPacketDescription* given = nullptr;
  if (buffer->packetDescriptions) {
    packets = buffer->packetDescriptionCount = std::min(packets, buffer->packetDescriptionCapacity);
    given = buffer->packetDescriptions;
  } else if (!descriptions.empty()) {
    packets = std::min(packets, static_cast<UInt32>(descriptions.size()));
    given = descriptions.data();
  }
  HandBack([&] { mCallback.input(mCallback.userData, GetRef(), buffer, &time, packets, given); });
}

bool ClientAudioQueue::HasListener(UInt32 propertyID) const {
  return mListeners.Has([=](const PropertyListener& listener) { return listener.propertyID == propertyID; });
}

RemovedListeners ClientAudioQueue::TakeOff(const PropertyListener& listener) {
  return mListeners.Remove([&](const PropertyListener& other) { return other == listener; });
}

OSStatus ClientAudioQueue::AddPropertyListener(UInt32 propertyID, AudioQueuePropertyListenerProc procedure,
                                               void* userData) {
  const HvMutex::Locker calls(mListenerCalls);  // until the server knows, the next listener is not the second one
  const bool isKnown = HasListener(propertyID);
  const PropertyListener listener{propertyID, procedure, userData};
  mListeners.Add(listener);
  if (isKnown) return kNoError;
  const OSStatus status =
      Send<AudioQueueIPC::AddPropertyListener>("AudioQueueAddPropertyListener", {.property = propertyID});
  if (status != kNoError) (void)TakeOff(listener);
  return status;
}

OSStatus ClientAudioQueue::RemovePropertyListener(UInt32 propertyID, AudioQueuePropertyListenerProc procedure,
                                                  void* userData) {
  RemovedListeners removed;
  OSStatus status = kNoError;
  {
    const HvMutex::Locker calls(mListenerCalls);
    removed = TakeOff({propertyID, procedure, userData});
    if (!HasListener(propertyID)) {
      status =
          Send<AudioQueueIPC::RemovePropertyListener>("AudioQueueRemovePropertyListener", {.property = propertyID});
    }
  }
  const OSStatus callStatus = AwaitCalls(removed);
  return status != kNoError ? status : callStatus;
}

void ClientAudioQueue::PropertyChanged(UInt32 propertyID) {
  mListeners.Call(
      [=](const PropertyListener& listener) { return listener.propertyID == propertyID; },
      [&](const PropertyListener& listener) { listener.procedure(listener.userData, GetRef(), propertyID); });
}

void ClientAudioQueue::PrintObject(FILE*) { Send<AudioQueueIPC::Show>("PrintObject", {}); }
