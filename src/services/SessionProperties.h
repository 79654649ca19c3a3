#pragma once

#include "platform/runtime/QLRef.h"
#include "utility/ByteReader.h"

/// How a session's property travels.
enum class SessionValue : UInt8 { kUInt32, kFloat32, kFloat64, kText, kIntegers, kPropertyList };

/// What applications and the media server both know of a session's property.
struct SessionProperty {
  enum Access : UInt8 {
    kGet = 1,
    kSet = 2,
    kSized = 4,  // has a size to ask for
    kReadable = kGet | kSized,
    kFull = kGet | kSet | kSized
  };

  UInt32 id;
  SessionValue type;
  UInt8 access;
  QLTypeID listType = kQLType_None;  // of a property list, whose empty value the property has at first

  /// Of the application's value.
  UInt32 Size() const;
};

/// Null when there is no such property, or not with that access.
const SessionProperty* FindSessionProperty(UInt32 id, UInt8 access);

/// Lists of integers travel as four bytes each. The array holds numbers.
QLRef ArrayOfIntegers(ByteSpan bytes);
