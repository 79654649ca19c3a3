#pragma once

#include <unistd.h>

#include <memory>
#include <string>

#include "utility/ByteReader.h"

/// Memory for audio that two processes may share, or that only looks so when both sides are in one process.
class SharableMemoryBlock {
 public:
  SharableMemoryBlock() = default;
  ~SharableMemoryBlock() { Free(); }
  SharableMemoryBlock(const SharableMemoryBlock&) = delete;
  SharableMemoryBlock& operator=(const SharableMemoryBlock&) = delete;

  /// Maps shared memory, which the creator also names, clears and sizes for a client of that user. 0 or an error
  /// number, which is logged. The block lets go of what it had in any case.
  int Init(bool create, const char* name, size_t size, uid_t user = geteuid());
  /// Memory of this process alone.
  OSStatus AllocNonShared(size_t size);
  /// Memory that stays the caller's.
  void Set(void* address, size_t size);
  void Free();

  /// Null while there is none.
  UInt8* Address() const { return mBytes.data(); }
  size_t Size() const { return mBytes.size(); }

 private:
  std::span<UInt8> mBytes;
  std::unique_ptr<UInt8[]> mPrivate;
  std::string mName;  // of shared memory
  bool mCreated = false;
};
