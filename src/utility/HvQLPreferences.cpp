#include "utility/HvQLPreferences.h"

#include <cstdio>
#include <cstring>
#include <optional>

namespace {

/// Scans a short text in the C locale's way, as the number formats of the C library do.
template <class Number>
std::optional<Number> ScanText(QLTypeRef string, const char* format) {
  char text[64];
  Number number;
  if (!QLStringGetCString(string, text, sizeof text, kQLEncoding_ASCII)) return std::nullopt;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  return std::sscanf(text, format, &number) == 1 ? std::optional(number) : std::nullopt;
#pragma GCC diagnostic pop
}

template <class Number>
std::optional<Number> AsNumber(QLTypeRef value, QLNumberType type, const char* format) {
  Number number;
  if (QLGetTypeID(value) == kQLType_Boolean) return QLBooleanGetValue(value);
  if (QLNumberGetValue(value, type, &number)) return number;
  return ScanText<Number>(value, format);
}

std::optional<bool> AsBoolean(QLTypeRef value) {
  if (const auto number = AsNumber<SInt32>(value, kQLNumber_SInt32, "%d")) return *number != 0;
  char word[64];
  const QLRef lower = QLRef::Adopt(QLStringCreateLowercaseASCII(value));
  if (!QLStringGetCString(lower, word, sizeof word, kQLEncoding_ASCII)) return std::nullopt;
  if (!std::strcmp(word, "yes") || !std::strcmp(word, "true")) return true;
  if (!std::strcmp(word, "no") || !std::strcmp(word, "false")) return false;
  return std::nullopt;
}

template <class Value>
Value Answer(const std::optional<Value>& value, bool* found) {
  if (found) *found = value.has_value();
  return value.value_or(Value{});
}

}  // namespace

SInt32 HvQLPreferencesGetAppIntegerValue(const HvQLKey& key, const HvQLKey& domain, bool* found) {
  const QLRef value = QLRef::Adopt(QLPreferencesCopyValue(key, domain));
  return Answer(AsNumber<SInt32>(value, kQLNumber_SInt32, "%d"), found);
}

bool HvQLPreferencesGetAppBooleanValue(const HvQLKey& key, const HvQLKey& domain, bool* found) {
  return Answer(AsBoolean(QLRef::Adopt(QLPreferencesCopyValue(key, domain))), found);
}

Float64 HvQLPreferencesGetAppFloatValue(const HvQLKey& key, const HvQLKey& domain, bool* found) {
  const QLRef value = QLRef::Adopt(QLPreferencesCopyValue(key, domain));
  return Answer(AsNumber<Float64>(value, kQLNumber_Float64, "%lf"), found);
}
