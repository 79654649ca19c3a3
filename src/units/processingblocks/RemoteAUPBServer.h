#pragma once

#include <memory>

#include "platform/threads/ListenerList.h"
#include "units/processingblocks/ProcessingBlockProtocol.h"
#include "utility/ipc/XMachPort.h"
#include "utility/ipc/XRemoteMachServer.h"

/// An application's connection to the processing blocks, with those who listen for changes.
class RemoteAUPBServer final : public XRemoteMachServer {
 public:
  /// Made when it is first needed.
  static std::shared_ptr<RemoteAUPBServer> Get();
  static void Destroy();
  /// For the media server, which sends itself no messages: has the listeners of its own process called.
  static void TellOwnListeners(AUPBRef block, std::span<const UInt32> propertyIDs);

  RemoteAUPBServer();

  struct Listener {
    AUPBRef block;
    UInt32 propertyID;
    AUPBPropertyListener function;
    void* clientData;

    bool operator==(const Listener&) const = default;
  };
  void AddPropertyListener(const Listener& listener);
  /// One of equal ones. On return no other thread is in a call of it, or the status tells.
  OSStatus RemovePropertyListener(const Listener& listener);

  /// Calls the listeners, which may add and remove some.
  void PropertiesChanged(AUPBRef block, std::span<const UInt32> propertyIDs);

 private:
  SInt32 Introduce(const MessageTarget& server) override;
  void ServerPortDied(SInt32) override {}  // the next request finds the new server

  ListenerList<Listener> mListeners;
  XBasicMIGServer mReceiver;
};
