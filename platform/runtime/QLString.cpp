/*
 * Makes, changes and reads string objects, whose text is held as UTF-16. Lengths and positions
 * therefore count units, and a character beyond U+FFFF takes two. Bytes enter through QLDecodeText
 * and leave through QLEncodeCharacter, which QLStringGetBytes calls in a loop for the other
 * functions that give out bytes. Formatting splits the format into plain text and Conversion
 * objects, which draw their arguments in turn from one shared list.
 */
#include "Quillon/QLString.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLTextEncoding.h"

namespace {

// Leaves everything but A to Z alone, so the result depends on no locale and keeps its length.
char16_t LowerASCII(char16_t unit) { return unit >= 'A' && unit <= 'Z' ? unit + 32 : unit; }

std::u16string DecodeOrThrow(std::string_view utf8) {
  auto text = QLDecodeText({reinterpret_cast<const UInt8*>(utf8.data()), utf8.size()}, kQLEncoding_UTF8);
  if (!text) throw std::invalid_argument("not UTF-8");
  return *std::move(text);
}

/// One conversion of a format: its text, and what decides the type of its argument.
class Conversion {
 public:
  /// Starts behind the percent sign and moves to the end of the conversion.
  explicit Conversion(const char*& next) {
    // For "%-*.3ld" the flag is skipped, the star sets mWidth, ".3" leaves mPrecision false, "l"
    // goes to mLength and 'd' to mKind. mText keeps the whole conversion for snprintf.
    const char* start = next;
    next += std::strspn(next, "-+ #0'");
    mWidth = Number(next);
    if (*next == '.') mPrecision = Number(++next);
    while (*next && std::strchr("hlqjztL", *next)) mLength += *next++;
    // When the format ends too early, mKind stays 0 and next stays on the terminator; Expand then
    // throws.
    if (*next) mKind = *next++;
    mText = "%" + std::string(start, next);
  }

  template <class Arguments>
  std::u16string Expand(Arguments& arguments) const {
    // Arguments must be drawn in the order the caller passed them: width, precision, value. A
    // precision without a starred width moves into the first slot, since Print uses the slots from
    // the front.
    int stars[2] = {};
    if (mWidth) stars[0] = va_arg(arguments.list, int);
    if (mPrecision) stars[mWidth ? 1 : 0] = va_arg(arguments.list, int);
    const int count = mWidth + mPrecision;

    switch (mKind) {
      case '%':
        return u"%";
      // The description is already UTF-16 and bypasses Print, so width and precision have no
      // effect on it.
      case '@': {
        const auto* object = static_cast<const QLObject*>(va_arg(arguments.list, const void*));
        return object ? object->Describe() : u"(null)";
      }
      case 'd':
      case 'i':
      case 'o':
      case 'u':
      case 'x':
      case 'X':
      case 'c':
        // Variadic arguments narrower than int arrive as int, which covers "h" and "hh". Other
        // lengths are read as long, which is as wide as long long and size_t on LP64 systems.
        if (mLength.empty() || mLength[0] == 'h') return Print(stars, count, va_arg(arguments.list, int));
        return Print(stars, count, va_arg(arguments.list, long));
      case 'a':
      case 'A':
      case 'e':
      case 'E':
      case 'f':
      case 'F':
      case 'g':
      case 'G':
        if (mLength == "L") return Print(stars, count, va_arg(arguments.list, long double));
        return Print(stars, count, va_arg(arguments.list, double));
      case 's': {
        const char* text = va_arg(arguments.list, const char*);
        return Print(stars, count, text ? text : "(null)");
      }
      case 'p':
        return Print(stars, count, va_arg(arguments.list, void*));
      default:
        // Reached for %n too, which would write through its argument, and for a format that ends
        // inside a conversion.
        throw std::invalid_argument("unknown conversion");
    }
  }

 private:
  /// True when an argument gives the number.
  static bool Number(const char*& next) {
    // Digits are merely stepped over; they stay in mText, where snprintf reads them.
    if (*next == '*') return ++next, true;
    while (*next >= '0' && *next <= '9') ++next;
    return false;
  }

  // Formats twice, first without a buffer to learn the size, then into a string of that size.
  // Value must be the type that mText announces, which the switch in Expand sees to.
  template <class Value>
  std::u16string Print(const int (&stars)[2], int count, Value value) const {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    const auto print = [&](char* buffer, size_t size) {
      // snprintf takes starred numbers as separate arguments, so each count needs its own call.
      switch (count) {
        case 0:
          return std::snprintf(buffer, size, mText.c_str(), value);
        case 1:
          return std::snprintf(buffer, size, mText.c_str(), stars[0], value);
        default:
          return std::snprintf(buffer, size, mText.c_str(), stars[0], stars[1], value);
      }
    };
#pragma GCC diagnostic pop
    const int size = print(nullptr, 0);
    if (size < 0) throw std::invalid_argument("conversion failed");
    // One more byte for the terminator that snprintf writes; it is removed again below.
    std::string text(size + 1, 0);
    print(text.data(), text.size());
    text.pop_back();
    // Precision counts bytes in %s, so "%.1s" can cut a two-byte character in half; the decoding
    // then throws.
    return DecodeOrThrow(text);
  }

  std::string mText;
  std::string mLength;
  bool mWidth = false;
  bool mPrecision = false;
  char mKind = 0;
};

}  // namespace

// Each byte becomes one unit without decoding, so the input must be ASCII.
std::u16string QLWiden(std::string_view ascii) { return {ascii.begin(), ascii.end()}; }

QLStringRef QLNewString(std::u16string text) { return QLNew<QLStringObject>(std::move(text)); }

std::string QLUTF8(QLStringRef string) {
  std::string result;
  size_t size = 0;
  // Without a buffer this call just measures. Both calls need the same loss byte, or the sizes
  // would differ.
  QLStringGetBytes(string, kQLEncoding_UTF8, '?', nullptr, 0, &size);
  result.resize(size);
  QLStringGetBytes(string, kQLEncoding_UTF8, '?', result.data(), size, &size);
  return result;
}

QLStringRef QLStringCreateWithUTF8(const char* text) {
  return text ? QLStringCreateWithBytes(text, std::strlen(text), kQLEncoding_UTF8) : nullptr;
}

QLStringRef QLStringCreateWithBytes(const void* bytes, size_t length, QLStringEncoding encoding) {
  // Null with length 0 is allowed and stands for no bytes.
  if (!bytes && length != 0) return nullptr;
  return QLCall([&]() -> QLStringRef {
    auto text = QLDecodeText({static_cast<const UInt8*>(bytes), length}, encoding);
    return text ? QLNewString(*std::move(text)) : nullptr;
  });
}

QLStringRef QLStringCreateWithCharacters(const UInt16* characters, size_t count) {
  if (!characters && count != 0) return nullptr;
  // Units are taken unchecked. An unpaired surrogate stays in the string and shows up when it is
  // encoded.
  return QLCall([&] { return QLNewString(std::u16string(characters, characters + count)); });
}

QLStringRef QLStringCreateWithFormat(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  QLStringRef string = QLStringCreateWithFormatArguments(format, arguments);
  va_end(arguments);
  return string;
}

QLStringRef QLStringCreateWithFormatArguments(const char* format, va_list list) {
  if (!format) return nullptr;
  struct Arguments {
    va_list list;
  } arguments;
  // Conversions draw from a copy, so the caller's list is not advanced. It is passed on by
  // reference, so each conversion continues where the one before stopped.
  va_copy(arguments.list, list);
  QLStringRef string = QLCall([&] {
    std::u16string text;
    for (const char* next = format; *next;) {
      // Cutting at a percent sign cannot split a character, because UTF-8 uses no ASCII byte
      // inside a longer sequence.
      const size_t plain = std::strcspn(next, "%");
      text += DecodeOrThrow({next, plain});
      next += plain;
      // The constructor moves next behind the conversion: in "a%db" it goes from 'd' to 'b'.
      if (*next == '%') text += Conversion(++next).Expand(arguments);
    }
    return QLNewString(std::move(text));
  });
  va_end(arguments.list);
  return string;
}

QLStringRef QLStringCreateSubstring(QLStringRef string, size_t start, size_t count) {
  const auto* object = QLCast<QLStringObject>(string);
  // A start equal to the length gives an empty string; beyond it substr would throw. A count that
  // is too large is cut to what remains.
  if (!object || start > object->text.size()) return nullptr;
  return QLCall([&] { return QLNewString(object->text.substr(start, count)); });
}

QLStringRef QLStringCreateLowercaseASCII(QLStringRef string) {
  const auto* object = QLCast<QLStringObject>(string);
  if (!object) return nullptr;
  return QLCall([&] {
    std::u16string text = object->text;
    std::transform(text.begin(), text.end(), text.begin(), LowerASCII);
    return QLNewString(std::move(text));
  });
}

QLStringRef QLStringCreateWithoutPercentEscapes(QLStringRef string) {
  const auto* object = QLCast<QLStringObject>(string);
  if (!object) return nullptr;
  return QLCall([&] {
    const std::u16string& text = object->text;
    std::u16string result;
    for (size_t i = 0; i < text.size();) {
      std::string escaped;
      // Adjacent escapes are gathered before decoding because one character may need several:
      // "%C3%A9" becomes two bytes and then one character. Bytes that are not UTF-8 throw.
      for (int byte; (byte = QLEscapedByte(text, i)) >= 0; i += 3) escaped += static_cast<char>(byte);
      result += DecodeOrThrow(escaped);
      // Copies one unit where no escape begins, which also keeps the loop moving.
      if (escaped.empty()) result += text[i++];
    }
    return QLNewString(std::move(result));
  });
}

QLStringRef QLStringCreateWithDecimal(Float64 number) {
  return QLCall([&]() -> QLStringRef {
    if (!std::isfinite(number)) return nullptr;
    // The largest Float64 needs 309 digits, plus sign, point and three decimals.
    char text[400];
    const auto [end, error] = std::to_chars(text, text + sizeof text, number, std::chars_format::fixed, 3);
    if (error != std::errc()) return nullptr;
    std::string_view digits(text, end - text);
    // The point stops the search, so zeros before it stay. "2.500" becomes "2.5", and "3.000"
    // becomes "3." and then "3".
    digits.remove_suffix(digits.size() - 1 - digits.find_last_not_of('0'));
    if (digits.back() == '.') digits.remove_suffix(1);
    // Small negative numbers round to "-0.000", which would otherwise end up as "-0".
    return QLNewString(QLWiden(digits == "-0" ? "0" : digits));
  });
}

QLStringRef QLStringCreateMutable(QLStringRef string) {
  const auto* object = QLCast<QLStringObject>(string);
  // Null gives a new empty string, whereas an object of another type gives null.
  if (string && !object) return nullptr;
  return QLCall([&] { return QLNew<QLStringObject>(object ? object->text : std::u16string(), true); });
}

bool QLStringAppend(QLStringRef string, QLStringRef more) {
  return QLStringInsert(string, QLStringGetLength(string), more);
}

bool QLStringInsert(QLStringRef string, size_t position, QLStringRef more) {
  auto* object = QLCastMutable<QLStringObject>(string);
  const auto* added = QLCast<QLStringObject>(more);
  if (!object || !added || position > object->text.size()) return false;
  return QLCall([&] {
    // The copy keeps the source apart from the text being changed when both are the same object.
    object->text.insert(position, std::u16string(added->text));
    return true;
  });
}

size_t QLStringGetLength(QLStringRef string) {
  const auto* object = QLCast<QLStringObject>(string);
  return object ? object->text.size() : 0;
}

size_t QLStringGetCharacters(QLStringRef string, size_t start, size_t count, UInt16* characters) {
  const auto* object = QLCast<QLStringObject>(string);
  // A start at or behind the end must leave here, or the subtraction below would wrap around.
  if (!object || !characters || start >= object->text.size()) return 0;
  count = std::min(count, object->text.size() - start);
  std::copy_n(object->text.data() + start, count, characters);
  return count;
}

// Returns how many units were consumed, while outBytes receives the bytes written or, without a
// buffer, needed. A character that does not fit is left out whole.
size_t QLStringGetBytes(QLStringRef string, QLStringEncoding encoding, UInt8 lossByte, void* buffer, size_t size,
                        size_t* outBytes) {
  size_t written = 0;
  size_t position = 0;
  const auto* object = QLCast<QLStringObject>(string);
  while (object && position < object->text.size()) {
    QLEncodedCharacter character = QLEncodeCharacter(object->text, position, encoding);
    if (character.size == 0) {
      // With no loss byte the conversion stops at the first character that the encoding lacks, and
      // the returned position tells where.
      if (lossByte == 0) break;
      character.bytes[0] = lossByte;
      character.size = 1;
    }
    if (buffer) {
      // written never exceeds size while there is a buffer, so the subtraction cannot wrap.
      if (character.size > size - written) break;
      std::memcpy(static_cast<UInt8*>(buffer) + written, character.bytes, character.size);
    }
    written += character.size;
    position += character.units;
  }
  if (outBytes) *outBytes = written;
  return position;
}

bool QLStringGetCString(QLStringRef string, char* buffer, size_t size, QLStringEncoding encoding) {
  if (!buffer || size == 0) return false;
  size_t written;
  // One byte is held back for the terminator, so even a shortened result is terminated.
  const size_t converted = QLStringGetBytes(string, encoding, 0, buffer, size - 1, &written);
  buffer[written] = 0;
  // For an object that is no string both counts are 0, so comparing them alone would report
  // success.
  return QLCast<QLStringObject>(string) && converted == QLStringGetLength(string);
}

Float64 QLStringGetDoubleValue(QLStringRef string) {
  return QLCall([&] {
    std::string text = QLUTF8(string);
    const char* start = text.c_str() + std::strspn(text.c_str(), " \t\r\n");
    if (*start == '+') ++start;
    Float64 number = 0;
    // Reads as far as the number goes, so "12px" gives 12. Without a number, or with one out of
    // range, the 0 from above remains.
    std::from_chars(start, text.c_str() + text.size(), number);
    return std::isfinite(number) ? number : 0;  // words such as "info" begin like one
  });
}

bool QLStringHasSuffix(QLStringRef string, QLStringRef suffix) {
  const auto* object = QLCast<QLStringObject>(string);
  const auto* end = QLCast<QLStringObject>(suffix);
  return object && end && object->text.ends_with(end->text);
}

SInt64 QLStringFindIgnoringCase(QLStringRef string, QLStringRef text) {
  const auto* object = QLCast<QLStringObject>(string);
  const auto* wanted = QLCast<QLStringObject>(text);
  if (!object || !wanted) return -1;
  const auto found = std::search(object->text.begin(), object->text.end(), wanted->text.begin(), wanted->text.end(),
                                 [](char16_t left, char16_t right) { return LowerASCII(left) == LowerASCII(right); });
  // An empty search text is found at 0. In an empty string that position is also the end, hence
  // the second test.
  return found == object->text.end() && !wanted->text.empty() ? -1 : found - object->text.begin();
}
