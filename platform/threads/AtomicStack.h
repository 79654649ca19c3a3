#pragma once

#include <cstddef>
#include <cstdint>

/// The head of a lock-free stack; starts as zeros.
struct alignas(16) OSQueueHead {
  void* first = nullptr;
  uint64_t changes = 0;  // tells a head that came back from one that never changed
};

/// Any thread may put elements on the stack and take them off, last in, first out. An element holds the
/// pointer to the next one at linkOffset, and its memory stays mapped as long as the stack is used.
void OSAtomicEnqueue(OSQueueHead* head, void* element, size_t linkOffset);
/// Null when the stack is empty.
void* OSAtomicDequeue(OSQueueHead* head, size_t linkOffset);
/// Takes everything at once: the last one put on, linked to the others.
void* OSAtomicDequeueAll(OSQueueHead* head);

/// The same for elements of one class, linked through one of its members: TAtomicStack<Slice, &Slice::mNext>.
template <class Element, Element* Element::*Link>
class TAtomicStack {
 public:
  void Push(Element* element) { OSAtomicEnqueue(&mHead, element, LinkOffset()); }
  Element* Pop() { return static_cast<Element*>(OSAtomicDequeue(&mHead, LinkOffset())); }
  Element* PopAll() { return static_cast<Element*>(OSAtomicDequeueAll(&mHead)); }

 private:
  static size_t LinkOffset() {
    constexpr uintptr_t kAnywhere = 0x10000;
    return reinterpret_cast<uintptr_t>(&(reinterpret_cast<Element*>(kAnywhere)->*Link)) - kAnywhere;
  }

  OSQueueHead mHead;
};
