/*
 * Tests named shared memory between processes and users: a client may cut a block, a foreign user
 * may hold its name, and a creator may die and leave it behind. The bodies under PEER act as the
 * other side and keep in step with the test through lines of text: the test hears what they print,
 * and they block in cin.get() until they are told to go on or are killed.
 */
#include "platform/memory/SharedMemory.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "support/Peer.h"

namespace {

constexpr size_t kSize = 64 * 1024;
constexpr uid_t kNobody = 65534;

// The process ID keeps test runs at the same time from using each other's blocks.
std::string TestName(const char* suffix) { return "SonorixTest." + std::to_string(getpid()) + "." + suffix; }

/// Writes into the block, then cuts it to nothing.
PEER(Cutter) {
  std::span<std::byte> memory;
  if (OpenSharedMemory(argument.c_str(), kSize, memory) != 0) return 1;
  memory[5] = std::byte{7};
  std::cout << "written" << std::endl;
  std::cin.get();
  const int file = shm_open(argument.c_str(), O_RDWR, 0);
  // The result becomes the peer's exit status, which the test expects to be 0.
  return ftruncate(file, 0);
}

TEST(SharedMemory, SurvivesAClientThatCutsIt) {
  const std::string name = TestName("cut"), otherName = TestName("other");
  std::span<std::byte> memory, other;
  ASSERT_EQ(CreateSharedMemory(name.c_str(), kSize, geteuid(), memory), 0);
  ASSERT_EQ(CreateSharedMemory(otherName.c_str(), kSize, geteuid(), other), 0);
  // Filled with ones so that a zero found at the end would show that handling the cut block had
  // touched this one.
  std::memset(other.data(), 1, kSize);
  Peer cutter("Cutter", name);
  EXPECT_EQ(cutter.Hear(), "written");
  EXPECT_EQ(memory[5], std::byte{7});

  std::atomic<bool> stop = false;
  std::vector<std::thread> users;
  for (int i = 0; i < 4; ++i) {
    users.emplace_back([&, i] {
      volatile auto* bytes = reinterpret_cast<volatile unsigned char*>(memory.data());
      while (!stop) {
        // Each thread starts at its own offset below 97, so no two share a byte, and a step of 97
        // reaches every page. Touching a page beyond the end of the cut file raises SIGBUS, which
        // the process has to survive.
        for (size_t at = i; at < kSize; at += 97) bytes[at] = bytes[at] + 1;
      }
    });
  }
  cutter.Tell("cut");
  EXPECT_EQ(cutter.Wait(), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  stop = true;
  for (auto& user : users) user.join();
  EXPECT_EQ(std::memchr(other.data(), 0, kSize), nullptr);
  CloseSharedMemory(memory, name.c_str());
  CloseSharedMemory(other, otherName.c_str());
}

TEST(SharedMemoryDeathTest, OtherBusErrorsStillEndTheProcess) {
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  const auto touchMissingPage = [] {
    std::span<std::byte> memory;
    CreateSharedMemory(TestName("death").c_str(), kSize, geteuid(), memory);
    CloseSharedMemory(memory, TestName("death").c_str());
    // The file stays empty, so the mapped page has nothing behind it and reading it raises SIGBUS
    // at an address outside any shared block.
    const int file = memfd_create("short", 0);
    void* missing = mmap(nullptr, 4096, PROT_READ, MAP_SHARED, file, 0);
    std::cerr << *static_cast<volatile char*>(missing);
  };
  EXPECT_DEATH(touchMissingPage(), "");
}

TEST(SharedMemory, TrustsOnlyBlocksOfItsOwnUserAndOfTheRightSize) {
  const std::string name = TestName("foreign");
  std::span<std::byte> memory, opened;
  EXPECT_EQ(OpenSharedMemory(name.c_str(), kSize, opened), ENOENT);
  // What a dead process has left is replaced.
  const int stale = shm_open(name.c_str(), O_RDWR | O_CREAT, 0777);
  ASSERT_EQ(ftruncate(stale, 10), 0);
  close(stale);
  ASSERT_EQ(CreateSharedMemory(name.c_str(), kSize, geteuid(), memory), 0);
  EXPECT_EQ(OpenSharedMemory(name.c_str(), kSize + 4096, opened), EINVAL);

  // Only root can switch users. Another user can neither replace nor open root's block, but can
  // open one that root creates for them.
  if (geteuid() == 0) {
    ASSERT_EQ(seteuid(kNobody), 0);
    std::span<std::byte> refused;
    EXPECT_EQ(CreateSharedMemory(name.c_str(), kSize, kNobody, refused), EEXIST);
    EXPECT_EQ(OpenSharedMemory(name.c_str(), kSize, refused), EACCES);
    ASSERT_EQ(seteuid(0), 0);
    CloseSharedMemory(memory, name.c_str());
    ASSERT_EQ(CreateSharedMemory(name.c_str(), kSize, kNobody, memory), 0);
    ASSERT_EQ(seteuid(kNobody), 0);
    ASSERT_EQ(OpenSharedMemory(name.c_str(), kSize, opened), 0);
    CloseSharedMemory(opened, nullptr);
    ASSERT_EQ(seteuid(0), 0);
  }
  CloseSharedMemory(memory, name.c_str());
  EXPECT_EQ(OpenSharedMemory(name.c_str(), kSize, opened), ENOENT);
}

PEER(DyingCreator) {
  std::span<std::byte> memory;
  char name[64];
  std::snprintf(name, sizeof name, argument.c_str(), static_cast<unsigned>(getpid()), 5);
  // This format takes a character and one number that holds both values: process 1000 gives 1000
  // << 12 | 5, printed as 3e8005.
  if (argument.find("RemoteIO") != std::string::npos) {
    std::snprintf(name, sizeof name, argument.c_str(), 'o', static_cast<unsigned>(getpid()) << 12 | 5);
  }
  std::cout << CreateSharedMemory(name, 4096, geteuid() == 0 ? kNobody : geteuid(), memory) << std::endl
            << name << std::endl;
  std::cin.get();
  return 0;
}

TEST(SharedMemory, ServerRemovesTheBlocksOfItsDeadPredecessor) {
  for (const char* format : {"QuorvelAudioQueue.%d.%d", "QuorvelABL.%x.%x", "QuorvelAURemoteIO.%c.%x"}) {
    Peer creator("DyingCreator", format);
    EXPECT_EQ(creator.Hear(), "0");
    const std::string name = creator.Hear();
    // The creator still lives, so its block must stay; after the kill the same call has to remove
    // it.
    RemoveAbandonedSharedMemory();
    EXPECT_EQ(access(("/dev/shm/" + name).c_str(), F_OK), 0) << name;
    creator.Kill();
    RemoveAbandonedSharedMemory();
    EXPECT_NE(access(("/dev/shm/" + name).c_str(), F_OK), 0) << name;
  }
}

}  // namespace
