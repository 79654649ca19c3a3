#pragma once

#include <string>

#include "platform/runtime/QLObject.h"
#include "utility/SonorixBundle.h"

/// The text for a key, which is the English text, from a string table of the framework, in UTF-8.
inline std::string LocalizedText(const std::string& key, const char* table) {
  return QLUTF8(QLRef::Adopt(ThreadSafeQLCopyLocalizedStringFromTableInBundle(key.c_str(), table, GetSonorixBundle())));
}
