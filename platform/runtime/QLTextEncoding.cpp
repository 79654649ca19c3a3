/*
 * Converts between encoded bytes and UTF-16 text. Decoding takes the whole input and gives no text
 * at all if a part is invalid, whereas encoding handles one character per call and tells the
 * caller how many units to advance. The single-byte encodings share DecodeByte, which EncodeByte
 * also uses to check its result.
 */
#include "platform/runtime/QLTextEncoding.h"

#include "platform/ByteOrder.h"

namespace {

/// Code page 1252 from 0x80 to 0x9F; 0 where it defines nothing.
constexpr char16_t kCodePage1252[32] = {0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                        0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0,      0x017D, 0,
                                        0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                        0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178};

constexpr char16_t kByteOrderMark = 0xFEFF;

bool IsHighSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
bool IsLowSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

void AppendCharacter(std::u16string& text, char32_t character) {
  if (character >= 0x10000) {
    // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 that surrogates leave out. U+1F600
    // gives 0xD83D and 0xDE00.
    text += static_cast<char16_t>(0xD7C0 + (character >> 10));
    text += static_cast<char16_t>(0xDC00 | (character & 0x3FF));
  } else {
    text += static_cast<char16_t>(character);
  }
}

std::optional<std::u16string> DecodeUTF8(std::span<const UInt8> bytes) {
  std::u16string text;
  // Enough for every input: sequences of one to three bytes give one unit, and four bytes give
  // two.
  text.reserve(bytes.size());
  for (size_t i = 0; i < bytes.size();) {
    const UInt8 first = bytes[i++];
    if (first < 0x80) {
      text += first;
      continue;
    }
    const int more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    // Refuses stray continuation bytes, 0xC0 and 0xC1, which could start only overlong forms, lead
    // bytes beyond U+10FFFF, and a sequence cut off by the end.
    if (first < 0xC2 || first > 0xF4 || bytes.size() - i < static_cast<size_t>(more)) return std::nullopt;
    // The mask keeps the payload of the lead byte: 0x1F, 0x0F or 0x07 for one, two or three
    // further bytes.
    char32_t character = first & (0x3F >> more);
    for (int n = 0; n < more; ++n, ++i) {
      if ((bytes[i] & 0xC0) != 0x80) return std::nullopt;
      character = character << 6 | (bytes[i] & 0x3F);
    }
    constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
    const bool surrogate = character >= 0xD800 && character < 0xE000;
    // Refuses overlong forms, such as E0 80 AF for U+002F, which is below 0x800. Surrogates and
    // values above U+10FFFF, such as F4 90 80 80, fail too.
    if (character < kSmallest[more] || character > 0x10FFFF || surrogate) return std::nullopt;
    AppendCharacter(text, character);
  }
  return text;
}

std::optional<std::u16string> DecodeUTF16(std::span<const UInt8> bytes, bool bigEndian) {
  // Pairing of surrogates is not checked; an odd number of bytes is the one thing refused.
  if (bytes.size() % 2 != 0) return std::nullopt;
  std::u16string text(bytes.size() / 2, 0);
  for (size_t i = 0; i < text.size(); ++i) {
    text[i] = bigEndian ? LoadBig<UInt16>(&bytes[2 * i]) : LoadLittle<UInt16>(&bytes[2 * i]);
  }
  return text;
}

std::optional<std::u16string> DecodeMarkedUTF16(std::span<const UInt8> bytes) {
  // Too short to hold a mark: no bytes give an empty text, one byte gives none.
  if (bytes.size() < 2) return DecodeUTF16(bytes, true);
  const auto mark = LoadBig<UInt16>(bytes.data());
  if (mark == kByteOrderMark) return DecodeUTF16(bytes.subspan(2), true);
  if (mark == ByteSwap<UInt16>(kByteOrderMark)) return DecodeUTF16(bytes.subspan(2), false);
  // Without a mark the bytes count as big-endian.
  return DecodeUTF16(bytes, true);
}

/// Each byte is a character: -1 where the encoding defines none.
SInt32 DecodeByte(UInt8 byte, QLStringEncoding encoding) {
  if (byte < 0x80) return byte;
  switch (encoding) {
    case kQLEncoding_Roman8:
    case kQLEncoding_Latin1:
      return byte;
    case kQLEncoding_CodePage1252:
      if (byte >= 0xA0) return byte;
      return kCodePage1252[byte - 0x80] != 0 ? kCodePage1252[byte - 0x80] : -1;
    default:
      return -1;
  }
}

/// The byte of a character, or -1.
SInt32 EncodeByte(char32_t character, QLStringEncoding encoding) {
  if (character < 0x80) return static_cast<SInt32>(character);
  // Characters above 0xFF are looked up in the table, so U+20AC gives 0x80. The zeros for
  // undefined bytes cannot match here.
  if (encoding == kQLEncoding_CodePage1252 && character > 0xFF) {
    for (int i = 0; i < 32; ++i) {
      if (kCodePage1252[i] == character) return 0x80 + i;
    }
  }
  // The byte is right only if it decodes to the same character. In code page 1252, U+00E9 passes,
  // but U+0085 does not, since byte 0x85 stands for U+2026.
  return character <= 0xFF && DecodeByte(character, encoding) == static_cast<SInt32>(character)
             ? static_cast<SInt32>(character)
             : -1;
}

// Needs room for up to four bytes and returns how many it wrote: U+20AC becomes E2 82 AC.
// Surrogates must be kept out by the caller.
UInt8 EncodeUTF8(char32_t character, UInt8* bytes) {
  if (character < 0x80) {
    bytes[0] = character;
    return 1;
  }
  const int more = character >= 0x10000 ? 3 : character >= 0x800 ? 2 : 1;
  constexpr UInt8 kFirst[] = {0, 0xC0, 0xE0, 0xF0};
  bytes[0] = kFirst[more] | character >> (6 * more);
  for (int i = 1; i <= more; ++i) bytes[i] = 0x80 | (character >> (6 * (more - i)) & 0x3F);
  return more + 1;
}

}  // namespace

std::optional<std::u16string> QLDecodeText(std::span<const UInt8> bytes, QLStringEncoding encoding) {
  switch (encoding) {
    case kQLEncoding_UTF8:
      return DecodeUTF8(bytes);
    case kQLEncoding_UTF16:
      return DecodeUTF16(bytes, std::endian::native == std::endian::big);
    case kQLEncoding_UTF16BigEndian:
      return DecodeUTF16(bytes, true);
    case kQLEncoding_UTF16External:
      return DecodeMarkedUTF16(bytes);
    default:
      break;
  }
  std::u16string text(bytes.size(), 0);
  for (size_t i = 0; i < bytes.size(); ++i) {
    const SInt32 character = DecodeByte(bytes[i], encoding);
    if (character < 0) return std::nullopt;
    text[i] = static_cast<char16_t>(character);
  }
  return text;
}

// The position must lie within the text. Size 0 means that the encoding lacks the character; units
// is still 1 or 2, so the caller can step over it.
QLEncodedCharacter QLEncodeCharacter(std::u16string_view text, size_t position, QLStringEncoding encoding) {
  QLEncodedCharacter result = {{}, 0, 1};
  char32_t character = text[position];
  const bool pair = IsHighSurrogate(text[position]) && position + 1 < text.size() && IsLowSurrogate(text[position + 1]);
  if (pair) {
    // Undoes AppendCharacter: 0xD83D and 0xDE00 give U+1F600.
    character = ((text[position] - 0xD7C0u) << 10) | (text[position + 1] & 0x3FF);
    result.units = 2;
  }

  switch (encoding) {
    case kQLEncoding_UTF8:
      // An unpaired surrogate keeps size 0. The test for a pair must come first, because the mask
      // drops the higher bits and would take U+1D800 for a surrogate.
      if (pair || (character & 0xF800) != 0xD800) result.size = EncodeUTF8(character, result.bytes);
      break;
    case kQLEncoding_UTF16:
    case kQLEncoding_UTF16BigEndian:
    case kQLEncoding_UTF16External:
      // Units are copied as they are, unpaired surrogates included, and no byte order mark is
      // added.
      for (int i = 0; i < result.units; ++i) {
        const char16_t unit = text[position + i];
        if (encoding == kQLEncoding_UTF16) {
          std::memcpy(result.bytes + 2 * i, &unit, 2);
        } else {
          StoreBig<UInt16>(result.bytes + 2 * i, unit);
        }
      }
      result.size = 2 * result.units;
      break;
    default:
      if (const SInt32 byte = EncodeByte(character, encoding); byte >= 0) {
        result.bytes[0] = static_cast<UInt8>(byte);
        result.size = 1;
      }
  }
  return result;
}
