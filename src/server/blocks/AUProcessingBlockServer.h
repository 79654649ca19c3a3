#pragma once

#include "server/common/OwnServer.h"
#include "utility/ipc/XGuestMachServer.h"

/// Leads the requests of applications to the processing blocks, and tells them of changes.
class AUProcessingBlockServer final : public XGuestMachServer, public OwnServer<AUProcessingBlockServer> {
 public:
  explicit AUProcessingBlockServer(OSStatus& status);
  ~AUProcessingBlockServer() override { Leave(); }
};
