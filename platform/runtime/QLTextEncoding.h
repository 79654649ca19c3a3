#pragma once

#include <optional>
#include <span>
#include <string>

#include "Quillon/QLString.h"

/// The text of bytes in an encoding; nothing when they are no such text.
std::optional<std::u16string> QLDecodeText(std::span<const UInt8> bytes, QLStringEncoding encoding);

/// The value of a hexadecimal digit, or -1.
constexpr int QLHexDigit(char16_t digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  digit |= 0x20;
  return digit >= 'a' && digit <= 'f' ? digit - 'a' + 10 : -1;
}

/// One character in an encoding.
struct QLEncodedCharacter {
  UInt8 bytes[4];
  UInt8 size;   // 0 when the encoding lacks the character
  UInt8 units;  // UTF-16 units that it takes
};
QLEncodedCharacter QLEncodeCharacter(std::u16string_view text, size_t position, QLStringEncoding encoding);
