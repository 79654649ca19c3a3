#pragma once

#include <algorithm>
#include <limits>
#include <optional>
#include <vector>

#include "Sonorix/AudioFormat.h"
#include "utility/ByteReader.h"
#include "utility/HvAudioChannelLayout.h"

/// What a question is about, as the caller gave it. The functions check it before they read it.
struct FormatSpecifier {
  const void* data;
  UInt32 size;

  template <class Record>
  Record As() const {
    RequireSize(size == sizeof(Record));
    RequirePresence();
    Record record;
    std::memcpy(&record, data, sizeof record);
    return record;
  }
  ByteSpan Bytes(UInt32 atLeast = 0) const {
    RequireSize(size >= atLeast);
    RequirePresence();
    return {static_cast<const UInt8*>(data), size};
  }

  void RequirePresence(OSStatus absent = kParameterError) const {
    if (!data) throw absent;
  }
  static void RequireSize(bool isRight) {
    if (!isRight) Throw(kFormatError_BadSpecifierSize);
  }
};

/// Where the answer goes. In a trial only its size is wanted.
class FormatAnswer {
 public:
  /// A null buffer makes it a trial. ioSize is the room before and the size of the answer after.
  FormatAnswer(void* buffer, UInt32& ioSize, OSStatus tooSmall = kFormatError_BadPropertySize)
      : mBuffer(buffer), mSize(ioSize), mTooSmall(tooSmall) {}

  bool IsTrial() const { return !mBuffer; }
  UInt32 Room() const { return mSize; }
  void* Buffer() const { return mBuffer; }

  void RequireRoomOf(UInt64 size) const {
    if (!IsTrial() && mSize != size) Throw(kFormatError_BadPropertySize);
  }
  void SetSize(UInt64 size) {
    if (size > std::numeric_limits<UInt32>::max()) Throw(kFormatError_BadPropertySize);
    mSize = static_cast<UInt32>(size);
  }
  void WriteBytes(const void* bytes, UInt64 size) {
    if (!IsTrial() && size > mSize) throw mTooSmall;
    if (!IsTrial() && size > 0) std::memcpy(mBuffer, bytes, size);
    SetSize(size);
  }

  template <class Value>
  void Write(const Value& value) {
    WriteBytes(&value, sizeof value);
  }
  template <class Value>
  void Write(const std::optional<Value>& value) {
    WriteBytes(value ? &*value : nullptr, value ? sizeof *value : 0);
  }
  template <class Item>
  void Write(const std::vector<Item>& items) {
    WriteBytes(items.data(), UInt64{items.size()} * sizeof(Item));
  }
  template <class Item>
  void WriteWhatFits(const std::vector<Item>& items) {
    const size_t fitting = IsTrial() ? items.size() : std::min(items.size(), mSize / sizeof(Item));
    WriteBytes(items.data(), UInt64{fitting} * sizeof(Item));
  }

 private:
  void* mBuffer;
  UInt32& mSize;
  OSStatus mTooSmall;
};

/// A property and the function that answers it. The same function tells the size of the answer in a trial, unless that
/// is known without the question.
struct FormatProperty {
  using Function = void (*)(const FormatSpecifier&, FormatAnswer&);

  UInt32 id;
  Function answer;
  Function size = answer;  // null when the size cannot be asked
  OSStatus tooSmall = kFormatError_BadPropertySize;
};

// Functions become properties by their types: the parameter says how the specifier is read, the result what is written.

template <class Subject>
struct FormatSubject {
  static constexpr bool kIsFixed = true;
  static Subject Of(const FormatSpecifier& specifier) { return specifier.As<Subject>(); }
};
template <>
struct FormatSubject<FormatSpecifier> {
  static constexpr bool kIsFixed = false;
  static const FormatSpecifier& Of(const FormatSpecifier& specifier) { return specifier; }
};
template <>
struct FormatSubject<ByteSpan> {
  static constexpr bool kIsFixed = false;
  static ByteSpan Of(const FormatSpecifier& specifier) { return specifier.Bytes(); }
};
/// Whole descriptions and labels alone both name a channel.
template <>
struct FormatSubject<AudioChannelDescription> {
  static constexpr bool kIsFixed = false;
  static AudioChannelDescription Of(const FormatSpecifier& specifier) {
    specifier.RequirePresence();
    if (specifier.size == sizeof(UInt32)) return {specifier.As<UInt32>(), 0, {}};
    return specifier.As<AudioChannelDescription>();
  }
};
template <>
struct FormatSubject<AudioChannelLayout> {
  static constexpr bool kIsFixed = false;
  static const AudioChannelLayout& Of(const FormatSpecifier& specifier) {
    specifier.Bytes(AudioChannelLayoutSize(0));
    specifier.RequireSize(IsWholeChannelLayout(specifier.data, specifier.size));
    return *static_cast<const AudioChannelLayout*>(specifier.data);
  }
};

template <auto kFunction>
struct FormatFunction;
template <class ResultType, class Parameter, ResultType (*kFunction)(Parameter)>
struct FormatFunction<kFunction> {
  using Result = ResultType;
  using Subject = FormatSubject<std::remove_cvref_t<Parameter>>;

  static void Answer(const FormatSpecifier& specifier, FormatAnswer& answer) {
    answer.Write(kFunction(Subject::Of(specifier)));
  }
  /// What is wrong with a fixed specifier is told before what is wrong with the buffer.
  static void AnswerExactly(const FormatSpecifier& specifier, FormatAnswer& answer) {
    if (!Subject::kIsFixed) answer.RequireRoomOf(sizeof(Result));
    decltype(auto) subject = Subject::Of(specifier);
    answer.RequireRoomOf(sizeof(Result));
    answer.Write(kFunction(subject));
  }
  static void Size(const FormatSpecifier&, FormatAnswer& answer) { answer.SetSize(sizeof(Result)); }
};

/// One value, for a buffer of exactly its size.
template <auto kFunction>
constexpr FormatProperty ExactFormatValue(UInt32 id) {
  return {id, FormatFunction<kFunction>::AnswerExactly, FormatFunction<kFunction>::Size};
}
/// One value, for a buffer in which it has room.
template <auto kFunction>
constexpr FormatProperty FormatValue(UInt32 id) {
  return {id, FormatFunction<kFunction>::Answer, FormatFunction<kFunction>::Size};
}
/// As many values as the question has answers.
template <auto kFunction>
constexpr FormatProperty FormatValues(UInt32 id) {
  return {id, FormatFunction<kFunction>::Answer};
}
