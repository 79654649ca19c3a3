#pragma once

#include <cstring>
#include <memory>
#include <optional>

#include "platform/ports/Packet.h"
#include "platform/ports/PortSpace.h"

/// The descriptors of a message, which the count at their start may exaggerate.
class MessageDescriptors {
 public:
  explicit MessageDescriptors(void* message) : mMessage(static_cast<uint8_t*>(message)) {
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
  template <class Record>
  Record Load(size_t index) const {
    Record descriptor;
    std::memcpy(&descriptor, At(index), sizeof descriptor);
    return descriptor;
  }
  template <class Record>
  void Store(size_t index, const Record& descriptor) {
    std::memcpy(At(index), &descriptor, sizeof descriptor);
  }

 private:
  uint8_t* At(size_t index) const { return mMessage + kFirstDescriptorOffset + index * kDescriptorSize; }

  uint8_t* const mMessage;
  uint32_t mCount = 0;
  bool mValid = true;
};

/// A message on its way out: a packet whose descriptors say how their contents come.
class OutgoingMessage {
 public:
  /// The socket, unless it is -1, is the right to answer.
  OutgoingMessage(MessageHeader* message, int answerSocket);

  PortStatus Send(int socket, int32_t timeout);

 private:
  PortStatus Prepare();
  PortStatus PreparePort(size_t index, uint32_t& mark);
  PortStatus PrepareMemory(size_t index, uint32_t& mark);
  void AddPart(uint8_t* bytes, size_t size) { mParts[mPartCount++] = {bytes, size}; }
  bool AddDescriptor(int descriptor);
  /// The same for one that was made for this message; -1 when it could not be made.
  bool AddMade(size_t index, int descriptor);
  void GiveUpMoved();

  MessageDescriptors mContents;
  uint8_t mHead[kFirstDescriptorOffset + kMostDescriptors * kDescriptorSize];  // a copy: a failed send changes nothing
  iovec mParts[2 + kMostDescriptors];
  size_t mPartCount = 0;
  size_t mInlineBytes = 0;
  int mDescriptors[kMostDescriptors];
  size_t mDescriptorCount = 0;
  std::shared_ptr<SendRight> mCarried[kMostDescriptors];  // stay open meanwhile
  std::optional<Descriptor> mMade[kMostDescriptors];
};

/// Answers come to those who wait for them, never to a port. Otherwise a client who names a server's own port for the
/// answer would have the server send itself a request, with all its rights.
enum class Awaited { kAnswer, kRequest };
/// Turns a packet into a message of this process. False when it is no sound message, not the awaited one, or does not
/// fit into the buffer: then nothing of it is left.
bool UnpackMessage(Packet& packet, Awaited awaited, const MessageTransfer& transfer, void* buffer);
