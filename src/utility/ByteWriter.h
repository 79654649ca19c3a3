#pragma once

#include <vector>

#include "utility/ByteReader.h"

/// Builds the bytes of a header, chunk or message.
class ByteWriter {
 public:
  size_t Size() const { return mBytes.size(); }
  const UInt8* Data() const { return mBytes.data(); }
  ByteSpan Span() const { return mBytes; }
  std::vector<UInt8> Release() { return std::move(mBytes); }

  void U8(UInt8 value) { mBytes.push_back(value); }
  void Be16(UInt16 value) { Big<UInt16>(value); }
  void Be24(UInt32 value) {
    U8(value >> 16);
    Be16(value);
  }
  void Be32(UInt32 value) { Big<UInt32>(value); }
  void Be64(UInt64 value) { Big<UInt64>(value); }
  void Le16(UInt16 value) { Little<UInt16>(value); }
  void Le32(UInt32 value) { Little<UInt32>(value); }
  void Le64(UInt64 value) { Little<UInt64>(value); }

  template <class T>
  void Big(std::type_identity_t<T> value) {
    StoreBig<T>(Grow(sizeof(T)), value);
  }
  template <class T>
  void Little(std::type_identity_t<T> value) {
    StoreLittle<T>(Grow(sizeof(T)), value);
  }

  void Bytes(ByteSpan bytes) { mBytes.insert(mBytes.end(), bytes.begin(), bytes.end()); }
  void Bytes(const void* bytes, size_t size) { Bytes(ByteSpan(static_cast<const UInt8*>(bytes), size)); }
  void Zeros(size_t count) { mBytes.resize(mBytes.size() + count); }

  /// Puts a number over bytes written earlier, such as a size that is known only now.
  void PatchBe32(size_t position, UInt32 value) { StoreBig<UInt32>(At(position, 4), value); }
  void PatchLe32(size_t position, UInt32 value) { StoreLittle<UInt32>(At(position, 4), value); }

 private:
  // Not inlined, because g++ 12 then warns of an overflow that cannot be.
  [[gnu::noinline]] UInt8* Grow(size_t count) {
    mBytes.resize(mBytes.size() + count);
    return mBytes.data() + mBytes.size() - count;
  }
  UInt8* At(size_t position, size_t count) {
    if (position > mBytes.size() || count > mBytes.size() - position) Throw(kParameterError);
    return mBytes.data() + position;
  }

  std::vector<UInt8> mBytes;
};
