#include "utility/ipc/HvSerializer.h"

#include <new>

namespace {

/// Bytes from a position to the next multiple of the alignment.
size_t Gap(size_t position, size_t alignment) {
  return alignment == 0 ? 0 : (alignment - position % alignment) % alignment;
}

}  // namespace

void HvSerializer::write(const void* bytes, size_t size, size_t alignment) {
  if (!mData) mData = QLRef::Adopt(QLDataCreateMutable());
  const size_t length = QLDataGetLength(mData);
  if (!QLDataSetLength(mData, length + Gap(length, alignment)) || !QLDataAppendBytes(mData, bytes, size)) {
    throw std::bad_alloc();
  }
}

const void* HvDeserializer::getAndAdvanceReadPtr(size_t size, size_t alignment) {
  const size_t gap = Gap(mPosition, alignment);
  if (gap > Remaining() || size > Remaining() - gap) {
    mBytes = {};
    mPosition = 0;
    return nullptr;
  }
  const UInt8* field = mBytes.data() + mPosition + gap;
  mPosition += gap + size;
  return field;
}

bool HvDeserializer::read(void* destination, size_t size, size_t alignment) {
  const void* field = getAndAdvanceReadPtr(size, alignment);
  if (field) std::memcpy(destination, field, size);
  return field;
}
