#pragma once

#include <span>

#include "platform/ByteOrder.h"
#include "utility/Status.h"

using ByteSpan = std::span<const UInt8>;

/// Reads numbers from bytes that came from outside. Every read past the end throws the status the
/// reader was made with and moves nothing.
class ByteReader {
 public:
  explicit ByteReader(ByteSpan bytes, OSStatus pastTheEnd = kEndOfDataError) : mBytes(bytes), mPastTheEnd(pastTheEnd) {}
  ByteReader(const void* bytes, size_t size, OSStatus pastTheEnd = kEndOfDataError)
      : ByteReader(ByteSpan(static_cast<const UInt8*>(bytes), size), pastTheEnd) {}

  size_t Size() const { return mBytes.size(); }
  size_t Position() const { return mPosition; }
  size_t Remaining() const { return mBytes.size() - mPosition; }
  bool AtEnd() const { return mPosition == mBytes.size(); }

  void Seek(UInt64 position) {
    if (position > mBytes.size()) throw mPastTheEnd;
    mPosition = position;
  }
  void Skip(UInt64 count) { Take(count); }

  UInt8 U8() { return *Take(1); }
  UInt16 Be16() { return Big<UInt16>(); }
  UInt32 Be24() {
    const UInt8* bytes = Take(3);
    return bytes[0] << 16 | bytes[1] << 8 | bytes[2];
  }
  UInt32 Be32() { return Big<UInt32>(); }
  UInt64 Be64() { return Big<UInt64>(); }
  UInt16 Le16() { return Little<UInt16>(); }
  UInt32 Le32() { return Little<UInt32>(); }
  UInt64 Le64() { return Little<UInt64>(); }

  template <class T>
  T Big() {
    return LoadBig<T>(Take(sizeof(T)));
  }
  template <class T>
  T Little() {
    return LoadLittle<T>(Take(sizeof(T)));
  }

  /// The next count bytes, where they lie.
  ByteSpan Bytes(UInt64 count) { return {Take(count), static_cast<size_t>(count)}; }
  /// All that is left, where it lies.
  ByteSpan Rest() { return Bytes(Remaining()); }
  /// A reader of the next count bytes that cannot leave them.
  ByteReader Sub(UInt64 count) { return ByteReader(Bytes(count), mPastTheEnd); }

 private:
  const UInt8* Take(UInt64 count) {
    if (count > Remaining()) throw mPastTheEnd;
    const UInt8* bytes = mBytes.data() + mPosition;
    mPosition += count;
    return bytes;
  }

  ByteSpan mBytes;
  size_t mPosition = 0;
  OSStatus mPastTheEnd;
};
