#pragma once

#include "utility/ipc/XMachServer.h"

class GenericRunLoopThread;

/// A server that is only a guest on its host's run loop: while it has clients it serves them on a thread of its own.
class XGuestMachServer : public XMachServer {
 public:
  /// The thread's name stays the caller's, too.
  XGuestMachServer(const char* name, const MIGSubsystem& protocol, const char* threadName, OSStatus& status)
      : XMachServer(name, kFlag_CheckIn, protocol, status), mThreadName(threadName) {}
  ~XGuestMachServer() override { Leave(); }

  /// False when it cannot serve.
  bool Enter(const std::shared_ptr<RunLoop>& home);
  /// Concrete servers call this first in their destructors: afterwards no request and no death reaches them, and the
  /// clients are forgotten.
  void Leave();

  /// Moves to where the server belongs, after clients have come or gone.
  void CheckServerRunLoop();

 protected:
  void ClientDied(const std::shared_ptr<Client>&) override { CheckServerRunLoop(); }

 private:
  const char* const mThreadName;
  std::shared_ptr<RunLoop> mHome;
  GenericRunLoopThread* mThread = nullptr;  // deletes itself when it is stopped
};
