#pragma once

#include <vector>

#include "utility/HvMutex.h"
#include "utility/OpaqueObject.h"
#include "utility/ipc/XMachPortDeathListener.h"

/// A service that other processes find by name. Knows its clients and forgets those that die.
class XMachServer : public XBasicMIGServer, public XMachPortDeathListener {
 public:
  enum Flags : UInt32 { kFlag_CheckIn = 1, kFlag_PrivatePort = 2 };

  /// Someone whom the server calls back, by the port that he sent. Concrete servers add what they know of him.
  class Client : public TOpaqueObject<struct OpaqueMachClient*, Client> {
   public:
    explicit Client(mach_port_t port) : mPort(port) { mach_port_mod_refs(mPort, PortRight::kSend, 1); }
    ~Client() override { mach_port_mod_refs(mPort, PortRight::kSend, -1); }

    mach_port_t GetPort() const { return mPort; }
    void PrintObject(FILE*) override {}

   private:
    const mach_port_t mPort;
  };

  XMachServer(const char* name, UInt32 flags, OSStatus& status);
  ~XMachServer() override { Stop(); }

  /// The record stays the caller's. -50, and no entry, for a client that is dead already.
  virtual OSStatus AddMachClient(Client* client);
  virtual void RemoveMachClient(Client* client);

  /// The client's port has died and he is off the list: deletes the record. More records may have the port;
  /// PortDied finds them one by one.
  virtual void ClientDied(Client* client) = 0;
  void PortDied(mach_port_t port) override;

 protected:
  /// Concrete servers call this first in their destructors: afterwards no request and no death reaches them.
  void Stop() {
    StopServing();
    StopListening();
  }

  HvMutex mLock{"XMachServer.mLock"};

 private:
  static mach_port_t CreateServerPort(const char* name, UInt32 flags, OSStatus& status);

  std::vector<Client*> mClients;
};
