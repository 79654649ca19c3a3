#include "platform/memory/MemoryGuard.h"

#include <signal.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <mutex>

#include "platform/threads/HoldOverFork.h"

namespace {

/// The signal handler walks the list without a lock, so entries are never freed, only used again.
struct GuardedBlock {
  std::atomic<uintptr_t> start = 0;  // 0: free
  std::atomic<uintptr_t> end = 0;
  GuardedBlock* next = nullptr;
};

constinit std::atomic<GuardedBlock*> sBlocks = nullptr;
constinit std::mutex sMutex;  // of those who change the list
struct sigaction sEarlierHandler;

/// Where the guarded block around the address ends; 0 when there is none.
uintptr_t EndOfBlockAround(uintptr_t address) {
  for (const GuardedBlock* block = sBlocks.load(); block; block = block->next) {
    const uintptr_t start = block->start.load(), end = block->end.load();
    if (start != 0 && address >= start && address < end && block->start.load() == start) return end;
  }
  return 0;
}

void HandleBusError(int signal, siginfo_t* information, void* context) {
  const int savedError = errno;
  const auto address = reinterpret_cast<uintptr_t>(information->si_addr);
  if (const uintptr_t end = EndOfBlockAround(address)) {
    const uintptr_t page = address & ~uintptr_t{4095};
    const long mapped =
        syscall(SYS_mmap, page, end - page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0);
    errno = savedError;
    if (mapped != -1) return;
  }
  if (sEarlierHandler.sa_flags & SA_SIGINFO) {
    sEarlierHandler.sa_sigaction(signal, information, context);
  } else if (sEarlierHandler.sa_handler != SIG_DFL && sEarlierHandler.sa_handler != SIG_IGN) {
    sEarlierHandler.sa_handler(signal);
  } else {
    sigaction(SIGBUS, &sEarlierHandler, nullptr);  // the access is repeated and meets the earlier handler
  }
}

void InstallHandler() {
  HoldOverFork<sMutex>();
  struct sigaction handler = {};
  handler.sa_sigaction = HandleBusError;
  handler.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  sigemptyset(&handler.sa_mask);
  sigaction(SIGBUS, nullptr, &sEarlierHandler);
  sigaction(SIGBUS, &handler, nullptr);
}

}  // namespace

void GuardMemory(void* address, size_t size) {
  static std::once_flag installed;
  std::call_once(installed, InstallHandler);

  const std::lock_guard lock(sMutex);
  GuardedBlock* block = sBlocks.load();
  while (block && block->start.load() != 0) block = block->next;
  const auto start = reinterpret_cast<uintptr_t>(address);
  if (block) {
    block->end = start + size;
    block->start = start;
  } else {
    block = new GuardedBlock{start, start + size, sBlocks.load()};
    sBlocks = block;
  }
}

void UnguardMemory(void* address) {
  const std::lock_guard lock(sMutex);
  for (GuardedBlock* block = sBlocks.load(); block; block = block->next) {
    if (block->start == reinterpret_cast<uintptr_t>(address)) block->start = 0;
  }
}
