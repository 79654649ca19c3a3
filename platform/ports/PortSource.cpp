/*
 * Feeds the run loop from a receive right: it offers the right's descriptor and retry time, and
 * ServeOne takes one message without waiting and passes it to the function.
 */
#include "platform/ports/PortSource.h"

#include "platform/ports/PortSpace.h"

PortSource::PortSource(mach_port_t port, int order, Perform perform)
    : RunLoopSource(Kind::kDescriptor, order),
      mPort(port),
      mRight(PortSpace::Get().FindReceive(port)),
      mPerform(std::move(perform)) {}

bool PortSource::ServeOne() {
  alignas(8) uint8_t buffer[kMostMessageBytes + sizeof(MessageTrailer)];
  const PortStatus status =
      mach_msg(buffer, {.receiveFrom = mPort, .receiveSize = sizeof buffer, .withSender = true, .receiveTimeout = 0});
  if (status == kPort_OK) mPerform(reinterpret_cast<MessageHeader*>(buffer));
  return status == kPort_OK;
}

// A closed right stays readable for good, which would keep the loop spinning.
int PortSource::PollDescriptor() const { return mRight && !mRight->IsClosed() ? mRight->PollDescriptor() : -1; }

uint64_t PortSource::FireTime() const { return mRight ? mRight->RetryTime() : UINT64_MAX; }
