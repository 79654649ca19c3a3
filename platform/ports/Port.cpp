#include "platform/ports/Port.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <new>
#include <system_error>

#include "platform/ports/MessageMemory.h"
#include "platform/ports/PortSpace.h"

namespace {

constinit thread_local mach_port_t tReplyPort = kNoPort;

constexpr int kNeededSeals = F_SEAL_SHRINK | F_SEAL_WRITE;
/// More than the largest property list, and a bound for what a stranger can have this process map.
constexpr uint32_t kMostMemory = 256 * 1024 * 1024;

bool IsNotice(int32_t identifier) {
  return identifier == kNotice_PortDeleted || identifier == kNotice_NoSenders || identifier == kNotice_LostReply ||
         identifier == kNotice_DeadName;
}

/// The descriptors of a message, which the count at their start may exaggerate.
class Descriptors {
 public:
  explicit Descriptors(void* message) : mMessage(static_cast<uint8_t*>(message)) {
    MessageHeader header;
    std::memcpy(&header, mMessage, sizeof header);
    if (!(header.bits & kMessage_Complex)) return;
    if (header.size >= kFirstDescriptorOffset) std::memcpy(&mCount, mMessage + kDescriptorCountOffset, sizeof mCount);
    mValid = header.size >= kFirstDescriptorOffset && mCount <= kMostDescriptors &&
             header.size >= kFirstDescriptorOffset + mCount * kDescriptorSize;
    if (!mValid) mCount = 0;
  }

  bool AreValid() const { return mValid; }
  size_t Count() const { return mCount; }
  uint8_t Type(size_t index) const { return At(index)[offsetof(PortDescriptor, type)]; }
  template <class Descriptor>
  Descriptor Load(size_t index) const {
    Descriptor descriptor;
    std::memcpy(&descriptor, At(index), sizeof descriptor);
    return descriptor;
  }
  template <class Descriptor>
  void Store(size_t index, const Descriptor& descriptor) {
    std::memcpy(At(index), &descriptor, sizeof descriptor);
  }

 private:
  uint8_t* At(size_t index) const { return mMessage + kFirstDescriptorOffset + index * kDescriptorSize; }

  uint8_t* const mMessage;
  uint32_t mCount = 0;
  bool mValid = true;
};

/// A sealed file with a copy of the memory; -1 when there is no room.
int MakeMemoryFile(std::span<const uint8_t> bytes) {
  const int file = memfd_create("sonorix message", MFD_CLOEXEC | MFD_ALLOW_SEALING);
  size_t written = 0;
  while (file >= 0 && written < bytes.size()) {
    const ssize_t count = write(file, bytes.data() + written, bytes.size() - written);
    if (count <= 0) {
      close(file);
      return -1;
    }
    written += static_cast<size_t>(count);
  }
  if (file >= 0) fcntl(file, F_ADD_SEALS, kNeededSeals | F_SEAL_GROW | F_SEAL_SEAL);
  return file;
}

/// A message on its way out: a packet whose descriptors say how their contents come.
class Outgoing {
 public:
  Outgoing(MessageHeader* message, int answerSocket) : mDescriptors(message) {
    mHeadSize = std::min<size_t>(message->size, sizeof mHead);
    std::memcpy(mHead, message, mHeadSize);
    AddPart(mHead, mHeadSize);
    AddPart(reinterpret_cast<uint8_t*>(message) + mHeadSize, message->size - mHeadSize);
    if (answerSocket >= 0) mSockets[mSocketCount++] = answerSocket;
  }

  PortStatus Prepare() {
    if (!mDescriptors.AreValid()) return kSend_InvalidData;
    ::Descriptors packed(mHead);
    for (size_t i = 0; i < mDescriptors.Count(); ++i) {
      uint32_t mark;
      const PortStatus status =
          mDescriptors.Type(i) == kDescriptor_Port ? PreparePort(i, mark) : PrepareMemory(i, mark);
      if (status != kPort_OK) return status;
      auto descriptor = packed.Load<PortDescriptor>(i);
      descriptor.port = mark;
      packed.Store(i, descriptor);
    }
    return kPort_OK;
  }

  PortStatus Send(int socket, int32_t timeout) {
    return static_cast<PortStatus>(SendPacket(socket, mParts, mPartCount, mSockets, mSocketCount, timeout));
  }

  /// After the message has gone: gives up what went with it.
  void Finish() {
    for (size_t i = 0; i < mDescriptors.Count(); ++i) {
      if (mDescriptors.Type(i) == kDescriptor_Port) {
        const auto port = mDescriptors.Load<PortDescriptor>(i);
        if (port.disposition == kPort_MoveSend) PortSpace::Get().ChangeSendReferences(port.port, -1);
      } else {
        const auto memory = mDescriptors.Load<MemoryDescriptor>(i);
        if (memory.deallocate) MessageMemory::Free(memory.handle);
      }
    }
  }

 private:
  void AddPart(uint8_t* bytes, size_t size) { mParts[mPartCount++] = {bytes, size}; }

  bool AddSocket(int socket) {
    if (mSocketCount == kMostDescriptors) return false;
    mSockets[mSocketCount++] = socket;
    return true;
  }

  PortStatus PreparePort(size_t index, uint32_t& mark) {
    const auto descriptor = mDescriptors.Load<PortDescriptor>(index);
    mark = kMark_Descriptor;
    if (descriptor.port == kNoPort || descriptor.port == kDeadPort) {
      mark = descriptor.port;
      return kPort_OK;
    }
    if (descriptor.disposition == kPort_MakeSend) {
      const auto receive = PortSpace::Get().FindReceive(descriptor.port);
      if (!receive) return kSend_InvalidData;
      mMade[index].emplace(receive->Connect());
      return mMade[index]->Get() >= 0 && AddSocket(mMade[index]->Get()) ? kPort_OK : kSend_InvalidData;
    }
    mCarried[index] = PortSpace::Get().FindSend(descriptor.port);
    if (mCarried[index]) return AddSocket(mCarried[index]->Socket()) ? kPort_OK : kSend_InvalidData;
    mark = kMark_Dead;
    return IsKnown(descriptor.port) ? kPort_OK : kSend_InvalidData;
  }

  static bool IsKnown(mach_port_t port) { return PortSpace::Get().ChangeSendReferences(port, 0) == kPort_OK; }

  PortStatus PrepareMemory(size_t index, uint32_t& mark) {
    const auto descriptor = mDescriptors.Load<MemoryDescriptor>(index);
    mark = kMark_Inline;
    if (descriptor.size == 0) return kPort_OK;
    const std::span<uint8_t> region = MessageMemory::Find(descriptor.handle);
    if (region.size() < descriptor.size || descriptor.size > kMostMemory) return kSend_InvalidData;
    if (descriptor.size <= kMostInlineMemory - mInlineBytes) {
      mInlineBytes += descriptor.size;
      AddPart(region.data(), descriptor.size);
      return kPort_OK;
    }
    mark = kMark_Descriptor;
    mMade[index].emplace(MakeMemoryFile(region.first(descriptor.size)));
    return mMade[index]->Get() >= 0 && AddSocket(mMade[index]->Get()) ? kPort_OK : kSend_InvalidData;
  }

  ::Descriptors mDescriptors;
  size_t mHeadSize;
  uint8_t mHead[kFirstDescriptorOffset + kMostDescriptors * kDescriptorSize];  // a copy: a failed send changes nothing
  iovec mParts[2 + kMostDescriptors];
  size_t mPartCount = 0;
  size_t mInlineBytes = 0;
  int mSockets[kMostDescriptors];
  size_t mSocketCount = 0;
  std::shared_ptr<SendRight> mCarried[kMostDescriptors];
  std::optional<Descriptor> mMade[kMostDescriptors];
};

bool IsSendingEnd(int descriptor) {
  const auto option = [&](int name) {
    int value = -1;
    socklen_t size = sizeof value;
    return getsockopt(descriptor, SOL_SOCKET, name, &value, &size) == 0 ? value : -1;
  };
  return option(SO_DOMAIN) == AF_UNIX && option(SO_TYPE) == SOCK_SEQPACKET && option(SO_ACCEPTCONN) == 0;
}

/// Turns a packet into a message of this process, with names and handles in place of the marks.
class Incoming {
 public:
  explicit Incoming(Packet& packet) : mPacket(packet) {}

  /// False when the packet is no sound message or does not fit: then nothing of it is left.
  bool Deliver(mach_port_t local, const MessageTransfer& transfer, void* buffer) {
    MessageHeader header;
    if (mPacket.Size() < sizeof header) return false;
    std::memcpy(&header, mPacket.Bytes(), sizeof header);
    const size_t trailerSize = transfer.withSender ? sizeof(MessageTrailer) : kShortTrailerSize;
    if (header.size < sizeof header || header.size > mPacket.Size() || IsNotice(header.identifier) ||
        TrailerOffset(header.size) + trailerSize > transfer.receiveSize) {
      return false;
    }
    std::memcpy(buffer, mPacket.Bytes(), header.size);
    const bool wantsAnswer = (header.bits >> 8 & 0xFF) == kPort_MakeSendOnce;
    header.bits &= kMessage_Complex;
    header.remote = kNoPort;
    header.local = local;
    header.reserved = 0;
    std::memcpy(buffer, &header, sizeof header);

    mInlineOffset = header.size;
    if (!TakeContents(buffer, wantsAnswer, header)) {
      mach_msg_destroy(buffer);
      return false;
    }
    const MessageTrailer trailer = {0, static_cast<uint32_t>(trailerSize), {}, mPacket.Sender()};
    std::memcpy(static_cast<uint8_t*>(buffer) + TrailerOffset(header.size), &trailer, trailerSize);
    return true;
  }

 private:
  bool TakeContents(void* buffer, bool wantsAnswer, MessageHeader& header) {
    Descriptors descriptors(buffer);
    if (!descriptors.AreValid()) return false;
    // Nothing may look like a right or a region of ours until it is one.
    std::array<uint32_t, kMostDescriptors> marks;
    for (size_t i = 0; i < descriptors.Count(); ++i) {
      auto descriptor = descriptors.Load<PortDescriptor>(i);
      marks[i] = std::exchange(descriptor.port, 0);
      descriptors.Store(i, descriptor);
    }
    try {
      if (wantsAnswer) {
        if (!HasNext(IsSendingEnd)) return false;
        header.remote = PortSpace::Get().AddReply(TakeNext());
        header.bits |= kPort_MoveSendOnce;
        std::memcpy(buffer, &header, sizeof header);
      }
      for (size_t i = 0; i < descriptors.Count(); ++i) {
        const bool taken = descriptors.Type(i) == kDescriptor_Port     ? TakePort(descriptors, i, marks[i])
                           : descriptors.Type(i) == kDescriptor_Memory ? TakeMemory(descriptors, i, marks[i])
                                                                       : false;
        if (!taken) return false;
      }
    } catch (const std::exception&) {
      return false;
    }
    return mNext == mPacket.Descriptors() && mInlineOffset == mPacket.Size();
  }

  template <class Test>
  bool HasNext(Test&& isMeant) const {
    return mNext < mPacket.Descriptors() && isMeant(mPacket.Peek(mNext));
  }
  int TakeNext() { return mPacket.Take(mNext++); }

  bool TakePort(Descriptors& descriptors, size_t index, uint32_t mark) {
    auto descriptor = descriptors.Load<PortDescriptor>(index);
    descriptor.disposition = kPort_MoveSend;
    if (mark == kMark_Descriptor) {
      if (!HasNext(IsSendingEnd)) return false;
      descriptor.port = PortSpace::Get().AddSend(TakeNext());
    } else {
      descriptor.port = mark == kNoPort ? kNoPort : kDeadPort;
    }
    descriptors.Store(index, descriptor);
    return true;
  }

  bool TakeMemory(Descriptors& descriptors, size_t index, uint32_t mark) {
    auto descriptor = descriptors.Load<MemoryDescriptor>(index);
    if (descriptor.size == 0) return true;
    MessageMemory memory;
    if (mark == kMark_Inline) {
      if (descriptor.size > mPacket.Size() - mInlineOffset) return false;
      memory = MessageMemory(std::span(mPacket.Bytes() + mInlineOffset, descriptor.size));
      mInlineOffset += descriptor.size;
    } else {
      if (!HasNext([&](int file) { return IsSealed(file, descriptor.size); })) return false;
      const Descriptor file(TakeNext());
      void* mapped = mmap(nullptr, descriptor.size, PROT_READ | PROT_WRITE, MAP_PRIVATE, file.Get(), 0);
      if (mapped == MAP_FAILED) return false;
      memory = MessageMemory::OfMapping({static_cast<uint8_t*>(mapped), descriptor.size});
    }
    descriptor.handle = memory.Release();
    descriptors.Store(index, descriptor);
    return true;
  }

  /// Whether the file can neither change nor shrink any more, and is large enough.
  static bool IsSealed(int file, uint32_t size) {
    const int seals = fcntl(file, F_GET_SEALS);
    struct stat state;
    return seals >= 0 && (seals & kNeededSeals) == kNeededSeals && fstat(file, &state) == 0 && state.st_size >= size &&
           size <= kMostMemory;
  }

  Packet& mPacket;
  size_t mNext = 0;
  size_t mInlineOffset = 0;
};

PortStatus Send(MessageHeader* message, int answerSocket, int32_t timeout) {
  if (message->size < sizeof *message || message->size > kMostMessageBytes) return kSend_InvalidData;
  PortSpace::Destination destination(message->remote);
  if (destination.Socket() < 0) return kSend_InvalidDestination;
  Outgoing outgoing(message, answerSocket);
  PortStatus status = outgoing.Prepare();
  if (status == kPort_OK) status = outgoing.Send(destination.Socket(), timeout);
  if (status != kPort_OK) return status;
  destination.SetUsed();
  outgoing.Finish();
  return kPort_OK;
}

void WriteNotice(void* buffer, mach_port_t local, int32_t identifier, mach_port_t deadName) {
  const uint32_t size = identifier == kNotice_DeadName ? sizeof(DeadNameNotice) : sizeof(MessageHeader);
  const DeadNameNotice notice = {{0, size, kNoPort, local, 0, identifier}, NDR_record, deadName};
  std::memcpy(buffer, &notice, size);
  const uint32_t trailer[2] = {0, kShortTrailerSize};
  std::memcpy(static_cast<uint8_t*>(buffer) + size, trailer, sizeof trailer);
}

/// The right to answer is one end of a pair made for this request alone: no answer to an earlier one can come,
/// and when the end is dropped this side learns it.
PortStatus Call(MessageHeader* message, const MessageTransfer& transfer) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return kSend_InvalidReplyPort;
  const Descriptor mine(ends[0]);
  if (transfer.withSender) {
    const int on = 1;
    setsockopt(mine.Get(), SOL_SOCKET, SO_PASSCRED, &on, sizeof on);
  }
  {
    const Descriptor theirs(ends[1]);
    const PortStatus status = Send(message, theirs.Get(), transfer.sendTimeout);
    if (status != kPort_OK) return status;
  }

  const Countdown countdown(transfer.receiveTimeout);
  Packet packet;
  while (true) {
    pollfd waiting = {mine.Get(), POLLIN, 0};
    if (poll(&waiting, 1, countdown.Left()) == 0) return kReceive_TimedOut;
    const Packet::Result result = packet.ReceiveFrom(mine.Get());
    if (result == Packet::Result::kEnd) {
      WriteNotice(message, transfer.receiveFrom, kNotice_LostReply, kNoPort);
      return kPort_OK;
    }
    if (result == Packet::Result::kReceived && Incoming(packet).Deliver(transfer.receiveFrom, transfer, message)) {
      return kPort_OK;
    }
  }
}

PortStatus Receive(void* buffer, const MessageTransfer& transfer) {
  const auto right = PortSpace::Get().FindReceive(transfer.receiveFrom);
  if (!right || transfer.receiveSize < sizeof(DeadNameNotice) + kShortTrailerSize) return kReceive_InvalidName;
  const Countdown countdown(transfer.receiveTimeout);
  Packet packet;
  while (true) {
    ReceiveRight::Arrival arrival;
    const int32_t status = right->Receive(packet, arrival, countdown.Left());
    if (status != kPort_OK) return static_cast<PortStatus>(status);
    if (arrival.deadName != kNoPort) {
      if (!PortSpace::Get().TurnIntoDeadName(arrival.deadName)) continue;
      WriteNotice(buffer, transfer.receiveFrom, kNotice_DeadName, arrival.deadName);
      return kPort_OK;
    }
    if (Incoming(packet).Deliver(transfer.receiveFrom, transfer, buffer)) return kPort_OK;
  }
}

}  // namespace

PortStatus mach_port_allocate(mach_port_t* outPort) {
  *outPort = kNoPort;
  return CatchPortStatus([&] {
    *outPort = PortSpace::Get().AddReceive(std::make_shared<ReceiveRight>());
    return kPort_OK;
  });
}

PortStatus mach_port_insert_right(mach_port_t port) {
  return CatchPortStatus([&] { return PortSpace::Get().MakeSend(port); });
}

PortStatus mach_port_mod_refs(mach_port_t port, PortRight right, int change) {
  if (right == PortRight::kSend) return PortSpace::Get().ChangeSendReferences(port, change);
  return change == -1 ? PortSpace::Get().GiveUpReceive(port) : kPort_NoSuchReference;
}

PortStatus mach_port_set_attributes(mach_port_t port, uint32_t queueLimit) {
  const auto right = PortSpace::Get().FindReceive(port);
  if (!right) return kPort_UnknownName;
  right->queueLimit = queueLimit;
  return kPort_OK;
}

PortStatus mach_port_get_attributes(mach_port_t port, uint32_t* outQueueLimit) {
  const auto right = PortSpace::Get().FindReceive(port);
  if (!right) return kPort_UnknownName;
  *outQueueLimit = right->queueLimit;
  return kPort_OK;
}

bool IsPortAlive(mach_port_t port) {
  const auto right = PortSpace::Get().FindSend(port);
  return right && right->IsAlive();
}

PortStatus RequestDeadNameNotice(mach_port_t port, mach_port_t notifyPort) {
  return CatchPortStatus([&] { return PortSpace::Get().RequestNotice(port, notifyPort); });
}

mach_port_t mig_get_reply_port() {
  if (tReplyPort == kNoPort) tReplyPort = PortSpace::Get().NewName();
  return tReplyPort;
}

// The name is all there is to keep: every request has a connection of its own for the answer.
void mig_put_reply_port(mach_port_t) {}

void mig_dealloc_reply_port(mach_port_t port) {
  if (port == tReplyPort) tReplyPort = kNoPort;
}

PortStatus mach_msg(void* message, const MessageTransfer& transfer) {
  return CatchPortStatus([&] {
    auto* header = static_cast<MessageHeader*>(message);
    if (transfer.send) {
      const uint32_t local = header->bits >> 8 & 0xFF;
      if (local == kPort_MakeSendOnce) {
        const bool isReplyPort = header->local != kNoPort && header->local == tReplyPort;
        if (!isReplyPort || transfer.receiveFrom != header->local) return kSend_InvalidReplyPort;
        return Call(header, transfer);
      }
      if (local != 0) return kSend_InvalidHeader;
      const PortStatus status = Send(header, -1, transfer.sendTimeout);
      if (status != kPort_OK) return status;
    }
    return transfer.receiveFrom == kNoPort ? kPort_OK : Receive(message, transfer);
  });
}

void mach_msg_destroy(void* message) {
  MessageHeader header;
  std::memcpy(&header, message, sizeof header);
  const uint32_t remote = header.bits & 0xFF;
  if (remote == kPort_MoveSendOnce || remote == kPort_MoveSend) {
    PortSpace::Get().ChangeSendReferences(header.remote, -1);
  }
  const Descriptors descriptors(message);
  for (size_t i = 0; i < descriptors.Count(); ++i) {
    if (descriptors.Type(i) == kDescriptor_Port) {
      const auto port = descriptors.Load<PortDescriptor>(i);
      if (port.disposition == kPort_MoveSend) PortSpace::Get().ChangeSendReferences(port.port, -1);
    } else {
      MessageMemory::Free(descriptors.Load<MemoryDescriptor>(i).handle);
    }
  }
}

const char* PortStatusText(int32_t status) {
  switch (status) {
    case kPort_OK:
      return "no error";
    case kPort_UnknownName:
      return "no such port";
    case kPort_NoSuchReference:
      return "the port has no such right";
    case kPort_NoResources:
      return "too many open descriptors";
    case kService_AlreadyServed:
      return "another process serves the name";
    case kService_Unknown:
      return "nobody serves the name";
    case kService_NoDirectory:
      return "the runtime directory cannot be used";
    case kService_BadName:
      return "no name for a service";
    case kSend_InvalidData:
      return "(send) invalid data";
    case kSend_InvalidDestination:
      return "(send) the port is dead";
    case kSend_TimedOut:
      return "(send) timed out";
    case kSend_InvalidReplyPort:
      return "(send) invalid reply port";
    case kSend_InvalidHeader:
      return "(send) invalid header";
    case kReceive_InvalidName:
      return "(receive) no such port";
    case kReceive_TimedOut:
      return "(receive) timed out";
    case kReceive_PortDied:
      return "(receive) the port died";
    default:
      return "unknown error";
  }
}
