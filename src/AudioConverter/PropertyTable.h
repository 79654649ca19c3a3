#pragma once

#include <span>

#include "Sonorix/AudioConverter.h"
#include "utility/Status.h"

/// One property of a converter class and the functions that answer it:
///
///   const PropertyRow<DitherConverter> DitherConverter::kProperties[] = {
///       {kConverterProperty_DitherBitDepth, sizeof(UInt32), &Self::GetBitDepth, &Self::SetBitDepth},
///   };
template <class Class>
struct PropertyRow {
  UInt32 id;
  UInt32 size;  // of every value; 0 when it varies: then info tells it, and get and set test it
  OSStatus (Class::*get)(UInt32& ioSize, void* outValue);
  OSStatus (Class::*set)(UInt32 size, const void* value) = nullptr;
  /// Where the size or the access depends on the converter's state. Starts from the row's own answer.
  OSStatus (Class::*info)(UInt32& ioSize, bool& ioWritable) = nullptr;

  OSStatus Info(Class& self, UInt32* outSize, UInt8* outWritable) const {
    UInt32 valueSize = size;
    bool writable = set != nullptr;
    const OSStatus status = info ? (self.*info)(valueSize, writable) : kNoError;
    if (outSize) *outSize = valueSize;
    if (outWritable) *outWritable = writable;
    return status;
  }
  OSStatus Get(Class& self, UInt32& ioSize, void* outValue) const {
    if (!get) return kConverterError_PropertyNotSupported;
    return size != 0 && ioSize != size ? kConverterError_BadPropertySize : (self.*get)(ioSize, outValue);
  }
  OSStatus Set(Class& self, UInt32 newSize, const void* value) const {
    if (!set) return kConverterError_PropertyNotSupported;
    return size != 0 && newSize != size ? kConverterError_BadPropertySize : (self.*set)(newSize, value);
  }
};

/// What a function behind a row returns when its value is one number.
template <class Number>
OSStatus AnswerProperty(void* outValue, Number number) {
  *static_cast<Number*>(outValue) = number;
  return kNoError;
}

/// The row of a property, or null.
template <class Class, size_t kRows>
const PropertyRow<Class>* FindProperty(const PropertyRow<Class> (&rows)[kRows], UInt32 propertyID) {
  for (const PropertyRow<Class>& row : rows) {
    if (row.id == propertyID) return &row;
  }
  return nullptr;
}
