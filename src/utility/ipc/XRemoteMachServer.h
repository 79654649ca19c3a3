#pragma once

#include <mutex>

#include "utility/HvMutex.h"
#include "utility/ipc/MessageProtocol.h"
#include "utility/ipc/XMachPortDeathListener.h"

/// A client's handle on a service. Finds the service when it is needed, and again after its death.
class XRemoteMachServer : public XMachPortDeathListener {
 public:
  /// The texts are not copied. The second says, in the log, what does not work without the service.
  XRemoteMachServer(const char* name, const char* dependents) : mName(name), mDependents(dependents) {}
  ~XRemoteMachServer() override;

  /// Where requests go, with the server's process id, which is 0 only when it does not answer. In the media server
  /// these are its own handlers. When nobody serves the name every request fails with kSend_InvalidDestination.
  MessageTarget GetServer();

  void PortDied(mach_port_t port) final;

  /// For calls that find no media server: rests for a moment, and says whether to look again. All calls share one wait
  /// for a server that may be starting. It is a second long, and so many after the death of another server; 0 for none.
  static bool AwaitMediaServer(UInt32 mostSeconds);

 protected:
  /// Gives the caller a right to send to the service. The name is the one that the object was made with.
  virtual OSStatus LookUp(const char* name, mach_port_t* outPort) { return bootstrap_look_up(name, outPort); }
  /// Sends the family's first request to a server that was just found, and returns the process id from its answer.
  virtual SInt32 Introduce(const MessageTarget& server) = 0;
  /// Once for each server, with the process id that GetServer gave. Called on the thread that serves the notices, or
  /// in GetServer when that thread has not come to it.
  virtual void ServerPortDied(SInt32 processID) = 0;

  mutable HvMutex mLock{"XRemoteMachServer.mLock"};

 private:
  struct Server {
    mach_port_t port = kNoPort;
    SInt32 processID = 0;
    bool isWatched = false;  // the notice of its death gives the right to send back
  };

  Server Current() const;

  const char* const mName;
  const char* const mDependents;
  std::mutex mConnecting;   // held until a new server has said who it is
  bool mIsMissing = false;  // has been said in the log
  Server mServer;
};
