/*
 * Moves single packets with their descriptors and the sender's credentials over a socket.
 * ReceiveFrom first closes what the last packet left, as descriptors belong to the Packet until
 * Take hands them out. SendPacket tries, waits for room and tries again, with Countdown giving
 * each poll the time that is left.
 */
#include "platform/ports/Packet.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <utility>

#include "platform/threads/HostClock.h"

Packet::Result Packet::ReceiveFrom(int socket) {
  Clear();
  iovec part = {mBytes, sizeof mBytes};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred)) + CMSG_SPACE(sizeof mDescriptors)];
  msghdr message = {};
  message.msg_iov = &part;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  const ssize_t size = recvmsg(socket, &message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
  if (size < 0) return errno == EAGAIN || errno == EINTR ? Result::kNothing : Result::kEnd;
  // ReadControl comes first even for a truncated packet: it puts the descriptors that arrived into
  // mDescriptors, and without that nothing would close them.
  const bool whole = ReadControl(message) && !(message.msg_flags & (MSG_TRUNC | MSG_CTRUNC));
  if (size == 0) return Result::kEnd;
  if (!whole) return Result::kNothing;
  mSize = static_cast<size_t>(size);
  return Result::kReceived;
}

bool Packet::ReadControl(msghdr& message) {
  mSender = {};
  bool usable = true;
  for (cmsghdr* item = CMSG_FIRSTHDR(&message); item; item = CMSG_NXTHDR(&message, item)) {
    if (item->cmsg_level != SOL_SOCKET) continue;
    if (item->cmsg_type == SCM_CREDENTIALS) {
      ucred credentials;
      std::memcpy(&credentials, CMSG_DATA(item), sizeof credentials);
      mSender.process = credentials.pid;
      mSender.user = credentials.uid;
      mSender.group = credentials.gid;
    } else if (item->cmsg_type == SCM_RIGHTS) {
      // The length without the header: 12 bytes of data are 3 descriptors.
      const size_t count = (item->cmsg_len - CMSG_LEN(0)) / sizeof(int);
      for (size_t i = 0; i < count; ++i) {
        int descriptor;
        std::memcpy(&descriptor, CMSG_DATA(item) + i * sizeof(int), sizeof descriptor);
        // When no credentials come, their room in the control buffer can hold more descriptors
        // than the array; the surplus is closed here.
        if (mDescriptorCount < kMostDescriptors) {
          mDescriptors[mDescriptorCount++] = descriptor;
        } else {
          close(descriptor);
          usable = false;
        }
      }
    }
  }
  return usable;
}

// The -1 keeps Clear from closing what the caller now owns.
int Packet::Take(size_t index) { return std::exchange(mDescriptors[index], -1); }

void Packet::Clear() {
  for (size_t i = 0; i < mDescriptorCount; ++i) {
    if (mDescriptors[i] >= 0) close(mDescriptors[i]);
  }
  mDescriptorCount = 0;
  mSize = 0;
}

bool IsConnected(int socket) {
  // With no events asked for, poll still reports a hang-up or an error, so 0 means neither.
  pollfd state = {socket, 0, 0};
  return poll(&state, 1, 0) == 0;
}

PortStatus SendPacket(int socket, iovec* parts, size_t partCount, const int* descriptors, size_t descriptorCount,
                      int32_t timeout) {
  alignas(cmsghdr) char control[CMSG_SPACE(kMostDescriptors * sizeof(int))] = {};
  msghdr message = {};
  message.msg_iov = parts;
  message.msg_iovlen = partCount;
  if (descriptorCount > 0) {
    message.msg_control = control;
    message.msg_controllen = CMSG_SPACE(descriptorCount * sizeof(int));
    cmsghdr* item = CMSG_FIRSTHDR(&message);
    item->cmsg_level = SOL_SOCKET;
    item->cmsg_type = SCM_RIGHTS;
    item->cmsg_len = CMSG_LEN(descriptorCount * sizeof(int));
    std::memcpy(CMSG_DATA(item), descriptors, descriptorCount * sizeof(int));
  }

  const Countdown countdown(timeout);
  for (bool isLastTry = timeout == 0;;) {
    // EINTR tries again at once, while the break for EAGAIN leaves just the switch and goes on to
    // the wait. With a time-out of 0 there is no wait.
    if (sendmsg(socket, &message, MSG_DONTWAIT | MSG_NOSIGNAL) >= 0) return kPort_OK;
    switch (errno) {
      case EINTR:
        continue;
      case EAGAIN:
        break;
      case ENOBUFS:
      case ENOMEM:
      case ETOOMANYREFS:  // too many descriptors wait in the queues of processes that do not read
        return kSend_TimedOut;
      case EMSGSIZE:
      case EFAULT:
        return kSend_InvalidData;
      default:
        return kSend_InvalidDestination;
    }
    if (isLastTry) return kSend_TimedOut;
    pollfd waiting = {socket, POLLOUT, 0};
    // The socket counts as writable only when most of its buffer is free: try once more at the end.
    isLastTry = poll(&waiting, 1, countdown.Left()) == 0;
  }
}

// A negative time-out never ends. The value is widened before the multiplication, as 5000 ms are
// 5,000,000,000 ns, too many for 32 bits.
Countdown::Countdown(int32_t milliseconds)
    : mEnd(milliseconds < 0 ? UINT64_MAX : HostTimeAfter(static_cast<uint64_t>(milliseconds) * 1'000'000)) {}

int Countdown::Left() const {
  if (mEnd == UINT64_MAX) return -1;
  const uint64_t now = mach_absolute_time();
  if (now >= mEnd) return 0;
  // Rounded up: with 1 ns left poll gets 1 ms, while 0 would end the wait too early.
  return static_cast<int>(std::min<uint64_t>((mEnd - now + 999'999) / 1'000'000, INT_MAX));
}
