#pragma once

#include <span>
#include <utility>
#include <vector>

#include "platform/runtime/QLObject.h"

class QLDictionaryObject;

// What the XML and the binary form of property lists share.

inline constexpr int kMostPropertyListLevels = 512;
inline constexpr size_t kMostPropertyListObjects = 1'000'000;

/// Thrown for an object that the form cannot carry.
struct QLNotWritable {};

/// By key, so that equal dictionaries give equal bytes. Throws when a key is no string.
std::vector<std::pair<const QLStringObject*, QLTypeRef>> QLSortedEntries(const QLDictionaryObject& dictionary);

/// Short, and quick to read: for messages between this library's own processes.
bool QLIsBinaryPropertyList(std::span<const UInt8> bytes);
/// Null for damaged bytes.
QLTypeRef QLReadBinaryPropertyList(std::span<const UInt8> bytes);
std::vector<UInt8> QLWriteBinaryPropertyList(QLTypeRef root);
