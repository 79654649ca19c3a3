/*
 * Holds one span of bytes from shared memory, a private allocation or the caller, and frees the
 * last before taking the next. A non-empty mName is what tells Free that there is a mapping to
 * close.
 */
#include "utility/ipc/SharableMemoryBlock.h"

#include <new>

#include "platform/memory/SharedMemory.h"
#include "utility/XLog.h"

int SharableMemoryBlock::Init(bool create, const char* name, size_t size, uid_t user) {
  Free();
  mName = name;
  std::span<std::byte> memory;
  const int error = create ? CreateSharedMemory(name, size, user, memory) : OpenSharedMemory(name, size, memory);
  if (error) {
    XLog::Log(3, "shm_open failed: \"%s\" (%zu) create=%d size=0x%zx errno=%d", name, mName.size(), create, size,
              error);
    // Without this, Free would try to close a mapping that was never made.
    mName.clear();
    return error;
  }
  mCreated = create;
  mBytes = {reinterpret_cast<UInt8*>(memory.data()), memory.size()};
  return 0;
}

OSStatus SharableMemoryBlock::AllocNonShared(size_t size) {
  Free();
  // The parentheses zero the bytes. A failed allocation gives null and leaves the block empty.
  mPrivate.reset(new (std::nothrow) UInt8[size]());
  if (!mPrivate) return kMemoryFullError;
  mBytes = {mPrivate.get(), size};
  return kNoError;
}

void SharableMemoryBlock::Set(void* address, size_t size) {
  Free();
  mBytes = {static_cast<UInt8*>(address), size};
}

void SharableMemoryBlock::Free() {
  if (!mName.empty()) CloseSharedMemory(std::as_writable_bytes(mBytes), mCreated ? mName.c_str() : nullptr);
  mName.clear();
  mPrivate.reset();
  mBytes = {};
}
