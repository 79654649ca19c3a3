#pragma once

#include <cstddef>
#include <cstdint>

/// Messages as they lie in memory: a header, descriptors of the ports and the memory that travel with them,
/// then plain fields of native byte order. Clients and servers rely on every offset.

/// Names a port within this process.
using mach_port_t = uint32_t;
inline constexpr mach_port_t kNoPort = 0;
inline constexpr mach_port_t kDeadPort = 0xFFFFFFFF;

/// How a right to send travels. Copied and made ones arrive as moved ones.
enum PortDisposition : uint8_t {
  kPort_MoveSend = 17,
  kPort_MoveSendOnce = 18,
  kPort_CopySend = 19,
  kPort_MakeSend = 20,
  kPort_MakeSendOnce = 21,
};

struct MessageHeader {
  uint32_t bits;       // disposition of the remote port, that of the local port << 8, kMessage_Complex
  uint32_t size;       // without trailer
  mach_port_t remote;  // where it goes; in a received message where the answer goes
  mach_port_t local;   // where the answer comes; in a received message where it came
  uint32_t reserved;
  int32_t identifier;
};
static_assert(sizeof(MessageHeader) == 24);

/// Descriptors follow the header, after their count.
inline constexpr uint32_t kMessage_Complex = 0x80000000;
inline constexpr uint32_t kMessage_OneWay = kPort_CopySend;
inline constexpr uint32_t kMessage_TwoWay = kPort_CopySend | kPort_MakeSendOnce << 8;

enum DescriptorType : uint8_t { kDescriptor_Port = 0, kDescriptor_Memory = 1 };

struct PortDescriptor {
  mach_port_t port;
  uint32_t reserved1;
  uint16_t reserved2;
  uint8_t disposition;
  uint8_t type;
};

struct MemoryDescriptor {
  uint32_t handle;  // see MessageMemory
  uint32_t size;
  uint8_t deallocate;  // a successful send frees the sender's memory
  uint8_t copyOption;
  uint8_t reserved;
  uint8_t type;
};

inline constexpr size_t kDescriptorSize = 12;
static_assert(sizeof(PortDescriptor) == kDescriptorSize && sizeof(MemoryDescriptor) == kDescriptorSize);
inline constexpr size_t kDescriptorCountOffset = sizeof(MessageHeader);
inline constexpr size_t kFirstDescriptorOffset = kDescriptorCountOffset + sizeof(uint32_t);

/// Tells how the fields of a message are written. Lies between the descriptors and the fields.
struct NDRRecord {
  uint8_t reserved[4];
  uint8_t integerFormat;  // 1 is little-endian
  uint8_t otherFormats[3];
};
inline constexpr NDRRecord NDR_record = {{}, 1, {}};

/// Who sent a message, as the kernel knows it.
struct audit_token_t {
  int32_t process;
  uint32_t user;
  uint32_t group;
  uint32_t reserved[5];

  bool operator==(const audit_token_t&) const = default;
};
static_assert(sizeof(audit_token_t) == 32);

/// Stands for a call within the process. No message carries it.
inline constexpr audit_token_t gBogusAuditToken = {
    -1, 0xFFFFFFFF, 0xFFFFFFFF, {0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF}};

/// The sender's process id; -1 for a call within the process.
inline int32_t audit_token_to_au32(const audit_token_t& token) { return token.process; }

/// Follows a received message at its size rounded up to a multiple of 4. Only the first 8 bytes are there
/// when no token was asked for.
struct MessageTrailer {
  uint32_t format;  // 0
  uint32_t size;
  uint32_t reserved[3];
  audit_token_t sender;
};
static_assert(sizeof(MessageTrailer) == 52);
inline constexpr size_t kShortTrailerSize = 8;

constexpr size_t TrailerOffset(size_t messageSize) { return (messageSize + 3) & ~size_t{3}; }

/// Identifiers of the system's own notices. No process can send them.
enum NoticeIdentifier : int32_t {
  kNotice_PortDeleted = 65,
  kNotice_NoSenders = 70,
  kNotice_LostReply = 71,  // instead of an answer: the request was dropped
  kNotice_DeadName = 72,
};

/// The last right to send to a port has become useless. The notice adds one reference to the dead name.
struct DeadNameNotice {
  MessageHeader header;
  NDRRecord format;
  mach_port_t port;
};
static_assert(sizeof(DeadNameNotice) == 36);

inline constexpr size_t kMostMessageBytes = 16 * 1024;
/// Rights and memory files that travel with one message, the right to answer included.
inline constexpr size_t kMostDescriptors = 4;
