#pragma once

#include "platform/dispatch/Dispatch.h"

// Notices without content that reach all processes of the user.

/// Names a registration. 0 is none.
using NotifyToken = int;

/// Calls the function on the queue after every post of the name from now on. Posts that follow each other closely may
/// share a call. 0 when notices cannot be had.
NotifyToken notify_register_dispatch(const char* name, const dispatch_queue_t& queue, dispatch_function_t function,
                                     void* context);
/// On return no other thread is in a call, unless it lasts for half a second: it may be waiting for the caller.
void notify_cancel(NotifyToken token);

/// False when nobody can be told.
bool notify_post(const char* name);
