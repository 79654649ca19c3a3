/*
 * Translates messages between the names and handles of one process and the packets that cross to
 * another. On the way out Send has Prepare write marks into a copy of the head and collect parts
 * and descriptors, and gives up what was moved only once the packet is sent. On the way in Unpack
 * checks the header, copies the message and lets TakeContents replace the marks. Both sides go
 * through the descriptors in index order, since a mark does not say which socket, file or bytes
 * belong to it.
 */
#include "platform/ports/MessagePacking.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "platform/ports/MessageMemory.h"

namespace {

// The shrink seal keeps a mapping backed by the file, as a read beyond its end would raise SIGBUS;
// the write seal keeps the contents as they are.
constexpr int kNeededSeals = F_SEAL_SHRINK | F_SEAL_WRITE;
/// More than the largest property list, and a bound for what a stranger can have this process map.
constexpr uint32_t kMostMemory = 256 * 1024 * 1024;

bool IsNotice(int32_t identifier) {
  return identifier == kNotice_PortDeleted || identifier == kNotice_NoSenders || identifier == kNotice_LostReply ||
         identifier == kNotice_DeadName;
}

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
  // Only now, as the write seal would refuse the writes above. F_SEAL_SEAL forbids further changes
  // to the seals.
  if (file >= 0) fcntl(file, F_ADD_SEALS, kNeededSeals | F_SEAL_GROW | F_SEAL_SEAL);
  return file;
}

bool IsSendingEnd(int descriptor) {
  const auto option = [&](int name) {
    int value = -1;
    socklen_t size = sizeof value;
    return getsockopt(descriptor, SOL_SOCKET, name, &value, &size) == 0 ? value : -1;
  };
  // A failed query gives -1, which none of the three accepts. A listening socket is refused too.
  return option(SO_DOMAIN) == AF_UNIX && option(SO_TYPE) == SOCK_SEQPACKET && option(SO_ACCEPTCONN) == 0;
}

/// Turns a packet into a message of this process, with names and handles in place of the marks.
class IncomingMessage {
 public:
  explicit IncomingMessage(Packet& packet) : mPacket(packet) {}

  bool Unpack(Awaited awaited, const MessageTransfer& transfer, void* buffer) {
    MessageHeader header;
    if (mPacket.Size() < sizeof header) return false;
    std::memcpy(&header, mPacket.Bytes(), sizeof header);
    const bool isAnswer = (header.bits & 0xFF) == kPort_MoveSendOnce;
    const size_t trailerSize = transfer.withSender ? sizeof(MessageTrailer) : kShortTrailerSize;
    // The buffer must hold the trailer as well, and the header may not claim more than came. A
    // notice identifier is refused, so a packet cannot pass for a notice.
    if (isAnswer != (awaited == Awaited::kAnswer) || IsNotice(header.identifier) || header.size < sizeof header ||
        header.size > mPacket.Size() || TrailerOffset(header.size) + trailerSize > transfer.receiveSize) {
      return false;
    }
    std::memcpy(buffer, mPacket.Bytes(), header.size);
    const bool wantsAnswer = (header.bits >> 8 & 0xFF) == kPort_MakeSendOnce;
    header.bits &= kMessage_Complex;
    header.remote = kNoPort;
    header.local = transfer.receiveFrom;
    header.reserved = 0;
    std::memcpy(buffer, &header, sizeof header);

    mInlineOffset = header.size;
    if (!TakeContents(buffer, wantsAnswer, header)) {
      // Releases what was taken so far. Descriptors not yet taken are still the packet's, which
      // closes them.
      mach_msg_destroy(buffer);
      return false;
    }
    const MessageTrailer trailer = {0, static_cast<uint32_t>(trailerSize), {}, mPacket.Sender()};
    std::memcpy(static_cast<uint8_t*>(buffer) + TrailerOffset(header.size), &trailer, trailerSize);
    return true;
  }

 private:
  bool TakeContents(void* buffer, bool wantsAnswer, MessageHeader& header) {
    MessageDescriptors descriptors(buffer);
    if (!descriptors.AreValid()) return false;
    // Nothing may look like a right or a region of ours until it is one.
    std::array<uint32_t, kMostDescriptors> marks;
    for (size_t i = 0; i < descriptors.Count(); ++i) {
      // Loaded as a port whatever its type: this relies on a memory descriptor having its handle
      // in the same bytes.
      auto descriptor = descriptors.Load<PortDescriptor>(i);
      marks[i] = std::exchange(descriptor.port, 0);
      descriptors.Store(i, descriptor);
    }
    try {
      if (wantsAnswer) {
        // The right to answer has no mark; it is simply the first descriptor, as the
        // OutgoingMessage constructor puts it there.
        if (!HasNext(IsSendingEnd)) return false;
        header.remote = PortSpace::Get().AddReply(TakeNext());
        // Stored at once, so that mach_msg_destroy finds the right if a later descriptor fails.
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
    // Nothing may be left over: a message of 100 bytes with one inline region of 20 must come as
    // exactly 120 bytes.
    return mNext == mPacket.Descriptors() && mInlineOffset == mPacket.Size();
  }

  template <class Test>
  bool HasNext(Test&& isMeant) const {
    return mNext < mPacket.Descriptors() && isMeant(mPacket.Peek(mNext));
  }
  int TakeNext() { return mPacket.Take(mNext++); }

  bool TakePort(MessageDescriptors& descriptors, size_t index, uint32_t mark) {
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

  bool TakeMemory(MessageDescriptors& descriptors, size_t index, uint32_t mark) {
    auto descriptor = descriptors.Load<MemoryDescriptor>(index);
    // Uses up no descriptor and no inline bytes; the handle stays 0.
    if (descriptor.size == 0) return true;
    MessageMemory memory;
    if (mark == kMark_Inline) {
      // The offset starts at header.size and grows only past this check, so it never exceeds the
      // packet size and the difference cannot wrap.
      if (descriptor.size > mPacket.Size() - mInlineOffset) return false;
      memory = MessageMemory(std::span(mPacket.Bytes() + mInlineOffset, descriptor.size));
      mInlineOffset += descriptor.size;
    } else {
      if (!HasNext([&](int file) { return IsSealed(file, descriptor.size); })) return false;
      const Descriptor file(TakeNext());
      // A private mapping may be writable despite the write seal: pages are copied when written.
      // It also outlives the file descriptor.
      void* mapped = mmap(nullptr, descriptor.size, PROT_READ | PROT_WRITE, MAP_PRIVATE, file.Get(), 0);
      if (mapped == MAP_FAILED) return false;
      memory = MessageMemory::OfMapping({static_cast<uint8_t*>(mapped), descriptor.size});
    }
    // Without Release the destructor of memory would free the region here.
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

}  // namespace

OutgoingMessage::OutgoingMessage(MessageHeader* message, int answerSocket) : mContents(message) {
  const size_t headSize = std::min<size_t>(message->size, sizeof mHead);
  std::memcpy(mHead, message, headSize);
  // The parts are this copy and the untouched rest, which is empty for a message that fits into
  // mHead. Prepare adds more, so one object serves one Send.
  AddPart(mHead, headSize);
  AddPart(reinterpret_cast<uint8_t*>(message) + headSize, message->size - headSize);
  if (answerSocket >= 0) AddDescriptor(answerSocket);
}

PortStatus OutgoingMessage::Send(int socket, int32_t timeout) {
  PortStatus status = Prepare();
  if (status == kPort_OK) status = SendPacket(socket, mParts, mPartCount, mDescriptors, mDescriptorCount, timeout);
  if (status == kPort_OK) GiveUpMoved();
  return status;
}

PortStatus OutgoingMessage::Prepare() {
  if (!mContents.AreValid()) return kSend_InvalidData;
  MessageDescriptors packed(mHead);
  for (size_t i = 0; i < mContents.Count(); ++i) {
    uint32_t mark;
    const PortStatus status = mContents.Type(i) == kDescriptor_Port ? PreparePort(i, mark) : PrepareMemory(i, mark);
    if (status != kPort_OK) return status;
    auto descriptor = packed.Load<PortDescriptor>(i);
    descriptor.port = mark;
    packed.Store(i, descriptor);
  }
  return kPort_OK;
}

bool OutgoingMessage::AddDescriptor(int descriptor) {
  // The answer socket counts too: with one, kMostDescriptors - 1 are left for the contents.
  if (mDescriptorCount == kMostDescriptors) return false;
  mDescriptors[mDescriptorCount++] = descriptor;
  return true;
}

bool OutgoingMessage::AddMade(size_t index, int descriptor) {
  // Stored before AddDescriptor can refuse it, so it has an owner in either case, until the
  // message is destroyed.
  mMade[index].emplace(descriptor);
  return descriptor >= 0 && AddDescriptor(descriptor);
}

PortStatus OutgoingMessage::PreparePort(size_t index, uint32_t& mark) {
  const auto [port, reserved1, reserved2, disposition, type] = mContents.Load<PortDescriptor>(index);
  mark = kMark_Descriptor;
  if (port == kNoPort || port == kDeadPort) {
    mark = port;
    return kPort_OK;
  }
  if (disposition == kPort_MakeSend) {
    const auto receive = PortSpace::Get().FindReceive(port);
    return receive && AddMade(index, receive->Connect()) ? kPort_OK : kSend_InvalidData;
  }
  mCarried[index] = PortSpace::Get().FindSend(port);
  if (mCarried[index]) return AddDescriptor(mCarried[index]->Socket()) ? kPort_OK : kSend_InvalidData;
  mark = kMark_Dead;
  // A change by 0 asks whether the name is known: a known one without a usable right travels as
  // dead, an unknown one fails the send.
  const bool isKnown = PortSpace::Get().ChangeSendReferences(port, 0) == kPort_OK;
  return isKnown ? kPort_OK : kSend_InvalidData;
}

PortStatus OutgoingMessage::PrepareMemory(size_t index, uint32_t& mark) {
  const auto descriptor = mContents.Load<MemoryDescriptor>(index);
  mark = kMark_Inline;
  if (descriptor.size == 0) return kPort_OK;
  const std::span<uint8_t> region = MessageMemory::Find(descriptor.handle);
  if (region.size() < descriptor.size || descriptor.size > kMostMemory) return kSend_InvalidData;
  // With 32768 bytes of room, regions of 20000, 20000 and 10000 go inline, as a file and inline:
  // the second exceeds the 12768 left, the third does not.
  if (descriptor.size <= kMostInlineMemory - mInlineBytes) {
    mInlineBytes += descriptor.size;
    AddPart(region.data(), descriptor.size);
    return kPort_OK;
  }
  mark = kMark_Descriptor;
  return AddMade(index, MakeMemoryFile(region.first(descriptor.size))) ? kPort_OK : kSend_InvalidData;
}

void OutgoingMessage::GiveUpMoved() {
  // Reads the original message, which still has the names, and runs after the send because inline
  // parts point into the regions freed here.
  for (size_t i = 0; i < mContents.Count(); ++i) {
    if (mContents.Type(i) == kDescriptor_Port) {
      const auto port = mContents.Load<PortDescriptor>(i);
      if (port.disposition == kPort_MoveSend) PortSpace::Get().ChangeSendReferences(port.port, -1);
    } else {
      const auto memory = mContents.Load<MemoryDescriptor>(i);
      if (memory.deallocate) MessageMemory::Free(memory.handle);
    }
  }
}

bool UnpackMessage(Packet& packet, Awaited awaited, const MessageTransfer& transfer, void* buffer) {
  return IncomingMessage(packet).Unpack(awaited, transfer, buffer);
}
