#include "platform/threads/Descriptor.h"

#include <pthread.h>
#include <unistd.h>

#include <mutex>
#include <new>
#include <utility>

#include "platform/threads/PriorityMutex.h"

/// All open ones, so that a forked child can close them. Held locked over the fork.
struct DescriptorList {
  static inline constinit Descriptor* first = nullptr;

  /// Never destroyed: others close their descriptors at the very end.
  static PriorityMutex& Lock() {
    static PriorityMutex& lock = *new PriorityMutex;
    return lock;
  }

  static void Add(Descriptor* added) {
    static std::once_flag forkHandler;
    std::call_once(forkHandler, [] {
      pthread_atfork([] { Lock().lock(); }, [] { Lock().unlock(); },
                     [] {
                       while (first) first->Close();
                       new (&Lock()) PriorityMutex;  // the parent's thread holds the old one
                     });
    });
    const std::lock_guard lock(Lock());
    added->mNext = first;
    added->mLink = &first;
    if (first) first->mLink = &added->mNext;
    first = added;
  }
};

Descriptor::Descriptor(int descriptor) : mDescriptor(descriptor) {
  if (descriptor >= 0) DescriptorList::Add(this);
}

Descriptor::~Descriptor() {
  if (mDescriptor < 0) return;
  const std::lock_guard lock(DescriptorList::Lock());
  Close();
}

void Descriptor::Close() {
  *mLink = mNext;
  if (mNext) mNext->mLink = mLink;
  close(std::exchange(mDescriptor, -1));
}
