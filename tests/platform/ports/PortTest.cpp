#include "platform/ports/Port.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <functional>
#include <iostream>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "platform/ports/MessageMemory.h"
#include "platform/threads/HostClock.h"
#include "support/Files.h"
#include "support/Peer.h"

namespace {

constexpr const char* kService = "test.echo";

/// A port, memory and a number, there and back.
struct EchoMessage {
  MessageHeader header;
  uint32_t descriptors;
  PortDescriptor port;
  MemoryDescriptor memory;
  NDRRecord format;
  int32_t value;
  MessageTrailer trailer;
};
constexpr uint32_t kEchoSize = offsetof(EchoMessage, trailer);

enum Request : int32_t { kEcho = 100, kDrop, kHang, kLate, kOneWay, kEnd };

EchoMessage MakeEcho(mach_port_t server, int32_t identifier, int32_t value = 0) {
  EchoMessage message{};
  message.header = {kMessage_TwoWay | kMessage_Complex, kEchoSize, server, mig_get_reply_port(), 0, identifier};
  message.descriptors = 2;
  message.port.disposition = kPort_CopySend;
  message.memory.type = kDescriptor_Memory;
  message.format = NDR_record;
  message.value = value;
  return message;
}

PortStatus Call(EchoMessage& message, int32_t timeout = 5000) {
  const MessageTransfer transfer = {.send = true,
                                    .receiveFrom = mig_get_reply_port(),
                                    .receiveSize = sizeof message,
                                    .sendTimeout = timeout,
                                    .receiveTimeout = timeout};
  return mach_msg(&message, transfer);
}

int32_t EchoedValue(mach_port_t server, int32_t value) {
  EchoMessage message = MakeEcho(server, kEcho, value);
  EXPECT_EQ(Call(message), kPort_OK);
  EXPECT_EQ(message.header.identifier, kEcho + 100);
  mach_msg_destroy(&message);
  return message.value;
}

/// Answers until it is told to end: each request gets its port, its memory and its sender's process back.
void ServeEcho(mach_port_t port) {
  EchoMessage message;
  while (mach_msg(&message, {.receiveFrom = port, .receiveSize = sizeof message, .withSender = true}) == kPort_OK) {
    const int32_t request = message.header.identifier;
    if (request == kEnd) break;
    if (request == kHang) {
      std::cout << "hanging" << std::endl;
      pause();
    }
    if (request == kLate) usleep(200'000);
    if (request != kEcho && request != kLate) {
      mach_msg_destroy(&message);
      continue;
    }
    if (message.value == 0) message.value = audit_token_to_au32(message.trailer.sender);
    message.header.identifier += 100;
    message.header.local = kNoPort;
    message.memory.deallocate = 1;
    const PortStatus status = mach_msg(&message, {.send = true, .sendTimeout = 0});
    if (status != kPort_OK) mach_msg_destroy(&message);
  }
}

PEER(EchoServer) {
  mach_port_t port;
  const PortStatus status = bootstrap_check_in(kService, &port);
  std::cout << PortStatusText(status) << std::endl;
  if (status != kPort_OK) return 1;
  ServeEcho(port);
  return 0;
}

mach_port_t LookUp() {
  mach_port_t server;
  EXPECT_EQ(bootstrap_look_up(kService, &server), kPort_OK);
  return server;
}

class Ports : public testing::Test {
 protected:
  Ports() { setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1); }

  mach_port_t NewPort() {
    mach_port_t port;
    EXPECT_EQ(mach_port_allocate(&port), kPort_OK);
    EXPECT_EQ(mach_port_insert_right(port), kPort_OK);
    return port;
  }

  /// The name of the port that died.
  mach_port_t NextNotice(mach_port_t notifyPort, int32_t timeout = 5000) {
    struct {
      DeadNameNotice notice;
      uint32_t trailer[2];
    } message = {};
    const PortStatus status =
        mach_msg(&message, {.receiveFrom = notifyPort, .receiveSize = sizeof message, .receiveTimeout = timeout});
    if (status != kPort_OK) return kNoPort;
    EXPECT_EQ(message.notice.header.identifier, kNotice_DeadName);
    EXPECT_EQ(message.notice.header.size, 36u);
    return message.notice.port;
  }

  const TemporaryFolder mFolder;
};

/// A port and memory of several sizes go to the server and come back, from which process does not matter.
void ExpectRoundTrips(mach_port_t server, mach_port_t port, pid_t self) {
  for (const size_t size : {0, 1, 30'000, 40'000, 1 << 20}) {
    std::vector<uint8_t> bytes(size);
    std::iota(bytes.begin(), bytes.end(), static_cast<uint8_t>(size));
    EchoMessage message = MakeEcho(server, kEcho);
    const auto memory = MessageMemory::Borrow(bytes);
    message.port.port = port;
    message.memory.handle = memory.Handle();
    message.memory.size = static_cast<uint32_t>(size);
    ASSERT_EQ(Call(message), kPort_OK);
    EXPECT_EQ(message.header.identifier, kEcho + 100);
    EXPECT_EQ(message.value, self);
    EXPECT_EQ(message.port.port, port);
    EXPECT_EQ(message.port.disposition, kPort_MoveSend);
    const auto answer = MessageMemory::Adopt(message.memory.handle);
    EXPECT_TRUE(std::ranges::equal(answer.Bytes(), bytes)) << size;
    EXPECT_EQ(mach_port_mod_refs(message.port.port, PortRight::kSend, -1), kPort_OK);
  }
}

TEST(MessageMemory, OutlivesItsMessageWhenItIsKept) {
  const std::vector<uint8_t> bytes{1, 2, 3};
  auto received = std::make_unique<MessageMemory>(bytes);
  const MessageMemory kept = MessageMemory::Keep(received->Bytes());
  received.reset();
  EXPECT_TRUE(std::ranges::equal(kept.Bytes(), bytes));

  const MessageMemory borrowed = MessageMemory::Borrow(bytes);
  EXPECT_NE(MessageMemory::Keep(borrowed.Bytes()).data(), bytes.data());
}

/// Sends what no client of this library would.
class HostileClient {
 public:
  explicit HostileClient(const std::string& path) : mSocket(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0)) {
    sockaddr_un address = {.sun_family = AF_UNIX};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    EXPECT_EQ(connect(mSocket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0) << path;
  }
  ~HostileClient() { close(mSocket); }

  bool Send(const void* bytes, size_t size, const std::vector<int>& descriptors = {}) {
    iovec part = {const_cast<void*>(bytes), size};
    std::vector<char> control(CMSG_SPACE(descriptors.size() * sizeof(int)));
    msghdr message = {};
    message.msg_iov = &part;
    message.msg_iovlen = 1;
    if (!descriptors.empty()) {
      message.msg_control = control.data();
      message.msg_controllen = control.size();
      cmsghdr* item = CMSG_FIRSTHDR(&message);
      *item = {CMSG_LEN(descriptors.size() * sizeof(int)), SOL_SOCKET, SCM_RIGHTS};
      std::memcpy(CMSG_DATA(item), descriptors.data(), descriptors.size() * sizeof(int));
    }
    return sendmsg(mSocket, &message, MSG_NOSIGNAL) >= 0;
  }
  int Socket() const { return mSocket; }

 private:
  const int mSocket;
};

TEST_F(Ports, CarryPortsAndMemoryBetweenProcesses) {
  Peer peer("EchoServer");
  ASSERT_EQ(peer.Hear(), "no error");
  const mach_port_t server = LookUp();
  EXPECT_EQ(LookUp(), server);
  const mach_port_t port = NewPort();
  ExpectRoundTrips(server, port, getpid());

  const int descriptors = CountOpenDescriptors(getpid()), peerDescriptors = peer.OpenDescriptors();
  for (int i = 1; i < 20'000; ++i) ASSERT_EQ(EchoedValue(server, i), i);
  EXPECT_EQ(CountOpenDescriptors(getpid()), descriptors);
  EXPECT_LE(peer.OpenDescriptors(), peerDescriptors + 1);  // it may not have closed the last answer's end yet
  EXPECT_EQ(mach_port_mod_refs(port, PortRight::kSend, -2), kPort_NoSuchReference);
  EXPECT_EQ(mach_port_mod_refs(port, PortRight::kSend, -1), kPort_OK);
  EXPECT_EQ(mach_port_mod_refs(port, PortRight::kReceive, -1), kPort_OK);
  EXPECT_EQ(mach_port_mod_refs(port, PortRight::kReceive, -1), kPort_UnknownName);
}

using PortThreads = Ports;

TEST_F(PortThreads, WorkTheSameWithinOneProcess) {
  mach_port_t service;
  ASSERT_EQ(bootstrap_check_in(kService, &service), kPort_OK);
  std::thread server(ServeEcho, service);
  const mach_port_t port = NewPort();
  ExpectRoundTrips(LookUp(), port, getpid());

  mach_port_t other;
  EXPECT_EQ(bootstrap_check_in(kService, &other), kService_AlreadyServed);
  // Giving the right up ends the receive and frees the name.
  EXPECT_EQ(mach_port_mod_refs(service, PortRight::kReceive, -1), kPort_OK);
  server.join();
  EXPECT_EQ(bootstrap_look_up(kService, &other), kService_Unknown);
  EXPECT_EQ(bootstrap_check_in(kService, &other), kPort_OK);
  EXPECT_EQ(mach_port_mod_refs(other, PortRight::kReceive, -1), kPort_OK);
}

TEST_F(Ports, ServiceNamesStayInTheirFolder) {
  mach_port_t port;
  for (const char* name : {"", "../outside"}) {
    EXPECT_EQ(bootstrap_check_in(name, &port), kService_BadName) << name;
    EXPECT_EQ(bootstrap_look_up(name, &port), kService_BadName) << name;
  }
  EXPECT_FALSE(std::filesystem::exists(mFolder / "outside.lock"));
}

TEST_F(Ports, TellWhenTheServerDies) {
  Peer peer("EchoServer");
  ASSERT_EQ(peer.Hear(), "no error");
  const mach_port_t server = LookUp(), notify = NewPort();
  EXPECT_EQ(RequestDeadNameNotice(server, notify), kPort_OK);
  EXPECT_EQ(RequestDeadNameNotice(server, notify), kPort_OK);  // changes nothing
  const mach_port_t other = NewPort();
  EXPECT_EQ(RequestDeadNameNotice(server, other), kPort_OK);
  EXPECT_EQ(RequestDeadNameNotice(kNoPort, notify), kPort_UnknownName);

  EchoMessage message = MakeEcho(server, kDrop);
  EXPECT_EQ(Call(message), kPort_OK);
  EXPECT_EQ(message.header.identifier, kNotice_LostReply);
  EXPECT_EQ(message.header.size, 24u);

  std::thread killer([&] {
    EXPECT_EQ(peer.Hear(), "hanging");
    peer.Kill();
  });
  message = MakeEcho(server, kHang);
  EXPECT_EQ(Call(message), kPort_OK);
  EXPECT_EQ(message.header.identifier, kNotice_LostReply);
  killer.join();

  EXPECT_EQ(NextNotice(notify), server);
  EXPECT_EQ(NextNotice(other), server);
  EXPECT_EQ(NextNotice(notify, 50), kNoPort);
  EXPECT_FALSE(IsPortAlive(server));
  message = MakeEcho(server, kEcho);
  EXPECT_EQ(Call(message), kSend_InvalidDestination);
  // One reference of the look-up and one of each notice; a dead name is reported again at once.
  EXPECT_EQ(RequestDeadNameNotice(server, notify), kPort_OK);
  EXPECT_EQ(NextNotice(notify), server);
  EXPECT_EQ(mach_port_mod_refs(server, PortRight::kSend, -4), kPort_OK);
  EXPECT_EQ(mach_port_mod_refs(server, PortRight::kSend, -1), kPort_UnknownName);

  mach_port_t port;
  EXPECT_EQ(bootstrap_look_up(kService, &port), kService_Unknown);
  Peer successor("EchoServer");
  EXPECT_EQ(successor.Hear(), "no error");
  const mach_port_t found = LookUp();
  EXPECT_NE(found, server);
  EXPECT_EQ(EchoedValue(found, 5), 5);
}

TEST_F(Ports, StoppedServerHoldsNobodyUpForLong) {
  Peer peer("EchoServer");
  ASSERT_EQ(peer.Hear(), "no error");
  peer.Signal(SIGSTOP);
  const mach_port_t server = LookUp();
  EchoMessage message = MakeEcho(server, kLate, 1);
  EXPECT_EQ(Call(message, 50), kReceive_TimedOut);

  PortStatus status = kPort_OK;
  int sent = 0;
  for (; status == kPort_OK && sent < 100'000; ++sent) {
    MessageHeader oneWay = {kMessage_OneWay, sizeof oneWay, server, kNoPort, 0, kOneWay};
    status = mach_msg(&oneWay, {.send = true, .sendTimeout = 20});
  }
  EXPECT_EQ(status, kSend_TimedOut);
  EXPECT_GT(sent, 50);

  peer.Signal(SIGCONT);
  EXPECT_EQ(EchoedValue(server, 2), 2);
}

TEST_F(Ports, FullClientDoesNotKeepOthersFromTheServer) {
  mach_port_t service;
  ASSERT_EQ(bootstrap_check_in(kService, &service), kPort_OK);
  Peer flood("Flood");
  ASSERT_EQ(flood.Hear(), "full");
  std::thread server(ServeEcho, service);
  const mach_port_t port = LookUp();
  for (int i = 1; i < 200; ++i) EXPECT_EQ(EchoedValue(port, i), i);
  mach_port_mod_refs(service, PortRight::kReceive, -1);
  server.join();
}

TEST_F(Ports, ServerWithoutDescriptorsLeftRecovers) {
  Peer peer("EchoServer");
  ASSERT_EQ(peer.Hear(), "no error");
  const mach_port_t server = LookUp();
  EXPECT_EQ(EchoedValue(server, 1), 1);
  rlimit enough;
  ASSERT_EQ(prlimit(peer.ID(), RLIMIT_NOFILE, nullptr, &enough), 0);
  const rlimit full = {3, enough.rlim_max};
  ASSERT_EQ(prlimit(peer.ID(), RLIMIT_NOFILE, &full, nullptr), 0);

  EchoMessage message = MakeEcho(server, kEcho, 1);
  EXPECT_EQ(Call(message), kPort_OK);
  EXPECT_EQ(message.header.identifier, kNotice_LostReply);
  const HostileClient waiting(mFolder / "run/" + kService);
  const auto processorTime = [&] {
    clockid_t clock;
    timespec time{};
    if (clock_getcpuclockid(peer.ID(), &clock) == 0) clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
  };
  const double before = processorTime();
  usleep(300'000);
  EXPECT_LT(processorTime() - before, 0.1);

  ASSERT_EQ(prlimit(peer.ID(), RLIMIT_NOFILE, &enough, nullptr), 0);
  EXPECT_EQ(EchoedValue(server, 2), 2);
}

PEER(Flood) {
  mach_port_t server;
  bootstrap_look_up(kService, &server);
  for (bool wasFull = false;;) {
    MessageHeader message = {kMessage_OneWay, sizeof message, server, kNoPort, 0, kOneWay};
    if (mach_msg(&message, {.send = true, .sendTimeout = 0}) == kSend_TimedOut && !wasFull) {
      wasFull = true;
      std::cout << "full" << std::endl;
    }
  }
}

TEST_F(Ports, HostileClientsCostTheServerNothing) {
  Peer peer("EchoServer");
  ASSERT_EQ(peer.Hear(), "no error");
  const mach_port_t server = LookUp();
  const std::string path = mFolder / "run/" + kService;
  const int null = open("/dev/null", O_RDWR | O_CLOEXEC), unsealed = memfd_create("unsealed", MFD_CLOEXEC);
  ASSERT_EQ(ftruncate(unsealed, 100'000), 0);
  int pair[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, pair), 0);
  const std::vector<std::vector<int>> carried = {
      {}, {null}, {pair[0]}, {unsealed}, {pair[0], null}, {pair[0], pair[1], unsealed}, {null, null, null, null, null}};

  const auto attack = [&](int rounds) {
    std::mt19937 random(1);
    auto client = std::make_unique<HostileClient>(path);
    for (int i = 0; i < rounds; ++i) {
      uint32_t words[64];
      std::generate(std::begin(words), std::end(words), std::ref(random));
      const size_t size = random() % sizeof words + 1;
      EchoMessage message = MakeEcho(1, words[0] % 2 ? kEcho : static_cast<int32_t>(words[0] % 100));
      if (words[1] % 2) message.header.size = words[2] % 200;
      if (words[1] % 3) message.descriptors = words[3] % 4;
      if (words[1] % 5) message.port.port = words[4] % 3;
      if (words[1] % 7)
        message.memory = {words[5] % 3, words[6] % 200'000, 1, 1, 0, static_cast<uint8_t>(words[7] % 3)};
      const auto& descriptors = carried[words[8] % carried.size()];
      const bool sent = words[9] % 4 == 0 ? client->Send(words, size, descriptors)
                                          : client->Send(&message, kEchoSize + words[10] % 2 * 8, descriptors);
      if (!sent || words[11] % 100 == 0) client = std::make_unique<HostileClient>(path);
    }
  };
  EXPECT_EQ(EchoedValue(server, 1), 1);
  const int descriptors = peer.OpenDescriptors();
  attack(2000);
  const size_t memory = peer.Memory();
  attack(20'000);
  EXPECT_EQ(EchoedValue(server, 2), 2);
  for (int i = 0; i < 2000 && peer.OpenDescriptors() > descriptors; ++i) usleep(1000);
  EXPECT_LE(peer.OpenDescriptors(), descriptors);
  EXPECT_LT(peer.Memory(), memory + 4'000'000);
  for (const int descriptor : {null, unsealed, pair[0], pair[1]}) close(descriptor);
}

TEST_F(Ports, NobodyCanForgeANotice) {
  const mach_port_t port = NewPort();
  const DeadNameNotice forged = {{kMessage_OneWay, 36, port, kNoPort, 0, kNotice_DeadName}, NDR_record, port};
  for (const int32_t identifier : {65, 70, 71, 72, 73}) {
    DeadNameNotice message = forged;
    message.header.identifier = identifier;
    EXPECT_EQ(mach_msg(&message, {.send = true}), kPort_OK);
  }
  EchoMessage received;
  EXPECT_EQ(mach_msg(&received, {.receiveFrom = port, .receiveSize = sizeof received}), kPort_OK);
  EXPECT_EQ(received.header.identifier, 73);
  mach_port_mod_refs(port, PortRight::kReceive, -1);
}

TEST_F(Ports, NobodyCanHaveAServerSendRequestsToItself) {
  mach_port_t service;
  ASSERT_EQ(bootstrap_check_in(kService, &service), kPort_OK);
  const std::string path = mFolder / "run/" + kService;
  HostileClient client(path);
  const HostileClient toServer(path);
  const MessageHeader request = {kMessage_TwoWay, sizeof request, 1, 1, 0, 5};
  ASSERT_TRUE(client.Send(&request, sizeof request, {toServer.Socket()}));

  EchoMessage message;
  MessageTransfer receive = {.receiveFrom = service, .receiveSize = sizeof message, .receiveTimeout = 100};
  ASSERT_EQ(mach_msg(&message, receive), kPort_OK);
  message.header.local = kNoPort;
  message.header.identifier += 100;
  EXPECT_EQ(mach_msg(&message, {.send = true, .sendTimeout = 0}), kPort_OK);
  EXPECT_EQ(mach_msg(&message, receive), kReceive_TimedOut);
  mach_port_mod_refs(service, PortRight::kReceive, -1);
}

PEER(ForkingServer) {
  mach_port_t port;
  if (bootstrap_check_in(kService, &port) != kPort_OK) return 1;
  if (fork() == 0) {
    // The child is a fresh process: the parent's ports are nothing to it.
    const bool isFresh = mach_port_mod_refs(port, PortRight::kReceive, -1) == kPort_UnknownName;
    const mach_port_t server = LookUp();
    std::cout << (isFresh && EchoedValue(server, 0) == getpid() ? "child works" : "child fails") << std::endl;
    std::cin.get();  // until the test ends
    _exit(0);
  }
  ServeEcho(port);
  return 0;
}

TEST_F(Ports, ForkedChildNeitherLosesNorKeepsAnything) {
  Peer peer("ForkingServer");
  EXPECT_EQ(peer.Hear(), "child works");
  const mach_port_t server = LookUp(), notify = NewPort();
  EXPECT_EQ(RequestDeadNameNotice(server, notify), kPort_OK);
  peer.Kill();
  EXPECT_EQ(NextNotice(notify), server);
  mach_port_t port;
  EXPECT_EQ(bootstrap_check_in(kService, &port), kPort_OK);
  mach_port_mod_refs(port, PortRight::kReceive, -1);
}

}  // namespace
