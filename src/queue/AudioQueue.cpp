#include "Sonorix/AudioQueue.h"

#include <algorithm>

#include "Sonorix/AudioSession.h"
#include "platform/runtime/QLObject.h"
#include "queue/AQClientMgr.h"
#include "queue/AQDisposalListeners.h"
#include "queue/PropertyRequests.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

using namespace AudioQueueIPC;

/// Runs the body of a public function on the queue that the reference names.
template <class Body>
OSStatus QueueCall(AudioQueueRef ref, Body&& body) {
  return CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    const auto queue = AQClientMgr::Get().FindQueue(ref);
    return queue ? body(*queue) : kParameterError;
  });
}

/// For functions that are one request. The name is theirs.
template <class Message, class... Arguments>
OSStatus RequestCall(AudioQueueRef ref, const char* function, const typename Message::In& in,
                     Arguments&&... arguments) {
  return QueueCall(ref, [&](ClientAudioQueue& queue) { return queue.Send<Message>(function, in, arguments...); });
}

OSStatus NewQueueOf(bool isInput, const AudioStreamBasicDescription& format, const ClientAudioQueue::Callback& callback,
                    QLRunLoopRef runLoop, QLStringRef runLoopMode, UInt32 flags, AudioQueueRef& outQueue) {
  constexpr UInt32 kMostSeconds = 3;
  AQClientMgr& manager = AQClientMgr::Get();
  const auto loop = RunLoop::FromRef(runLoop);
  if (runLoop && !loop) return kParameterError;
  const auto client = manager.FindClient(loop, runLoopMode ? QLUTF8(runLoopMode) : std::string(RunLoop::kCommonModes));
  NewQueue::Out answer{};
  while (true) {
    AudioSessionCreateForPID();
    const MessageTarget server = manager.GetServer();
    const OSStatus status = SendRequest<NewQueue>(server, {.isInput = isInput, .format = format, .flags = flags},
                                                  client->GetMachPort(), answer);
    if (status == kNoError) {
      auto queue = std::make_shared<ClientAudioQueue>(client, answer.queue, server.processID, callback);
      outQueue = queue->GetRef();
      manager.AddQueue(std::move(queue));
      return kNoError;
    }
    if (status != kSend_InvalidDestination || !XRemoteMachServer::AwaitMediaServer(kMostSeconds)) {
      return CheckRPCTimeout(status, "AudioQueueNew", server.processID);
    }
  }
}

OSStatus AudioQueueNew(bool isInput, const AudioStreamBasicDescription* format,
                       const ClientAudioQueue::Callback& callback, QLRunLoopRef runLoop, QLStringRef runLoopMode,
                       UInt32 flags, AudioQueueRef* outQueue) {
  if (!format || !outQueue) return kParameterError;
  *outQueue = nullptr;
  return CatchStatus(kMemoryFullError, -1,
                     [&] { return NewQueueOf(isInput, *format, callback, runLoop, runLoopMode, flags, *outQueue); });
}

OSStatus AllocateOver(AudioQueueRef ref, void* memory, UInt32 capacity, AudioStreamPacketDescription* descriptions,
                      UInt32 descriptionCapacity, AudioQueueBufferRef& outBuffer) {
  if (!InMediaServer()) return kQueueError_MemoryNotAllowed;
  return QueueCall(ref, [&](ClientAudioQueue& queue) {
    const auto data = MessageMemory::Borrow({static_cast<const UInt8*>(memory), capacity});
    const auto room = MessageMemory::Borrow(
        {reinterpret_cast<const UInt8*>(descriptions), size_t{descriptionCapacity} * sizeof *descriptions});
    return queue.AllocateBuffer({.memory = data.Handle(),
                                 .capacity = capacity,
                                 .descriptions = room.Handle(),
                                 .descriptionCapacity = descriptionCapacity},
                                outBuffer);
  });
}

template <class Item>
void Append(std::vector<UInt8>& bytes, const Item* items, UInt32 count) {
  const auto* first = reinterpret_cast<const UInt8*>(items);
  bytes.insert(bytes.end(), first, first + size_t{count} * sizeof *items);
}

}  // namespace

OSStatus AudioQueueNewOutput(const AudioStreamBasicDescription* format, AudioQueueOutputCallback callback,
                             void* userData, QLRunLoopRef runLoop, QLStringRef runLoopMode, UInt32 flags,
                             AudioQueueRef* outQueue) {
  if (!callback) return kParameterError;
  return AudioQueueNew(false, format, {callback, nullptr, userData, 1}, runLoop, runLoopMode, flags, outQueue);
}

OSStatus AudioQueueNewInput(const AudioStreamBasicDescription* format, AudioQueueInputCallback callback, void* userData,
                            QLRunLoopRef runLoop, QLStringRef runLoopMode, UInt32 flags, AudioQueueRef* outQueue) {
  if (!callback) return kParameterError;
  const UInt32 packetBytes = format ? std::max<UInt32>(format->bytesPerPacket, 1) : 1;
  return AudioQueueNew(true, format, {nullptr, callback, userData, packetBytes}, runLoop, runLoopMode, flags, outQueue);
}

OSStatus AudioQueueDispose(AudioQueueRef ref, UInt8 immediate) {
  return CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    AQClientMgr& manager = AQClientMgr::Get();
    const auto queue = manager.RemoveQueue(ref);
    if (!queue) return kParameterError;
    queue->EndCallbacks();
    const auto letGo = [&] { manager.PlayedOut(queue->CallbackPort(), queue->QueueID()); };
    if (!immediate) {
      manager.KeepPlayingOut(queue);
      const RequestDisposalNotification::In request{.token = queue->QueueID()};
      if (queue->Send<RequestDisposalNotification>("AudioQueueDispose", request, queue->CallbackPort())) letGo();
    }
    const OSStatus status = queue->Send<DisposeQueue>("AudioQueueDispose", {.immediate = immediate != 0});
    if (status != kNoError) letGo();
    queue->AwaitCallbacks();
    return status;
  });
}

OSStatus AudioQueueRequestDisposalNotification(AudioQueueRef ref, AudioQueueDisposalCallback callback, void* userData) {
  if (!callback) return kParameterError;
  return QueueCall(ref, [&](ClientAudioQueue& queue) {
    return AQDisposalListeners::Add([=] { callback(userData, ref); },
                                    [&](mach_port_t port, UInt32 token) {
                                      return queue.Send<RequestDisposalNotification>(
                                          "AudioQueueRequestDisposalNotification", {.token = token}, port);
                                    });
  });
}

OSStatus AudioQueueAllocateBuffer(AudioQueueRef queue, UInt32 capacity, AudioQueueBufferRef* outBuffer) {
  return AudioQueueAllocateBufferWithPacketDescriptions(queue, capacity, 0, outBuffer);
}

OSStatus AudioQueueAllocateBufferWithPacketDescriptions(AudioQueueRef ref, UInt32 capacity, UInt32 descriptionCapacity,
                                                        AudioQueueBufferRef* outBuffer) {
  if (!outBuffer) return kParameterError;
  return QueueCall(ref, [&](ClientAudioQueue& queue) {
    return queue.AllocateBuffer({.capacity = capacity, .descriptionCapacity = descriptionCapacity}, *outBuffer);
  });
}

OSStatus AudioQueueAllocateBufferWithMemory(AudioQueueRef queue, void* memory, UInt32 capacity,
                                            AudioQueueBufferRef* outBuffer) {
  if (!memory || !outBuffer) return kParameterError;
  return AllocateOver(queue, memory, capacity, nullptr, 0, *outBuffer);
}

OSStatus AudioQueueAllocateBufferWithPacketDescriptionsWithMemory(AudioQueueRef queue, void* memory, UInt32 capacity,
                                                                  AudioStreamPacketDescription* descriptions,
                                                                  UInt32 descriptionCapacity,
                                                                  AudioQueueBufferRef* outBuffer) {
  if (!memory || !descriptions || !outBuffer) return kParameterError;
  return AllocateOver(queue, memory, capacity, descriptions, descriptionCapacity, *outBuffer);
}

OSStatus AudioQueueFreeBuffer(AudioQueueRef ref, AudioQueueBufferRef buffer) {
  if (!buffer) return kParameterError;
  return QueueCall(ref, [&](ClientAudioQueue& queue) { return queue.FreeBuffer(buffer); });
}

OSStatus AudioQueueEnqueueBuffer(AudioQueueRef queue, AudioQueueBufferRef buffer, UInt32 descriptionCount,
                                 const AudioStreamPacketDescription* descriptions) {
  return AudioQueueEnqueueBufferWithParameters(queue, buffer, descriptionCount, descriptions, 0, 0, 0, nullptr, nullptr,
                                               nullptr);
}

OSStatus AudioQueueEnqueueBufferWithParameters(AudioQueueRef ref, AudioQueueBufferRef buffer, UInt32 descriptionCount,
                                               const AudioStreamPacketDescription* descriptions,
                                               SInt32 trimFramesAtStart, SInt32 trimFramesAtEnd,
                                               UInt32 parameterEventCount,
                                               const AudioQueueParameterEvent* parameterEvents,
                                               const AudioTimeStamp* startTime, AudioTimeStamp* outStartTime) {
  if (!buffer) return kParameterError;
  return QueueCall(ref, [&](ClientAudioQueue& queue) -> OSStatus {
    if ((descriptionCount > 0 && !descriptions) || (parameterEventCount > 0 && !parameterEvents)) {
      return kParameterError;
    }
    EnqueueBuffer::In request{.trimAtStart = trimFramesAtStart,
                              .trimAtEnd = trimFramesAtEnd,
                              .parameterEvents = parameterEventCount,
                              .startTime = ToXAudioTimeStamp(startTime),
                              .wantsStartTime = outStartTime != nullptr};
    if (const OSStatus status = queue.GetBufferID(buffer, request.buffer)) return status;
    // The server reads descriptions that lie in the buffer there.
    const bool areInBuffer = descriptionCount > 0 && descriptions == buffer->packetDescriptions;
    if (areInBuffer) buffer->packetDescriptionCount = descriptionCount;
    request.byteSize = buffer->byteSize;
    request.descriptionsInBuffer = buffer->packetDescriptionCount;
    request.descriptions = areInBuffer ? 0 : descriptionCount;
    std::vector<UInt8> carried;
    Append(carried, descriptions, request.descriptions);
    Append(carried, parameterEvents, parameterEventCount);

    XAudioTimeStamp actualStart = request.startTime;
    const OSStatus status = queue.EnqueueBuffer(request, carried, actualStart);
    if (outStartTime) CopyTime(actualStart, *outStartTime);
    return status;
  });
}

OSStatus AudioQueueEnqueueSilence(AudioQueueRef queue, UInt32 options, SInt64 value) {
  return RequestCall<EnqueueSilence>(queue, __func__, {.options = options, .value = value});
}

OSStatus AudioQueueStart(AudioQueueRef queue, const AudioTimeStamp* startTime) {
  return RequestCall<Start>(queue, __func__, {.time = ToXAudioTimeStamp(startTime)});
}

OSStatus AudioQueuePrime(AudioQueueRef queue, UInt32 frames, UInt32* outFramesPrepared) {
  Prime::Out answer{};
  const OSStatus status = RequestCall<Prime>(queue, __func__, {.frames = frames}, answer);
  if (outFramesPrepared) *outFramesPrepared = answer.frames;
  return status;
}

OSStatus AudioQueueStop(AudioQueueRef ref, UInt8 immediate) {
  return QueueCall(ref, [&](ClientAudioQueue& queue) {
    const auto stop = [&] { return queue.Send<Stop>("AudioQueueStop", {.immediate = immediate != 0}); };
    return immediate ? queue.HandBackDuring(stop) : stop();
  });
}

OSStatus AudioQueuePause(AudioQueueRef queue) { return RequestCall<Pause>(queue, __func__, {}); }

OSStatus AudioQueueFlush(AudioQueueRef queue) { return RequestCall<Flush>(queue, __func__, {}); }

OSStatus AudioQueueReset(AudioQueueRef ref) {
  return QueueCall(ref, [](ClientAudioQueue& queue) {
    return queue.HandBackDuring([&] { return queue.Send<Reset>("AudioQueueReset", {}); });
  });
}

OSStatus AudioQueueGetParameter(AudioQueueRef queue, UInt32 parameterID, Float32* outValue) {
  if (!outValue) return kParameterError;
  GetParameter::Out answer{};
  const OSStatus status = RequestCall<GetParameter>(queue, __func__, {.parameter = parameterID}, answer);
  if (status == kNoError) *outValue = answer.value;
  return status;
}

OSStatus AudioQueueSetParameter(AudioQueueRef queue, UInt32 parameterID, Float32 value) {
  return RequestCall<SetParameter>(queue, __func__, {.parameter = parameterID, .value = value});
}

OSStatus AudioQueueScheduleParameters(AudioQueueRef ref, const AudioTimeStamp* time, UInt32 count,
                                      const UInt32* parameterIDs, const Float32* values) {
  if (!parameterIDs || !values) return kParameterError;
  return QueueCall(ref, [&](ClientAudioQueue& queue) -> OSStatus {
    ScheduleParameters::In request{.time = ToXAudioTimeStamp(time)};
    for (UInt32 done = 0; done < count;) {
      const UInt32 next = std::min(count - done, kMostParametersAtOnce);
      request.parameters.count = request.values.count = next;
      std::copy_n(parameterIDs + done, next, request.parameters.items);
      std::copy_n(values + done, next, request.values.items);
      const OSStatus status = queue.Send<ScheduleParameters>("AudioQueueScheduleParameters", request);
      if (status != kNoError) return status;
      done += next;
    }
    return kNoError;
  });
}

OSStatus AudioQueueGetPropertySize(AudioQueueRef queue, UInt32 propertyID, UInt32* outSize) {
  if (!outSize) return kParameterError;
  GetPropertySize::Out answer{};
  const OSStatus status = RequestCall<GetPropertySize>(queue, __func__, {.property = propertyID}, answer);
  if (status == kNoError) *outSize = answer.size;
  return status;
}

OSStatus AudioQueueGetProperty(AudioQueueRef ref, UInt32 propertyID, void* outValue, UInt32* ioSize) {
  if (!outValue || !ioSize) return kParameterError;
  return QueueCall(ref, [&](ClientAudioQueue& queue) {
    return RequestProperty<GetProperty>(queue, "AudioQueueGetProperty", propertyID, outValue, *ioSize);
  });
}

OSStatus AudioQueueSetProperty(AudioQueueRef ref, UInt32 propertyID, const void* value, UInt32 size) {
  if (!value) return kParameterError;
  return QueueCall(ref, [&](ClientAudioQueue& queue) {
    return SendProperty<SetProperty>(queue, "AudioQueueSetProperty", propertyID, value, size);
  });
}

OSStatus AudioQueueAddPropertyListener(AudioQueueRef ref, UInt32 propertyID, AudioQueuePropertyListenerProc listener,
                                       void* userData) {
  if (!listener) return kParameterError;
  return QueueCall(ref,
                   [&](ClientAudioQueue& queue) { return queue.AddPropertyListener(propertyID, listener, userData); });
}

OSStatus AudioQueueRemovePropertyListener(AudioQueueRef ref, UInt32 propertyID, AudioQueuePropertyListenerProc listener,
                                          void* userData) {
  if (!listener) return kParameterError;
  return QueueCall(
      ref, [&](ClientAudioQueue& queue) { return queue.RemovePropertyListener(propertyID, listener, userData); });
}

OSStatus AudioQueueCreateTimeline(AudioQueueRef queue, AudioQueueTimelineID* outTimeline) {
  if (!outTimeline) return kParameterError;
  CreateTimeline::Out answer{};
  const OSStatus status = RequestCall<CreateTimeline>(queue, __func__, {}, answer);
  if (status == kNoError) *outTimeline = answer.timeline;
  return status;
}

OSStatus AudioQueueDisposeTimeline(AudioQueueRef queue, AudioQueueTimelineID timeline) {
  return RequestCall<DisposeTimeline>(queue, __func__, {.timeline = timeline});
}

OSStatus AudioQueueGetCurrentTime(AudioQueueRef queue, AudioQueueTimelineID timeline, AudioTimeStamp* outTime,
                                  UInt8* outDiscontinuity) {
  QueueGetCurrentTime::Out answer{};
  const OSStatus status = RequestCall<QueueGetCurrentTime>(queue, __func__, {.timeline = timeline}, answer);
  if (status != kNoError) return status;
  if (outTime) CopyTime(answer.time, *outTime);
  if (outDiscontinuity) *outDiscontinuity = answer.discontinuity != 0;
  return kNoError;
}

OSStatus AudioQueueDeviceGetCurrentTime(AudioQueueRef queue, AudioTimeStamp* outTime) {
  if (!outTime) return kParameterError;
  DeviceGetCurrentTime::Out answer{};
  const OSStatus status = RequestCall<DeviceGetCurrentTime>(queue, __func__, {}, answer);
  if (status == kNoError) CopyTime(answer.time, *outTime);
  return status;
}

OSStatus AudioQueueDeviceTranslateTime(AudioQueueRef queue, const AudioTimeStamp* time, AudioTimeStamp* ioTime) {
  if (!time || !ioTime) return kParameterError;
  DeviceTranslateTime::Out answer{};
  const OSStatus status = RequestCall<DeviceTranslateTime>(
      queue, __func__, {.time = ToXAudioTimeStamp(time), .wanted = ToXAudioTimeStamp(ioTime)}, answer);
  if (status == kNoError) CopyTime(answer.time, *ioTime);
  return status;
}

OSStatus AudioQueueDeviceGetNearestStartTime(AudioQueueRef queue, AudioTimeStamp* ioTime, UInt32 flags) {
  if (!ioTime) return kParameterError;
  DeviceGetNearestStartTime::Out answer{};
  const OSStatus status = RequestCall<DeviceGetNearestStartTime>(
      queue, __func__, {.time = ToXAudioTimeStamp(ioTime), .flags = flags}, answer);
  if (status == kNoError) CopyTime(answer.time, *ioTime);
  return status;
}

OSStatus AudioQueueSetOfflineRenderFormat(AudioQueueRef ref, const AudioStreamBasicDescription* format,
                                          const AudioChannelLayout* layout) {
  return QueueCall(ref, [&](ClientAudioQueue& queue) {
    queue.rendersOffline = format != nullptr;
    SetOfflineRenderFormat::In request{.hasFormat = format != nullptr};
    if (format) request.format = *format;
    const size_t layoutSize = layout ? AudioChannelLayoutSize(layout->numberChannelDescriptions) : 0;
    return queue.Send<SetOfflineRenderFormat>("AudioQueueSetOfflineRenderFormat", request,
                                              ByteSpan(reinterpret_cast<const UInt8*>(layout), layoutSize));
  });
}

OSStatus AudioQueueOfflineRender(AudioQueueRef ref, const AudioTimeStamp* time, AudioQueueBufferRef buffer,
                                 UInt32 frames) {
  if (!time || !buffer) return kParameterError;
  return QueueCall(ref, [&](ClientAudioQueue& queue) {
    OfflineRender::In request{.time = ToXAudioTimeStamp(time), .frames = frames};
    OfflineRender::Out answer{};
    MessageMemory completions;
    OSStatus status = queue.GetBufferID(buffer, request.buffer);
    if (status == kNoError) status = queue.Send<OfflineRender>("AudioQueueOfflineRender", request, answer, completions);
    if (status != kNoError) return status;
    buffer->byteSize = std::min(answer.byteSize, buffer->capacity);
    queue.CompleteOutput({reinterpret_cast<const UInt32*>(completions.data()), answer.completions});
    return status;
  });
}
