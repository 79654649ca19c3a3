#include "queue/service/core/AQBuffer.h"

#include <cstdio>

namespace {

constexpr UInt64 kMostBytes = 256 << 20;

constexpr UInt64 DescriptionsOffset(UInt32 capacity) { return (UInt64{capacity} + 15) & ~UInt64{15}; }

constexpr UInt64 BlockSize(UInt32 capacity, UInt32 descriptions) {
  return DescriptionsOffset(capacity) + UInt64{descriptions} * sizeof(AudioStreamPacketDescription);
}

}  // namespace

UInt32 AQBuffer::NextID() {
  static std::atomic<UInt32> sLast = 0;
  return ++sLast;
}

AQBuffer::AQBuffer(UInt32 capacity, UInt32 descriptionCapacity, uid_t clientUser,
                   std::shared_ptr<MemoryAllowance> allowance)
    : capacity(capacity) {
  const UInt64 size = BlockSize(capacity, descriptionCapacity);
  if (size == 0) Throw(kParameterError);
  if (size > kMostBytes) Throw(kMemoryFullError);
  mShare = MemoryAllowance::Share(std::move(allowance), size);

  char name[64];
  std::snprintf(name, sizeof name, "QuorvelAudioQueue.%d.%d", getpid(), id);
  ThrowIfError(mMemory.Init(true, name, size, clientUser));
  data = mMemory.Address();
  if (descriptionCapacity != 0) {
    auto* first = reinterpret_cast<AudioStreamPacketDescription*>(data + DescriptionsOffset(capacity));
    descriptions = {first, descriptionCapacity};
  }
}
