#include "QueueServerDouble.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <iostream>
#include <map>

#include "Sonorix/AudioQueue.h"
#include "queue/service/protocol/AQClientCallbackMessageQueue.h"
#include "queue/service/protocol/QueueBufferBlock.h"
#include "support/Peer.h"

namespace {

using namespace AudioQueueIPC;

QueueServerDouble* sServer = nullptr;

struct Buffer {
  UInt32 capacity;
  SharableMemoryBlock memory;
  bool isEnqueued = false;
};

class Queue final : public XMachServer::Client {
 public:
  Queue(mach_port_t port, const MessageSender& sender, bool isInput)
      : Client(port, sender), news(SerialNumber(), port), mIsInput(isInput) {}

  void Enqueue(UInt32 buffer) {
    mEnqueued.push_back(buffer);
    if (isRunning) HandBack();
  }
  void HandBack() {
    for (const UInt32 id : std::exchange(mEnqueued, {})) {
      Buffer& buffer = *buffers[id];
      buffer.isEnqueued = false;
      if (mIsInput) {
        std::fill_n(buffer.memory.Address(), buffer.capacity, static_cast<UInt8>(id));
        news.InputCallback(id, buffer.capacity, {.sampleTime = id}, 1, {});
      } else {
        news.OutputCallback(id);
      }
    }
  }

  HvMutex mutex;
  AQClientCallbackMessageQueue news;
  bool isRunning = false;
  std::map<UInt32, std::unique_ptr<Buffer>> buffers;
  std::map<UInt32, std::vector<UInt8>> properties;
  Float32 parametersSet = 0;
  std::vector<UInt32> listened;
  mach_port_t disposalPort = kNoPort;
  UInt32 disposalToken = 0;

 private:
  const bool mIsInput;
  std::vector<UInt32> mEnqueued;
};

/// A queue of the sender, locked.
class OpenQueue {
 public:
  template <class Fields>
  OpenQueue(const MessageSender& sender, const Fields& in)
      : mQueue(sServer->GetClient<Queue>(sender, in.queue)), mLock(mQueue->mutex) {}

  Queue* operator->() const { return mQueue.get(); }
  Queue& operator*() const { return *mQueue; }

 private:
  const std::shared_ptr<Queue> mQueue;
  const HvMutex::Locker mLock;
};

OSStatus HandleQueryServer(const QueryServer::In&, QueryServer::Out& out) {
  out.processID = getpid();
  return kNoError;
}
OSStatus HandleNewQueue(const MessageSender& sender, const NewQueue::In& in, mach_port_t port, NewQueue::Out& out) {
  if (in.format.formatID == 0) return kQueueError_FormatNotSupported;
  const auto queue = std::make_shared<Queue>(port, sender, in.isInput);
  out.queue = queue->SerialNumber();
  return sServer->AddMachClient(queue);
}
OSStatus HandleDisposeQueue(OpenQueue queue, const DisposeQueue::In&) {
  if (queue->disposalPort != kNoPort) {
    SendCallback<AudioQueueCallbacks::QueueDisposed>(queue->disposalPort, {.token = queue->disposalToken + 1});
    SendCallback<AudioQueueCallbacks::QueueDisposed>(queue->disposalPort, {.token = queue->disposalToken});
    mach_port_mod_refs(queue->disposalPort, PortRight::kSend, -1);
  }
  sServer->RemoveMachClient(*queue);
  return kNoError;
}
OSStatus HandleRequestDisposalNotification(OpenQueue queue, const RequestDisposalNotification::In& in,
                                           mach_port_t port) {
  mach_port_mod_refs(port, PortRight::kSend, 1);
  queue->disposalPort = port;
  queue->disposalToken = in.token;
  return kNoError;
}
OSStatus HandleAllocateBuffer(OpenQueue queue, const AllocateBuffer::In& in, AllocateBuffer::Out& out) {
  static std::atomic<UInt32> sLast = 0;
  out.buffer = ++sLast;
  const QueueBufferBlock block(getpid(), out.buffer, in.capacity, in.descriptionCapacity);
  auto buffer = std::make_unique<Buffer>();
  buffer->capacity = in.capacity;
  if (in.memory != 0) {
    buffer->memory.Set(MessageMemory::Find(in.memory).data(), in.capacity);
  } else if (const int error = buffer->memory.Init(true, block.name, block.size)) {
    return error;
  }
  queue->buffers[out.buffer] = std::move(buffer);
  return kNoError;
}
OSStatus HandleFreeBuffer(OpenQueue queue, const FreeBuffer::In& in) {
  if (queue->buffers.at(in.buffer)->isEnqueued) return kQueueError_BufferEnqueued;
  queue->buffers.erase(in.buffer);
  return kNoError;
}
OSStatus HandleEnqueueBuffer(OpenQueue queue, const EnqueueBuffer::In& in, ByteSpan carried, EnqueueBuffer::Out& out) {
  const size_t expected = in.descriptions * sizeof(AudioStreamPacketDescription) + in.parameterEvents * size_t{8};
  if (carried.size() != expected || !queue->buffers.contains(in.buffer)) return kParameterError;
  queue->buffers[in.buffer]->isEnqueued = true;
  out.startTime = in.startTime;
  out.startTime.sampleTime += in.descriptionsInBuffer * 1000 + in.descriptions * 100;
  queue->Enqueue(in.buffer);
  return kNoError;
}
OSStatus HandleStart(OpenQueue queue, const Start::In&) {
  queue->isRunning = true;
  queue->HandBack();
  return kNoError;
}
OSStatus HandlePause(OpenQueue queue, const Pause::In&) {
  queue->isRunning = false;
  return kNoError;
}
OSStatus HandleStop(OpenQueue queue, const Stop::In& in) {
  queue->isRunning = false;
  if (in.immediate) queue->HandBack();
  return kNoError;
}
OSStatus HandleReset(OpenQueue queue, const Reset::In&) {
  queue->HandBack();
  return kNoError;
}
/// Never answers.
OSStatus HandleFlush(const Flush::In&) {
  pause();
  return kNoError;
}
OSStatus HandleScheduleParameters(OpenQueue queue, const ScheduleParameters::In& in) {
  if (in.parameters.count != in.values.count) return kParameterError;
  for (UInt32 i = 0; i < in.values.count; ++i) queue->parametersSet += in.values.items[i];
  return kNoError;
}
OSStatus HandleGetParameter(OpenQueue queue, const GetParameter::In&, GetParameter::Out& out) {
  out.value = queue->parametersSet;
  return kNoError;
}
OSStatus HandleSetProperty(OpenQueue queue, const SetProperty::In& in, ByteSpan value) {
  queue->properties[in.property].assign(value.begin(), value.end());
  if (std::ranges::find(queue->listened, in.property) != queue->listened.end())
    queue->news.PropertyChanged(in.property);
  return kNoError;
}
OSStatus HandleGetProperty(OpenQueue queue, const GetProperty::In& in, GetProperty::Out&, MessageMemory& value) {
  value = MessageMemory(queue->properties.at(in.property));
  return kNoError;
}
OSStatus HandleAddPropertyListener(OpenQueue queue, const AddPropertyListener::In& in) {
  queue->listened.push_back(in.property);
  return kNoError;
}
OSStatus HandleRemovePropertyListener(OpenQueue queue, const RemovePropertyListener::In& in) {
  // Fails when the client asked twice for the same property.
  return std::erase(queue->listened, in.property) == 1 ? kNoError : kParameterError;
}
OSStatus HandleGetPendingCallbackMessages(OpenQueue queue, const GetPendingCallbackMessages::In&,
                                          GetPendingCallbackMessages::Out& out, MessageMemory& carried) {
  queue->news.GetPendingCallbackMessages(out, carried);
  return kNoError;
}

constexpr auto kSubsystem =
    MessageProtocol<Serves<QueryServer, HandleQueryServer>, Serves<NewQueue, HandleNewQueue>,
                    Serves<DisposeQueue, HandleDisposeQueue>,
                    Serves<RequestDisposalNotification, HandleRequestDisposalNotification>,
                    Serves<AllocateBuffer, HandleAllocateBuffer>, Serves<FreeBuffer, HandleFreeBuffer>,
                    Serves<EnqueueBuffer, HandleEnqueueBuffer>, Serves<Start, HandleStart>, Serves<Pause, HandlePause>,
                    Serves<Stop, HandleStop>, Serves<Reset, HandleReset>, Serves<Flush, HandleFlush>,
                    Serves<ScheduleParameters, HandleScheduleParameters>, Serves<GetParameter, HandleGetParameter>,
                    Serves<SetProperty, HandleSetProperty>, Serves<GetProperty, HandleGetProperty>,
                    Serves<AddPropertyListener, HandleAddPropertyListener>,
                    Serves<RemovePropertyListener, HandleRemovePropertyListener>,
                    Serves<GetPendingCallbackMessages, HandleGetPendingCallbackMessages>>::kSubsystem;

OSStatus sStatus;

PEER(QueueServer) {
  const QueueServerDouble server;
  std::cout << "serves" << std::endl;
  std::cin.get();
  return 0;
}

}  // namespace

QueueServerDouble::QueueServerDouble() : XMachServer(kAudioQueueServerName, kFlag_CheckIn, kSubsystem, sStatus) {
  sServer = this;
  EXPECT_TRUE(AttachToRunLoop(mThread->StartRunLoop()));
}

QueueServerDouble::~QueueServerDouble() {
  Stop();
  mThread->StopRunLoop();
  sServer = nullptr;
}
