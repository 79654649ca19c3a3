/*
 * Makes, opens and removes named POSIX shared memory blocks. Creating and opening both end in the
 * same mapping step, after which the descriptor is no longer needed, since a mapping outlives it.
 * A created block is also put under guard. A separate sweep over /dev/shm unlinks the blocks whose
 * names point at processes that no longer run.
 */
#include "platform/memory/SharedMemory.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <string>

#include "platform/memory/MemoryGuard.h"
#include "platform/threads/Descriptor.h"

namespace {

int Map(int file, size_t size, std::span<std::byte>& outMemory) {
  void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  if (address == MAP_FAILED) return errno;
  outMemory = {static_cast<std::byte*>(address), size};
  return 0;
}

int Fill(int file, size_t size, uid_t user, std::span<std::byte>& outMemory) {
  // Only root can give a file to another user, so any other creator stays the owner. The group of
  // -1 leaves the group as it is.
  if (user != 0 && geteuid() == 0 && fchown(file, user, static_cast<gid_t>(-1)) != 0) return errno;
  // Without pages of its own the block would fail at some later access.
  if (const int error = posix_fallocate(file, 0, static_cast<off_t>(size))) return error;
  return Map(file, size, outMemory);
}

// Signal 0 delivers nothing and only checks the target. A process of another user fails with EPERM
// yet exists, so ESRCH alone means that it is gone.
bool IsAlive(pid_t process) { return kill(process, 0) == 0 || errno != ESRCH; }

/// Whether the process that a block's name tells of has gone. Each kind of block has its own way to say it.
bool IsAbandoned(const char* name) {
  unsigned process, number;
  char direction;
  if (std::sscanf(name, "QuorvelAudioQueue.%u.%u", &process, &number) == 2 ||
      std::sscanf(name, "QuorvelABL.%x.%x", &process, &number) == 2) {
    return process > 0 && !IsAlive(static_cast<pid_t>(process));
  }
  if (std::sscanf(name, "QuorvelAURemoteIO.%c.%x", &direction, &number) != 2) return false;
  // A reference begins with the low bits of its process.
  constexpr unsigned kStep = 1 << 18, kMostProcesses = 1 << 22;
  // Only the low 18 bits of the process are known, so each id that shares them is tried. For
  // 0x12345678 the start is 0x12345 = 74565, then 336709, 598853 and so on below 4194304. One
  // living candidate is enough to keep the block.
  for (process = (number >> 12) % kStep; process < kMostProcesses; process += kStep) {
    if (process > 0 && IsAlive(static_cast<pid_t>(process))) return false;
  }
  return true;
}

}  // namespace

int CreateSharedMemory(const char* name, size_t size, uid_t user, std::span<std::byte>& outMemory) {
  // Frees the name so that O_EXCL can succeed. Processes that still map the old block keep their
  // memory.
  shm_unlink(name);
  const Descriptor file(shm_open(name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (file.Get() < 0) return errno;
  const int error = Fill(file.Get(), size, user, outMemory);
  if (error) {
    shm_unlink(name);
  } else {
    GuardMemory(outMemory.data(), outMemory.size());
  }
  return error;
}

int OpenSharedMemory(const char* name, size_t size, std::span<std::byte>& outMemory) {
  const Descriptor file(shm_open(name, O_RDWR | O_CLOEXEC, 0));
  struct stat state;
  if (file.Get() < 0 || fstat(file.Get(), &state) != 0) return errno;
  if (state.st_uid != geteuid() && state.st_uid != 0) return EACCES;
  // The size must match exactly: in a shorter file, access to the pages past its end would raise
  // SIGBUS.
  if (!S_ISREG(state.st_mode) || static_cast<size_t>(state.st_size) != size) return EINVAL;
  return Map(file.Get(), size, outMemory);
}

void CloseSharedMemory(std::span<std::byte> memory, const char* createdName) {
  UnguardMemory(memory.data());
  munmap(memory.data(), memory.size());
  if (createdName) shm_unlink(createdName);
}

void RemoveAbandonedSharedMemory() {
  // With an error code given, a folder that cannot be opened yields an empty range instead of an
  // exception.
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator("/dev/shm", error)) {
    const std::string name = entry.path().filename();
    struct stat state;
    // Root gives its blocks to the users of its clients.
    const bool isMine = stat(entry.path().c_str(), &state) == 0 && (state.st_uid == geteuid() || geteuid() == 0);
    if (isMine && IsAbandoned(name.c_str())) shm_unlink(name.c_str());
  }
}
