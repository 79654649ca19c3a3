/*
 * Reads a preference and turns the object found into the type asked for. Each getter holds the
 * copied value in a QLRef while it is converted, then has Answer report whether there was a result
 * and fall back to 0 or false. AsNumber tries a boolean, a number and a text in this order;
 * AsBoolean tries AsNumber first and then four words.
 */
#include "utility/HvQLPreferences.h"

#include <charconv>
#include <cstring>
#include <optional>

namespace {

/// The number at the start of a short text, written with a point whatever the locale.
template <class Number>
std::optional<Number> ScanText(QLStringRef string) {
  char text[64];
  if (!QLStringGetCString(string, text, sizeof text, kQLEncoding_ASCII)) return std::nullopt;
  const char* start = text + std::strspn(text, " \t\r\n");
  // std::from_chars accepts neither leading blanks nor a plus sign, so both are skipped by hand.
  if (*start == '+') ++start;
  Number number;
  const auto [end, error] = std::from_chars(start, text + std::strlen(text), number);
  // What follows the number is ignored: "+12 dB" gives 12, and "3.7" read as SInt32 gives 3. A
  // text without digits or a number out of range gives nothing.
  return error == std::errc() ? std::optional(number) : std::nullopt;
}

template <class Number>
std::optional<Number> AsNumber(QLTypeRef value, QLNumberType type) {
  Number number;
  if (const auto boolean = QLAs<QLBooleanRef>(value)) return QLBooleanGetValue(boolean);
  if (QLNumberGetValue(QLAs<QLNumberRef>(value), type, &number)) return number;
  return ScanText<Number>(QLAs<QLStringRef>(value));
}

std::optional<bool> AsBoolean(QLTypeRef value) {
  // Texts that start with a number are settled here, so "2" is true and "0" is false; "yes" goes
  // on to the words.
  if (const auto number = AsNumber<SInt32>(value, kQLNumber_SInt32)) return *number != 0;
  char word[64];
  const QLRef lower = QLRef::Adopt(QLStringCreateLowercaseASCII(QLAs<QLStringRef>(value)));
  if (!QLStringGetCString(lower, word, sizeof word, kQLEncoding_ASCII)) return std::nullopt;
  if (!std::strcmp(word, "yes") || !std::strcmp(word, "true")) return true;
  if (!std::strcmp(word, "no") || !std::strcmp(word, "false")) return false;
  return std::nullopt;
}

template <class Value>
Value Answer(const std::optional<Value>& value, bool* found) {
  // Lets the caller tell a stored 0 from no usable value.
  if (found) *found = value.has_value();
  return value.value_or(Value{});
}

}  // namespace

SInt32 HvQLPreferencesGetAppIntegerValue(const HvQLKey& key, const HvQLKey& domain, bool* found) {
  const QLRef value = QLRef::Adopt(QLPreferencesCopyValue(key, domain));
  return Answer(AsNumber<SInt32>(value, kQLNumber_SInt32), found);
}

bool HvQLPreferencesGetAppBooleanValue(const HvQLKey& key, const HvQLKey& domain, bool* found) {
  return Answer(AsBoolean(QLRef::Adopt(QLPreferencesCopyValue(key, domain))), found);
}

Float64 HvQLPreferencesGetAppFloatValue(const HvQLKey& key, const HvQLKey& domain, bool* found) {
  const QLRef value = QLRef::Adopt(QLPreferencesCopyValue(key, domain));
  return Answer(AsNumber<Float64>(value, kQLNumber_Float64), found);
}
