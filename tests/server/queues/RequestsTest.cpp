#include <random>
#include <tuple>

#include "QueueServerRig.h"
#include "queue/AQClientMgr.h"
#include "queue/protocol/QueueProtocol.h"

// What a process can ask of the server that does not use the library's functions.

namespace {

using namespace AudioQueueIPC;

/// Sends requests as any process can.
class RawClient {
 public:
  RawClient() { mPort.CreateMachPort(); }

  template <class Message, class... Arguments>
  OSStatus Send(const typename Message::In& in, Arguments&&... arguments) {
    return SendRequest<Message>(mServer, in, arguments...);
  }
  OSStatus NewQueue(UInt32& outQueue, bool isInput = false) {
    AudioQueueIPC::NewQueue::Out out{};
    const OSStatus status =
        Send<AudioQueueIPC::NewQueue>({.isInput = isInput, .format = Int16()}, mPort.GetMachPort(), out);
    outQueue = out.queue;
    return status;
  }
  mach_port_t Port() const { return mPort.GetMachPort(); }

 private:
  const MessageTarget mServer = AQClientMgr::Get().GetServer();
  XMachReceivePort mPort;
};

PEER(Stranger) {
  const auto queue = static_cast<UInt32>(std::stoul(argument));
  RawClient client;
  const OSStatus statuses[] = {
      client.Send<Pause>({queue}),
      client.Send<DisposeQueue>({queue, 1}),
      client.Send<InternalStop>({queue}),
  };
  return statuses[0] == kParameterError && statuses[1] == kParameterError ? 0 : 1;
}

TEST_F(QueueServerRig, KeepsQueuesFromOtherProcesses) {
  RawClient client;
  UInt32 queue = 0;
  ASSERT_EQ(client.NewQueue(queue), 0);
  EXPECT_EQ(Peer("Stranger", std::to_string(queue)).Wait(), 0);
  EXPECT_EQ(client.Send<Pause>({queue}), 0);
  EXPECT_EQ(client.Send<DisposeQueue>({queue, 1}), 0);
  EXPECT_EQ(client.Send<Pause>({queue}), kQueueError_Gone);
  EXPECT_EQ(client.Send<MixerReset>({queue, 0}), kParameterError);
}

PEER(Greedy) {
  RawClient client;
  UInt32 queue = 0, oneMore = 0;
  for (int i = 0; i < 1024; ++i) {
    if (client.NewQueue(queue) != 0) return 1;
  }
  if (client.NewQueue(oneMore) != kMemoryFullError) return 2;
  AllocateBuffer::Out buffer;
  if (client.Send<AllocateBuffer>({.queue = queue, .capacity = 0x7FFFFFFF}, buffer) != kMemoryFullError) return 3;

  // Small things, many times.
  const auto isLimited = [](auto&& request) {
    for (int i = 0; i < 10'000; ++i) {
      if (const OSStatus status = request()) return status == kMemoryFullError;
    }
    return false;
  };
  const std::vector<UInt8> name(1'000'000);
  const bool areLimited[] = {
      isLimited([&] {
        return client.Send<AddPropertyListener>({queue, 1});
      }),
      isLimited([&] {
        return client.Send<RequestDisposalNotification>({queue, 1}, client.Port());
      }),
      isLimited([&] {
        return client.Send<SetProperty>({queue, kQueueProperty_Name}, ByteSpan(name));
      }),
  };
  return std::ranges::count(areLimited, false) == 0 ? 0 : 4;
}

/// Counts that do not fit the memory beside them.
TEST_F(QueueServerRig, ReadsNoFurtherThanARequestGoes) {
  RawClient client;
  UInt32 queue = 0;
  ASSERT_EQ(client.NewQueue(queue), 0);
  AllocateBuffer::Out buffer;
  ASSERT_EQ(client.Send<AllocateBuffer>({.queue = queue, .capacity = 4000}, buffer), 0);
  const std::vector<UInt8> bytes(40);
  EnqueueBuffer::Out enqueued;
  for (const UInt32 count : {3u, 0x10000000u, 0x10000001u, 0xFFFFFFFFu}) {
    EnqueueBuffer::In in{.queue = queue, .buffer = buffer.buffer, .byteSize = 400, .descriptions = count};
    EXPECT_EQ(client.Send<EnqueueBuffer>(in, ByteSpan(bytes), enqueued), kParameterError);
    std::swap(in.descriptions, in.parameterEvents);
    EXPECT_EQ(client.Send<EnqueueBuffer>(in, ByteSpan(bytes), enqueued), count == 3 ? 0 : kParameterError);
  }
  AudioChannelLayout layout{};
  layout.numberChannelDescriptions = 2;
  const ByteSpan part(reinterpret_cast<const UInt8*>(&layout), 12 + 20);
  MixerNew::Out mixer;
  EXPECT_EQ(client.Send<MixerNew>({.format = Int16()}, client.Port(), part, mixer), kParameterError);
  EXPECT_EQ(client.Send<SetOfflineRenderFormat>({.queue = queue, .hasFormat = 1, .format = Int16()}, part),
            kParameterError);
}

TEST_F(QueueServerRig, LimitsWhatAProcessCanMakeItHold) {
  EXPECT_EQ(Peer("Greedy").Wait(), 0);
  UInt32 queue = 0;
  EXPECT_EQ(RawClient().NewQueue(queue), 0);
}

TEST_F(QueueServerRig, RefusesSoundThatAQueuesBufferCannotHold) {
  const HvStreamBasicDescription apart(44100, HvStreamBasicDescription::kFloat32, 2, false);
  AudioQueueRef queue = nullptr;
  EXPECT_EQ(AudioQueueNewOutput(
                &apart, [](void*, AudioQueueRef, AudioQueueBufferRef) {}, nullptr, nullptr, nullptr, 0, &queue),
            kQueueError_FormatNotSupported);
  const AudioQueueInputCallback ignore = [](void*, AudioQueueRef, AudioQueueBufferRef, const AudioTimeStamp*, UInt32,
                                            const AudioStreamPacketDescription*) {};
  EXPECT_EQ(AudioQueueNewInput(&apart, ignore, nullptr, nullptr, nullptr, 0, &queue), kQueueError_FormatNotSupported);
}

/// A failure costs the client nothing that he had.
TEST_F(QueueServerRig, GoesOnTellingAClientWhoseNextQueueFails) {
  PlayerQueue queue;
  AudioQueueRef other = nullptr;
  AudioStreamBasicDescription unknown = Int16();
  unknown.formatID = SONORIX_4CC("none");
  const auto ignore = [](void*, AudioQueueRef, AudioQueueBufferRef) {};
  EXPECT_EQ(AudioQueueNewOutput(&unknown, ignore, nullptr, nullptr, nullptr, 0, &other),
            kQueueError_FormatNotSupported);
  queue.Enqueue(Noise(2 * 500));
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  device.Step(4);
  EXPECT_TRUE(Eventually([&] { return queue.Returned().size() == 1; }));
}

/// Requests with fields of any value.
class StrangeClient {
 public:
  explicit StrangeClient(UInt32 seed) : mRandom(seed) { Refill(); }

  /// False when the server did not answer.
  template <class... Messages>
  bool SendOneOf(std::tuple<Messages...>*) {
    const size_t chosen = mRandom() % sizeof...(Messages);
    size_t index = 0;
    OSStatus status = kNoError;
    ((index++ == chosen ? void(status = SendStrange<Messages>()) : void()), ...);
    if (mRandom() % 50 == 0) Refill();
    return status != kReceive_TimedOut && status != kSend_TimedOut && status != kMIG_ServerDied &&
           status != kSend_InvalidDestination && status != kSend_InvalidData;
  }

 private:
  /// Something to work on.
  void Refill() {
    mClient.Send<DisposeQueue>({mQueue, 1});
    mClient.Send<MixerDispose>({mMixer});
    mClient.NewQueue(mQueue, mRandom() % 4 == 0);
    AllocateBuffer::Out buffer{};
    mClient.Send<AllocateBuffer>({.queue = mQueue, .capacity = 4000, .descriptionCapacity = 4}, buffer);
    mBuffer = buffer.buffer;
    MixerNew::Out mixer{};
    mClient.Send<MixerNew>({.format = Int16()}, mClient.Port(), ByteSpan(), mixer);
    mMixer = mixer.mixer;
  }

  UInt32 Value() {
    const auto any = static_cast<UInt32>(mRandom());
    const UInt32 values[] = {0,   1,    2,          mBuffer,    mQueue,     mMixer,     any % 5000,
                             100, 4000, 0x7FFFFFFF, 0xFFFFFFFF, 0x80000000, 0x7FC00000, any};
    return values[mRandom() % std::size(values)];
  }

  template <class Message>
  OSStatus SendStrange() {
    typename Message::In in{};
    UInt32 words[sizeof in / 4 + 1];
    for (UInt32& word : words) word = mRandom() % 3 ? Value() : 0;
    constexpr bool isForMixer = requires { in.mixer; };
    if (mRandom() % 10 != 0) words[0] = isForMixer ? mMixer : mQueue;
    std::memcpy(&in, words, sizeof in);
    if constexpr (requires { in.buffer; }) {
      if (mRandom() % 10 != 0) in.buffer = mBuffer;
    }
    if constexpr (requires { in.parameters; }) {
      in.parameters.count = mRandom() % 5;
      in.values.count = mRandom() % 5;
    }
    std::vector<UInt8> carried(mRandom() % 3 ? 0 : 4 * (mRandom() % 100));
    for (UInt8& byte : carried) byte = static_cast<UInt8>(mRandom() % 4 ? 0 : mRandom());
    return Send<Message>(in, carried, typename MessageLayout<typename Message::In, false>::Carried{},
                         typename MessageLayout<typename Message::Out, true>::Carried{});
  }

  template <class Message, class... Sent, class... Received>
  OSStatus Send(const typename Message::In& in, const std::vector<UInt8>& carried, Carries<Sent...>,
                Carries<Received...>) {
    const std::tuple<typename Sent::InRequest...> sent{Make<typename Sent::InRequest>(carried)...};
    typename Message::Out out{};
    std::tuple<typename Received::InReply...> received;
    return std::apply([&](auto&... arguments) { return mClient.Send<Message>(in, arguments...); },
                      std::tuple_cat(std::apply([](auto&... each) { return std::tie(each...); }, sent),
                                     OnlyIf<!std::is_empty_v<typename Message::Out>>(out),
                                     std::apply([](auto&... each) { return std::tie(each...); }, received)));
  }
  template <class Argument>
  Argument Make(const std::vector<UInt8>& carried) {
    if constexpr (std::is_same_v<Argument, ByteSpan>) {
      return carried;
    } else {
      return mClient.Port();
    }
  }

  std::mt19937 mRandom;
  RawClient mClient;
  UInt32 mQueue = 0, mBuffer = 0, mMixer = 0;
};

using AllRequests =
    std::tuple<QueryServer, NewQueue, DisposeQueue, InternalDisposeQueue, AllocateBuffer, FreeBuffer, EnqueueBuffer,
               EnqueueBuffer, EnqueueBuffer, EnqueueBuffer, Start, Prime, Stop, InternalStop, Pause, Flush, Reset,
               GetPropertySize, GetProperty, SetProperty, AddPropertyListener, RemovePropertyListener, GetParameter,
               SetParameter, CreateTimeline, DisposeTimeline, QueueGetCurrentTime, DeviceGetCurrentTime,
               DeviceTranslateTime, DeviceGetNearestStartTime, SetOfflineRenderFormat, OfflineRender,
               RequestDisposalNotification, EnqueueSilence, ScheduleParameters, GetPendingCallbackMessages, MixerNew,
               MixerDispose, MixerConnectQueue, MixerRender, MixerGetPropertySize, MixerGetProperty, MixerSetProperty,
               MixerReset, ProcessingTapNew, ProcessingTapDispose, ProcessingTapGetSourceAudio>;

PEER(Strange) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(std::stoi(argument));
  StrangeClient client(static_cast<UInt32>(getpid()));
  while (std::chrono::steady_clock::now() < end) {
    if (!client.SendOneOf(static_cast<AllRequests*>(nullptr))) return 1;
  }
  return 0;
}

TEST_F(QueueServerRig, AnswersRequestsOfAnyContent) {
  const char* seconds = std::getenv("SONORIX_TEST_SECONDS");  // for a long run
  Peer one("Strange", seconds ? seconds : "2"), other("Strange", seconds ? seconds : "2");
  EXPECT_EQ(device.StepUntilReturned([&] { return one.Wait() + other.Wait(); }), 0);
  UInt32 queue = 0;
  EXPECT_EQ(RawClient().NewQueue(queue), 0);
}

}  // namespace
