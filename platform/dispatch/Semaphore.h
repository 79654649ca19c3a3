#pragma once

#include <semaphore.h>

#include <cstdint>
#include <memory>

/// Counts signals, also those that come before the wait.
using dispatch_semaphore_t = std::shared_ptr<sem_t>;

/// Null when the count is out of range.
dispatch_semaphore_t dispatch_semaphore_create(unsigned count);
void dispatch_semaphore_signal(const dispatch_semaphore_t& semaphore);
void dispatch_semaphore_wait(const dispatch_semaphore_t& semaphore);
/// False when the time ran out.
bool dispatch_semaphore_wait(const dispatch_semaphore_t& semaphore, uint64_t nanoseconds);
