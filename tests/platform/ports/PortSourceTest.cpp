#include "platform/ports/PortSource.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/ports/DispatchSource.h"
#include "platform/runloop/RunLoop.h"

namespace {

class PortSourceThreads : public testing::Test {
 protected:
  PortSourceThreads() {
    EXPECT_EQ(mach_port_allocate(&mPort), kPort_OK);
    EXPECT_EQ(mach_port_insert_right(mPort), kPort_OK);
  }
  ~PortSourceThreads() override { GiveUpPort(); }

  void GiveUpPort() { mach_port_mod_refs(mPort, PortRight::kReceive, -1); }
  PortStatus Send(int32_t identifier) {
    MessageHeader message = {kMessage_OneWay, sizeof message, mPort, kNoPort, 0, identifier};
    return mach_msg(&message, {.send = true});
  }

  mach_port_t mPort;
};

TEST_F(PortSourceThreads, RunLoopServesOneMessageAPass) {
  const auto loop = std::make_shared<RunLoop>();
  std::vector<int32_t> received;
  const auto source = std::make_shared<PortSource>(mPort, 0, [&](MessageHeader* message) {
    EXPECT_EQ(message->local, mPort);
    const auto* trailer = reinterpret_cast<const MessageTrailer*>(message + 1);
    EXPECT_EQ(audit_token_to_au32(trailer->sender), getpid());
    received.push_back(message->identifier);
  });
  loop->Add(source, RunLoop::kDefaultMode);
  for (int i = 1; i <= 3; ++i) EXPECT_EQ(Send(i), kPort_OK);
  EXPECT_EQ(loop->Run(RunLoop::kDefaultMode, 5, true), kQLRunLoop_Served);
  EXPECT_EQ(received, std::vector<int32_t>{1});

  std::thread sender([&] { Send(4); });
  while (received.size() < 4) EXPECT_EQ(loop->Run(RunLoop::kDefaultMode, 5, true), kQLRunLoop_Served);
  EXPECT_EQ(received, (std::vector<int32_t>{1, 2, 3, 4}));
  sender.join();
  GiveUpPort();  // a loop that still holds the source sleeps on
  EXPECT_EQ(loop->Run(RunLoop::kDefaultMode, 0.01), kQLRunLoop_TimedOut);
}

TEST_F(PortSourceThreads, DispatchSourceRunsItsHandlerAloneUntilItIsCancelled) {
  constexpr int kMessages = 2000;
  std::atomic<int> received = 0, running = 0;
  const auto source =
      dispatch_source_create(mPort, dispatch_get_global_queue(DispatchPriority::kDefault), [&, port = mPort] {
        EXPECT_EQ(running.fetch_add(1), 0);
        dispatch_mig_server(port, sizeof(MessageHeader), [&](MessageHeader*) { ++received; });
        --running;
      });
  EXPECT_EQ(Send(1), kPort_OK);
  dispatch_resume(source);
  std::vector<std::thread> senders;
  for (int thread = 0; thread < 4; ++thread) {
    senders.emplace_back([&] {
      for (int i = 0; i < kMessages / 4; ++i) EXPECT_EQ(Send(1), kPort_OK);
    });
  }
  for (auto& sender : senders) sender.join();
  while (received <= kMessages) std::this_thread::yield();

  for (int i = 0; i < 20; ++i) Send(1);
  dispatch_source_cancel(source);
  const int atCancel = received;
  EXPECT_EQ(running, 0);
  Send(1);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(received, atCancel);
}

}  // namespace
