#pragma once

#include "Quillon/QLData.h"
#include "platform/runtime/QLRef.h"
#include "utility/ByteReader.h"

/// Packs fields for another process on this machine, which reads them in the same order. An alignment counts from
/// the start of the data; 0 is none.
class HvSerializer {
 public:
  /// Appends to the data, or makes its own with the first field.
  explicit HvSerializer(QLDataRef data = nullptr) : mData(QLRef::Retain(data)) {}

  /// Throws std::bad_alloc.
  void write(const void* bytes, size_t size, size_t alignment);

  const QLRef& GetData() const { return mData; }

 private:
  QLRef mData;
};

/// Takes them apart. After a failure every further read fails too.
class HvDeserializer {
 public:
  /// The bytes stay the caller's.
  HvDeserializer(const void* start, size_t size) : mBytes(static_cast<const UInt8*>(start), size) {}

  /// Where the field lies; null when it runs past the end.
  const void* getAndAdvanceReadPtr(size_t size, size_t alignment);
  bool read(void* destination, size_t size, size_t alignment);
  bool IsAtEnd() const { return Remaining() == 0; }

 private:
  size_t Remaining() const { return mBytes.size() - mPosition; }

  ByteSpan mBytes;  // none after a failure
  size_t mPosition = 0;
};
