#pragma once

#include <algorithm>
#include <cstring>
#include <string>

#include "Sonorix/SonorixBase.h"

/// A short text that is stored with its length in front, as instrument banks have it. At most 255 characters:
/// what is longer is cut.
class TString {
 public:
  TString() : TString("") {}
  TString(const char* text) {
    const size_t length = std::min<size_t>(text ? std::strlen(text) : 0, 255);
    mText.reserve(length + 1);
    mText += static_cast<char>(length);
    if (length != 0) mText.append(text, length);
  }

  /// The length byte, the characters and a 0.
  const UInt8* GetBuffer() const { return reinterpret_cast<const UInt8*>(mText.c_str()); }

 private:
  std::string mText;
};
