#pragma once

#include <vector>

#include "utility/HvMutex.h"
#include "utility/ipc/XMachPortDeathListener.h"

/// A client's handle on a service. Finds the service when it is needed, and again after its death.
class XRemoteMachServer : public XMachPortDeathListener {
 public:
  /// The texts are not copied. The second says, in the log, what does not work without the service.
  XRemoteMachServer(const char* name, const char* dependents) : mName(name), mDependents(dependents) {}
  ~XRemoteMachServer() override;

  /// None when nobody serves the name: then every request fails.
  mach_port_t GetServerPort();
  /// Takes a reference to send over and makes this the current server.
  void SetServerPort(mach_port_t port, SInt32 processID);
  /// 0 while it is not known.
  SInt32 GetServerProcessID() const;

  void PortDied(mach_port_t port) override;

 protected:
  /// Sends the family's first request to a server that was just found, and returns the process id from its answer.
  virtual SInt32 Introduce(mach_port_t server) = 0;
  /// Once for each server, with the process id that SetServerPort was given. Called on the thread that serves the
  /// notices, or in GetServerPort when that thread has not come to it.
  virtual void ServerPortDied(SInt32 processID) = 0;

  mutable HvMutex mLock{"XRemoteMachServer.mLock"};

 private:
  struct Incarnation {
    mach_port_t port = kNoPort;
    SInt32 processID = 0;
  };

  void ForgetDeadServer();

  const char* const mName;
  const char* const mDependents;
  Incarnation mCurrent;
  std::vector<Incarnation> mIncarnations;  // all that have not died
};
