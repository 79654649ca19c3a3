#pragma once

#include <memory>

#include "utility/ipc/GenericRunLoopThread.h"
#include "utility/ipc/XMachServer.h"

/// Answers queues like the media server, on a thread of its own, but has no sound: a running queue is done with each
/// buffer at once, and records its number in every byte. Properties are kept, parameters only counted.
class QueueServerDouble final : public XMachServer {
 public:
  QueueServerDouble();
  ~QueueServerDouble() override;

 private:
  GenericRunLoopThread* const mThread = new GenericRunLoopThread("server double");
};
