#include "platform/runtime/QLBase64.h"

namespace {

constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

}  // namespace

std::string QLEncodeBase64(const UInt8* bytes, size_t size) {
  std::string text;
  text.reserve((size + 2) / 3 * 4);
  for (size_t i = 0; i < size; i += 3) {
    const size_t left = size - i;
    const UInt32 group = bytes[i] << 16 | (left > 1 ? bytes[i + 1] << 8 : 0) | (left > 2 ? bytes[i + 2] : 0);
    text += kDigits[group >> 18];
    text += kDigits[group >> 12 & 63];
    text += left > 1 ? kDigits[group >> 6 & 63] : '=';
    text += left > 2 ? kDigits[group & 63] : '=';
  }
  return text;
}

bool QLDecodeBase64(std::string_view text, std::vector<UInt8>& bytes) {
  bytes.clear();
  UInt32 bits = 0;
  size_t digits = 0;
  size_t padding = 0;
  for (const char character : text) {
    if (character == ' ' || character == '\t' || character == '\r' || character == '\n') continue;
    if (character == '=') {
      ++padding;
      continue;
    }
    const size_t value = kDigits.find(character);
    if (value == std::string_view::npos || padding != 0) return false;
    bits = bits << 6 | static_cast<UInt32>(value);
    if (++digits % 4 != 1) bytes.push_back(static_cast<UInt8>(bits >> (2 * (3 - (digits - 1) % 4))));
  }
  return digits % 4 != 1 && padding <= 2 && (digits + padding) % 4 == 0;
}
