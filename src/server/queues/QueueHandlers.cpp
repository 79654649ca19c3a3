#include "server/queues/QueueHandlers.h"

#include "Quillon/QLData.h"
#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioQueueServer.h"
#include "server/common/MediaServerServices.h"
#include "server/queues/AQOfflineMixer.h"
#include "server/queues/MixerHandlers.h"
#include "server/queues/PlaybackQueue.h"
#include "server/queues/QueueAccessor.h"
#include "server/queues/QueueProperties.h"

namespace {

using namespace AudioQueueIPC;

OSStatus HandleQueryServer(const QueryServer::In&, QueryServer::Out& out) {
  out.processID = getpid();
  return kNoError;
}

OSStatus HandleNewQueue(const MessageSender& sender, const NewQueue::In& in, mach_port_t callbackPort,
                        NewQueue::Out& out) {
  const OSType codecType = in.isInput ? kComponentType_Encoder : kComponentType_Decoder;
  for (const MediaServerService* service : AllMediaServerServices()) {
    if (!service->checkCodecAccess) continue;
    ThrowIfError(service->checkCodecAccess(sender, codecType, in.format.formatID, in.flags));
  }
  out.queue = AQServer::Require(kQueueError_Gone)
                  ->NewQueue(sender, callbackPort, in.isInput != 0, in.format, in.flags)
                  ->SerialNumber();
  return kNoError;
}

OSStatus HandleDisposeQueue(PatientQueueAccessor queue, const DisposeQueue::In& in) {
  AudioQueueOwner& owner = queue.Owner();
  const auto mixer = owner.mixer.lock();
  if (!in.immediate && !queue->ScheduleDisposal()) return kNoError;  // it tells when everything has been heard
  owner.ReportStopLater(false);
  owner.EndQueue();
  queue.Close();
  if (mixer) mixer->ForgetQueue(in.queue);
  if (const auto server = AQServer::Instance()) server->QueueEnded(owner);
  return kNoError;
}

/// A queue ends itself without a message.
OSStatus HandleInternalDisposeQueue(const InternalDisposeQueue::In&) { return kParameterError; }

OSStatus HandleInternalStop(const MessageSender& sender, const InternalStop::In& in) {
  if (!sender.MayUse(getpid())) return kParameterError;
  const auto owner = AQServer::Require(kQueueError_Gone)->GetQueue({}, in.queue);
  const HvMutex::Tryer tryer(owner->GetMutex());
  if (!tryer.HasLock()) return kQueueError_Busy;
  const auto queue = owner->GetQueue();
  if (!queue) return kQueueError_Gone;
  owner->StopNow(*queue);
  return kNoError;
}

OSStatus HandleAllocateBuffer(QueueAccessor queue, const AllocateBuffer::In& in, AllocateBuffer::Out& out) {
  if (in.memory == 0 || !queue.IsForThisProcess()) {
    out.buffer = queue->AllocateBuffer(in.capacity, in.descriptionCapacity).id;
    return kNoError;
  }
  const auto memory = MessageMemory::Find(in.memory);
  const auto descriptions = MessageMemory::Find(in.descriptions);
  if (memory.size() < in.capacity ||
      descriptions.size() / sizeof(AudioStreamPacketDescription) < in.descriptionCapacity) {
    return kParameterError;
  }
  out.buffer = queue
                   ->AllocateBuffer(in.capacity, memory.data(), in.descriptionCapacity,
                                    reinterpret_cast<AudioStreamPacketDescription*>(descriptions.data()))
                   .id;
  return kNoError;
}

OSStatus HandleFreeBuffer(QueueAccessor queue, const FreeBuffer::In& in) {
  queue->FreeBuffer(in.buffer);
  return kNoError;
}

/// The next items of carried memory, copied to where they are aligned.
template <class Item>
std::vector<Item> TakeItems(ByteReader& reader, UInt32 count) {
  const ByteSpan bytes = reader.Bytes(UInt64{count} * sizeof(Item));
  std::vector<Item> items(count);
  if (count != 0) std::memcpy(items.data(), bytes.data(), bytes.size());
  return items;
}

OSStatus HandleEnqueueBuffer(QueueAccessor queue, const EnqueueBuffer::In& in, ByteSpan carried,
                             EnqueueBuffer::Out& out) {
  if (!queue.Owner().GetOutbox().HasRoom()) return kMemoryFullError;
  std::vector<AudioStreamPacketDescription> descriptions;
  std::vector<AudioQueueParameterEvent> events;
  if (!carried.empty()) {
    ByteReader reader(carried, kParameterError);
    descriptions = TakeItems<AudioStreamPacketDescription>(reader, in.descriptions);
    events = TakeItems<AudioQueueParameterEvent>(reader, in.parameterEvents);
  }
  const XAudioTimeStamp start = queue->EnqueueBuffer(
      queue->FindBufferByID(in.buffer),
      {in.byteSize, in.descriptionsInBuffer, descriptions, in.trimAtStart, in.trimAtEnd, events, in.startTime});
  if (in.wantsStartTime) out.startTime = start;
  return kNoError;
}

OSStatus HandleStart(PatientQueueAccessor queue, const Start::In& in) {
  queue.SetSessionPlayState(kClientPlayState_Running);
  const auto mixer = queue.Owner().mixer.lock();
  if (mixer && in.time.flags != 0) {
    queue.Close();
    mixer->ScheduleQueueStart(in.queue, in.time);
    return kNoError;
  }
  try {
    queue->Start(in.time);
  } catch (...) {
    queue.SetSessionPlayState(kClientPlayState_Stopped);
    throw;
  }
  return kNoError;
}

OSStatus HandlePrime(PatientQueueAccessor queue, const Prime::In& in, Prime::Out& out) {
  queue.SetSessionPlayState(kClientPlayState_Primed);
  try {
    out.frames = queue->Playback().Prime(in.frames);
  } catch (...) {
    queue.SetSessionPlayState(kClientPlayState_Stopped);
    throw;
  }
  return kNoError;
}

OSStatus HandleStop(PatientQueueAccessor queue, const Stop::In& in) {
  const auto state = queue->Stop(in.immediate != 0);
  if (state == AudioQueueObject::kStopQueued) return kNoError;
  const auto stopped = (*queue).shared_from_this();
  queue.SetSessionPlayState(kClientPlayState_Stopped);
  if (state == AudioQueueObject::kStopped) stopped->PropertyChanged(kQueueProperty_IsRunning);
  return kNoError;
}

OSStatus HandlePause(PatientQueueAccessor queue, const Pause::In&) {
  queue->BeginPause(false);
  CatchStatus(0, 0, [&] {  // the queue is paused whatever the host says
    queue.SetSessionPlayState(kClientPlayState_Paused);
    return kNoError;
  });
  return kNoError;
}

OSStatus HandleFlush(QueueAccessor queue, const Flush::In& in) {
  in.immediate ? queue->PerformFlush() : queue->ScheduleFlush();
  return kNoError;
}

OSStatus HandleReset(PatientQueueAccessor queue, const Reset::In&) {
  queue->Reset();
  return kNoError;
}

OSStatus HandleGetPropertySize(QueueAccessor queue, const GetPropertySize::In& in, GetPropertySize::Out& out) {
  out.size = QueueProperties(*queue).GetSize(in.property);
  return kNoError;
}

OSStatus HandleGetProperty(QueueAccessor queue, const GetProperty::In& in, GetProperty::Out&, MessageMemory& value) {
  const QLRef data = QueueProperties(*queue).Get(in.property);
  value = MessageMemory(ByteSpan(QLDataGetBytePtr(data), QLDataGetLength(data)));
  return kNoError;
}

OSStatus HandleSetProperty(QueueAccessor queue, const SetProperty::In& in, ByteSpan value) {
  QueueProperties(*queue).Set(in.property, value, queue.IsForThisProcess());
  return kNoError;
}

OSStatus HandleAddPropertyListener(QueueAccessor queue, const AddPropertyListener::In& in) {
  queue->AddPropertyListener(in.property);
  return kNoError;
}

OSStatus HandleRemovePropertyListener(QueueAccessor queue, const RemovePropertyListener::In& in) {
  queue->RemovePropertyListener(in.property);
  return kNoError;
}

OSStatus HandleGetParameter(QueueAccessor queue, const GetParameter::In& in, GetParameter::Out& out) {
  out.value = queue->GetParameter(in.parameter);
  return kNoError;
}

OSStatus HandleSetParameter(QueueAccessor queue, const SetParameter::In& in) {
  queue->SetParameter(in.parameter, in.value);
  return kNoError;
}

OSStatus HandleCreateTimeline(QueueAccessor queue, const CreateTimeline::In&, CreateTimeline::Out& out) {
  out.timeline = queue->CreateTimeline();
  return kNoError;
}

OSStatus HandleDisposeTimeline(QueueAccessor queue, const DisposeTimeline::In& in) {
  queue->DisposeTimeline(in.timeline);
  return kNoError;
}

OSStatus HandleQueueGetCurrentTime(QueueAccessor queue, const QueueGetCurrentTime::In& in,
                                   QueueGetCurrentTime::Out& out) {
  bool discontinuity = false;
  out.time = queue->GetCurrentQueueTime(in.timeline, discontinuity);
  out.discontinuity = discontinuity;
  return kNoError;
}

OSStatus HandleDeviceGetCurrentTime(QueueAccessor queue, const DeviceGetCurrentTime::In&,
                                    DeviceGetCurrentTime::Out& out) {
  out.time = queue->GetCurrentDeviceTime();
  return kNoError;
}

OSStatus HandleDeviceTranslateTime(QueueAccessor queue, const DeviceTranslateTime::In& in,
                                   DeviceTranslateTime::Out& out) {
  out.time = in.wanted;
  queue->DeviceTranslateTime(in.time, out.time);
  return kNoError;
}

OSStatus HandleDeviceGetNearestStartTime(QueueAccessor queue, const DeviceGetNearestStartTime::In& in,
                                         DeviceGetNearestStartTime::Out& out) {
  out.time = in.time;
  queue->DeviceGetNearestStartTime(out.time, in.flags);
  return kNoError;
}

OSStatus HandleSetOfflineRenderFormat(PatientQueueAccessor queue, const SetOfflineRenderFormat::In& in,
                                      ByteSpan layout) {
  std::optional<PlaybackQueue::OfflineFormat> format;
  if (in.hasFormat) format = {in.format, LayoutFromMessage(layout)};
  queue->Playback().SetOfflineRender(std::move(format), nullptr);
  const auto mixer = std::exchange(queue.Owner().mixer, {}).lock();
  queue.Close();
  if (mixer) mixer->ForgetQueue(in.queue);
  return kNoError;
}

OSStatus HandleOfflineRender(PatientQueueAccessor queue, const OfflineRender::In& in, OfflineRender::Out& out,
                             MessageMemory& completions) {
  AQBuffer& buffer = queue->FindBufferByID(in.buffer);
  if (!queue->IsOffline()) return kQueueError_WrongRenderMode;
  PlaybackQueue& playback = queue->Playback();
  playback.OfflineRender(in.time, buffer, in.frames);
  out.byteSize = buffer.byteSize;
  completions = WordsToCarry(playback.TakeOfflineCompletions());
  return kNoError;
}

OSStatus HandleShow(QueueAccessor queue, const Show::In&) {
  queue->PrintObject(stdout);
  return kNoError;
}

OSStatus HandleRequestDisposalNotification(QueueAccessor queue, const RequestDisposalNotification::In& in,
                                           mach_port_t port) {
  queue.Owner().AddDisposalListener(port, in.token);
  return kNoError;
}

OSStatus HandleEnqueueSilence(QueueAccessor queue, const EnqueueSilence::In& in) {
  queue->Playback().EnqueueSilence(in.options, in.value);
  return kNoError;
}

OSStatus HandleScheduleParameters(QueueAccessor queue, const ScheduleParameters::In& in) {
  queue->ScheduleParameters(in.time, {in.parameters.items, in.parameters.count}, {in.values.items, in.values.count});
  return kNoError;
}

OSStatus HandleGetPendingCallbackMessages(QueueAccessor queue, const GetPendingCallbackMessages::In&,
                                          GetPendingCallbackMessages::Out& out, MessageMemory& carried) {
  queue.Owner().GetOutbox().GetPendingCallbackMessages(out, carried);
  return kNoError;
}

OSStatus HandleProcessingTapNew(const ProcessingTapNew::In&, ProcessingTapNew::Out&) { return kNoError; }
OSStatus HandleProcessingTapDispose(const ProcessingTapDispose::In&) { return kNoError; }
OSStatus HandleProcessingTapGetSourceAudio(const ProcessingTapGetSourceAudio::In& in,
                                           ProcessingTapGetSourceAudio::Out& out) {
  out.time = in.time;
  return kNoError;
}

}  // namespace

constexpr MIGSubsystem kAudioQueueProtocol = MessageProtocol<
    Serves<QueryServer, HandleQueryServer>, Serves<NewQueue, HandleNewQueue>, Serves<DisposeQueue, HandleDisposeQueue>,
    Serves<InternalDisposeQueue, HandleInternalDisposeQueue>, Serves<AllocateBuffer, HandleAllocateBuffer>,
    Serves<FreeBuffer, HandleFreeBuffer>, Serves<EnqueueBuffer, HandleEnqueueBuffer>, Serves<Start, HandleStart>,
    Serves<Prime, HandlePrime>, Serves<Stop, HandleStop>, Serves<InternalStop, HandleInternalStop>,
    Serves<Pause, HandlePause>, Serves<Flush, HandleFlush>, Serves<Reset, HandleReset>,
    Serves<GetPropertySize, HandleGetPropertySize>, Serves<GetProperty, HandleGetProperty>,
    Serves<SetProperty, HandleSetProperty>, Serves<AddPropertyListener, HandleAddPropertyListener>,
    Serves<RemovePropertyListener, HandleRemovePropertyListener>, Serves<GetParameter, HandleGetParameter>,
    Serves<SetParameter, HandleSetParameter>, Serves<CreateTimeline, HandleCreateTimeline>,
    Serves<DisposeTimeline, HandleDisposeTimeline>, Serves<QueueGetCurrentTime, HandleQueueGetCurrentTime>,
    Serves<DeviceGetCurrentTime, HandleDeviceGetCurrentTime>, Serves<DeviceTranslateTime, HandleDeviceTranslateTime>,
    Serves<DeviceGetNearestStartTime, HandleDeviceGetNearestStartTime>,
    Serves<SetOfflineRenderFormat, HandleSetOfflineRenderFormat>, Serves<OfflineRender, HandleOfflineRender>,
    Serves<Show, HandleShow>, Serves<RequestDisposalNotification, HandleRequestDisposalNotification>,
    Serves<EnqueueSilence, HandleEnqueueSilence>, Serves<ScheduleParameters, HandleScheduleParameters>,
    Serves<GetPendingCallbackMessages, HandleGetPendingCallbackMessages>, Serves<MixerNew, HandleMixerNew>,
    Serves<MixerDispose, HandleMixerDispose>, Serves<MixerConnectQueue, HandleMixerConnectQueue>,
    Serves<MixerRender, HandleMixerRender>, Serves<MixerGetPropertySize, HandleMixerGetPropertySize>,
    Serves<MixerGetProperty, HandleMixerGetProperty>, Serves<MixerSetProperty, HandleMixerSetProperty>,
    Serves<MixerReset, HandleMixerReset>, Serves<ProcessingTapNew, HandleProcessingTapNew>,
    Serves<ProcessingTapDispose, HandleProcessingTapDispose>,
    Serves<ProcessingTapGetSourceAudio, HandleProcessingTapGetSourceAudio>>::kSubsystem;
