#include "Sonorix/AudioQueue.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <optional>
#include <thread>

#include "QueueServerDouble.h"
#include "Quillon/QLRunLoop.h"
#include "Quillon/QLString.h"
#include "platform/runtime/QLRef.h"
#include "support/Files.h"
#include "support/Peer.h"
#include "utility/MediaServer.h"

namespace {

constexpr AudioStreamBasicDescription kFormat = {
    44100, kFormatID_LinearPCM, kStreamFormat_SignedInteger | kStreamFormat_Packed, 4, 1, 4, 2, 16, 0};

/// An application's queue that notes what it is called for.
class TestQueue {
 public:
  explicit TestQueue(bool isInput = false, QLRunLoopRef runLoop = nullptr) {
    const OSStatus status = isInput ? AudioQueueNewInput(&kFormat, Recorded, this, runLoop, nullptr, 0, &ref)
                                    : AudioQueueNewOutput(&kFormat, Played, this, runLoop, nullptr, 0, &ref);
    EXPECT_EQ(status, 0);
  }
  ~TestQueue() { AudioQueueDispose(ref, true); }

  AudioQueueBufferRef NewBuffer(UInt32 capacity = 64) {
    AudioQueueBufferRef buffer = nullptr;
    EXPECT_EQ(AudioQueueAllocateBuffer(ref, capacity, &buffer), 0);
    return buffer;
  }
  OSStatus Enqueue(AudioQueueBufferRef buffer) {
    buffer->byteSize = buffer->capacity;
    return AudioQueueEnqueueBuffer(ref, buffer, 0, nullptr);
  }
  bool Await(size_t buffers) const {
    for (int i = 0; i < 5000 && done < buffers; ++i) usleep(1000);
    return done == buffers;
  }

  AudioQueueRef ref = nullptr;
  std::vector<AudioQueueBufferRef> returned;
  std::atomic<size_t> done = 0;
  std::function<void(AudioQueueBufferRef)> then = [](AudioQueueBufferRef) {};

 private:
  static void Played(void* self, AudioQueueRef ref, AudioQueueBufferRef buffer) {
    auto& queue = *static_cast<TestQueue*>(self);
    EXPECT_EQ(ref, queue.ref);
    queue.returned.push_back(buffer);
    queue.then(buffer);
    ++queue.done;
  }
  static void Recorded(void* self, AudioQueueRef ref, AudioQueueBufferRef buffer, const AudioTimeStamp* time,
                       UInt32 packets, const AudioStreamPacketDescription* descriptions) {
    EXPECT_EQ(packets, 1u);
    EXPECT_EQ(descriptions, buffer->packetDescriptions);
    EXPECT_EQ(buffer->byteSize, buffer->capacity);
    const auto* bytes = static_cast<const UInt8*>(buffer->data);
    EXPECT_EQ(std::count(bytes, bytes + buffer->byteSize, static_cast<UInt8>(time->sampleTime)), buffer->byteSize);
    Played(self, ref, buffer);
  }
};

/// The server is another process, or this one.
class AudioQueue : public testing::TestWithParam<bool> {
 protected:
  AudioQueue() {
    setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1);
    StartServer();
  }
  ~AudioQueue() override { gMediaServerProcessID = -1; }

  void StartServer() {
    if (GetParam()) {
      gMediaServerProcessID = getpid();
      mOwnServer.emplace();
    } else {
      mServer = std::make_unique<Peer>("QueueServer");
      EXPECT_EQ(mServer->Hear(), "serves");
    }
  }

  const TemporaryFolder mFolder;
  std::unique_ptr<Peer> mServer;
  std::optional<QueueServerDouble> mOwnServer;
};

INSTANTIATE_TEST_SUITE_P(, AudioQueue, testing::Bool(),
                         [](const auto& info) { return info.param ? "WithinTheServer" : "AcrossProcesses"; });

TEST_P(AudioQueue, EachBufferComesBackOnceAndInOrder) {
  constexpr size_t kBuffers = 8, kRounds = 500;
  TestQueue queues[3];
  for (TestQueue& queue : queues) {
    queue.then = [&queue](AudioQueueBufferRef buffer) {
      if (queue.returned.size() + kBuffers <= kBuffers * kRounds) {
        EXPECT_EQ(queue.Enqueue(buffer), 0);
      }
    };
    for (size_t i = 0; i < kBuffers; ++i) EXPECT_EQ(queue.Enqueue(queue.NewBuffer()), 0);
    EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
  }
  for (const TestQueue& queue : queues) {
    ASSERT_TRUE(queue.Await(kBuffers * kRounds));
    for (size_t i = kBuffers; i < queue.returned.size(); ++i) {
      ASSERT_EQ(queue.returned[i], queue.returned[i - kBuffers]) << i;
    }
  }
}

TEST_P(AudioQueue, RecordedBuffersHaveTheirDataAndTime) {
  TestQueue queue(true);
  AudioQueueBufferRef buffer = queue.NewBuffer(1000);
  EXPECT_EQ(AudioQueueEnqueueBuffer(queue.ref, buffer, 0, nullptr), 0);
  EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
  EXPECT_TRUE(queue.Await(1));
}

TEST_P(AudioQueue, StopAndResetHandAllBuffersBackBeforeTheyReturn) {
  for (const bool onRunLoop : {false, true}) {
    TestQueue queue(false, onRunLoop ? QLRunLoopGetCurrent() : nullptr);
    const AudioQueueBufferRef buffers[] = {queue.NewBuffer(), queue.NewBuffer()};
    size_t expected = 0;
    for (const auto& handBack : {+[](AudioQueueRef ref) { return AudioQueueStop(ref, true); }, AudioQueueReset}) {
      for (const auto buffer : buffers) EXPECT_EQ(queue.Enqueue(buffer), 0);
      EXPECT_EQ(AudioQueueFreeBuffer(queue.ref, buffers[0]), kQueueError_BufferEnqueued);
      queue.then = [&](AudioQueueBufferRef buffer) {
        EXPECT_EQ(queue.Enqueue(buffer), kQueueError_EnqueueDuringReset);
        EXPECT_EQ(AudioQueueReset(queue.ref), 0);  // does not wait for itself
      };
      EXPECT_EQ(handBack(queue.ref), 0);
      EXPECT_EQ(queue.done, expected += 2);
    }
  }
}

TEST_P(AudioQueue, BuffersBelongToTheirQueue) {
  TestQueue queue, other;
  AudioQueueBufferRef buffer = queue.NewBuffer();
  EXPECT_EQ(AudioQueueFreeBuffer(other.ref, buffer), -50);
  EXPECT_EQ(AudioQueueEnqueueBuffer(other.ref, buffer, 0, nullptr), -50);
  EXPECT_EQ(AudioQueueFreeBuffer(queue.ref, buffer), 0);
  EXPECT_EQ(AudioQueueFreeBuffer(queue.ref, buffer), -50);

  AudioQueueBuffer notOne{};
  EXPECT_EQ(AudioQueueEnqueueBuffer(queue.ref, &notOne, 0, nullptr), -50);
}

TEST_P(AudioQueue, OnlyTheServersProcessLendsItsOwnMemory) {
  TestQueue queue(true);
  UInt8 memory[64] = {};
  AudioStreamPacketDescription descriptions[2];
  AudioQueueBufferRef buffer;
  const OSStatus status =
      AudioQueueAllocateBufferWithPacketDescriptionsWithMemory(queue.ref, memory, 64, descriptions, 2, &buffer);
  EXPECT_EQ(status, GetParam() ? 0 : kQueueError_MemoryNotAllowed);
  if (status != 0) return;
  EXPECT_EQ(buffer->data, memory);
  EXPECT_EQ(buffer->packetDescriptions, descriptions);
  EXPECT_EQ(AudioQueueEnqueueBuffer(queue.ref, buffer, 0, nullptr), 0);
  EXPECT_EQ(AudioQueueReset(queue.ref), 0);
  EXPECT_NE(memory[63], 0);
}

TEST_P(AudioQueue, DescriptionsAndEventsTravelWithTheBuffer) {
  TestQueue queue;
  AudioQueueBufferRef buffer;
  ASSERT_EQ(AudioQueueAllocateBufferWithPacketDescriptions(queue.ref, 100, 3, &buffer), 0);
  EXPECT_EQ(static_cast<UInt8*>(buffer->data) + 112, reinterpret_cast<UInt8*>(buffer->packetDescriptions));
  const AudioStreamPacketDescription descriptions[2] = {};
  const AudioQueueParameterEvent events[3] = {};
  const AudioTimeStamp start = {.sampleTime = 7.9, .flags = kAudioTimeStamp_SampleTimeValid};
  // The server double answers with 1,000 for each description in the buffer and 100 for each in the message.
  const struct {
    const AudioStreamPacketDescription* descriptions;
    Float64 expected;
  } rows[] = {{descriptions, 207}, {buffer->packetDescriptions, 2007}};
  for (const auto& row : rows) {
    AudioTimeStamp actual = {.wordClockTime = 5};
    EXPECT_EQ(
        AudioQueueEnqueueBufferWithParameters(queue.ref, buffer, 2, row.descriptions, 0, 0, 3, events, &start, &actual),
        0);
    EXPECT_EQ(actual.sampleTime, row.expected);
    EXPECT_EQ(actual.wordClockTime, 5u);
  }
}

TEST_P(AudioQueue, PropertiesReachListenersThatAreStillThere) {
  TestQueue queue;
  struct Listener {
    AudioQueueRef queue;
    std::atomic<int> calls = 0;
    bool removesSecond = false;

    static void Heard(void* self, AudioQueueRef queue, UInt32 propertyID) {
      auto& listener = *static_cast<Listener*>(self);
      EXPECT_EQ(propertyID, kQueueProperty_Name);
      if (listener.removesSecond) AudioQueueRemovePropertyListener(queue, propertyID, Heard, &listener + 1);
      ++listener.calls;
    }
  } listeners[3] = {{queue.ref}, {queue.ref}, {queue.ref}};
  listeners[0].removesSecond = true;
  for (Listener& listener : listeners) {
    EXPECT_EQ(AudioQueueAddPropertyListener(queue.ref, kQueueProperty_Name, Listener::Heard, &listener), 0);
  }
  const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8("Ä queue"));
  const QLStringRef value = name;
  EXPECT_EQ(AudioQueueSetProperty(queue.ref, kQueueProperty_Name, &value, sizeof value), 0);
  for (int i = 0; i < 5000 && listeners[2].calls == 0; ++i) usleep(1000);
  EXPECT_EQ(listeners[0].calls, 1);
  EXPECT_EQ(listeners[1].calls, 0);
  EXPECT_EQ(listeners[2].calls, 1);
  for (Listener* listener : {&listeners[0], &listeners[2]}) {
    EXPECT_EQ(AudioQueueRemovePropertyListener(queue.ref, kQueueProperty_Name, Listener::Heard, listener), 0);
  }

  QLStringRef answer = nullptr;
  UInt32 size = sizeof answer;
  EXPECT_EQ(AudioQueueGetProperty(queue.ref, kQueueProperty_Name, &answer, &size), 0);
  EXPECT_TRUE(QLEqual(QLRef::Adopt(answer), name));
  EXPECT_EQ(AudioQueueSetProperty(queue.ref, 1, &value, sizeof value), kQueueError_UnknownProperty);
  EXPECT_EQ(AudioQueueSetProperty(queue.ref, kQueueProperty_Name, &value, 3), kQueueError_BadPropertyValue);
}

TEST_P(AudioQueue, AnyNumberOfParametersIsScheduled) {
  TestQueue queue;
  const std::vector<UInt32> ids(600, 1);
  const std::vector<Float32> values(600, 0.5);
  EXPECT_EQ(AudioQueueScheduleParameters(queue.ref, nullptr, 600, ids.data(), values.data()), 0);
  Float32 sum = 0;
  EXPECT_EQ(AudioQueueGetParameter(queue.ref, 1, &sum), 0);
  EXPECT_EQ(sum, 300);
}

TEST_P(AudioQueue, EndIsToldOnceOnTheRunLoopThatAskedForIt) {
  AudioQueueRef queue;
  const auto ignore = [](void*, AudioQueueRef, AudioQueueBufferRef) {};
  ASSERT_EQ(AudioQueueNewOutput(&kFormat, ignore, nullptr, nullptr, nullptr, 0, &queue), 0);
  int calls = 0;
  const auto ended = [](void* calls, AudioQueueRef) { ++*static_cast<int*>(calls); };
  EXPECT_EQ(AudioQueueRequestDisposalNotification(queue, ended, &calls), 0);
  EXPECT_EQ(AudioQueueDispose(queue, false), 0);
  EXPECT_EQ(AudioQueueDispose(queue, false), -50);
  while (QLRunLoopRunInMode(nullptr, 0.1, true) == kQLRunLoop_Served) {
  }
  EXPECT_EQ(calls, 1);
}

class AudioQueueAndServer : public AudioQueue {};
INSTANTIATE_TEST_SUITE_P(, AudioQueueAndServer, testing::Values(false));

TEST_P(AudioQueueAndServer, QueuesOfADeadServerEndAndNewOnesFindTheNextServer) {
  for (int i = 0; i < 2; ++i) {
    TestQueue queue, waiting;
    AudioQueueBufferRef buffer = queue.NewBuffer();
    EXPECT_EQ(waiting.Enqueue(waiting.NewBuffer()), 0);
    EXPECT_EQ(queue.Enqueue(buffer), 0);
    std::thread killer([&] {
      usleep(100'000);
      mServer->Kill();
    });
    EXPECT_EQ(AudioQueueFlush(queue.ref), -308);  // the server double does not answer it
    killer.join();
    StartServer();
    TestQueue next;
    EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), kQueueError_Gone);
    EXPECT_EQ(AudioQueueStop(waiting.ref, true), kQueueError_Gone);
    std::memset(buffer->data, 1, buffer->capacity);  // still there
    EXPECT_EQ(AudioQueueFreeBuffer(queue.ref, buffer), kQueueError_Gone);
    EXPECT_EQ(next.Enqueue(next.NewBuffer()), 0);
    EXPECT_EQ(AudioQueueStart(next.ref, nullptr), 0);
    EXPECT_TRUE(next.Await(1));
  }
}

TEST_P(AudioQueueAndServer, WithoutAServerTheCallFailsAfterSomeSeconds) {
  mServer.reset();
  AudioQueueRef queue;
  const auto ignore = [](void*, AudioQueueRef, AudioQueueBufferRef) {};
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(AudioQueueNewOutput(&kFormat, ignore, nullptr, nullptr, nullptr, 0, &queue), 0x10000003);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
  EXPECT_EQ(queue, nullptr);
  EXPECT_EQ(AudioQueueStart(queue, nullptr), -50);
}

TEST_P(AudioQueueAndServer, HungServerHoldsACallUpForTheTimeOut) {
  TestQueue queue;
  gMediaServerTimeout = 300;
  EXPECT_EQ(AudioQueueFlush(queue.ref), 0x10004003);
  mServer->Kill();
  gMediaServerTimeout = 9000;
}

/// For the thread sanitizer.
using AudioQueueThreads = AudioQueue;
INSTANTIATE_TEST_SUITE_P(, AudioQueueThreads, testing::Values(true));

TEST_P(AudioQueueThreads, QueuesComeAndGoWhileOthersPlay) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 20; ++round) {
        TestQueue queue;
        queue.then = [&queue](AudioQueueBufferRef buffer) { queue.Enqueue(buffer); };
        for (int buffer = 0; buffer < 3; ++buffer) EXPECT_EQ(queue.Enqueue(queue.NewBuffer()), 0);
        EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
        usleep(1000);
        EXPECT_EQ(AudioQueueStop(queue.ref, true), 0);
      }
    });
  }
  for (auto& thread : threads) thread.join();
}

}  // namespace
