#include "platform/threads/Descriptor.h"

#include <pthread.h>
#include <unistd.h>

#include <mutex>
#include <utility>

#include "platform/threads/SpinLock.h"

/// All open ones, so that a forked child can close them. Held locked over the fork.
struct DescriptorList {
  static inline constinit OSSpinLock lock;
  static inline constinit Descriptor* first = nullptr;

  static void Add(Descriptor* added) {
    static std::once_flag forkHandler;
    std::call_once(forkHandler, [] {
      pthread_atfork([] { lock.lock(); }, [] { lock.unlock(); },
                     [] {
                       while (first) first->Close();
                       lock.unlock();
                     });
    });
    const std::lock_guard guard(lock);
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
  const std::lock_guard guard(DescriptorList::lock);
  Close();
}

void Descriptor::Close() {
  *mLink = mNext;
  if (mNext) mNext->mLink = mLink;
  close(std::exchange(mDescriptor, -1));
}
