#include "Sonorix/AudioSession.h"

#include <atomic>
#include <iostream>
#include <thread>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioQueue.h"
#include "platform/runtime/QLRef.h"
#include "services/MediaServerProcess.h"
#include "support/GoingListeners.h"
#include "utility/HvHostTimeBase.h"
#include "utility/MediaServer.h"

namespace {

struct Heard {
  std::vector<std::pair<UInt32, UInt32>> properties;  // with their values, where these are numbers
  std::vector<UInt32> interruptions, types;
  std::function<void(UInt32 property)> then = [](UInt32) {};

  static void Interrupted(void* self, UInt32 state) {
    UInt32 type = 99, size = sizeof type;
    EXPECT_EQ(AudioSessionGetProperty(kSessionProperty_InterruptionType, &size, &type), 0);
    static_cast<Heard*>(self)->interruptions.push_back(state);
    static_cast<Heard*>(self)->types.push_back(type);
  }
  static void Changed(void* self, UInt32 property, UInt32 size, const void* value) {
    EXPECT_EQ(size, sizeof(UInt32));
    auto& heard = *static_cast<Heard*>(self);
    heard.properties.emplace_back(property, LoadNative<UInt32>(value));
    heard.then(property);
  }
};

template <class Value>
OSStatus Set(UInt32 property, Value value) {
  return AudioSessionSetProperty(property, sizeof value, &value);
}
template <class Value>
Value Get(UInt32 property, OSStatus expected = 0) {
  Value value{};
  UInt32 size = sizeof value;
  EXPECT_EQ(AudioSessionGetProperty(property, &size, &value), expected) << HvX4CCString(property);
  return value;
}
QLRef Number(SInt32 value) { return QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &value)); }

class AudioSession : public MediaServerProcess {
 protected:
  ~AudioSession() override {
    server->Kill();
    RunUntil([] { return AudioSessionSetActive(1) == kSessionError_NotInitialized; });
  }
};

TEST_F(AudioSession, IsInterruptedAndComesBackAfterTheServersDeath) {
  EXPECT_EQ(AudioSessionSetActive(1), kSessionError_NotInitialized);
  Heard heard;
  heard.then = [&](UInt32 property) {
    if (property != kSessionProperty_ServerDied) return;
    StartServer();
    EXPECT_EQ(AudioSessionInitialize(nullptr, nullptr, Heard::Interrupted, &heard), 0);
    EXPECT_EQ(AudioSessionAddPropertyListener(kSessionProperty_ServerDied, Heard::Changed, &heard), 0);
  };
  ASSERT_EQ(AudioSessionInitialize(nullptr, nullptr, Heard::Interrupted, &heard), 0);
  EXPECT_EQ(AudioSessionInitialize(nullptr, nullptr, Heard::Interrupted, &heard), kSessionError_AlreadyInitialized);
  AudioSessionAddPropertyListener(kSessionProperty_ServerDied, Heard::Changed, &heard);

  for (int life = 0; life < 2; ++life) {
    EXPECT_EQ(AudioSessionSetActive(1), 0);
    heard.interruptions.clear();
    heard.types.clear();
    server->Tell("interrupt " + std::to_string(getpid()));
    server->Tell("resume " + std::to_string(getpid()));
    EXPECT_TRUE(RunUntil([&] { return heard.interruptions.size() == 2; }));
    EXPECT_EQ(heard.interruptions, (std::vector<UInt32>{kSessionInterruption_Began, kSessionInterruption_Ended}));
    EXPECT_EQ(heard.types, (std::vector<UInt32>{kInterruptionType_Unspecified, kInterruptionType_MayResume}));
    Get<UInt32>(kSessionProperty_InterruptionType, kSessionError_UnsupportedProperty);
    if (life == 1) break;
    server->Kill();
    EXPECT_EQ(AudioSessionSetActive(1), kSessionError_NotInitialized);
    EXPECT_TRUE(RunUntil([&] { return !heard.properties.empty(); }));
    EXPECT_EQ(heard.properties, (std::vector<std::pair<UInt32, UInt32>>{{kSessionProperty_ServerDied, 1}}));
  }
  AudioSessionRemovePropertyListener(kSessionProperty_ServerDied);
}

/// Plays without an end, and tells when it is interrupted.
PEER(InterruptedPlayer) {
  const auto interrupted = [](void*, UInt32 state) {
    if (state == kSessionInterruption_Began) std::cout << HvHostTimeBase::GetCurrentTime() << std::endl;
  };
  const auto again = [](void*, AudioQueueRef queue, AudioQueueBufferRef buffer) {
    buffer->byteSize = buffer->capacity;
    AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
  };
  const AudioStreamBasicDescription format =
      LinearPCM(44100, 2, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed);
  AudioQueueRef queue = nullptr;
  AudioSessionInitialize(nullptr, nullptr, interrupted, nullptr);
  AudioQueueNewOutput(&format, again, nullptr, nullptr, nullptr, 0, &queue);
  for (int i = 0; i < 3; ++i) {
    AudioQueueBufferRef buffer = nullptr;
    AudioQueueAllocateBuffer(queue, 44100, &buffer);
    again(nullptr, queue, buffer);
  }
  std::cout << AudioQueueStart(queue, nullptr) << std::endl;
  QLRunLoopRun(60);
  return 0;
}

TEST_F(AudioSession, IsInterruptedWhileAnotherProcessFadesOut) {
  Peer player("InterruptedPlayer");
  ASSERT_EQ(player.Hear(), "0");
  UInt64 interrupted = 0;
  const auto note = [](void* time, UInt32) { *static_cast<UInt64*>(time) = HvHostTimeBase::GetCurrentTime(); };
  ASSERT_EQ(AudioSessionInitialize(nullptr, nullptr, note, &interrupted), 0);
  ASSERT_EQ(AudioSessionSetActive(1), 0);
  server->Tell("interrupt " + std::to_string(player.ID()));
  server->Tell("interrupt " + std::to_string(getpid()));
  ASSERT_TRUE(RunUntil([&] { return interrupted != 0; }));
  EXPECT_LT(interrupted, std::stoull(player.Hear()));
}

TEST_F(AudioSession, KeepsItsProperties) {
  ASSERT_EQ(AudioSessionInitialize(nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(Get<UInt32>(kSessionProperty_Category), 0u);
  EXPECT_EQ(Set(kSessionProperty_Category, UInt32{7}), 0);
  EXPECT_EQ(Get<UInt32>(kSessionProperty_Category), 7u);
  EXPECT_EQ(Set(kSessionProperty_InputGain, 0.5f), 0);
  EXPECT_EQ(Get<Float32>(kSessionProperty_InputGain), 0.5f);
  EXPECT_EQ(Get<Float64>(kSessionProperty_SampleRate), 44100);
  EXPECT_EQ(Get<Float64>(kSessionProperty_PreferredSampleRate), 44100);
  EXPECT_EQ(Set(kSessionProperty_PreferredSampleRate, 48000.0), 0);
  EXPECT_EQ(Get<Float64>(kSessionProperty_PreferredSampleRate), 48000);

  const QLRef route = QLRef::Adopt(Get<QLTypeRef>(kSessionProperty_Route));
  EXPECT_TRUE(QLGetTypeID(route) == kQLType_String && QLStringGetLength(route) == 0);
  const QLRef description = QLRef::Adopt(Get<QLTypeRef>(kSessionProperty_RouteDescription));
  EXPECT_TRUE(QLGetTypeID(description) == kQLType_Dictionary && QLDictionaryGetCount(description) == 0);
  EXPECT_TRUE(QLEqual(QLRef::Adopt(Get<QLTypeRef>(kSessionProperty_InputSource)), Number(0)));
  EXPECT_EQ(Set(kSessionProperty_InputSource, QLTypeRef(Number(3))), 0);
  EXPECT_TRUE(QLEqual(QLRef::Adopt(Get<QLTypeRef>(kSessionProperty_InputSource)), Number(3)));
  EXPECT_EQ(Set(kSessionProperty_InputSource, QLTypeRef(nullptr)), kSessionError_Unspecified);

  constexpr UInt32 kEnabledInputs = FourCC("enic");
  const QLRef numbers = QLRef::Adopt(QLArrayCreateMutable(&kQLObjectCallbacks));
  for (int i = 0; i < 300; ++i) QLArrayAppendValue(numbers, Number(i));
  EXPECT_EQ(Set(kEnabledInputs, QLTypeRef(numbers)), 0);
  const QLRef kept = QLRef::Adopt(Get<QLTypeRef>(kEnabledInputs));
  ASSERT_EQ(QLArrayGetCount(kept), 256u);
  EXPECT_TRUE(QLEqual(QLArrayGetValueAtIndex(kept, 255), Number(255)));

  EXPECT_EQ(Set(kSessionProperty_SampleRate, 48000.0), kSessionError_UnsupportedProperty);
  EXPECT_EQ(Set(kSessionProperty_Category, 1.0), kSessionError_BadPropertySize);
  Get<Float32>(kSessionProperty_SampleRate, kSessionError_BadPropertySize);
}

TEST_F(AudioSession, TellsThoseWhoListen) {
  ASSERT_EQ(AudioSessionInitialize(nullptr, nullptr, nullptr, nullptr), 0);
  Heard first, second;
  first.then = [&](UInt32 property) {
    AudioSessionRemovePropertyListenerWithUserData(property, Heard::Changed, &second);
  };
  for (Heard* heard : {&first, &second, &first}) {
    EXPECT_EQ(AudioSessionAddPropertyListener(kSessionProperty_Mode, Heard::Changed, heard), 0);
  }
  Set(kSessionProperty_Mode, UInt32{1});
  Set(kSessionProperty_Mode, UInt32{1});
  EXPECT_TRUE(RunUntil([&] { return !first.properties.empty(); }));
  AudioSessionRemovePropertyListener(kSessionProperty_Mode);
  Set(kSessionProperty_Mode, UInt32{2});
  RunUntil([] { return false; }, 0.2);
  EXPECT_EQ(first.properties, (std::vector<std::pair<UInt32, UInt32>>{{kSessionProperty_Mode, 1}}));
  EXPECT_TRUE(second.properties.empty());  // the first one has removed it just before
}

using AudioSessionThreads = AudioSession;

TEST_F(AudioSessionThreads, CallNoListenerThatWasRemoved) {
  ASSERT_EQ(AudioSessionInitialize(nullptr, nullptr, nullptr, nullptr), 0);
  constexpr AudioSessionPropertyListener listener = [](void* calls, UInt32, UInt32, const void*) { CountCall(calls); };
  std::atomic<bool> isDone{false};
  std::thread owner([&] {
    RemoveDuringCalls(
        [](void* calls) { return AudioSessionAddPropertyListener(kSessionProperty_Mode, listener, calls); },
        [](void* calls) {
          return AudioSessionRemovePropertyListenerWithUserData(kSessionProperty_Mode, listener, calls);
        });
    isDone = true;
  });
  for (UInt32 mode = 0; !isDone; ++mode) {
    Set(kSessionProperty_Mode, mode % 2);
    QLRunLoopRunInMode(nullptr, 0.001, true);
  }
  owner.join();
}

TEST_F(AudioSession, DoesNotTakeSilenceForSuccess) {
  ASSERT_EQ(AudioSessionInitialize(nullptr, nullptr, nullptr, nullptr), 0);
  const SInt32 usual = gMediaServerTimeout.exchange(200);
  server->Signal(SIGSTOP);
  usleep(50'000);  // until it has stopped
  EXPECT_EQ(AudioSessionSetActive(1), kSessionError_NoReply);
  Get<UInt32>(kSessionProperty_Category, kSessionError_NoReply);
  EXPECT_EQ(Set(kSessionProperty_Category, UInt32{7}), kSessionError_NoReply);
  EXPECT_EQ(AudioSessionAddPropertyListener(kSessionProperty_Mode, Heard::Changed, nullptr), kSessionError_NoReply);
  EXPECT_EQ(AudioSessionSilenceOutput(), 0);
  server->Signal(SIGCONT);
  gMediaServerTimeout = usual;
}

}  // namespace
