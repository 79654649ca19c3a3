/*
 * Delivers MIDI packets and long messages to callbacks in order of time, on one thread. Senders
 * take preallocated deliveries from a free stack, fill them, push them on a stack of new ones and
 * signal a semaphore, all without the mutex. The thread moves new deliveries into a heap, sleeps
 * until the first is due or more arrive, and then calls the destination. The mutex guards the map
 * of destinations and is not held during a callback.
 */
#include "platform/midi/MIDIScheduler.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "platform/threads/HostClock.h"
#include "platform/threads/StartThread.h"

MIDIScheduler::MIDIScheduler() : mDeliveries(kDeliveries), mSent(dispatch_semaphore_create(0)) {
  // There is room for every delivery that exists, so the heap does not allocate later on the
  // delivery thread.
  mWaiting.reserve(kDeliveries);
  for (Delivery& delivery : mDeliveries) mFree.Push(&delivery);
  // Comes last, when the free stack is full. The thread uses this object without end, so the
  // scheduler has to live as long as the thread.
  StartThread("MIDI delivery", [this] { Run(); }, {.priority = kThreadPriorityHighest, .fixed = true}).detach();
}

// Destinations

void MIDIScheduler::AddDestination(MIDIEndpointRef endpoint, const Destination& destination) {
  const std::lock_guard lock(mLock);
  mDestinations.emplace(endpoint, destination);
}

bool MIDIScheduler::RemoveDestination(MIDIEndpointRef endpoint) {
  {
    const std::lock_guard lock(mLock);
    if (mDestinations.erase(endpoint) == 0) return false;
  }
  // After the erase no new call can begin, but Deliver may have found the destination just before.
  // It sets mCalled under the same lock, so such a call is visible here. Inside the procedure
  // itself the wait would never end.
  if (CurrentThread() != mThread) {
    while (mCalled == endpoint) mCalled.wait(endpoint);
  }
  return true;
}

// Sending

/// A list of free ones; null when there are not enough.
MIDIScheduler::Delivery* MIDIScheduler::Reserve(size_t count) {
  Delivery* list = nullptr;
  for (; count != 0; --count) {
    Delivery* delivery = mFree.Pop();
    if (!delivery) {
      // All or nothing: what was taken so far goes back, so a failed sender holds no deliveries.
      GiveBack(list);
      return nullptr;
    }
    delivery->next = std::exchange(list, delivery);
  }
  return list;
}

void MIDIScheduler::GiveBack(Delivery* list) {
  while (list) mFree.Push(std::exchange(list, list->next));
}

void MIDIScheduler::Schedule(Delivery& delivery) {
  // The number keeps packets of equal time in the order of sending, which the stack of new ones
  // need not preserve.
  delivery.order = ++mOrder;
  mNew.Push(&delivery);
}

bool MIDIScheduler::Send(MIDIEndpointRef endpoint, const MIDIPacketList& packets) {
  // Reserve gives null for a count of 0, which would look like a lack of room.
  if (packets.count == 0) return true;
  size_t deliveries = 0;
  const MIDIPacket* packet = packets.packets;
  for (UInt32 i = 0; i < packets.count && deliveries <= kDeliveries; ++i, packet = MIDIPacketNext(packet)) {
    // A packet of 70 bytes takes three deliveries, for 32, 32 and 6 bytes; an empty one still
    // takes one. Counting stops as soon as the total exceeds what exists.
    deliveries += DeliveriesFor(MIDIPacketView(packet).bytes.size());
  }
  if (deliveries > kDeliveries) return false;
  Delivery* free = Reserve(deliveries);
  if (!free) return false;
  const UInt64 now = mach_absolute_time();
  packet = packets.packets;
  for (UInt32 i = 0; i < packets.count; ++i, packet = MIDIPacketNext(packet)) {
    const MIDIPacketView view(packet);
    Delivery& delivery = *std::exchange(free, free->next);
    delivery.destination = endpoint;
    delivery.request = nullptr;
    delivery.timeStamp = view.time;
    // A time of 0 means at once. The receiver still sees the 0, which timeStamp keeps apart from
    // the time used for sorting.
    delivery.time = view.time != 0 ? view.time : now;
    delivery.length = static_cast<UInt16>(view.bytes.size());
    Delivery* part = &delivery;
    // The first delivery carries the packet's data for sorting and its length; those chained
    // through rest add only bytes.
    for (auto bytes = view.bytes;; part = part->rest = std::exchange(free, free->next)) {
      const auto some = bytes.first(std::min(bytes.size(), kBytes));
      std::ranges::copy(some, part->bytes.begin());
      bytes = bytes.subspan(some.size());
      part->rest = nullptr;
      if (bytes.empty()) break;
    }
    Schedule(delivery);
  }
  // One signal is enough for the whole list, since TakeNew empties the stack at once.
  dispatch_semaphore_signal(mSent);
  return true;
}

bool MIDIScheduler::Send(MIDISysexSendRequest& request) {
  // One delivery does for any length: it holds only the request's address, and the bytes are read
  // when it is performed.
  Delivery* delivery = Reserve(1);
  if (!delivery) return false;
  delivery->destination = request.destination;
  delivery->request = &request;
  delivery->time = mach_absolute_time();
  Schedule(*delivery);
  dispatch_semaphore_signal(mSent);
  return true;
}

// Delivery

void MIDIScheduler::Run() {
  mThread = CurrentThread();
  for (;;) {
    // Whatever is pushed after this has its signal still to come or already counted, so the wait
    // below returns and nothing is missed.
    TakeNew();
    const UInt64 now = mach_absolute_time();
    if (mWaiting.empty()) {
      dispatch_semaphore_wait(mSent);
    } else if (const UInt64 time = mWaiting.front()->time; time > now) {
      dispatch_semaphore_wait(mSent, time - now);
    } else {
      std::ranges::pop_heap(mWaiting, IsLater);
      Delivery& delivery = *mWaiting.back();
      mWaiting.pop_back();
      Perform(delivery);
    }
  }
}

void MIDIScheduler::TakeNew() {
  for (Delivery* delivery = mNew.PopAll(); delivery;) {
    mWaiting.push_back(std::exchange(delivery, delivery->next));
    std::ranges::push_heap(mWaiting, IsLater);
  }
}

void MIDIScheduler::Perform(Delivery& delivery) {
  MIDISysexSendRequest* const request = delivery.request;
  if (!request) {
    // The bytes are gathered here so that all deliveries are free again before the callback, which
    // may itself send.
    std::array<UInt8, UINT16_MAX> bytes;
    const MIDIEndpointRef destination = delivery.destination;
    const UInt64 time = delivery.timeStamp;
    const size_t length = delivery.length;
    size_t done = 0;
    for (Delivery* part = &delivery; part;) {
      const size_t size = std::min(length - done, kBytes);
      std::copy_n(part->bytes.begin(), size, bytes.begin() + done);
      done += size;
      // Reads rest before the push, because a sender may take and refill the delivery right
      // afterwards.
      mFree.Push(std::exchange(part, part->rest));
    }
    Deliver(destination, time, {bytes.data(), length});
    return;
  }
  mFree.Push(&delivery);
  constexpr size_t kMostBytes = 1024;  // in one packet
  // A message of 2500 bytes goes out as packets of 1024, 1024 and 452. An empty one calls no
  // destination but is still completed.
  for (std::span<const UInt8> rest(request->data, request->bytesToSend); !rest.empty();) {
    const auto part = rest.first(std::min(rest.size(), kMostBytes));
    Deliver(request->destination, 0, part);
    rest = rest.subspan(part.size());
  }
  // Without a procedure its owner may free the request as soon as it is complete.
  const auto completionProc = request->completionProc;
  std::atomic_ref(request->complete).store(1, std::memory_order_release);
  if (completionProc) completionProc(request);
}

void MIDIScheduler::Deliver(MIDIEndpointRef endpoint, UInt64 time, std::span<const UInt8> bytes) {
  Destination destination;
  {
    const std::lock_guard lock(mLock);
    const auto found = mDestinations.find(endpoint);
    if (found == mDestinations.end()) return;
    // A copy, so that the procedure runs without the lock and may add or remove destinations
    // itself.
    destination = found->second;
    mCalled = endpoint;
  }
  alignas(MIDIPacketList) UInt8 memory[sizeof(MIDIPacketList) + UINT16_MAX];
  auto* const list = reinterpret_cast<MIDIPacketList*>(memory);
  MIDIPacketListAdd(list, sizeof memory, MIDIPacketListInit(list), time, bytes.size(), bytes.data());
  destination.readProc(list, destination.clientData, nullptr);
  mCalled = nullptr;
  mCalled.notify_all();
}
