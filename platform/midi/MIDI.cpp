/*
 * Implements the MIDI calls on one service object per process, which holds the known clients and
 * ports and the scheduler that delivers. Clients, ports and destinations get their references
 * under the service's lock, and ports and destinations need a known client first. Sending takes no
 * lock here: after a check of the arguments it goes straight to the scheduler, whose answer tells
 * whether there was room.
 */
#include "Notarel/MIDI.h"

#include <mutex>
#include <set>

#include "platform/midi/MIDIScheduler.h"
#include "platform/threads/PerProcess.h"

namespace {

constexpr OSStatus kSuccess = 0;

struct MIDIService {
  /// A reference that was never given out before.
  template <class Ref>
  Ref NewReference() {
    // Counts from 1, so null stays free to mean no reference, and a client, a port and an endpoint
    // never share a value. The counter is not atomic: the caller holds the service's lock.
    return reinterpret_cast<Ref>(++lastReference);
  }

  std::mutex lock;
  std::set<MIDIClientRef> clients;
  std::set<MIDIPortRef> ports;
  uintptr_t lastReference = 0;
  MIDIScheduler scheduler;
};

/// Makes something that belongs to a client.
template <class Ref, class Make>
OSStatus MakeForClient(MIDIClientRef client, Ref* outRef, Make&& make) {
  if (!outRef) return kGenericError_Parameter;
  try {
    auto& service = PerProcess<MIDIService>();
    const std::lock_guard lock(service.lock);
    if (!service.clients.contains(client)) return kMIDIError_InvalidClient;
    const auto ref = service.NewReference<Ref>();
    // May throw when a container cannot grow. The caller's reference is written only afterwards,
    // so nobody gets one that was not registered.
    make(service, ref);
    *outRef = ref;
    return kSuccess;
  } catch (...) {
    return kGenericError_MemoryFull;
  }
}

}  // namespace

OSStatus MIDIClientCreate(QLStringRef, MIDINotifyProc, void*, MIDIClientRef* outClient) {
  if (!outClient) return kGenericError_Parameter;
  try {
    auto& service = PerProcess<MIDIService>();
    const std::lock_guard lock(service.lock);
    const auto client = service.NewReference<MIDIClientRef>();
    service.clients.insert(client);
    *outClient = client;
    return kSuccess;
  } catch (...) {
    return kGenericError_MemoryFull;
  }
}

OSStatus MIDIOutputPortCreate(MIDIClientRef client, QLStringRef, MIDIPortRef* outPort) {
  return MakeForClient(client, outPort, [](MIDIService& service, MIDIPortRef port) { service.ports.insert(port); });
}

OSStatus MIDIPortDispose(MIDIPortRef port) {
  auto& service = PerProcess<MIDIService>();
  const std::lock_guard lock(service.lock);
  // References are not used again, so disposing of a port twice finds nothing the second time and
  // returns the error.
  return service.ports.erase(port) != 0 ? kSuccess : OSStatus{kMIDIError_InvalidPort};
}

OSStatus MIDIDestinationCreate(MIDIClientRef client, QLStringRef, MIDIReadProc readProc, void* clientData,
                               MIDIEndpointRef* outEndpoint) {
  if (!readProc) return kGenericError_Parameter;
  return MakeForClient(client, outEndpoint, [&](MIDIService& service, MIDIEndpointRef endpoint) {
    // Takes the scheduler's lock while the service's lock is held. The scheduler knows nothing of
    // the service's lock, so the two are not taken in the opposite order.
    service.scheduler.AddDestination(endpoint, {readProc, clientData});
  });
}

OSStatus MIDIEndpointDispose(MIDIEndpointRef endpoint) {
  // Runs without the service's lock, because removal may wait for a read procedure in progress. If
  // that procedure created or disposed of a port meanwhile, both threads would wait for each
  // other.
  const bool wasThere = PerProcess<MIDIService>().scheduler.RemoveDestination(endpoint);
  return wasThere ? kSuccess : OSStatus{kMIDIError_InvalidEndpoint};
}

OSStatus MIDISend(MIDIPortRef port, MIDIEndpointRef destination, const MIDIPacketList* packets) {
  // Senders may be audio threads, which cannot wait for a look at what there is.
  if (!port) return kMIDIError_InvalidPort;
  if (!destination) return kMIDIError_InvalidEndpoint;
  if (!packets) return kGenericError_Parameter;
  // An unknown destination still counts as sent, since it is looked up only at the time of
  // delivery.
  const bool isSent = PerProcess<MIDIService>().scheduler.Send(destination, *packets);
  return isSent ? kSuccess : OSStatus{kMIDIError_TooManyPackets};
}

OSStatus MIDISendSysex(MIDISysexSendRequest* request) {
  if (!request || (!request->data && request->bytesToSend != 0)) return kGenericError_Parameter;
  if (!request->destination) return kMIDIError_InvalidEndpoint;
  // Must come before the request is handed over: the delivery thread may set it to 1 before Send
  // returns.
  request->complete = 0;
  const bool isSent = PerProcess<MIDIService>().scheduler.Send(*request);
  return isSent ? kSuccess : OSStatus{kMIDIError_TooManyPackets};
}
