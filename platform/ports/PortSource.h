#pragma once

#include <functional>
#include <memory>

#include "platform/ports/Port.h"
#include "platform/runloop/RunLoopSource.h"

class ReceiveRight;

/// Hands the messages that come to a port to a function, one in each pass of the run loop. The long trailer
/// follows each message. The function may change the message.
class PortSource final : public RunLoopSource {
 public:
  using Perform = std::function<void(MessageHeader* message)>;

  /// The port is one that this process receives from, until the source has been invalidated.
  PortSource(mach_port_t port, int order, Perform perform);

  mach_port_t Port() const { return mPort; }

 private:
  bool ServeOne() override;
  int PollDescriptor() const override;
  uint64_t FireTime() const override;

  const mach_port_t mPort;
  const std::shared_ptr<ReceiveRight> mRight;
  const Perform mPerform;
};
