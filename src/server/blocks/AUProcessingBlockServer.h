#pragma once

#include "utility/ipc/XGuestMachServer.h"

/// Leads the requests of applications to the processing blocks, and tells them of changes.
class AUProcessingBlockServer final : public XGuestMachServer {
 public:
  explicit AUProcessingBlockServer(OSStatus& status);
  ~AUProcessingBlockServer() override { Leave(); }
};

using TheProcessingBlockServer = OwnServer<AUProcessingBlockServer>;
