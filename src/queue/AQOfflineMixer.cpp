#include "Sonorix/AQOfflineMixer.h"

#include <vector>

#include "platform/threads/PerProcess.h"
#include "queue/AQClientMgr.h"
#include "queue/PropertyRequests.h"
#include "utility/HvAudioChannelLayout.h"
#include "utility/HvBufferList.h"

namespace {

using namespace AudioQueueIPC;

/// An application's end of a mixer in the server. One thread at a time uses it.
class ClientAQOfflineMixer final : public TOpaqueObject<AQOfflineMixerRef, ClientAQOfflineMixer> {
 public:
  ClientAQOfflineMixer(UInt32 mixerID, SInt32 serverProcessID) : mMixerID(mixerID), mServerProcessID(serverProcessID) {}

  template <class Message, class... Arguments>
  OSStatus Send(const char* function, typename Message::In in, Arguments&&... arguments) {
    in.mixer = mMixerID;
    const MessageTarget server = AQClientMgr::Get().GetServer();
    if (server.processID != mServerProcessID) return kQueueError_Gone;
    return CheckRPCTimeout(SendRequest<Message>(server, in, arguments...), function, server.processID);
  }

  OSStatus Render(const MixerRender::In& request, AudioBufferList& buffers, AudioStreamPacketDescription* descriptions,
                  MixerRender::Out& answer);

  void PrintObject(FILE* file) override {
    std::fprintf(file, "<ClientAQOfflineMixer@%p>\n", static_cast<const void*>(this));
  }

 private:
  static bool HandBack(ByteSpan completions);

  const UInt32 mMixerID;
  const SInt32 mServerProcessID;
  AQMixerSharedBufferList mOutput;
};

OSStatus ClientAQOfflineMixer::Render(const MixerRender::In& request, AudioBufferList& buffers,
                                      AudioStreamPacketDescription* descriptions, MixerRender::Out& answer) {
  std::vector<UInt32> capacities;
  for (const AudioBuffer& buffer : Buffers(buffers)) capacities.push_back(buffer.dataByteSize);
  while (true) {
    MessageMemory completions;
    OSStatus status = Send<MixerRender>("AQOfflineMixerRender", request, answer, completions);
    if (status == kNoError) status = mOutput.Map(answer.block);
    if (status == kNoError) status = mOutput.CopyDataTo(answer.packets, buffers, request.packets, descriptions);
    if (status != kNoError) return status;
    const bool hasCompleted = HandBack(completions.size() > 0 ? completions.Bytes() : mOutput.GetExtraBytes());
    if (answer.packets > 0 || answer.isAtEnd || !hasCompleted) return kNoError;
    // The callbacks may have enqueued more.
    for (size_t i = 0; i < capacities.size(); ++i) buffers.buffers[i].dataByteSize = capacities[i];
  }
}

/// Calls the applications' callbacks. False when there are none.
bool ClientAQOfflineMixer::HandBack(ByteSpan completions) {
  const auto read = [&] {
    if (completions.size() < sizeof(UInt32)) return UInt32{0};
    const auto word = LoadNative<UInt32>(completions.data());
    completions = completions.subspan(sizeof word);
    return word;
  };
  // Read first: the callbacks may render, too.
  struct Completions {
    UInt32 queue;
    std::vector<UInt32> buffers;
  };
  std::vector<Completions> all;
  while (const UInt32 queue = read()) {
    all.push_back({queue, {}});
    for (UInt32 left = read(); left > 0 && !completions.empty(); --left) all.back().buffers.push_back(read());
  }
  for (const auto& [queueID, buffers] : all) {
    if (const auto queue = AQClientMgr::Get().FindQueueByID(queueID)) queue->CompleteOutput(buffers);
  }
  return !all.empty();
}

/// Runs the body of a public function on the mixer that the reference names.
template <class Body>
OSStatus MixerCall(AQOfflineMixerRef ref, Body&& body) {
  return CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    ClientAQOfflineMixer* mixer = ClientAQOfflineMixer::FromRef(ref);
    return mixer ? body(*mixer) : kParameterError;
  });
}

/// Tells the server that this process has gone. Nobody serves it.
mach_port_t GetMixerPort() {
  struct Port : XMachReceivePort {
    Port() { CreateMachPort(); }
  };
  return PerProcess<Port>().GetMachPort();
}

OSStatus Connect(AQOfflineMixerRef ref, AudioQueueRef queueRef, bool connect, const char* function) {
  return MixerCall(ref, [&](ClientAQOfflineMixer& mixer) -> OSStatus {
    const auto queue = AQClientMgr::Get().FindQueue(queueRef);
    if (!queue) return kParameterError;
    const bool wasInMixer = queue->isInMixer.exchange(connect);
    const OSStatus status = mixer.Send<MixerConnectQueue>(function, {.queue = queue->QueueID(), .connect = connect});
    if (status != kNoError) queue->isInMixer = wasInMixer;
    return status;
  });
}

}  // namespace

OSStatus AQOfflineMixerNew(const AudioStreamBasicDescription* format, const AudioChannelLayout* layout,
                           UInt32 layoutSize, AQOfflineMixerRef* outMixer) {
  if (!format || !outMixer || (layout != nullptr) != (layoutSize != 0)) return kParameterError;
  if (layout && layoutSize != AudioChannelLayoutSize(layout->numberChannelDescriptions)) return kParameterError;
  return CatchStatus(kMemoryFullError, -1, [&] {
    const MessageTarget server = AQClientMgr::Get().GetServer();
    MixerNew::Out answer{};
    const ByteSpan layoutBytes(reinterpret_cast<const UInt8*>(layout), layoutSize);
    const OSStatus status = SendRequest<MixerNew>(server, {.format = *format}, GetMixerPort(), layoutBytes, answer);
    if (status == kNoError) *outMixer = (new ClientAQOfflineMixer(answer.mixer, server.processID))->GetRef();
    return CheckRPCTimeout(status, "AQOfflineMixerNew", server.processID);
  });
}

OSStatus AQOfflineMixerDispose(AQOfflineMixerRef ref) {
  return MixerCall(ref, [](ClientAQOfflineMixer& mixer) {
    const std::unique_ptr<ClientAQOfflineMixer> owned(&mixer);
    return mixer.Send<MixerDispose>("AQOfflineMixerDispose", {});
  });
}

OSStatus AQOfflineMixerConnectAudioQueue(AQOfflineMixerRef mixer, AudioQueueRef queue) {
  return Connect(mixer, queue, true, __func__);
}

OSStatus AQOfflineMixerDisconnectAudioQueue(AQOfflineMixerRef mixer, AudioQueueRef queue) {
  return Connect(mixer, queue, false, __func__);
}

OSStatus AQOfflineMixerRender(AQOfflineMixerRef ref, UInt32 packets, UInt32* outPackets, AudioBufferList* buffers,
                              AudioStreamPacketDescription* outPacketDescriptions, UInt8* outIsAtEnd) {
  if (!buffers || buffers->numberBuffers == 0) return kParameterError;
  return MixerCall(ref, [&](ClientAQOfflineMixer& mixer) {
    MixerRender::Out answer{};
    const OSStatus status = mixer.Render({.byteSize = buffers->buffers[0].dataByteSize,
                                          .wantsDescriptions = outPacketDescriptions != nullptr,
                                          .packets = packets},
                                         *buffers, outPacketDescriptions, answer);
    if (status != kNoError) return status;
    if (outPackets) *outPackets = answer.packets;
    if (outIsAtEnd) *outIsAtEnd = answer.isAtEnd != 0;
    return status;
  });
}

OSStatus AQOfflineMixerReset(AQOfflineMixerRef ref, SInt64 sampleTime) {
  return MixerCall(ref, [&](ClientAQOfflineMixer& mixer) {
    return mixer.Send<MixerReset>("AQOfflineMixerReset", {.sampleTime = sampleTime});
  });
}

OSStatus AQOfflineMixerGetPropertySize(AQOfflineMixerRef ref, UInt32 propertyID, UInt32* outSize) {
  if (!outSize) return kParameterError;
  return MixerCall(ref, [&](ClientAQOfflineMixer& mixer) {
    MixerGetPropertySize::Out answer{};
    const OSStatus status =
        mixer.Send<MixerGetPropertySize>("AQOfflineMixerGetPropertySize", {.property = propertyID}, answer);
    if (status == kNoError) *outSize = answer.size;
    return status;
  });
}

OSStatus AQOfflineMixerGetProperty(AQOfflineMixerRef ref, UInt32 propertyID, void* outValue, UInt32* ioSize) {
  if (!outValue || !ioSize) return kParameterError;
  return MixerCall(ref, [&](ClientAQOfflineMixer& mixer) {
    return RequestProperty<MixerGetProperty>(mixer, "AQOfflineMixerGetProperty", propertyID, outValue, *ioSize);
  });
}

OSStatus AQOfflineMixerSetProperty(AQOfflineMixerRef ref, UInt32 propertyID, const void* value, UInt32 size) {
  if (!value) return kParameterError;
  return MixerCall(ref, [&](ClientAQOfflineMixer& mixer) {
    return SendProperty<MixerSetProperty>(mixer, "AQOfflineMixerSetProperty", propertyID, value, size);
  });
}
