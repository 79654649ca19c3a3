/*
 * Creates a MIDI destination whose callback copies each packet, with the host time of its arrival,
 * into a list under a lock and then wakes whoever waits in Get. The callback gets the object's
 * address, so the object must stay where it is until the endpoint is disposed of.
 */
#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>
#include <utility>
#include <vector>

#include "Notarel/MIDI.h"
#include "platform/midi/MIDIPacketList.h"
#include "platform/threads/HostClock.h"

/// A MIDI destination that keeps what it gets.
class MIDIReceiver {
 public:
  struct Packet {
    UInt64 time;
    UInt64 arrival;
    std::vector<UInt8> bytes;
  };

  MIDIReceiver() : MIDIReceiver(NewClient()) {}
  explicit MIDIReceiver(MIDIClientRef client) {
    EXPECT_EQ(MIDIDestinationCreate(client, nullptr, Receive, this, &mEndpoint), 0);
  }
  ~MIDIReceiver() {
    // Disposing in the body comes before the members are destroyed, so the endpoint goes while
    // lock and list still exist.
    if (mEndpoint) MIDIEndpointDispose(mEndpoint);
  }

  operator MIDIEndpointRef() const { return mEndpoint; }
  void Dispose() { EXPECT_EQ(MIDIEndpointDispose(std::exchange(mEndpoint, nullptr)), 0); }

  /// Waits until there are so many, for some seconds.
  std::vector<Packet> Get(size_t count = 0) {
    std::unique_lock lock(mLock);
    // After five seconds without enough packets the wait gives up and Get returns what is there,
    // so callers must check the size. Packets are not taken out: the count is the total since
    // construction, and 0 returns at once.
    mArrived.wait_for(lock, std::chrono::seconds(5), [&] { return mPackets.size() >= count; });
    return mPackets;
  }

 private:
  static MIDIClientRef NewClient() {
    MIDIClientRef client = nullptr;
    EXPECT_EQ(MIDIClientCreate(nullptr, nullptr, nullptr, &client), 0);
    return client;
  }
  static void Receive(const MIDIPacketList* packets, void* self, void*) {
    auto& receiver = *static_cast<MIDIReceiver*>(self);
    const std::lock_guard lock(receiver.mLock);
    const MIDIPacket* packet = packets->packets;
    // Packets differ in length, so the next one is found from the current one and not by index.
    for (UInt32 i = 0; i < packets->count; ++i, packet = MIDIPacketNext(packet)) {
      const MIDIPacketView view(packet);
      receiver.mPackets.push_back({view.time, mach_absolute_time(), {view.bytes.begin(), view.bytes.end()}});
    }
    receiver.mArrived.notify_all();
  }

  MIDIEndpointRef mEndpoint = nullptr;
  std::mutex mLock;
  std::condition_variable mArrived;
  std::vector<Packet> mPackets;
};
