#pragma once

#include <algorithm>
#include <vector>

#include "Sonorix/AudioFile.h"
#include "platform/runtime/QLRef.h"
#include "utility/ByteReader.h"

class AudioFileObject;

struct AudioFileValueInfo {
  UInt32 size;
  bool writable;
};

/// A property of files and the functions that answer it. A class of files lists its own in a table:
///
///   constexpr AudioFileProperty kProperties[] = {
///       {kFileProperty_AudioTrackCount, sizeof(UInt32), FileCall<&MP4AudioFile::GetTrackCount>},
///   };
///   const AudioFileProperty* MP4AudioFile::FindProperty(UInt32 id) {
///     const AudioFileProperty* property = FindFileProperty(kProperties, id);
///     return property ? property : AudioFileObject::FindProperty(id);
///   }
struct AudioFileProperty {
  UInt32 id;
  UInt32 size;  // of every value; 0 when it varies: then info tells it, and get and set test it
  void (*get)(AudioFileObject& file, UInt32& ioSize, void* outValue);
  void (*set)(AudioFileObject& file, UInt32 size, const void* value) = nullptr;
  /// Where size or access depend on the file.
  AudioFileValueInfo (*info)(AudioFileObject& file) = nullptr;
  /// Whether set is no change of the file.
  bool settableWhenReadOnly = false;
};

template <size_t kCount>
const AudioFileProperty* FindFileProperty(const AudioFileProperty (&properties)[kCount], UInt32 id) {
  for (const AudioFileProperty& property : properties) {
    if (property.id == id) return &property;
  }
  return nullptr;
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

template <class Value>
inline constexpr bool kIsInOut = std::is_lvalue_reference_v<Value> && !std::is_const_v<std::remove_reference_t<Value>>;

/// Makes functions for the table from methods of a file class.
template <auto kMethod>
struct FileMethod;

/// A value, or an object for the caller to release.
template <class File, class Value, Value (File::*kMethod)()>
requires(!std::is_same_v<Value, AudioFileValueInfo>) struct FileMethod<kMethod> {
  static void Call(AudioFileObject& file, UInt32&, void* outValue) {
    std::remove_cvref_t<Value> value = (static_cast<File&>(file).*kMethod)();
    if constexpr (std::is_same_v<Value, QLRef>) {
      const QLTypeRef object = value.Release();
      std::memcpy(outValue, &object, sizeof object);
    } else {
      std::memcpy(outValue, &value, sizeof value);
    }
  }
};

template <class File, class Value, void (File::*kMethod)(Value)>
requires(!kIsInOut<Value>) struct FileMethod<kMethod> {
  static void Call(AudioFileObject& file, UInt32, const void* newValue) {
    (static_cast<File&>(file).*kMethod)(LoadNative<std::remove_cvref_t<Value>>(newValue));
  }
};

/// A record that is question and answer.
template <class File, class Record, void (File::*kMethod)(Record&)>
requires(!std::is_const_v<Record>) struct FileMethod<kMethod> {
  static void Call(AudioFileObject& file, UInt32&, void* ioValue) {
    auto record = LoadNative<Record>(ioValue);
    (static_cast<File&>(file).*kMethod)(record);
    std::memcpy(ioValue, &record, sizeof record);
  }
};

template <class File, AudioFileValueInfo (File::*kMethod)()>
struct FileMethod<kMethod> {
  static AudioFileValueInfo Call(AudioFileObject& file) { return (static_cast<File&>(file).*kMethod)(); }
};

template <class File, void (File::*kMethod)(UInt32&, void*)>
struct FileMethod<kMethod> {
  static void Call(AudioFileObject& file, UInt32& ioSize, void* outValue) {
    (static_cast<File&>(file).*kMethod)(ioSize, outValue);
  }
};

template <class File, void (File::*kMethod)(UInt32, const void*)>
struct FileMethod<kMethod> {
  static void Call(AudioFileObject& file, UInt32 size, const void* value) {
    (static_cast<File&>(file).*kMethod)(size, value);
  }
};

template <auto kMethod>
inline constexpr auto FileCall = &FileMethod<kMethod>::Call;
