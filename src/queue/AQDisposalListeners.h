#pragma once

#include <functional>

#include "Sonorix/AudioQueue.h"
#include "platform/ports/Port.h"

/// Wait on the run loop of the calling thread for the end of a queue, and then call the application once.
class AQDisposalListeners {
 public:
  /// The function asks the server to tell the port, with the token. When it fails there is no listener.
  static OSStatus Add(std::function<void()> callback,
                      const std::function<OSStatus(mach_port_t port, UInt32 token)>& request);

  /// From the server. Does nothing unless a listener has that port and token.
  static void QueueDisposed(mach_port_t port, UInt32 token);
};
