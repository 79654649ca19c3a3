#pragma once

#include <functional>
#include <memory>

#include "platform/dispatch/Dispatch.h"
#include "platform/ports/Port.h"

class DispatchSource;

/// Calls a function on a dispatch queue while messages wait at a port. The function receives at least one of
/// them; it never runs twice at once, whatever the queue.
using dispatch_source_t = std::shared_ptr<DispatchSource>;

/// Begins with dispatch_resume.
dispatch_source_t dispatch_source_create(mach_port_t port, const dispatch_queue_t& queue,
                                         std::function<void()> handler);
void dispatch_resume(const dispatch_source_t& source);
/// Before dispatch_resume only.
void dispatch_set_target_queue(const dispatch_source_t& source, const dispatch_queue_t& queue);
/// Returns once the function does not run and never will again. From inside the function it does not wait.
void dispatch_source_cancel(const dispatch_source_t& source);

/// For such a function: receives one message, of so many bytes at most, and hands it to the server's function,
/// which answers it. Never waits.
void dispatch_mig_server(mach_port_t port, size_t largestMessage, const std::function<void(MessageHeader*)>& serve);
