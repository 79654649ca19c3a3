#pragma once

#include <sys/socket.h>

#include <cstdint>

#include "platform/ports/Port.h"

/// What one message is between two processes: the message, with the contents of its smaller memory behind it.
inline constexpr size_t kMostInlineMemory = 32 * 1024;
inline constexpr size_t kMostPacketBytes = kMostMessageBytes + kMostInlineMemory;

/// Instead of names and handles, the descriptors in a packet say how their content comes.
enum PacketMark : uint32_t {
  kMark_Inline = 0,      // memory, behind the message; for a port: none
  kMark_Descriptor = 1,  // a socket or a memory file, in the order of the marks; the right to answer comes first
  kMark_Dead = 0xFFFFFFFF,
};

/// A packet as it came, from a process that may have written anything.
class Packet {
 public:
  enum class Result { kReceived, kNothing, kEnd };

  Packet() = default;
  ~Packet() { Clear(); }
  Packet(const Packet&) = delete;
  Packet& operator=(const Packet&) = delete;

  /// Never waits. kNothing also when a packet came that nobody can use.
  Result ReceiveFrom(int socket);

  const uint8_t* Bytes() const { return mBytes; }
  size_t Size() const { return mSize; }
  const audit_token_t& Sender() const { return mSender; }
  size_t Descriptors() const { return mDescriptorCount; }
  int Peek(size_t index) const { return mDescriptors[index]; }
  /// The caller closes it.
  int Take(size_t index);

 private:
  bool ReadControl(msghdr& message);
  void Clear();

  size_t mSize = 0;
  audit_token_t mSender{};
  size_t mDescriptorCount = 0;
  int mDescriptors[kMostDescriptors];
  alignas(8) uint8_t mBytes[kMostPacketBytes];  // not initialised: it is large
};

/// Whether there is still somebody at the socket's other end.
bool IsConnected(int socket);

/// Waits until the socket takes the packet, so many milliseconds at most.
PortStatus SendPacket(int socket, iovec* parts, size_t partCount, const int* descriptors, size_t descriptorCount,
                      int32_t timeout);

/// Counts down the milliseconds of a time-out, as poll takes them.
class Countdown {
 public:
  explicit Countdown(int32_t milliseconds);
  int Left() const;

 private:
  uint64_t mEnd;
};
