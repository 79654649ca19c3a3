#include "server/queues/AQBuffer.h"

#include "queue/protocol/QueueBufferBlock.h"

namespace {

constexpr UInt64 kMostBytes = 256 << 20;

}  // namespace

UInt32 AQBuffer::NextID() {
  static std::atomic<UInt32> sLast = 0;
  return ++sLast;
}

AQBuffer::AQBuffer(UInt32 capacity, UInt32 descriptionCapacity, uid_t clientUser,
                   std::shared_ptr<ClientAllowance> allowance)
    : capacity(capacity) {
  const QueueBufferBlock block(getpid(), id, capacity, descriptionCapacity);
  if (block.size == 0) Throw(kParameterError);
  if (block.size > kMostBytes) Throw(kMemoryFullError);
  mShare = ClientAllowance::Share(std::move(allowance), block.size);
  ThrowIfError(mMemory.Init(true, block.name, block.size, clientUser));
  data = mMemory.Address();
  if (descriptionCapacity != 0) {
    auto* first = reinterpret_cast<AudioStreamPacketDescription*>(data + block.descriptionsOffset);
    descriptions = {first, descriptionCapacity};
  }
}
