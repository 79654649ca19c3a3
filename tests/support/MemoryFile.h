/*
 * Keeps a file's contents in a vector and serves them through static callbacks that get the
 * MemoryFile as their client pointer, so it must outlive the source made from it. Short reads and
 * a full disk are no errors here: the status stays 0 and the count tells how much was moved.
 */
#pragma once

#include <algorithm>
#include <limits>
#include <memory>
#include <vector>

#include "file/DataSource.h"

/// A file in memory behind an application's callbacks. The disk can be full: then writes store what fits.
struct MemoryFile {
  std::vector<UInt8> bytes;
  size_t capacity = std::numeric_limits<size_t>::max();

  static OSStatus Read(void* client, SInt64 position, UInt32 count, void* buffer, UInt32* outCount) {
    const auto& bytes = static_cast<MemoryFile*>(client)->bytes;
    // A position behind the end becomes the end, which gives a count of 0. With 10 bytes, reading
    // 4 at position 8 gives 2.
    const size_t start = std::min<size_t>(position, bytes.size());
    *outCount = static_cast<UInt32>(std::min<size_t>(count, bytes.size() - start));
    std::copy_n(bytes.begin() + start, *outCount, static_cast<UInt8*>(buffer));
    return 0;
  }
  static OSStatus Write(void* client, SInt64 position, UInt32 count, const void* data, UInt32* outCount) {
    auto& file = *static_cast<MemoryFile*>(client);
    // Bytes that are already stored can be overwritten even when the capacity is set below the
    // present size.
    const size_t limit = std::max(file.capacity, file.bytes.size());
    const size_t start = position;
    *outCount = static_cast<UInt32>(std::min<size_t>(count, limit - std::min(limit, start)));
    // Leaving before the resize keeps a write that stores nothing from growing the file.
    if (*outCount == 0) return 0;
    // A write behind the end fills the gap with zeros.
    file.bytes.resize(std::max(file.bytes.size(), start + *outCount));
    std::copy_n(static_cast<const UInt8*>(data), *outCount, file.bytes.begin() + start);
    return 0;
  }
  static SInt64 GetSize(void* client) { return static_cast<MemoryFile*>(client)->bytes.size(); }
  static OSStatus SetSize(void* client, SInt64 size) {
    static_cast<MemoryFile*>(client)->bytes.resize(size);
    return 0;
  }

  std::unique_ptr<DataSource> Source() {
    return std::make_unique<Seekable_DataSource>(Seekable_DataSource::Callbacks{this, Read, Write, GetSize, SetSize});
  }
};
