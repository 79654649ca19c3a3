#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

/// Memory that travels in a message, whose descriptor names it by a handle. The receiver has a copy of its own.
class MessageMemory {
 public:
  MessageMemory() = default;
  /// New memory, uninitialised. Throws std::bad_alloc.
  explicit MessageMemory(size_t size);
  explicit MessageMemory(std::span<const uint8_t> copied);
  /// Memory that stays somebody else's.
  static MessageMemory Borrow(std::span<const uint8_t> bytes);
  /// What a received descriptor names.
  static MessageMemory Adopt(uint32_t handle);
  /// What a received message carries, by its bytes: they outlive the message. Somebody else's are copied.
  static MessageMemory Keep(std::span<const uint8_t> received);

  MessageMemory(MessageMemory&& other) noexcept
      : mHandle(std::exchange(other.mHandle, 0)), mBytes(std::exchange(other.mBytes, {})) {}
  MessageMemory& operator=(MessageMemory other) noexcept {
    std::swap(mHandle, other.mHandle);
    std::swap(mBytes, other.mBytes);
    return *this;
  }
  ~MessageMemory() { Free(mHandle); }

  uint8_t* data() const { return mBytes.data(); }
  size_t size() const { return mBytes.size(); }
  std::span<const uint8_t> Bytes() const { return mBytes; }
  uint32_t Handle() const { return mHandle; }
  /// Leaves the memory to whoever has the handle.
  uint32_t Release() {
    mBytes = {};
    return std::exchange(mHandle, 0);
  }

  /// Does nothing for a handle that names nothing.
  static void Free(uint32_t handle);
  /// Empty for a handle that names nothing.
  static std::span<uint8_t> Find(uint32_t handle);
  /// Takes over a private mapping.
  static MessageMemory OfMapping(std::span<uint8_t> mapping);

 private:
  MessageMemory(uint32_t handle, std::span<uint8_t> bytes) : mHandle(handle), mBytes(bytes) {}

  uint32_t mHandle = 0;
  std::span<uint8_t> mBytes;
};
