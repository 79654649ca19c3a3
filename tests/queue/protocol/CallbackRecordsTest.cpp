#include <gtest/gtest.h>

#include <sstream>

#include "queue/protocol/AQClientCallbackMessageQueue.h"
#include "queue/protocol/AQClientCallbackMessageReader.h"
#include "utility/ipc/XMachPort.h"

namespace {

using Answer = AudioQueueIPC::GetPendingCallbackMessages::Out;

/// Writes down what it hears.
class Log final : public AQClientCallbackMessageReader::Handler {
 public:
  void OutputBufferComplete(UInt32 bufferID) override { text << "out " << bufferID << '\n'; }
  void InputBufferComplete(UInt32 bufferID, UInt32 byteSize, const XAudioTimeStamp& startTime, UInt32 packets,
                           std::span<const AudioStreamPacketDescription> descriptions) override {
    text << "in " << bufferID << ' ' << byteSize << ' ' << startTime.sampleTime << ' ' << startTime.rateScalar << ' '
         << packets;
    for (const auto& description : descriptions) text << ' ' << description.startOffset;
    text << '\n';
  }
  void PropertyChanged(UInt32 propertyID) override { text << "property " << propertyID << '\n'; }

  std::ostringstream text;
};

class CallbackRecords : public testing::Test {
 protected:
  /// Messages that wait at the client's port.
  int CountNotices() {
    int count = 0;
    UInt8 message[256];
    while (
        mach_msg(message, {.receiveFrom = mPort.GetMachPort(), .receiveSize = sizeof message, .receiveTimeout = 20}) ==
        kPort_OK) {
      EXPECT_EQ(LoadNative<UInt32>(message + 32), 7u);
      ++count;
    }
    return count;
  }

  XMachReceivePort mPort;
  const OSStatus mPortStatus = mPort.CreateMachPort();
  AQClientCallbackMessageQueue mRecords{7, mPort.GetMachPort()};
  Answer mAnswer{};
  MessageMemory mCarried;
};

TEST_F(CallbackRecords, ReachTheClientInOrderWithOneNotice) {
  const AudioStreamPacketDescription descriptions[] = {{0, 0, 10}, {10, 0, 11}};
  mRecords.OutputCallback(1);
  mRecords.InputCallback(2, 300, {.sampleTime = -5, .rateScalar = 1.5}, 3, {});
  mRecords.PropertyChanged(4);
  mRecords.InputCallback(5, 21, {.sampleTime = 1ll << 40}, 2, descriptions);
  EXPECT_EQ(CountNotices(), 1);
  mRecords.GetPendingCallbackMessages(mAnswer, mCarried);
  EXPECT_EQ(mCarried.size(), 0u);
  // The time lies at a multiple of 8.
  EXPECT_EQ(LoadNative<SInt64>(mAnswer.records.items + 24), -5);
  Log log;
  AQClientCallbackMessageReader::DispatchCallbacks(log, mAnswer, mCarried);
  EXPECT_EQ(log.text.str(), "out 1\nin 2 300 -5 1.5 3\nproperty 4\nin 5 21 1099511627776 1 2 0 10\n");

  mAnswer = {};
  mRecords.GetPendingCallbackMessages(mAnswer, mCarried);
  EXPECT_EQ(mAnswer.records.count, 0u);
  mRecords.OutputCallback(1);
  EXPECT_EQ(CountNotices(), 1);
}

TEST_F(CallbackRecords, TravelBesideTheAnswerWhenTheyAreMany) {
  for (const UInt32 count : {128, 129}) {
    for (UInt32 i = 0; i < count; ++i) mRecords.OutputCallback(i);
    mAnswer = {};
    mRecords.GetPendingCallbackMessages(mAnswer, mCarried);
    EXPECT_EQ(mAnswer.records.count, count == 128 ? 1024u : 0u);
    EXPECT_EQ(mCarried.size(), count == 128 ? 0u : 1032u);
    Log log;
    AQClientCallbackMessageReader::DispatchCallbacks(log, mAnswer, mCarried);
    const std::string text = log.text.str();
    EXPECT_EQ(std::ranges::count(text, '\n'), count);
  }
}

TEST_F(CallbackRecords, ClientWhoDoesNotReadIsToldLaterAndHoldsNobodyUp) {
  // Other queues of his have filled the port.
  using AudioQueueCallbacks::CallbackNotificationsAvailable;
  while (SendCallback<CallbackNotificationsAvailable>(mPort.GetMachPort(), {.queue = 7}) == kNoError) {
  }
  EXPECT_FALSE(mRecords.OutputCallback(1));
  EXPECT_FALSE(mRecords.Notify());
  EXPECT_GT(CountNotices(), 0);
  EXPECT_TRUE(mRecords.Notify());
  EXPECT_TRUE(mRecords.OutputCallback(2));
  EXPECT_EQ(CountNotices(), 1);
}

TEST_F(CallbackRecords, ClientWhoLeavesThemGetsItsBuffersButNoMoreNews) {
  EXPECT_TRUE(mRecords.HasRoom());
  int changes = 0;
  for (; mRecords.HasRoom(); ++changes) mRecords.PropertyChanged(1);
  for (int i = 0; i < 3; ++i) mRecords.PropertyChanged(2);
  mRecords.OutputCallback(3);
  mRecords.GetPendingCallbackMessages(mAnswer, mCarried);
  EXPECT_EQ(mCarried.size(), 8u * (changes + 1));
  EXPECT_TRUE(mRecords.HasRoom());
}

TEST_F(CallbackRecords, ReaderStopsAtTheFirstRecordThatIsCutOff) {
  const AudioStreamPacketDescription description{};
  mRecords.OutputCallback(1);
  mRecords.InputCallback(2, 3, {}, 1, {&description, 1});
  mRecords.GetPendingCallbackMessages(mAnswer, mCarried);
  for (UInt32 size = mAnswer.records.count; size-- > 0;) {
    Log log;
    mAnswer.records.count = size;
    AQClientCallbackMessageReader::DispatchCallbacks(log, mAnswer, mCarried);
    EXPECT_EQ(log.text.str(), size < 8 ? "" : "out 1\n") << size;
  }
}

template <class Message>
std::pair<size_t, size_t> SizesOf() {
  return {MessageLayout<typename Message::In, false>::kMostBytes,
          MessageLayout<typename Message::Out, true>::kMostBytes};
}

TEST(QueueProtocol, MessagesHaveTheSizesThatBothSidesExpect) {
  using namespace AudioQueueIPC;
  const struct {
    const char* name;
    std::pair<size_t, size_t> sizes, expected;
  } rows[] = {
      {"QueryServer", SizesOf<QueryServer>(), {24, 40}},
      {"NewQueue", SizesOf<NewQueue>(), {104, 40}},
      {"AllocateBuffer", SizesOf<AllocateBuffer>(), {52, 48}},
      {"EnqueueBuffer", SizesOf<EnqueueBuffer>(), {116, 64}},
      {"GetProperty", SizesOf<GetProperty>(), {40, 52}},
      {"SetProperty", SizesOf<SetProperty>(), {60, 36}},
      {"QueueGetCurrentTime", SizesOf<QueueGetCurrentTime>(), {40, 68}},
      {"DeviceTranslateTime", SizesOf<DeviceTranslateTime>(), {92, 64}},
      {"SetOfflineRenderFormat", SizesOf<SetOfflineRenderFormat>(), {100, 36}},
      {"OfflineRender", SizesOf<OfflineRender>(), {72, 56}},
      {"RequestDisposalNotification", SizesOf<RequestDisposalNotification>(), {56, 36}},
      {"EnqueueSilence", SizesOf<EnqueueSilence>(), {48, 36}},
      {"ScheduleParameters", SizesOf<ScheduleParameters>(), {2120, 36}},
      {"GetPendingCallbackMessages", SizesOf<GetPendingCallbackMessages>(), {36, 1080}},
      {"MixerNew", SizesOf<MixerNew>(), {104, 40}},
      {"MixerRender", SizesOf<MixerRender>(), {48, 72}},
      {"MixerReset", SizesOf<MixerReset>(), {44, 36}},
      {"ProcessingTapNew", SizesOf<ProcessingTapNew>(), {48, 84}},
      {"ProcessingTapGetSourceAudio", SizesOf<ProcessingTapGetSourceAudio>(), {72, 72}},
  };
  for (const auto& row : rows) EXPECT_EQ(row.sizes, row.expected) << row.name;
}

}  // namespace
