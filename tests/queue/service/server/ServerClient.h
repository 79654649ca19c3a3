/*
 * Gives server tests a media server inside the test process and a client that speaks to it by bare
 * requests. ServerTest brings the server up on the shared test device and takes it down again.
 * ClientQueue makes a queue on construction, fills buffers through shared memory and disposes of
 * the queue at the end. Nothing is pushed to the test: reports from the server are collected only
 * when Fetch asks for them.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "Sonorix/AudioQueue.h"
#include "Sonorix/AudioQueueServer.h"
#include "platform/hardware/TestDevice.h"
#include "queue/service/protocol/AQClientCallbackMessageReader.h"
#include "queue/service/protocol/QueueBufferBlock.h"
#include "queue/service/server/AQServer.h"
#include "queue/service/server/QueueHandlers.h"
#include "utility/ipc/SharableMemoryBlock.h"

using Samples = std::vector<SInt16>;

inline HvStreamBasicDescription Int16(UInt32 channels = 2) {
  return {44100, HvStreamBasicDescription::kInt16, channels, true};
}

/// No two stretches are alike, and none is silence.
inline Samples Noise(size_t count, UInt32 seed = 1) {
  // The seed runs through a linear step that wraps at 32 bits, and its upper half becomes the
  // sample. Setting the lowest bit makes each sample odd and therefore not zero: seed 1 becomes
  // 1015568748, whose upper half is 15496, and the sample is 15497.
  Samples samples(count);
  for (SInt16& sample : samples) {
    seed = seed * 1664525 + 1013904223;
    sample = static_cast<SInt16>(seed >> 16 | 1);
  }
  return samples;
}

// Checks before it sleeps, so a condition that already holds costs no time. The limit counts 5000
// pauses of 1 ms; time spent in the condition comes on top.
inline testing::AssertionResult Eventually(const std::function<bool()>& condition) {
  for (int i = 0; i < 5000; ++i) {
    if (condition()) return testing::AssertionSuccess();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return testing::AssertionFailure() << "not within 5 s";
}

/// The media server in this process, with a device that the test steps.
class ServerTest : public testing::Test {
 protected:
  ServerTest() {
    // The device is shared between tests, so it is reset before the server begins to use it.
    device.Reset();
    EXPECT_EQ(AudioQueueServerInit(nullptr, nullptr), 0);
  }
  ~ServerTest() override {
    // Nobody but the test moves the device, so it is stepped while the teardown runs; a wait for
    // the device could not end otherwise.
    device.StepUntilReturned([] {
      AudioQueueServerTeardown();
      return 0;
    });
  }

  TestDevice& device = TestDevice::Default();
};

/// A queue as its client's process uses it, by requests and without the client's library.
class ClientQueue final : AQClientCallbackMessageReader::Handler {
 public:
  // The port must exist before the request, which carries it to the server. A refusal is kept in
  // status for the test to look at.
  explicit ClientQueue(const HvStreamBasicDescription& format, bool isInput = false, UInt32 flags = 0) {
    mPort.CreateMachPort();
    AudioQueueIPC::NewQueue::Out out{};
    status = SendRequest<AudioQueueIPC::NewQueue>(
        kAudioQueueProtocol, {.isInput = isInput, .format = format, .flags = flags}, mPort.GetMachPort(), out);
    id = out.queue;
  }
  // The port is a member and still exists while this request is sent.
  ~ClientQueue() override { Send<AudioQueueIPC::DisposeQueue>({.immediate = 1}); }

  template <class Message, class... Arguments>
  OSStatus Send(typename Message::In in, Arguments&&... arguments) {
    // Callers leave the queue out of their message; it is filled in here, in a copy.
    in.queue = id;
    return SendRequest<Message>(kAudioQueueProtocol, in, arguments...);
  }

  UInt32 AllocateBuffer(UInt32 capacity) {
    AudioQueueIPC::AllocateBuffer::Out out{};
    EXPECT_EQ(Send<AudioQueueIPC::AllocateBuffer>({.capacity = capacity}, out), kNoError);
    return out.buffer;
  }
  OSStatus EnqueueBuffer(UInt32 buffer, UInt32 size) {
    AudioQueueIPC::EnqueueBuffer::Out out;
    return Send<AudioQueueIPC::EnqueueBuffer>({.buffer = buffer, .byteSize = size}, ByteSpan(), out);
  }
  UInt32 Enqueue(const Samples& samples) {
    const auto size = static_cast<UInt32>(samples.size() * 2);
    const UInt32 buffer = AllocateBuffer(size);
    const QueueBufferBlock block(getpid(), buffer, size, 0);
    SharableMemoryBlock memory;
    EXPECT_EQ(memory.Init(false, block.name, block.size), 0);
    // The samples have to be in the shared block before the buffer is enqueued, as the server may
    // read them from then on.
    std::memcpy(memory.Address(), samples.data(), size);
    EXPECT_EQ(EnqueueBuffer(buffer, size), kNoError);
    return buffer;
  }
  OSStatus Start(const XAudioTimeStamp& time = {.flags = 0}) { return Send<AudioQueueIPC::Start>({.time = time}); }

  /// Hears what the server has to tell.
  void Fetch() {
    AudioQueueIPC::GetPendingCallbackMessages::Out answer{};
    MessageMemory carried;
    // Dispatching calls the private handlers below on this thread, which append to done and
    // changes. If the request fails, both stay as they were.
    if (Send<AudioQueueIPC::GetPendingCallbackMessages>({}, answer, carried) == kNoError) {
      AQClientCallbackMessageReader::DispatchCallbacks(*this, answer, carried);
    }
  }

  OSStatus status = kNoError;  // of its making
  UInt32 id = 0;
  std::vector<UInt32> done;  // buffers
  std::vector<UInt32> changes;

 private:
  void OutputBufferComplete(UInt32 buffer) override { done.push_back(buffer); }
  void InputBufferComplete(UInt32 buffer, UInt32, const XAudioTimeStamp&, UInt32,
                           std::span<const AudioStreamPacketDescription>) override {
    done.push_back(buffer);
  }
  void PropertyChanged(UInt32 property) override { changes.push_back(property); }

  XMachReceivePort mPort;
};
