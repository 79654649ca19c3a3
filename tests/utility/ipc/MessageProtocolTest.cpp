#include "utility/ipc/MessageProtocol.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iostream>
#include <random>
#include <thread>
#include <vector>

#include "platform/runloop/RunLoop.h"
#include "support/Files.h"
#include "support/Peer.h"
#include "support/RealTime.h"
#include "utility/ipc/GenericRunLoopThread.h"
#include "utility/ipc/MSHRunLoopSource.h"
#include "utility/ipc/XMachServer.h"
#include "utility/ipc/XRemoteMachServer.h"

namespace {

constexpr const char* kService = "test.protocol";

/// A small protocol with a message of every kind.
#pragma pack(push, 4)
struct QueryServer : TwoWay<700> {
  struct Out {
    SInt32 processID;
    UInt32 clients;
  };
};
struct Register : TwoWay<701> {
  struct In {
    using Carried = Carries<PortArgument<>>;
  };
  struct Out {
    UInt32 listener, account;
  };
};
struct Deposit : TwoWay<709> {
  struct In {
    UInt32 account;
    SInt32 amount;
  };
  struct Out {
    SInt32 sum;
  };
};
struct Divide : TwoWay<702> {
  struct In {
    Float64 dividend, divisor;
  };
  struct Out {
    Float64 quotient;
    SInt32 asker;
  };
};
struct Reverse : TwoWay<703> {
  struct In {
    UInt32 repeat;
    UInt32 words;
    UInt32 unused;
    using Carried = Carries<MemoryArgument<&In::words, sizeof(UInt32)>>;
  };
  struct Out {
    UInt32 size;
    using Carried = Carries<MemoryArgument<&Out::size>>;
  };
};
struct Merge : TwoWay<704> {
  struct In {
    VariableArray<UInt8, 30> bytes;
    UInt16 padding;
    VariableArray<Float32, 8> numbers;
    UInt32 last;
    using Arrays = Variable<&In::bytes, &In::numbers>;
  };
  struct Out {
    VariableArray<Float32, 3000> merged;
    using Arrays = Variable<&Out::merged>;
  };
};
struct Notify : OneWay<706> {
  struct In {
    UInt32 value;
  };
};
struct Announce : OneWay<800> {
  struct In {
    UInt32 value;
  };
};
struct GetOwnPort : TwoWay<707> {
  struct Out {
    using Carried = Carries<PortArgument<kPort_MakeSend>>;
  };
};
struct Hang : TwoWay<708> {};
/// What wrong clients send.
struct UnansweredReverse : OneWay<703> {
  using In = Reverse::In;
};
struct Unknown : TwoWay<705> {};
struct ShortDivide : TwoWay<702> {
  struct In {
    Float64 dividend;
  };
};
#pragma pack(pop)

extern const MIGSubsystem& kProtocol;

/// What the server keeps for a client: one record to be called back, one with a sum of his.
class Listener final : public XMachServer::Client {
 public:
  using Client::Client;
};
class Account final : public XMachServer::Client {
 public:
  using Client::Client;

  HvMutex mutex;
  SInt32 sum = 0;
};

class TestServer final : public XMachServer {
 public:
  explicit TestServer(OSStatus& status) : XMachServer(kService, kFlag_CheckIn, kProtocol, status) { sInstance = this; }
  ~TestServer() override { Stop(); }

  static inline TestServer* sInstance = nullptr;
};

/// The sender's account, locked.
class OpenAccount {
 public:
  template <class Fields>
  OpenAccount(const MessageSender& sender, const Fields& in)
      : mAccount(TestServer::sInstance->GetClient<Account>(sender, in.account)), mLock(mAccount->mutex) {}

  Account* operator->() const { return mAccount.get(); }

 private:
  const std::shared_ptr<Account> mAccount;
  const HvMutex::Locker mLock;
};

OSStatus HandleQueryServer(const QueryServer::In&, QueryServer::Out& out) {
  out = {getpid(), static_cast<UInt32>(TestServer::sInstance->GetClients().size())};
  return kNoError;
}
OSStatus HandleRegister(const MessageSender& sender, const Register::In&, mach_port_t port, Register::Out& out) {
  const auto listener = std::make_shared<Listener>(port, sender);
  const auto account = std::make_shared<Account>(port, sender);
  out = {listener->SerialNumber(), account->SerialNumber()};
  if (const OSStatus status = TestServer::sInstance->AddMachClient(listener)) return status;
  return TestServer::sInstance->AddMachClient(account);
}
OSStatus HandleDeposit(OpenAccount account, const Deposit::In& in, Deposit::Out& out) {
  out.sum = account->sum += in.amount;
  return kNoError;
}
OSStatus HandleDivide(const MessageSender& sender, const Divide::In& in, Divide::Out& out) {
  if (in.divisor == 0) throw OSStatus{-50};
  out = {in.dividend / in.divisor, sender.ProcessID()};
  return kNoError;
}
OSStatus HandleReverse(const Reverse::In& in, ByteSpan words, Reverse::Out&, MessageMemory& reversed) {
  reversed = MessageMemory(words.size() * in.repeat);
  for (UInt32 i = 0; i < in.repeat; ++i) {
    std::reverse_copy(words.begin(), words.end(), reversed.data() + i * words.size());
  }
  return kNoError;
}
OSStatus HandleMerge(const Merge::In& in, Merge::Out& out) {
  const auto end = std::copy_n(in.numbers.items, in.numbers.count, out.merged.items);
  std::copy_n(in.bytes.items, in.bytes.count, end);
  out.merged.count = in.numbers.count + in.bytes.count;
  out.merged.items[out.merged.count++] = static_cast<Float32>(in.last);
  return kNoError;
}
OSStatus HandleNotify(const Notify::In& in) {
  for (const auto& listener : TestServer::sInstance->GetClients<Listener>()) {
    SendCallback<Announce>(listener->GetPort(), {.value = in.value + 1});
  }
  return kNoError;
}
OSStatus HandleGetOwnPort(const MessageSender& sender, const GetOwnPort::In&, mach_port_t& port) {
  port = sender.port;
  return kNoError;
}
OSStatus HandleHang(const Hang::In&) {
  std::cout << "hanging" << std::endl;
  pause();
  return kNoError;
}

constexpr auto kSubsystem =
    MessageProtocol<Serves<QueryServer, HandleQueryServer>, Serves<Register, HandleRegister>,
                    Serves<Divide, HandleDivide>, Serves<Reverse, HandleReverse>, Serves<Merge, HandleMerge>,
                    Serves<Notify, HandleNotify>, Serves<GetOwnPort, HandleGetOwnPort>, Serves<Hang, HandleHang>,
                    Serves<Deposit, HandleDeposit>>::kSubsystem;
const MIGSubsystem& kProtocol = kSubsystem;

PEER(ProtocolServer) {
  OSStatus status;
  TestServer server(status);
  std::cout << status << std::endl;
  if (status != kNoError) return 1;
  const auto& loop = RunLoop::Current();
  if (!server.AttachToRunLoop(loop)) return 1;
  loop->Run(RunLoop::kDefaultMode, 600);
  return 0;
}

PEER(ProtocolClient) {
  mach_port_t server;
  XMachReceivePort callbacks;
  callbacks.CreateMachPort();
  if (bootstrap_look_up(kService, &server) != kPort_OK) return 1;
  Register::Out out{};
  SendRequest<Register>(server, {}, callbacks.GetMachPort(), out);
  std::cout << out.account << std::endl;
  pause();
  return 0;
}

class TestHandle final : public XRemoteMachServer {
 public:
  explicit TestHandle(bool hearsOfDeaths = true) : XRemoteMachServer(kService, "tests") {
    if (hearsOfDeaths) SetDeathNotificationDispatchQueue(dispatch_get_global_queue(DispatchPriority::kDefault));
  }
  ~TestHandle() override { StopListening(); }

  std::atomic<SInt32> lastDead = 0;

 private:
  SInt32 Introduce(const MessageTarget& server) override {
    QueryServer::Out out{};
    EXPECT_EQ(SendRequest<QueryServer>(server, {}, out), kNoError);
    return out.processID;
  }
  void ServerPortDied(SInt32 processID) override { lastDead = processID; }
};

class Protocol : public testing::Test {
 protected:
  Protocol() {
    setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1);
    GetMediaServerRPCTimeout();
  }
  ~Protocol() override { gMediaServerTimeout = -1; }

  const TemporaryFolder mFolder;
};

UInt32 CountClients(const MessageTarget& server) {
  QueryServer::Out out{};
  EXPECT_EQ(SendRequest<QueryServer>(server, {}, out), kNoError);
  return out.clients;
}

/// Every kind of message.
void ExpectAnswers(const MessageTarget& server, SInt32 serverProcess) {
  QueryServer::Out pid{};
  EXPECT_EQ(SendRequest<QueryServer>(server, {}, pid), kNoError);
  EXPECT_EQ(pid.processID, serverProcess);

  Divide::Out quotient{};
  EXPECT_EQ(SendRequest<Divide>(server, {.dividend = 7, .divisor = 2}, quotient), kNoError);
  EXPECT_EQ(quotient.quotient, 3.5);
  EXPECT_EQ(quotient.asker, getpid());
  EXPECT_EQ(SendRequest<Divide>(server, {.dividend = 7}, quotient), -50);

  const std::vector<UInt8> words = {1, 2, 3, 4, 5, 6, 7, 8};
  for (const UInt32 repeat : {0, 1, 200'000}) {
    Reverse::Out size{};
    MessageMemory reversed;
    EXPECT_EQ(SendRequest<Reverse>(server, {.repeat = repeat}, ByteSpan(words), size, reversed), kNoError);
    ASSERT_EQ(reversed.size(), 8 * repeat);
    EXPECT_EQ(size.size, 8 * repeat);
    EXPECT_TRUE(repeat == 0 || std::equal(words.rbegin(), words.rend(), reversed.data() + reversed.size() - 8));
  }

  Merge::In in = {.bytes = {3, {1, 2, 3}}, .numbers = {2, {0.5, 1.5}}, .last = 9};
  Merge::Out merged{};
  EXPECT_EQ(SendRequest<Merge>(server, in, merged), kNoError);
  EXPECT_EQ(std::vector(merged.merged.items, merged.merged.items + merged.merged.count),
            (std::vector<Float32>{0.5, 1.5, 1, 2, 3, 9}));
  in.numbers.count = 9;
  EXPECT_EQ(SendRequest<Merge>(server, in, merged), kMIG_ArrayTooLarge);

  XMachReceivePort callbacks;
  EXPECT_EQ(callbacks.CreateMachPort(), kNoError);
  Register::Out mine{};
  EXPECT_EQ(SendRequest<Register>(server, {}, callbacks.GetMachPort(), mine), kNoError);
  Deposit::Out sum{};
  EXPECT_EQ(SendRequest<Deposit>(server, {.account = mine.account, .amount = 7}, sum), kNoError);
  EXPECT_EQ(SendRequest<Deposit>(server, {.account = mine.account, .amount = -2}, sum), kNoError);
  EXPECT_EQ(sum.sum, 5);
  for (const UInt32 wrong : {mine.listener, mine.account + 100, 0u}) {
    EXPECT_EQ(SendRequest<Deposit>(server, {.account = wrong, .amount = 1}, sum), -50);
  }

  EXPECT_EQ(SendRequest<Unknown>(server, {}), kMIG_BadIdentifier);
  if (server.handlers) return;

  mach_port_t own = kNoPort;
  EXPECT_EQ(SendRequest<GetOwnPort>(server, {}, own), kNoError);
  EXPECT_NE(own, server.port);
  EXPECT_EQ(SendRequest<QueryServer>(own, {}, pid), kNoError);
  EXPECT_EQ(mach_port_mod_refs(own, PortRight::kSend, -1), kPort_OK);

  EXPECT_EQ(SendRequest<ShortDivide>(server, {.dividend = 1}), kMIG_BadArguments);
  EXPECT_EQ(SendRequest<QueryServer>(kNoPort, {}, pid), kSend_InvalidDestination);
}

TEST_F(Protocol, EveryKindOfMessageIsAnsweredByAnotherProcess) {
  Peer peer("ProtocolServer");
  ASSERT_EQ(peer.Hear(), "0");
  TestHandle handle;
  const MessageTarget server = handle.GetServer();
  EXPECT_EQ(server.processID, peer.ID());
  ExpectAnswers(server, peer.ID());
  for (int i = 0; i < 1000 && CountClients(server) != 0; ++i) usleep(1000);

  // The server calls back, and learns when a client goes that has two records.
  XMachReceivePort callbacks;
  EXPECT_EQ(callbacks.CreateMachPort(64), kNoError);
  UInt32 queueLimit = 0;
  EXPECT_EQ(mach_port_get_attributes(callbacks.GetMachPort(), &queueLimit), kPort_OK);
  EXPECT_EQ(queueLimit, 64u);
  Register::Out mine{};
  EXPECT_EQ(SendRequest<Register>(server, {}, callbacks.GetMachPort(), mine), kNoError);
  EXPECT_EQ(SendRequest<Register>(server, {}, kNoPort, mine), -50);
  EXPECT_EQ(SendRequest<Register>(server, {}, kDeadPort, mine), -50);
  EXPECT_EQ(SendRequest<Notify>(server, {.value = 41}), kNoError);
  UInt8 announcement[128];
  EXPECT_EQ(mach_msg(announcement, {.receiveFrom = callbacks.GetMachPort(), .receiveSize = 128}), kPort_OK);
  EXPECT_EQ(LoadLittle<UInt32>(announcement + 32), 42u);

  Peer client("ProtocolClient");
  const auto hisAccount = static_cast<UInt32>(std::stoul(client.Hear()));
  Deposit::Out sum{};
  EXPECT_EQ(SendRequest<Deposit>(server, {.account = hisAccount, .amount = 1}, sum), -50);
  EXPECT_EQ(CountClients(server), 4u);
  for (int i = 0; i < 1000; ++i) SendRequest<Notify>(server, {.value = 1});  // nobody reads what the server then tells
  EXPECT_EQ(CountClients(server), 4u);
  client.Kill();
  for (int i = 0; i < 1000 && CountClients(server) != 2; ++i) usleep(1000);
  EXPECT_EQ(CountClients(server), 2u);
}

TEST_F(Protocol, HandlesFindTheServerAgainAfterItsDeath) {
  TestHandle handle, second, busy(false);
  EXPECT_EQ(handle.GetServer().port, kNoPort);
  int descriptors = 0;
  for (int i = 1; i <= 3; ++i) {
    Peer peer("ProtocolServer");
    ASSERT_EQ(peer.Hear(), "0");
    const SInt32 processID = peer.ID();
    const MessageTarget server = busy.GetServer();
    std::vector<std::thread> threads;
    for (int j = 0; j < 4; ++j) {
      threads.emplace_back([&, &each = j % 2 ? handle : second] {
        const MessageTarget found = each.GetServer();
        EXPECT_EQ(found.port, server.port);
        EXPECT_EQ(found.processID, processID);
      });
    }
    for (auto& thread : threads) thread.join();
    std::thread killer([&] {
      EXPECT_EQ(peer.Hear(), "hanging");
      peer.Kill();
    });
    EXPECT_EQ(SendRequest<Hang>(server, {}), kMIG_ServerDied);
    killer.join();
    for (const auto* each : {&handle, &second}) {
      while (each->lastDead != processID) usleep(1000);
    }
    EXPECT_EQ(handle.GetServer().port, kNoPort);
    EXPECT_EQ(busy.GetServer().port, kNoPort);
    EXPECT_EQ(busy.lastDead, processID);
    EXPECT_EQ(SendRequest<Hang>(server, {}), kSend_InvalidDestination);
    const int open = CountOpenDescriptors(getpid());
    if (i > 1) {
      EXPECT_EQ(open, descriptors);
    }
    descriptors = open;
  }
}

TEST_F(Protocol, WrongMessagesGetTheirStatusAndCostTheServerNothing) {
  Peer peer("ProtocolServer");
  ASSERT_EQ(peer.Hear(), "0");
  mach_port_t server;
  ASSERT_EQ(bootstrap_look_up(kService, &server), kPort_OK);
  XMachReceivePort port;
  ASSERT_EQ(port.CreateMachPort(), kNoError);
  const std::vector<UInt8> bytes(100);
  std::mt19937 random(1);

  int descriptors = 0;
  size_t memory = 0;
  for (int i = 0; i < 21'000; ++i) {
    if (i == 1000) {
      descriptors = peer.OpenDescriptors();
      memory = peer.Memory();
    }
    struct {
      MessageHeader header;
      UInt32 words[64];
    } message = {};
    const auto borrowed = MessageMemory::Borrow(bytes);
    const SInt32 identifier = 699 + static_cast<SInt32>(random() % 9);
    message.header.size = sizeof(MessageHeader) + random() % 60;
    const bool isComplex = random() % 2;
    if (isComplex) {
      message.header.bits = kMessage_Complex;
      message.header.size = 68 + random() % 3 * 4;
      message.words[0] = 1 + random() % 2;
      const PortDescriptor right = {port.GetMachPort(), 0, 0, kPort_CopySend, kDescriptor_Port};
      const MemoryDescriptor region = {borrowed.Handle(), 100, 0, 1, 0, kDescriptor_Memory};
      random() % 2 ? std::memcpy(&message.words[1], &right, 12) : std::memcpy(&message.words[1], &region, 12);
      random() % 2 ? std::memcpy(&message.words[4], &right, 12) : std::memcpy(&message.words[4], &region, 12);
    }
    const OSStatus status = ExchangeMIGMessage(&message.header, sizeof message, server, identifier, true);
    const bool isKnown = identifier != 699 && identifier != 705;
    EXPECT_EQ(status == kMIG_BadIdentifier, !isKnown);
    EXPECT_TRUE(status != kNoError || (identifier != 702 && identifier != 703));
    if (status == kNoError) mach_msg_destroy(&message);
    if (i % 20 == 0) {
      EXPECT_EQ(SendRequest<UnansweredReverse>(server, {.repeat = 1000}, ByteSpan(bytes).first(8)), kNoError);
    }
  }
  for (int i = 0; i < 2000 && peer.OpenDescriptors() > descriptors; ++i) usleep(1000);
  EXPECT_LE(peer.OpenDescriptors(), descriptors);
  EXPECT_LT(peer.Memory(), memory + 4'000'000);
  QueryServer::Out out{};
  EXPECT_EQ(SendRequest<QueryServer>(server, {}, out), kNoError);
}

TEST_F(Protocol, TimeOutsAreReportedToTheHost) {
  gMediaServerTimeout = -1;
  EXPECT_EQ(CheckRPCTimeout(kSend_TimedOut, "test", 0), kSend_TimedOut);
  EXPECT_EQ(gMediaServerTimeout, -1);  // there is no host

  mach_port_t admin;
  ASSERT_EQ(bootstrap_check_in("quorvel.drevon.admin", &admin), kPort_OK);
  std::thread host([&] {
    UInt8 buffer[128];
    EXPECT_EQ(mach_msg(buffer, {.receiveFrom = admin, .receiveSize = sizeof buffer}), kPort_OK);
    const auto request = LoadNative<MessageHeader>(buffer);
    EXPECT_EQ(request.identifier, 2022);
    EXPECT_EQ(request.size, 24u);
    mach_msg_destroy(buffer);
  });
  EXPECT_EQ(CheckRPCTimeout(kReceive_TimedOut, "test", 0), kReceive_TimedOut);
  host.join();
  EXPECT_EQ(gMediaServerTimeout, 9000);
  mach_port_mod_refs(admin, PortRight::kReceive, -1);
}

TEST_F(Protocol, SourceOwnsThePortThatItMade) {
  auto source = MSHCreateMIGServerSource(0, kProtocol);
  ASSERT_TRUE(source);
  const mach_port_t port = MSHGetMachPortFromSource(*source);
  EXPECT_TRUE(IsPortAlive(port));
  EXPECT_EQ(MSHGetMachPortFromSource(SignalledSource([] {})), kNoPort);
  source.reset();
  EXPECT_FALSE(IsPortAlive(port));
  EXPECT_EQ(mach_port_mod_refs(port, PortRight::kSend, -1), kPort_UnknownName);
}

TEST_F(Protocol, AudioThreadsExchangeSmallMessages) {
  XMachReceivePort port;
  ASSERT_EQ(port.CreateMachPort(), kNoError);
  constexpr int kCycles = 300;
  const auto cycles = [](auto&& cycle) {
    for (int i = 0; i < 3; ++i) cycle();
    const RealTime realTime;
    for (int i = 0; i < kCycles; ++i) cycle();
  };
  std::thread server([&] {
    cycles([&] {
      alignas(8) UInt8 buffer[256];
      mach_msg(buffer, {.receiveFrom = port.GetMachPort(), .receiveSize = sizeof buffer, .withSender = true});
      MSHMIGDispatchMessage(reinterpret_cast<MessageHeader*>(buffer), kProtocol);
    });
  });
  Divide::Out out{};
  cycles([&] { SendRequest<Divide>({port.GetMachPort(), 1000}, {.dividend = 7, .divisor = 2}, out); });
  server.join();
  EXPECT_EQ(out.quotient, 3.5);
}

using ProtocolThreads = Protocol;

TEST_F(ProtocolThreads, RunLoopThreadServesItsOwnProcess) {
  OSStatus status;
  TestServer server(status);
  ASSERT_EQ(status, kNoError);
  auto* thread = new GenericRunLoopThread("test server");
  ASSERT_TRUE(server.AttachToRunLoop(thread->StartRunLoop()));
  TestHandle handle;
  const MessageTarget byMessage = handle.GetServer();
  EXPECT_NE(byMessage.port, kNoPort);
  gMediaServerProcessID = getpid();
  const MessageTarget directly = handle.GetServer();
  gMediaServerProcessID = -1;
  EXPECT_EQ(directly.port, kNoPort);

  std::vector<std::thread> clients;
  for (int i = 0; i < 6; ++i) {
    clients.emplace_back([&, &target = i % 2 ? directly : byMessage] { ExpectAnswers(target, getpid()); });
  }
  for (auto& client : clients) client.join();
  while (!server.GetClients().empty()) usleep(1000);

  // Somebody still needs a client who has gone.
  std::shared_ptr<Account> account;
  {
    XMachReceivePort callbacks;
    EXPECT_EQ(callbacks.CreateMachPort(), kNoError);
    Register::Out mine{};
    EXPECT_EQ(SendRequest<Register>(directly, {}, callbacks.GetMachPort(), mine), kNoError);
    account = server.GetClient<Account>({}, mine.account);
    EXPECT_EQ(account->GetPort(), callbacks.GetMachPort());
  }
  while (!server.GetClients().empty()) usleep(1000);
  EXPECT_EQ(account->GetProcessID(), getpid());
  account.reset();
  thread->StopRunLoop();
}

TEST_F(ProtocolThreads, DispatchQueueServesTheSameProtocol) {
  OSStatus status;
  TestServer server(status);
  ASSERT_EQ(status, kNoError);
  server.AttachToQueueAndSource(server.GetMachPort(), kProtocol, dispatch_queue_create("test server"));
  mach_port_t port;
  ASSERT_EQ(bootstrap_look_up(kService, &port), kPort_OK);
  ExpectAnswers(port, getpid());
}

}  // namespace
