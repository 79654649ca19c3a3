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

/// The byte that the percent escape at the position stands for; -1 when there is none.
template <class Text>
constexpr int QLEscapedByte(const Text& text, size_t position) {
  if (position + 2 >= text.size() || text[position] != '%') return -1;
  const int high = QLHexDigit(text[position + 1]), low = QLHexDigit(text[position + 2]);
  return high < 0 || low < 0 ? -1 : high << 4 | low;
}

/// One character in an encoding.
struct QLEncodedCharacter {
  UInt8 bytes[4];
  UInt8 size;   // 0 when the encoding lacks the character
  UInt8 units;  // UTF-16 units that it takes
};
QLEncodedCharacter QLEncodeCharacter(std::u16string_view text, size_t position, QLStringEncoding encoding);
