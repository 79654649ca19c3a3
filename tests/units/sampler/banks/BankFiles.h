/*
 * Builds RIFF files in memory from nested calls: Text, Words and Longs make raw little-endian
 * content, Chunk puts an identifier and a size before it, and List and Form wrap finished chunks
 * into larger ones. Each call returns its own bytes, so the inner parts are complete before an
 * outer size is taken.
 */
#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "utility/ByteWriter.h"

/// Bytes of instrument banks, put together by tests.
using Bytes = std::vector<UInt8>;

inline Bytes Join(std::initializer_list<Bytes> parts) {
  ByteWriter writer;
  for (const Bytes& part : parts) writer.Bytes(part);
  return writer.Release();
}

inline Bytes Text(const std::string& text) { return Bytes(text.begin(), text.end()); }

template <class Number>
Bytes Numbers(std::initializer_list<SInt64> numbers) {
  ByteWriter writer;
  // The cast keeps the low bits, so -7 as a word becomes F9 FF.
  for (const SInt64 number : numbers) writer.Little<Number>(static_cast<Number>(number));
  return writer.Release();
}
inline Bytes Words(std::initializer_list<SInt64> numbers) { return Numbers<UInt16>(numbers); }
inline Bytes Longs(std::initializer_list<SInt64> numbers) { return Numbers<UInt32>(numbers); }

inline Bytes Chunk(const std::string& identifier, const Bytes& content) {
  Bytes chunk = Join({Text(identifier), Longs({static_cast<SInt64>(content.size())}), content});
  // The size field keeps the odd length and does not count the padding byte: 3 bytes of content
  // give 4 + 4 + 3 + 1 = 12.
  if (content.size() % 2 != 0) chunk.push_back(0);
  return chunk;
}
inline Bytes List(const std::string& type, std::initializer_list<Bytes> chunks) {
  return Chunk("LIST", Join({Text(type), Join(chunks)}));
}
inline Bytes Form(const std::string& type, std::initializer_list<Bytes> chunks) {
  return Chunk("RIFF", Join({Text(type), Join(chunks)}));
}
