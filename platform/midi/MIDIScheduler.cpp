#include "platform/midi/MIDIScheduler.h"

#include <algorithm>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/threads/HostClock.h"

MIDIScheduler::MIDIScheduler() : mDeliveries(kDeliveries), mSent(dispatch_semaphore_create(0)) {
  mWaiting.reserve(kDeliveries);
  for (Delivery& delivery : mDeliveries) mFree.Push(&delivery);
  std::thread([this] { Run(); }).detach();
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
  delivery.order = ++mOrder;
  mNew.Push(&delivery);
}

bool MIDIScheduler::Send(MIDIEndpointRef endpoint, const MIDIPacketList& packets) {
  if (packets.count == 0) return true;
  if (packets.count > kDeliveries) return false;
  Delivery* free = Reserve(packets.count);
  if (!free) return false;
  const UInt64 now = mach_absolute_time();
  const MIDIPacket* packet = packets.packets;
  while (free) {
    Delivery& delivery = *std::exchange(free, free->next);
    const MIDIPacketView view(packet);
    delivery.destination = endpoint;
    delivery.request = nullptr;
    delivery.timeStamp = view.time;
    delivery.time = view.time != 0 ? view.time : now;
    delivery.length = static_cast<UInt16>(view.bytes.size());
    if (view.bytes.size() <= delivery.shortBytes.size()) {
      std::ranges::copy(view.bytes, delivery.shortBytes.begin());
    } else {
      delivery.longBytes.assign(view.bytes.begin(), view.bytes.end());
    }
    Schedule(delivery);
    packet = MIDIPacketNext(packet);
  }
  dispatch_semaphore_signal(mSent);
  return true;
}

bool MIDIScheduler::Send(MIDISysexSendRequest& request) {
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
  SetCurrentThreadName("MIDI delivery");
  SetThreadPolicy(CurrentThread(), {.priority = kThreadPriorityHighest, .fixed = true});
  for (;;) {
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
    const std::vector<UInt8> longBytes = std::exchange(delivery.longBytes, {});
    const UInt8* bytes = longBytes.empty() ? delivery.shortBytes.data() : longBytes.data();
    Deliver(delivery.destination, delivery.timeStamp, {bytes, delivery.length});
    mFree.Push(&delivery);
    return;
  }
  mFree.Push(&delivery);
  constexpr size_t kMostBytes = 1024;  // in one packet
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
