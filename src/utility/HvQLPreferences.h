#pragma once

#include "utility/HvQLCollections.h"

/// The domain of the library's own preferences.
inline constexpr const char* kHalvaneDomain = "quorvel.halvane";

/// Preferences, whatever way people wrote them: as a boolean, a number or a text. found may be null; where
/// nothing usable is found the answer is 0.
SInt32 HvQLPreferencesGetAppIntegerValue(const HvQLKey& key, const HvQLKey& domain, bool* found = nullptr);
bool HvQLPreferencesGetAppBooleanValue(const HvQLKey& key, const HvQLKey& domain, bool* found = nullptr);
Float64 HvQLPreferencesGetAppFloatValue(const HvQLKey& key, const HvQLKey& domain, bool* found = nullptr);
