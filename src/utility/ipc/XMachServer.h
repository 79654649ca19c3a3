#pragma once

#include <memory>
#include <vector>

#include "platform/runloop/RunLoop.h"
#include "utility/HvMutex.h"
#include "utility/OpaqueObject.h"
#include "utility/Status.h"
#include "utility/ipc/XMachPortDeathListener.h"

/// A service that other processes find by name. It owns the records of its clients and drops those of the dead.
class XMachServer : public XBasicMIGServer, public XMachPortDeathListener {
 public:
  enum Flags : UInt32 { kFlag_CheckIn = 1, kFlag_PrivatePort = 2 };

  /// Someone whom the server calls back, by the port that he sent. Concrete servers add what they know of him, and
  /// whoever needs him longer than the server keeps his own shared_ptr.
  class Client : public OpaqueObject {
   public:
    Client(mach_port_t port, const MessageSender& sender)
        : mPort(port), mProcessID(sender.ProcessID()), mUserID(sender.UserID()) {
      mach_port_mod_refs(mPort, PortRight::kSend, 1);
    }
    ~Client() override { mach_port_mod_refs(mPort, PortRight::kSend, -1); }

    mach_port_t GetPort() const { return mPort; }
    SInt32 GetProcessID() const { return mProcessID; }
    /// For the memory that is shared with him.
    uid_t GetUserID() const { return mUserID; }
    void PrintObject(FILE*) override {}

   private:
    const mach_port_t mPort;
    const SInt32 mProcessID;
    const uid_t mUserID;
  };

  /// The name and the protocol stay the caller's.
  XMachServer(const char* name, UInt32 flags, const MIGSubsystem& protocol, OSStatus& status);
  ~XMachServer() override { Stop(); }

  /// Serves requests and the deaths of clients on the loop, in its default mode, and no longer on the one before. False
  /// when that cannot be. From then on XRemoteMachServer leads the media server's own requests to the handlers.
  bool AttachToRunLoop(const std::shared_ptr<RunLoop>& loop);

  /// -50, and no entry, for a client that is dead already, or whose port is another process's: that would outlive him.
  OSStatus AddMachClient(std::shared_ptr<Client> client);
  void RemoveMachClient(const Client& client);

  /// The records of one class, the oldest first.
  template <class Record = Client>
  std::vector<std::shared_ptr<Record>> GetClients() const {
    const HvMutex::Locker lock(mLock);
    std::vector<std::shared_ptr<Record>> records;
    for (const auto& client : mClients) {
      if (auto record = std::dynamic_pointer_cast<Record>(client)) records.push_back(std::move(record));
    }
    return records;
  }

  /// The record that a request names by its serial number. Throws -50 when this server has none of that class by the
  /// number, or when it is another process's.
  template <class Record>
  std::shared_ptr<Record> GetClient(const MessageSender& sender, UInt32 serialNumber) const {
    auto record = std::dynamic_pointer_cast<Record>(FindClient(serialNumber));
    if (!record || !sender.MayUse(record->GetProcessID())) Throw(kParameterError);
    return record;
  }

  void PortDied(mach_port_t port) final;

  /// The protocol of this process's own server of that name; null when there is none.
  static const MIGSubsystem* FindOwn(const char* name);

 protected:
  /// Concrete servers call this first in their destructors: afterwards no request and no death reaches them.
  void Stop();
  /// The client's port has died and he is off the list.
  virtual void ClientDied(const std::shared_ptr<Client>&) {}

  /// Guards the list of clients.
  mutable HvMutex mLock{"XMachServer.mLock"};

 private:
  static mach_port_t CreateServerPort(const char* name, UInt32 flags, OSStatus& status);

  std::shared_ptr<Client> FindClient(UInt32 serialNumber) const;

  const char* const mName;
  const MIGSubsystem& mProtocol;
  std::shared_ptr<RunLoop> mLoop;
  std::vector<std::shared_ptr<Client>> mClients;
};
