#pragma once

#include "Quillon/QLBundle.h"
#include "utility/HvQLCollections.h"

/// The framework's own bundle, with its string tables and the codec library; null when it is not installed.
/// It is looked for once.
QLBundleRef GetSonorixBundle();

/// The text for a key from one of a bundle's string tables, in the user's language. Keys are English texts: one
/// that the table lacks, or any when there is no bundle, is the answer itself. The caller releases it.
QLStringRef ThreadSafeQLCopyLocalizedStringFromTableInBundle(const HvQLKey& key, const HvQLKey& table,
                                                             QLBundleRef bundle);

/// The generation of interfaces that the application was built against, in the high half: 0x20000 to 0x50000,
/// or 0 when it cannot be told.
UInt32 HvLinkTimeSDKVersion();

/// Always the same answers here: no application relies on the ways of old hosts, and no vector unit needs routines
/// of its own.
struct HvAppWorkArounds {
  static constexpr bool NeedsOldHostWorkAround() { return false; }
};
constexpr SInt32 HvVectorUnit_Examine() { return 0; }

struct HvSharedLibrary {
  /// Null when there is no such library or no such routine in it. The library stays loaded.
  static void* LoadLibraryAndGetRoutineAddress(const char* routine, const char* path);
};
