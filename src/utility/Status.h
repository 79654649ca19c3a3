#pragma once

#include <cstring>
#include <exception>

#include "Sonorix/SonorixBase.h"

/// A four-character code from its text, as a constant: kFormatID_LinearPCM.
consteval UInt32 FourCC(const char (&text)[5]) {
  UInt32 code = 0;
  for (int i = 0; i < 4; ++i) code = code << 8 | static_cast<UInt8>(text[i]);
  return code;
}

/// The same as a status: Throw(StatusCC("fmt?")).
consteval OSStatus StatusCC(const char (&text)[5]) { return static_cast<OSStatus>(FourCC(text)); }

/// Generic statuses. Each family adds its own beside its public functions.
enum GenericStatus : OSStatus {
  kNoError = 0,
  kUnimplementedError = kGenericError_Unimplemented,
  kFileNotOpenError = -38,
  kEndOfDataError = -39,
  kParameterError = kGenericError_Parameter,
  kWritePermissionError = -54,
  kMemoryFullError = kGenericError_MemoryFull,
};

/// Thrown by locks and threads with the error number of the call that failed.
class HvException : public std::exception {
 public:
  explicit HvException(OSStatus error) : mError(error) {}
  OSStatus GetError() const { return mError; }
  const char* what() const noexcept override { return "HvException"; }

 private:
  OSStatus mError;
};

/// Thrown with a status and a short text that names the operation.
class HvXException : public std::exception {
 public:
  using WarningHandler = void (*)(const char* message, OSStatus error);

  HvXException(const char* operation, OSStatus error) : mError(error) {
    std::strncpy(mOperation, operation ? operation : "", sizeof mOperation - 1);
  }
  const char* GetOperation() const { return mOperation; }
  OSStatus GetError() const { return mError; }
  const char* what() const noexcept override { return mOperation; }

  /// Is told of failures that do not end the operation. May be null.
  static inline WarningHandler sWarningHandler = nullptr;

 private:
  char mOperation[256] = {};
  OSStatus mError;
};

/// Ends the operation with a status, whichever type its name has.
[[noreturn]] inline void Throw(OSStatus status) { throw status; }

inline void ThrowIfError(OSStatus status) {
  if (status != kNoError) Throw(status);
}

inline void ThrowIfError(OSStatus status, const char* operation) {
  if (status != kNoError) throw HvXException(operation, status);
}

/// What the exception being handled means as a status. Call it in a catch block only.
OSStatus StatusOfCurrentException(OSStatus outOfMemory, OSStatus anythingElse) noexcept;

/// Runs the body of a public function and turns what it throws into the family's status.
template <class Body>
OSStatus CatchStatus(OSStatus outOfMemory, OSStatus anythingElse, Body&& body) noexcept {
  try {
    return body();
  } catch (...) {
    return StatusOfCurrentException(outOfMemory, anythingElse);
  }
}

/// Text of a code for log lines: 'abcd' with apostrophes, or a number.
class HvX4CCString {
 public:
  explicit HvX4CCString(SInt32 code);
  operator const char*() const { return mText; }
  const char* get() const { return mText; }

 private:
  char mText[16];
};

/// 'abcd' with apostrophes, or 0x and eight hexadecimal digits. The buffer holds at least 11 bytes.
char* HvStringForOSType(UInt32 code, char* buffer);

/// abcd without apostrophes, or 0x and eight hexadecimal digits.
char* Format4CC(UInt32 code, char* buffer, size_t size);
