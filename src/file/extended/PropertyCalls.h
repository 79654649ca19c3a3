#pragma once

#include <optional>
#include <vector>

#include "Sonorix/AudioConverter.h"
#include "Sonorix/AudioFile.h"
#include "utility/HvAudioChannelLayout.h"
#include "utility/Status.h"

/// Typed access to the properties of files and converters.

template <class Value>
OSStatus GetFileProperty(AudioFileID file, UInt32 propertyID, Value& value) {
  UInt32 size = sizeof value;
  return AudioFileGetProperty(file, propertyID, &size, &value);
}

template <class Value>
OSStatus GetConverterProperty(AudioConverterRef converter, UInt32 propertyID, Value& value) {
  UInt32 size = sizeof value;
  return AudioConverterGetProperty(converter, propertyID, &size, &value);
}

inline bool IsFilePropertyWritable(AudioFileID file, UInt32 propertyID) {
  UInt32 size, writable = 0;
  return AudioFileGetPropertyInfo(file, propertyID, &size, &writable) == 0 && writable;
}

/// A value of any size; empty when the object does not have it. A value that it has but cannot deliver throws.
template <auto getInfo, auto get>
std::vector<UInt8> GetPropertyBytes(auto object, UInt32 propertyID, const char* operation) {
  UInt32 size = 0;
  if (getInfo(object, propertyID, &size, nullptr) != 0 || size == 0) return {};
  std::vector<UInt8> bytes(size);
  ThrowIfError(get(object, propertyID, &size, bytes.data()), operation);
  bytes.resize(size);
  return bytes;
}

inline std::vector<UInt8> GetFileBytes(AudioFileID file, UInt32 propertyID, const char* operation) {
  return GetPropertyBytes<AudioFileGetPropertyInfo, AudioFileGetProperty>(file, propertyID, operation);
}

inline std::vector<UInt8> GetConverterBytes(AudioConverterRef converter, UInt32 propertyID, const char* operation) {
  return GetPropertyBytes<AudioConverterGetPropertyInfo, AudioConverterGetProperty>(converter, propertyID, operation);
}

/// A layout from a property's value; none when it is not whole.
inline std::optional<HvAudioChannelLayout> MakeLayout(const std::vector<UInt8>& bytes) {
  if (!IsWholeChannelLayout(bytes.data(), bytes.size())) return std::nullopt;
  return HvAudioChannelLayout(reinterpret_cast<const AudioChannelLayout*>(bytes.data()));
}
