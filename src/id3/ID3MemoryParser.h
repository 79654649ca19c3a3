#pragma once

#include "Sonorix/ID3Parser.h"
#include "utility/ByteReader.h"

/// Reads a whole tag in memory, which must outlive it. Finds nothing in bytes that are no tag.
class ID3MemoryParser {
 public:
  explicit ID3MemoryParser(ByteSpan tag);
  ~ID3MemoryParser();
  ID3MemoryParser(const ID3MemoryParser&) = delete;
  ID3MemoryParser& operator=(const ID3MemoryParser&) = delete;

  operator ID3ParserID() const { return mParser; }

  /// False when the tag does not have it.
  template <class Value>
  bool Get(UInt32 propertyID, Value& value) const {
    return Get(propertyID, 0, nullptr, sizeof value, &value);
  }
  template <class Value, class Specifier>
  bool Get(UInt32 propertyID, Value& value, const Specifier& specifier) const {
    return Get(propertyID, sizeof specifier, &specifier, sizeof value, &value);
  }

 private:
  static OSStatus ReadProc(void* self, UInt32 mode, UInt32 offset, UInt32 size, const void** outBytes,
                           UInt32* outCount);
  bool Get(UInt32 propertyID, UInt32 specifierSize, const void* specifier, UInt32 size, void* value) const;

  ByteSpan mTag;
  ID3ParserID mParser = nullptr;
};
