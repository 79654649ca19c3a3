/*
 * Runs an entry function on a detached system thread, with an atomic state deciding who may still
 * touch or delete the object. Start moves the state to running and passes the object to
 * Trampoline, which applies name and policy through RunEntry, calls the entry, and then deletes
 * the object or gives the state back. BeginStop and FinishStop, called in this order around a stop
 * request, take the deletion over from the thread.
 */
#include "utility/HvPThread.h"

#include <pthread.h>
#include <unistd.h>

#include <mutex>

#include "utility/Status.h"

HvPThread::HvPThread(Entry entry, void* argument, const ThreadPolicy& policy, bool autoDelete, const char* name)
    : mEntry(entry), mArgument(argument), mName(name ? name : ""), mAutoDelete(autoDelete), mPolicy(policy) {}

HvPThread::HvPThread(Entry entry, void* argument, UInt32 priority, bool fixedPriority, bool autoDelete,
                     const char* name)
    : HvPThread(entry, argument, ThreadPolicy{.priority = priority, .fixed = fixedPriority}, autoDelete, name) {}

// The kernel takes no periods from unprivileged processes: one urgent class serves all of them.
HvPThread::HvPThread(Entry entry, void* argument, const TimeConstraint&, bool autoDelete, const char* name)
    : HvPThread(entry, argument, ThreadPolicy{.timeConstraint = true}, autoDelete, name) {}

void HvPThread::Start() {
  State notRunning = kNotRunning;
  if (!mState.compare_exchange_strong(notRunning, kRunning)) return;

  pthread_attr_t attributes;
  int error = pthread_attr_init(&attributes);
  if (!error) {
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    pthread_t thread;
    error = pthread_create(&thread, &attributes, Trampoline, this);
    pthread_attr_destroy(&attributes);
  }
  if (error) {
    mState.store(kNotRunning);
    throw HvException(error);
  }
}

void* HvPThread::Trampoline(void* argument) {
  auto* self = static_cast<HvPThread*>(argument);
  self->RunEntry();

  State running = kRunning;
  // After BeginStop the state is kStopping, so this exchange fails and the deletion is left to
  // FinishStop.
  if (self->mAutoDelete && self->mState.compare_exchange_strong(running, kNotRunning)) {
    delete self;
  } else {
    // Pairs with the acquire in IsRunning: whoever sees kNotRunning also sees all that the thread
    // wrote.
    self->mState.store(kNotRunning, std::memory_order_release);
  }
  return nullptr;
}

void HvPThread::RunEntry() {
  BeginOwnThread(mName.c_str());
  {
    const std::lock_guard lock(mPolicyLock);
    // Set under the lock together with the first use of mPolicy: a SetPriority before this changes
    // what is applied here, a later one finds the thread.
    mThread = CurrentThread();
    SetThreadPolicy(mThread, mPolicy);
  }
  try {
    if (mEntry) mEntry(mArgument);
  } catch (...) {
    // Ends this thread, not the process.
  }
  const std::lock_guard lock(mPolicyLock);
  mThread = 0;
}

void HvPThread::BeginStop() {
  State running = kRunning;
  mState.compare_exchange_strong(running, kStopping);
}

void HvPThread::FinishStop() {
  while (IsRunning()) usleep(1000);
  if (mAutoDelete) delete this;
}

UInt32 HvPThread::GetPriority() const {
  const std::lock_guard lock(mPolicyLock);
  return mPolicy.priority;
}

void HvPThread::SetPriority(UInt32 priority, bool fixed) {
  const std::lock_guard lock(mPolicyLock);
  mPolicy = {.priority = priority, .fixed = fixed};
  if (mThread) SetThreadPolicy(mThread, mPolicy);
}
