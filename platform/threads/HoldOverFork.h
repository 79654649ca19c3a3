#pragma once

#include <pthread.h>

/// Holds a lock over every fork from now on: otherwise a child could start with it locked by a thread that it
/// lacks. Called once for each lock, which is held for a few instructions only and takes no other one.
template <auto& lock>
void HoldOverFork() {
  pthread_atfork([] { lock.lock(); }, [] { lock.unlock(); }, [] { lock.unlock(); });
}
