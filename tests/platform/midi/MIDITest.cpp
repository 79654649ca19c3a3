#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "Notarel/MIDI.h"
#include "support/MIDIReceiver.h"
#include "support/RealTime.h"

namespace {

using Bytes = std::vector<UInt8>;
using Receiver = MIDIReceiver;
constexpr UInt64 kMillisecond = 1'000'000;

class MIDI : public testing::Test {
 protected:
  MIDI() {
    EXPECT_EQ(MIDIClientCreate(nullptr, nullptr, nullptr, &mClient), 0);
    EXPECT_EQ(MIDIOutputPortCreate(mClient, nullptr, &mPort), 0);
  }

  OSStatus Send(MIDIEndpointRef endpoint, const std::vector<std::pair<UInt64, Bytes>>& packets) {
    alignas(MIDIPacketList) UInt8 memory[1024];
    auto* const list = reinterpret_cast<MIDIPacketList*>(memory);
    MIDIPacket* packet = MIDIPacketListInit(list);
    for (const auto& [time, bytes] : packets) {
      packet = MIDIPacketListAdd(list, sizeof memory, packet, time, bytes.size(), bytes.data());
    }
    EXPECT_NE(packet, nullptr);
    const RealTime realTime;  // audio threads may send
    return MIDISend(mPort, endpoint, list);
  }

  MIDIClientRef mClient = nullptr;
  MIDIPortRef mPort = nullptr;
};

using MIDIThreads = MIDI;

TEST_F(MIDIThreads, PacketsArriveAtTheirTimes) {
  Receiver receiver(mClient);
  const UInt64 now = mach_absolute_time();
  const UInt64 soon = now + 20 * kMillisecond;
  const UInt64 later = now + 60 * kMillisecond;
  EXPECT_EQ(Send(receiver, {{later, {0x80, 1, 0}}, {soon, {0x90, 1}}, {soon, {0x90, 2, 3}}}), 0);
  EXPECT_EQ(Send(receiver, {{0, {0xF8}}, {1, Bytes(300, 7)}}), 0);
  EXPECT_EQ(MIDIPortDispose(mPort), 0);  // they are under way

  const auto packets = receiver.Get(5);
  ASSERT_EQ(packets.size(), 5u);
  EXPECT_THAT((std::vector{packets[0].bytes.size(), packets[1].bytes.size()}), testing::UnorderedElementsAre(1, 300));
  EXPECT_EQ(packets[2].bytes, (Bytes{0x90, 1}));
  EXPECT_EQ(packets[3].bytes, (Bytes{0x90, 2, 3}));
  EXPECT_EQ(packets[4].bytes, (Bytes{0x80, 1, 0}));
  EXPECT_EQ(packets[4].time, later);
  for (const auto& packet : packets) EXPECT_GE(packet.arrival, packet.time);
}

TEST_F(MIDIThreads, LongMessagesTellWhenTheyAreSent) {
  Receiver receiver(mClient);
  Bytes message(5000);
  for (size_t i = 0; i < message.size(); ++i) message[i] = static_cast<UInt8>(i * 7);
  std::atomic<bool> isComplete = false;
  MIDISysexSendRequest request{receiver,
                               message.data(),
                               static_cast<UInt32>(message.size()),
                               1,
                               {},
                               [](MIDISysexSendRequest* sent) {
                                 auto& flag = *static_cast<std::atomic<bool>*>(sent->clientData);
                                 flag = sent->complete != 0;
                                 flag.notify_all();
                               },
                               &isComplete};
  ASSERT_EQ(MIDISendSysex(&request), 0);
  isComplete.wait(false);
  Bytes received;
  for (const auto& packet : receiver.Get(1)) received.insert(received.end(), packet.bytes.begin(), packet.bytes.end());
  EXPECT_EQ(received, message);
}

TEST_F(MIDIThreads, ADisposedDestinationGetsNothing) {
  for (int i = 0; i < 200; ++i) {
    Receiver receiver(mClient);
    EXPECT_EQ(Send(receiver, {{0, {0xF8}}, {0, {0xF8}}, {mach_absolute_time() + kMillisecond / 10, {0xFA}}}), 0);
    if (i % 2) std::this_thread::yield();
    receiver.Dispose();  // its memory is gone right after this
  }
}

TEST_F(MIDI, RefusesMoreThanItCanKeep) {
  Receiver receiver(mClient);
  const std::vector<std::pair<UInt64, Bytes>> batch(64, {mach_absolute_time() + 300 * kMillisecond, {0xF8}});
  OSStatus status = 0;
  size_t sent = 0;
  for (; status == 0 && sent < 1'000'000; sent += batch.size()) status = Send(receiver, batch);
  EXPECT_EQ(status, kMIDIError_TooManyPackets);
  sent -= batch.size();
  EXPECT_EQ(receiver.Get(sent).size(), sent);
  EXPECT_EQ(Send(receiver, batch), 0);
}

TEST_F(MIDI, ListsTakeWhatFits) {
  alignas(MIDIPacketList) UInt8 memory[40];
  auto* const list = reinterpret_cast<MIDIPacketList*>(memory);
  const UInt8 message[] = {0x90, 60, 100};
  MIDIPacket* packet = MIDIPacketListInit(list);
  packet = MIDIPacketListAdd(list, 17, packet, 5, 3, message);  // 14 bytes more than the message
  ASSERT_EQ(packet, list->packets);
  EXPECT_EQ(MIDIPacketListAdd(list, 29, packet, 5, 3, message), nullptr);
  packet = MIDIPacketListAdd(list, 30, packet, 6, 3, message);
  ASSERT_NE(packet, nullptr);
  EXPECT_EQ(MIDIPacketNext(list->packets), packet);
  EXPECT_EQ(MIDIPacketView(packet).time, 6u);
  EXPECT_EQ(list->count, 2u);
}

TEST_F(MIDI, KnowsItsReferences) {
  const auto unknown = reinterpret_cast<MIDIClientRef>(uintptr_t{0x7777});
  MIDIPortRef port;
  EXPECT_EQ(MIDIOutputPortCreate(unknown, nullptr, &port), kMIDIError_InvalidClient);
  EXPECT_EQ(MIDIPortDispose(mPort), 0);
  EXPECT_EQ(MIDIPortDispose(mPort), kMIDIError_InvalidPort);
  EXPECT_EQ(MIDIEndpointDispose(nullptr), kMIDIError_InvalidEndpoint);
  MIDIPacketList empty{};
  EXPECT_EQ(MIDISend(mPort, nullptr, &empty), kMIDIError_InvalidEndpoint);
}

}  // namespace
