#pragma once

#include "server/common/ClientAllowance.h"
#include "utility/ipc/XMachServer.h"

/// What all clients in one process may make the server hold together.
struct ClientLimits {
  explicit ClientLimits(bool isOwnProcess)
      : memory(std::make_shared<ClientAllowance>(isOwnProcess ? UINT64_MAX : UInt64{1} << 30)),
        queues(std::make_shared<ClientAllowance>(isOwnProcess ? UINT64_MAX : 1024)) {}

  const std::shared_ptr<ClientAllowance> memory;  // bytes
  const std::shared_ptr<ClientAllowance> queues;  // mixers and converters, too
};

/// Who hears of queues on one port: a thread or a run loop of a client process.
class AQRemoteClient final : public XMachServer::Client {
 public:
  AQRemoteClient(mach_port_t port, const MessageSender& sender, std::shared_ptr<ClientLimits> limits)
      : Client(port, sender), limits(std::move(limits)) {}

  const std::shared_ptr<ClientLimits> limits;
  UInt32 queues = 0;    // guarded by the server's lock
  bool isDead = false;  // likewise
};
