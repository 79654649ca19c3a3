#pragma once

#include <functional>
#include <memory>

class DispatchQueue;

/// Queues live as long as somebody holds them or they have a function to run.
using dispatch_queue_t = std::shared_ptr<DispatchQueue>;
using dispatch_function_t = void (*)(void* context);

/// Functions run one after the other on the main thread, while it runs its run loop.
const dispatch_queue_t& DispatchMainQueue();

/// Functions run side by side, on as many threads as it takes when they wait for each other.
enum class DispatchPriority { kHigh, kDefault };
const dispatch_queue_t& dispatch_get_global_queue(DispatchPriority priority);

/// A queue whose functions run one after the other, on the global queue of default priority.
dispatch_queue_t dispatch_queue_create(const char* label);
/// The same on a thread of its own, for functions that wait for other processes: the threads of the global queues are
/// for all. Throws std::system_error when the system has no thread.
dispatch_queue_t DispatchQueueWithThread(const char* label);
/// Runs the functions of such a queue on another one. Before its first function only.
void dispatch_set_target_queue(const dispatch_queue_t& queue, const dispatch_queue_t& target);

/// Short, and never waits for a running function, so that render threads can hand work away.
void dispatch_async_f(const dispatch_queue_t& queue, void* context, dispatch_function_t function);
void dispatch_async(const dispatch_queue_t& queue, std::function<void()> function);
