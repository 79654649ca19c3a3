#pragma once

#include <bit>
#include <concepts>
#include <cstring>

#include "Sonorix/SonorixBase.h"

/// The bytes of a number in the opposite order. For floating point the bits are reversed, not the value.
template <class T>
constexpr T ByteSwap(T value) {
  if constexpr (sizeof(T) == 1) {
    return value;
  } else if constexpr (sizeof(T) == 2) {
    return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<UInt16>(value)));
  } else if constexpr (sizeof(T) == 4) {
    return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<UInt32>(value)));
  } else {
    static_assert(sizeof(T) == 8);
    return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<UInt64>(value)));
  }
}

/// Numbers in unaligned bytes. The caller knows that sizeof(T) bytes are there; ByteReader checks it.
template <class T>
T LoadNative(const void* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

template <class T>
T LoadLittle(const void* bytes) {
  const T value = LoadNative<T>(bytes);
  return std::endian::native == std::endian::little ? value : ByteSwap(value);
}

template <class T>
T LoadBig(const void* bytes) {
  const T value = LoadNative<T>(bytes);
  return std::endian::native == std::endian::big ? value : ByteSwap(value);
}

template <class T>
void StoreLittle(void* bytes, std::type_identity_t<T> value) {
  if constexpr (std::endian::native != std::endian::little) value = ByteSwap(value);
  std::memcpy(bytes, &value, sizeof value);
}

template <class T>
void StoreBig(void* bytes, std::type_identity_t<T> value) {
  if constexpr (std::endian::native != std::endian::big) value = ByteSwap(value);
  std::memcpy(bytes, &value, sizeof value);
}
