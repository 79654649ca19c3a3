#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <vector>

#include "platform/dispatch/Semaphore.h"
#include "platform/midi/MIDIPacketList.h"
#include "platform/threads/AtomicStack.h"
#include "platform/threads/PriorityMutex.h"
#include "platform/threads/Thread.h"

/// Delivers what is sent to the destinations of this process, each packet at its time, on a thread of its own. Audio
/// threads may send.
class MIDIScheduler {
 public:
  struct Destination {
    MIDIReadProc readProc;
    void* clientData;
  };

  MIDIScheduler();

  void AddDestination(MIDIEndpointRef endpoint, const Destination& destination);
  /// Waits for a call of its procedure, unless this is inside it. False when there is no such destination.
  bool RemoveDestination(MIDIEndpointRef endpoint);

  /// All packets or, when there is no room for them, none: then false.
  bool Send(MIDIEndpointRef endpoint, const MIDIPacketList& packets);
  bool Send(MIDISysexSendRequest& request);

 private:
  static constexpr size_t kBytes = 32;  // in a delivery

  /// A packet or a long message that waits for its time. Packets of many bytes take several of these.
  struct Delivery {
    Delivery* next;
    Delivery* rest;  // of the bytes
    MIDIEndpointRef destination;
    UInt64 time;
    UInt64 order;                   // of sending
    MIDISysexSendRequest* request;  // null for a packet
    UInt64 timeStamp;
    std::array<UInt8, kBytes> bytes;
    UInt16 length;  // of the whole packet
  };
  static size_t DeliveriesFor(size_t bytes) { return std::max<size_t>(1, (bytes + kBytes - 1) / kBytes); }
  using DeliveryStack = TAtomicStack<Delivery, &Delivery::next>;

  static bool IsLater(const Delivery* left, const Delivery* right) {
    return left->time != right->time ? left->time > right->time : left->order > right->order;
  }

  Delivery* Reserve(size_t count);
  void Schedule(Delivery& delivery);
  void GiveBack(Delivery* list);

  void Run();
  void TakeNew();
  void Perform(Delivery& delivery);
  void Deliver(MIDIEndpointRef endpoint, UInt64 time, std::span<const UInt8> bytes);

  static constexpr size_t kDeliveries = 8192;
  std::vector<Delivery> mDeliveries;
  DeliveryStack mFree;
  DeliveryStack mNew;
  std::atomic<UInt64> mOrder{0};
  dispatch_semaphore_t mSent;
  std::vector<Delivery*> mWaiting;  // a heap; the next one is the first

  PriorityMutex mLock;
  std::map<MIDIEndpointRef, Destination> mDestinations;
  std::atomic<MIDIEndpointRef> mCalled{nullptr};
  std::atomic<ThreadID> mThread{0};
};
