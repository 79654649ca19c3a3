#include "platform/threads/AtomicStack.h"

namespace {

__extension__ typedef unsigned __int128 Word128;

Word128 Pack(void* first, uint64_t changes) {
  return static_cast<Word128>(changes) << 64 | reinterpret_cast<uintptr_t>(first);
}

/// The halves are read one after the other; when they do not belong together the exchange below fails.
OSQueueHead Read(const OSQueueHead* head) {
  OSQueueHead seen;
  seen.changes = __atomic_load_n(&head->changes, __ATOMIC_ACQUIRE);
  seen.first = __atomic_load_n(&head->first, __ATOMIC_ACQUIRE);
  return seen;
}

bool Replace(OSQueueHead* head, const OSQueueHead& seen, void* first) {
  return __sync_bool_compare_and_swap(reinterpret_cast<Word128*>(head), Pack(seen.first, seen.changes),
                                      Pack(first, seen.changes + 1));
}

void** LinkOf(void* element, size_t offset) { return reinterpret_cast<void**>(static_cast<char*>(element) + offset); }

/// Another thread may own the element by now and use its memory; then the value is not used.
__attribute__((no_sanitize_thread, noinline)) void* NextOf(void* element, size_t offset) {
  return *const_cast<void* volatile*>(LinkOf(element, offset));
}

}  // namespace

void OSAtomicEnqueue(OSQueueHead* head, void* element, size_t linkOffset) {
  OSQueueHead seen;
  do {
    seen = Read(head);
    *LinkOf(element, linkOffset) = seen.first;
  } while (!Replace(head, seen, element));
}

void* OSAtomicDequeue(OSQueueHead* head, size_t linkOffset) {
  while (true) {
    const OSQueueHead seen = Read(head);
    if (!seen.first) return nullptr;
    if (Replace(head, seen, NextOf(seen.first, linkOffset))) return seen.first;
  }
}

void* OSAtomicDequeueAll(OSQueueHead* head) {
  while (true) {
    const OSQueueHead seen = Read(head);
    if (!seen.first || Replace(head, seen, nullptr)) return seen.first;
  }
}
