#include "Sonorix/AudioQueue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <thread>
#include <vector>

#include "Quillon/QLRunLoop.h"
#include "Quillon/QLString.h"
#include "Sonorix/AQOfflineMixer.h"
#include "Sonorix/AudioQueueServer.h"
#include "Sonorix/AudioServices.h"
#include "Sonorix/AudioSession.h"
#include "Sonorix/AudioUnit.h"
#include "platform/runloop/RunLoop.h"
#include "platform/runtime/QLRef.h"
#include "queue/AQClientMgr.h"
#include "support/Files.h"
#include "support/GoingListeners.h"
#include "support/Peer.h"
#include "support/TestDevice.h"
#include "support/ToyCodec.h"
#include "utility/MediaServer.h"
#include "utility/ipc/MIGSubsystem.h"

namespace {

constexpr AudioStreamBasicDescription kFormat = {
    44100, kFormatID_LinearPCM, kStreamFormat_SignedInteger | kStreamFormat_Packed, 4, 1, 4, 2, 16, 0};

void Ignore(void*, AudioQueueRef, AudioQueueBufferRef) {}

/// An application's queue that counts what it is called for.
class TestQueue {
 public:
  explicit TestQueue(bool isInput = false, QLRunLoopRef runLoop = nullptr, QLStringRef mode = nullptr) {
    const OSStatus status = isInput ? AudioQueueNewInput(&kFormat, Recorded, this, runLoop, mode, 0, &ref)
                                    : AudioQueueNewOutput(&kFormat, Played, this, runLoop, mode, 0, &ref);
    EXPECT_EQ(status, 0);
  }
  ~TestQueue() { AudioQueueDispose(ref, true); }

  AudioQueueBufferRef NewBuffer(UInt32 capacity = 4000) {
    AudioQueueBufferRef buffer = nullptr;
    EXPECT_EQ(AudioQueueAllocateBuffer(ref, capacity, &buffer), 0);
    return buffer;
  }
  OSStatus Enqueue(AudioQueueBufferRef buffer) {
    buffer->byteSize = buffer->capacity;
    return AudioQueueEnqueueBuffer(ref, buffer, 0, nullptr);
  }
  bool Await(int buffers) const {
    for (int i = 0; i < 5000 && returned < buffers; ++i) usleep(1000);
    return returned == buffers;
  }

  AudioQueueRef ref = nullptr;
  std::atomic<int> returned = 0;
  std::function<void(AudioQueueBufferRef)> then = [](AudioQueueBufferRef) {};

 private:
  static void Played(void* self, AudioQueueRef ref, AudioQueueBufferRef buffer) {
    auto& queue = *static_cast<TestQueue*>(self);
    EXPECT_EQ(ref, queue.ref);
    queue.then(buffer);
    ++queue.returned;
  }
  static void Recorded(void* self, AudioQueueRef ref, AudioQueueBufferRef buffer, const AudioTimeStamp* time,
                       UInt32 packets, const AudioStreamPacketDescription* descriptions) {
    EXPECT_TRUE(time->flags & kAudioTimeStamp_SampleTimeValid);
    EXPECT_EQ(buffer->byteSize, packets * 4);
    EXPECT_EQ(descriptions, buffer->packetDescriptions);
    Played(self, ref, buffer);
  }
};

OSStatus StartMediaServer() {
  ToyCodec::Prepare();
  TestDevice::Default().SetClock(TestDevice::Clock::kHost);
  return AudioQueueServerInit(nullptr, nullptr);
}

PEER(MediaServer) {
  std::cout << StartMediaServer() << std::endl;
  pause();
  return 0;
}

/// The media server is this process, or another one.
class AudioQueue : public testing::TestWithParam<bool> {
 protected:
  AudioQueue() {
    setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1);
    StartServer();
  }
  ~AudioQueue() override {
    if (InMediaServer()) AudioQueueServerTeardown();
  }

  void HangServer() {
    mServer->Signal(SIGSTOP);
    usleep(20'000);
  }
  void StartServer() {
    if (GetParam()) {
      EXPECT_EQ(StartMediaServer(), 0);
    } else {
      mServer = std::make_unique<Peer>("MediaServer");
      EXPECT_EQ(mServer->Hear(), "0");
    }
  }

  const TemporaryFolder mFolder;
  std::unique_ptr<Peer> mServer;
};

INSTANTIATE_TEST_SUITE_P(, AudioQueue, testing::Bool(),
                         [](const auto& info) { return info.param ? "InTheServer" : "InAnApplication"; });

TEST_P(AudioQueue, StopAndResetHandAllBuffersBackBeforeTheyReturn) {
  const QLRef mode = QLRef::Adopt(QLStringCreateWithUTF8("some mode"));
  for (const bool onRunLoop : {false, true}) {
    TestQueue queue(false, onRunLoop ? QLRunLoopGetCurrent() : nullptr, mode);
    const AudioQueueBufferRef buffers[] = {queue.NewBuffer(), queue.NewBuffer()};
    queue.then = [&](AudioQueueBufferRef buffer) {
      EXPECT_EQ(queue.Enqueue(buffer), kQueueError_EnqueueDuringReset);
      EXPECT_EQ(AudioQueueReset(queue.ref), 0);  // does not wait for itself
    };
    int expected = 0;
    for (const auto& handBack : {+[](AudioQueueRef ref) { return AudioQueueStop(ref, true); }, AudioQueueReset}) {
      for (const auto buffer : buffers) EXPECT_EQ(queue.Enqueue(buffer), 0);
      EXPECT_EQ(AudioQueueFreeBuffer(queue.ref, buffers[0]), kQueueError_BufferEnqueued);
      EXPECT_EQ(handBack(queue.ref), 0);
      EXPECT_EQ(queue.returned, expected += 2);
    }
  }
}

TEST_P(AudioQueue, CallbackMayDisposeOfItsQueue) {
  TestQueue queue;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(queue.Enqueue(queue.NewBuffer()), 0);
  queue.then = [&](AudioQueueBufferRef buffer) {
    EXPECT_EQ(AudioQueueDispose(queue.ref, true), 0);
    EXPECT_EQ(buffer->byteSize, 4000u);  // until it returns
  };
  EXPECT_EQ(AudioQueueReset(queue.ref), 0);
  EXPECT_TRUE(queue.Await(1));
  usleep(20'000);
  EXPECT_EQ(queue.returned, 1);  // the other buffer ended with the queue
}

TEST_P(AudioQueue, ApplicationMayFreeWhatItsCallbacksUseAfterTheDisposal) {
  struct Callee {
    std::atomic<bool> isCalled = false, hasReturned = false;

    /// Lasts a little longer than the queue.
    void Call(AudioQueueRef ref) {
      const auto queue = AQClientMgr::Get().FindQueue(ref);
      isCalled = true;
      AudioQueueIPC::GetParameter::Out answer;
      while (queue->Send<AudioQueueIPC::GetParameter>("", {.parameter = kQueueParameter_Volume}, answer) == 0) {
      }
      usleep(2000);
      hasReturned = true;
    }
    static void Played(void* self, AudioQueueRef ref, AudioQueueBufferRef) { static_cast<Callee*>(self)->Call(ref); }
    static void Changed(void* self, AudioQueueRef ref, UInt32) { static_cast<Callee*>(self)->Call(ref); }
  };
  for (const bool isListener : {false, true}) {
    Callee callee;
    AudioQueueRef queue;
    ASSERT_EQ(AudioQueueNewOutput(&kFormat, isListener ? Ignore : Callee::Played, &callee, nullptr, nullptr, 0, &queue),
              0);
    if (isListener) {
      ASSERT_EQ(AudioQueueAddPropertyListener(queue, kQueueProperty_IsRunning, Callee::Changed, &callee), 0);
    }
    AudioQueueBufferRef buffer;
    ASSERT_EQ(AudioQueueAllocateBuffer(queue, 4000, &buffer), 0);
    buffer->byteSize = buffer->capacity;
    ASSERT_EQ(AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr), 0);
    ASSERT_EQ(AudioQueueStart(queue, nullptr), 0);
    while (!callee.isCalled) usleep(10);
    EXPECT_EQ(AudioQueueDispose(queue, true), 0);
    EXPECT_TRUE(callee.hasReturned) << isListener;
  }
}

TEST_P(AudioQueue, BufferFreedBeforeItsCallbackHoldsNobodyUp) {
  TestQueue queue;
  const AudioQueueBufferRef first = queue.NewBuffer(), second = queue.NewBuffer();
  queue.then = [&](AudioQueueBufferRef buffer) {
    EXPECT_EQ(buffer, first);
    OSStatus status;
    while ((status = AudioQueueFreeBuffer(queue.ref, second)) == kQueueError_BufferEnqueued) usleep(1000);
    EXPECT_EQ(status, 0);
  };
  for (const auto buffer : {first, second}) EXPECT_EQ(queue.Enqueue(buffer), 0);
  EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
  EXPECT_TRUE(queue.Await(1));
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(AudioQueueStop(queue.ref, true), 0);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
  EXPECT_EQ(queue.returned, 1);
}

TEST_P(AudioQueue, BuffersBelongToTheirQueue) {
  TestQueue queue, other;
  AudioQueueBufferRef buffer = queue.NewBuffer();
  EXPECT_EQ(AudioQueueFreeBuffer(other.ref, buffer), -50);
  EXPECT_EQ(other.Enqueue(buffer), -50);
  EXPECT_EQ(AudioQueueFreeBuffer(queue.ref, buffer), 0);
  EXPECT_EQ(AudioQueueFreeBuffer(queue.ref, buffer), -50);
  AudioQueueBuffer notOne{};
  EXPECT_EQ(queue.Enqueue(&notOne), -50);
}

TEST_P(AudioQueue, RecordsIntoItsOwnBuffersAndThoseOfTheServersProcess) {
  TestQueue queue(true);
  std::vector<UInt8> memory(4000);
  AudioQueueBufferRef buffer = queue.NewBuffer(), lent = nullptr;
  EXPECT_EQ(AudioQueueAllocateBufferWithMemory(queue.ref, memory.data(), 4000, &lent),
            GetParam() ? 0 : kQueueError_MemoryNotAllowed);
  EXPECT_EQ(queue.Enqueue(buffer), 0);
  if (lent) {
    EXPECT_EQ(queue.Enqueue(lent), 0);
  }
  EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
  EXPECT_TRUE(queue.Await(lent ? 2 : 1));
  const auto hasSound = [](const UInt8* bytes) {
    return std::any_of(bytes, bytes + 4000, [](UInt8 byte) { return byte != 0; });
  };
  EXPECT_TRUE(hasSound(static_cast<UInt8*>(buffer->data)));
  EXPECT_EQ(hasSound(memory.data()), lent != nullptr);
}

/// A server that lies.
TEST_P(AudioQueue, RecordsNoMorePacketsThanTheBufferHolds) {
  TestQueue queue(true);
  AudioQueueBufferRef buffer = queue.NewBuffer();
  const auto client = AQClientMgr::Get().FindQueue(queue.ref);
  UInt32 id = 0;
  ASSERT_EQ(client->GetBufferID(buffer, id), 0);
  client->InputBufferComplete(id, 0xFFFFFFFF, {.flags = kAudioTimeStamp_SampleTimeValid}, 0xFFFFFFFF, {});
  EXPECT_EQ(queue.returned, 1);  // and has compared packets and bytes
}

TEST_P(AudioQueue, PacketsAreDescribedInTheBufferOrBesideIt) {
  const AudioStreamBasicDescription format = ToyCodec::Format(44100, 2);
  AudioQueueRef queue;
  ASSERT_EQ(AudioQueueNewOutput(&format, Ignore, nullptr, nullptr, nullptr, 0, &queue), 0);
  AudioQueueBufferRef buffer;
  ASSERT_EQ(AudioQueueAllocateBufferWithPacketDescriptions(queue, 100, 2, &buffer), 0);
  EXPECT_EQ(static_cast<UInt8*>(buffer->data) + 112, reinterpret_cast<UInt8*>(buffer->packetDescriptions));
  buffer->byteSize = 100;
  AudioStreamPacketDescription beside[2];
  for (AudioStreamPacketDescription* descriptions : {beside, buffer->packetDescriptions}) {
    descriptions[0] = {0, 0, 60};
    descriptions[1] = {60, 0, 41};  // ends behind the data
    EXPECT_EQ(AudioQueueEnqueueBuffer(queue, buffer, 2, descriptions), -50);
    descriptions[1].dataByteSize = 40;
    EXPECT_EQ(AudioQueueEnqueueBuffer(queue, buffer, 2, descriptions), 0);
  }
  EXPECT_EQ(AudioQueueEnqueueBuffer(queue, buffer, 2, nullptr), -50);
  EXPECT_EQ(AudioQueueDispose(queue, true), 0);
}

TEST_P(AudioQueue, ChangesReachListenersThatAreStillThere) {
  TestQueue queue;
  struct Listener {
    std::atomic<int> calls = 0;
    bool removesNext = false;

    static void Heard(void* self, AudioQueueRef queue, UInt32 propertyID) {
      auto& listener = *static_cast<Listener*>(self);
      EXPECT_EQ(propertyID, kQueueProperty_IsRunning);
      if (listener.removesNext) AudioQueueRemovePropertyListener(queue, propertyID, Heard, &listener + 1);
      ++listener.calls;
    }
  } listeners[3];
  listeners[0].removesNext = true;
  for (Listener& listener : listeners) {
    EXPECT_EQ(AudioQueueAddPropertyListener(queue.ref, kQueueProperty_IsRunning, Listener::Heard, &listener), 0);
  }
  EXPECT_EQ(queue.Enqueue(queue.NewBuffer(400'000)), 0);
  EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
  for (int i = 0; i < 5000 && listeners[2].calls == 0; ++i) usleep(1000);
  EXPECT_EQ(listeners[0].calls, 1);
  EXPECT_EQ(listeners[1].calls, 0);
  EXPECT_EQ(listeners[2].calls, 1);
  EXPECT_EQ(AudioQueueRemovePropertyListener(queue.ref, kQueueProperty_IsRunning, Listener::Heard, &listeners[0]), 0);
  EXPECT_EQ(AudioQueueStop(queue.ref, true), 0);
  for (int i = 0; i < 5000 && listeners[2].calls == 1; ++i) usleep(1000);
  EXPECT_EQ(listeners[0].calls, 1);
  EXPECT_EQ(listeners[2].calls, 2);
}

/// On the thread of the queue's callbacks.
TEST_P(AudioQueue, ListenersHearOfTheServersEnd) {
  struct Listener {
    std::atomic<int> calls = 0;
    std::atomic<OSStatus> status = 0;
    std::atomic<std::thread::id> thread{};

    static void Heard(void* self, AudioQueueRef queue, UInt32 propertyID) {
      auto& listener = *static_cast<Listener*>(self);
      UInt32 isRunning = 0, size = sizeof isRunning;
      listener.status = AudioQueueGetProperty(queue, propertyID, &isRunning, &size);
      listener.thread = std::this_thread::get_id();
      ++listener.calls;
    }
  } listeners[2];
  const TestQueue queues[] = {TestQueue(), TestQueue(false, QLRunLoopGetCurrent())};
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(AudioQueueAddPropertyListener(queues[i].ref, kQueueProperty_IsRunning, Listener::Heard, &listeners[i]),
              0);
  }
  GetParam() ? AudioQueueServerTeardown() : mServer->Kill();
  for (int i = 0; i < 500 && (listeners[0].calls == 0 || listeners[1].calls == 0); ++i) {
    QLRunLoopRunInMode(nullptr, 0.01, false);
  }
  if (GetParam()) {  // the end of the next server in this process is none of theirs
    ASSERT_EQ(StartMediaServer(), 0);
    AudioQueueServerTeardown();
    QLRunLoopRunInMode(nullptr, 0.05, false);
  }
  for (const Listener& listener : listeners) {
    EXPECT_EQ(listener.calls, 1);
    EXPECT_EQ(listener.status, kQueueError_Gone);
  }
  EXPECT_NE(listeners[0].thread.load(), std::this_thread::get_id());
  EXPECT_EQ(listeners[1].thread.load(), std::this_thread::get_id());
}

TEST_P(AudioQueue, PropertiesThatAreObjectsTravelAsTheirValues) {
  TestQueue queue;
  const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8("Ä queue"));
  const QLStringRef value = name;
  EXPECT_EQ(AudioQueueSetProperty(queue.ref, kQueueProperty_Name, &value, sizeof value), 0);
  QLStringRef answer = nullptr;
  UInt32 size = sizeof answer;
  EXPECT_EQ(AudioQueueGetProperty(queue.ref, kQueueProperty_Name, &answer, &size), 0);
  EXPECT_TRUE(QLEqual(QLRef::Adopt(answer), name));
  EXPECT_EQ(AudioQueueSetProperty(queue.ref, 1, &value, sizeof value), kQueueError_UnknownProperty);
  EXPECT_EQ(AudioQueueSetProperty(queue.ref, kQueueProperty_Name, &value, 3), kQueueError_BadPropertyValue);
}

TEST_P(AudioQueue, AnyNumberOfParametersIsScheduled) {
  TestQueue queue;
  const std::vector<UInt32> ids(600, kQueueParameter_Volume);
  std::vector<Float32> values(600, 0.5);
  values.back() = 0.25;
  EXPECT_EQ(AudioQueueScheduleParameters(queue.ref, nullptr, 600, ids.data(), values.data()), 0);
  Float32 volume = 0;
  EXPECT_EQ(AudioQueueGetParameter(queue.ref, kQueueParameter_Volume, &volume), 0);
  EXPECT_EQ(volume, 0.25);
}

TEST_P(AudioQueue, EndIsToldOnceOnTheRunLoopThatAskedForIt) {
  AudioQueueRef queue;
  ASSERT_EQ(AudioQueueNewOutput(&kFormat, Ignore, nullptr, nullptr, nullptr, 0, &queue), 0);
  int calls[2] = {};
  const auto ended = [](void* calls, AudioQueueRef) { ++*static_cast<int*>(calls); };
  for (int& each : calls) EXPECT_EQ(AudioQueueRequestDisposalNotification(queue, ended, &each), 0);
  EXPECT_EQ(AudioQueueDispose(queue, false), 0);
  EXPECT_EQ(AudioQueueDispose(queue, false), -50);
  while (QLRunLoopRunInMode(nullptr, 0.2, true) == kQLRunLoop_Served) {
  }
  EXPECT_THAT(calls, testing::Each(1));
}

TEST_P(AudioQueue, OnlyQueueIsHeardToItsEndAfterItsDisposal) {
  constexpr UInt32 kFrames = 30'000;
  constexpr std::chrono::duration<double> kDuration(kFrames / 44100.0);
  TestDevice::Default().ForgetOutput();
  AudioQueueRef queue;
  ASSERT_EQ(AudioQueueNewOutput(&kFormat, Ignore, nullptr, nullptr, nullptr, 0, &queue), 0);
  const std::weak_ptr<AQClient> port = AQClientMgr::Get().FindClient(nullptr, "");
  AudioQueueBufferRef buffer;
  ASSERT_EQ(AudioQueueAllocateBuffer(queue, kFrames * 4, &buffer), 0);
  buffer->byteSize = buffer->capacity;
  std::fill_n(static_cast<SInt16*>(buffer->data), 2 * kFrames, SInt16{1234});
  ASSERT_EQ(AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr), 0);
  bool hasEnded = false;
  const auto ended = [](void* hasEnded, AudioQueueRef) { *static_cast<bool*>(hasEnded) = true; };
  ASSERT_EQ(AudioQueueRequestDisposalNotification(queue, ended, &hasEnded), 0);
  const auto start = std::chrono::steady_clock::now();
  ASSERT_EQ(AudioQueueStart(queue, nullptr), 0);
  ASSERT_EQ(AudioQueueDispose(queue, false), 0);
  while (!hasEnded && QLRunLoopRunInMode(nullptr, 10, true) == kQLRunLoop_Served) {
  }
  EXPECT_TRUE(hasEnded);
  EXPECT_GE(std::chrono::steady_clock::now() - start, kDuration);
  if (GetParam()) {
    const auto heard = TestDevice::Default().Output<SInt16>();
    EXPECT_EQ(std::count(heard.begin(), heard.end(), 1234), 2 * kFrames);
  }
  for (int i = 0; i < 5000 && !port.expired(); ++i) usleep(1000);
  EXPECT_TRUE(port.expired());
}

/// Whoever is busy meanwhile hears of all ends later.
TEST_P(AudioQueue, NothingIsKeptOfManyQueuesThatEndAtOnce) {
  constexpr int kQueues = 900;  // more than their port takes messages
  std::vector<AudioQueueRef> queues(kQueues);
  for (AudioQueueRef& queue : queues) {
    ASSERT_EQ(AudioQueueNewOutput(&kFormat, Ignore, nullptr, QLRunLoopGetCurrent(), nullptr, 0, &queue), 0);
  }
  const std::weak_ptr<AQClient> port = AQClientMgr::Get().FindClient(RunLoop::Current(), RunLoop::kCommonModes);
  for (const AudioQueueRef queue : queues) EXPECT_EQ(AudioQueueDispose(queue, false), 0);
  while (!port.expired() && QLRunLoopRunInMode(nullptr, 10, true) == kQLRunLoop_Served) {
  }
  EXPECT_TRUE(port.expired());
}

TEST_P(AudioQueue, MixersHandBuffersBackThatMayBeEnqueuedAgain) {
  TestQueue queue;
  AQOfflineMixerRef mixer = nullptr;
  ASSERT_EQ(AQOfflineMixerNew(&kFormat, nullptr, 0, &mixer), 0);
  ASSERT_EQ(AQOfflineMixerConnectAudioQueue(mixer, queue.ref), 0);
  constexpr int kRounds = 5;
  queue.then = [&](AudioQueueBufferRef buffer) {
    if (queue.returned + 1 < kRounds) {
      EXPECT_EQ(queue.Enqueue(buffer), 0);
    } else {
      EXPECT_EQ(AudioQueueStop(queue.ref, false), 0);
    }
  };
  AudioQueueBufferRef buffer = queue.NewBuffer();
  std::fill_n(static_cast<SInt16*>(buffer->data), 2000, SInt16{1234});
  EXPECT_EQ(queue.Enqueue(buffer), 0);
  const AudioTimeStamp start = {.flags = kAudioTimeStamp_SampleTimeValid};
  ASSERT_EQ(AudioQueueStart(queue.ref, &start), 0);

  size_t frames = 0;
  UInt8 isAtEnd = false;
  for (int i = 0; i < 100 && !isAtEnd; ++i) {
    SInt16 part[2 * 700] = {};
    AudioBufferList list{1, {{2, sizeof part, part}}};
    UInt32 packets = 0;
    ASSERT_EQ(AQOfflineMixerRender(mixer, 700, &packets, &list, nullptr, &isAtEnd), 0);
    EXPECT_EQ(list.buffers[0].dataByteSize, packets * 4);
    EXPECT_EQ(std::count(part, part + 2 * packets, 1234), 2 * packets);
    frames += packets;
  }
  EXPECT_EQ(frames, 1000u * kRounds);
  EXPECT_EQ(queue.returned, kRounds);
  EXPECT_EQ(AQOfflineMixerDispose(mixer), 0);
  EXPECT_EQ(AQOfflineMixerDispose(mixer), -50);
}

class AudioQueueAndServer : public AudioQueue {};
INSTANTIATE_TEST_SUITE_P(, AudioQueueAndServer, testing::Values(false));

TEST_P(AudioQueueAndServer, QueuesOfADeadServerEndAndNewOnesFindTheNextServer) {
  for (int i = 0; i < 2; ++i) {
    TestQueue queue, waiting;
    AudioQueueBufferRef buffer = queue.NewBuffer();
    EXPECT_EQ(waiting.Enqueue(waiting.NewBuffer()), 0);
    HangServer();
    std::thread killer([&] {
      usleep(100'000);
      mServer->Kill();
    });
    EXPECT_EQ(AudioQueueFlush(queue.ref), kMIG_ServerDied);
    killer.join();
    StartServer();
    EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), kQueueError_Gone);
    EXPECT_EQ(AudioQueueStop(waiting.ref, true), kQueueError_Gone);
    std::fill_n(static_cast<UInt8*>(buffer->data), buffer->capacity, UInt8{1});  // still there
    EXPECT_EQ(AudioQueueFreeBuffer(queue.ref, buffer), kQueueError_Gone);

    TestQueue next;
    EXPECT_EQ(next.Enqueue(next.NewBuffer()), 0);
    EXPECT_EQ(AudioQueueStart(next.ref, nullptr), 0);
    EXPECT_TRUE(next.Await(1));
  }
}

TEST_P(AudioQueueAndServer, CallsWaitForAServerThatIsOnItsWay) {
  { const TestQueue queue; }
  mServer->Kill();
  std::thread starter([&] {
    usleep(200'000);
    StartServer();
  });
  { const TestQueue queue; }
  starter.join();
}

PEER(WithoutAServer) {
  AudioQueueRef queue;
  EXPECT_EQ(AudioQueueNewOutput(&kFormat, Ignore, nullptr, nullptr, nullptr, 0, &queue), kGenericError_NoMediaServer);
  EXPECT_EQ(queue, nullptr);
  EXPECT_EQ(AudioQueueStart(queue, nullptr), -50);
  const AudioComponentDescription kind = {kComponentType_OutputUnit, kUnitSubtype_RemoteIO, 0, 0, 0};
  AudioUnit unit;
  EXPECT_EQ(AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &kind), &unit), 0);
  EXPECT_EQ(AudioOutputUnitStart(unit), kGenericError_NoMediaServer);
  EXPECT_EQ(AudioComponentInstanceDispose(unit), 0);
  for (int i = 0; i < 3; ++i) AudioServicesPlaySystemSound(kSystemSound_KeyClick);
  EXPECT_EQ(AudioSessionInitialize(nullptr, nullptr, nullptr, nullptr), kSessionError_CannotInitialize);
  return testing::Test::HasFailure();
}

TEST_P(AudioQueueAndServer, WithoutAServerCallsShareOneShortWait) {
  mServer.reset();
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Peer("WithoutAServer").Wait(), 0);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST_P(AudioQueueAndServer, HungServerHoldsACallUpForTheTimeOut) {
  TestQueue queue;
  gMediaServerTimeout = 300;
  HangServer();
  EXPECT_EQ(AudioQueueFlush(queue.ref), kReceive_TimedOut);
  mServer->Kill();
  gMediaServerTimeout = 9000;
}

using AudioQueueThreads = AudioQueue;
INSTANTIATE_TEST_SUITE_P(, AudioQueueThreads, testing::Values(true));

TEST_P(AudioQueueThreads, QueuesComeAndGoWhileOthersPlay) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 10; ++round) {
        TestQueue queue;
        queue.then = [&queue](AudioQueueBufferRef buffer) { queue.Enqueue(buffer); };
        for (int buffer = 0; buffer < 3; ++buffer) EXPECT_EQ(queue.Enqueue(queue.NewBuffer()), 0);
        EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
        usleep(10'000);
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(AudioQueueStop(queue.ref, true), 0);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));  // else a buffer did not come
      }
    });
  }
  for (auto& thread : threads) thread.join();
}

TEST_P(AudioQueueThreads, RemovedListenersAreInNoCall) {
  TestQueue queue;
  queue.then = [&queue](AudioQueueBufferRef buffer) { queue.Enqueue(buffer); };
  for (int buffer = 0; buffer < 2; ++buffer) EXPECT_EQ(queue.Enqueue(queue.NewBuffer()), 0);
  std::atomic<bool> isDone{false};
  std::thread player([&] {
    while (!isDone) {
      EXPECT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
      EXPECT_EQ(AudioQueueStop(queue.ref, true), 0);
    }
  });
  constexpr AudioQueuePropertyListenerProc listener = [](void* calls, AudioQueueRef, UInt32) { CountCall(calls); };
  RemoveDuringCalls(
      [&](void* calls) { return AudioQueueAddPropertyListener(queue.ref, kQueueProperty_IsRunning, listener, calls); },
      [&](void* calls) {
        return AudioQueueRemovePropertyListener(queue.ref, kQueueProperty_IsRunning, listener, calls);
      });
  isDone = true;
  player.join();
}

}  // namespace
