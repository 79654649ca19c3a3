#pragma once

#include "server/common/OwnServer.h"
#include "server/converters/RemoteConverterClient.h"
#include "utility/ipc/XGuestMachServer.h"

/// Converts for other processes, with hardware codecs and with those that not everybody may use.
class AudioConverterServer final : public XGuestMachServer, public OwnServer<AudioConverterServer> {
 public:
  explicit AudioConverterServer(OSStatus& status);
  ~AudioConverterServer() override { Leave(); }

  /// The host has given the hardware codecs to the process, or taken them from it.
  void ActivatePID(SInt32 process, bool activate);
};
