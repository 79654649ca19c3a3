#pragma once

#include <algorithm>
#include <vector>

#include "Sonorix/AudioFile.h"
#include "utility/PropertyTable.h"

class AudioFileObject;

struct AudioFilePropertyRules {
  static constexpr OSStatus kBadSize = kFileError_BadPropertySize;
  static constexpr OSStatus kNotReadable = kFileError_UnsupportedProperty;
  static constexpr OSStatus kNotWritable = kFileError_UnsupportedProperty;

  PropertyRoom room = PropertyRoom::kExact;
  bool settableWhenReadOnly = false;  // setting it is no change of the file
};
using AudioFileProperty = PropertyRow<AudioFileObject, AudioFilePropertyRules>;
using AudioFileValueInfo = PropertyInfo;

/// A row for values that are made in the caller's memory. Its members are given the room and say how much they used:
/// void Get(UInt32& ioSize, void* outValue), void Set(UInt32 size, const void* value) and AudioFileValueInfo Info().
template <auto getter, auto setter, auto describer>
constexpr AudioFileProperty PropertyInPlace(UInt32 id) {
  using File = typename property_table::Signature<decltype(getter)>::Class;
  AudioFileProperty row = MakePropertyRow<AudioFileProperty, nullptr, nullptr, describer>(id);
  row.get = [](AudioFileObject& file, PropertyPlace, const AudioFilePropertyRules&, void* outValue, UInt32 room) {
    (static_cast<File&>(file).*getter)(room, outValue);
    return room;
  };
  if constexpr (property_table::kIsThere<setter>) {
    row.set = [](AudioFileObject& file, PropertyPlace, const AudioFilePropertyRules&, ByteSpan value) {
      (static_cast<File&>(file).*setter)(static_cast<UInt32>(value.size()), value.data());
    };
  }
  return row;
}

/// Answers with a record. The caller may have more room than it takes.
template <class Record>
void GiveRecord(const Record& record, UInt32& ioSize, void* outRecord) {
  if (ioSize < sizeof record) Throw(kFileError_BadPropertySize);
  ioSize = sizeof record;
  std::memcpy(outRecord, &record, sizeof record);
}

/// The same for bytes.
inline void GiveBytes(ByteSpan bytes, UInt32& ioSize, void* outBytes) {
  if (ioSize < bytes.size()) Throw(kFileError_BadPropertySize);
  ioSize = static_cast<UInt32>(bytes.size());
  std::copy(bytes.begin(), bytes.end(), static_cast<UInt8*>(outBytes));
}

/// Answers with as many records as there is room for, which must be one at least.
template <class Record>
void GiveRecords(const std::vector<Record>& records, UInt32& ioSize, void* outRecords) {
  const size_t count = std::min(records.size(), ioSize / sizeof(Record));
  if (count == 0) Throw(kFileError_BadPropertySize);
  ioSize = static_cast<UInt32>(count * sizeof(Record));
  std::memcpy(outRecords, records.data(), ioSize);
}
