#ifndef QUILLON_PREFERENCES_H
#define QUILLON_PREFERENCES_H

#include <Quillon/QLBase.h>

SONORIX_BEGIN

/* Settings of the user, by key in a domain such as "quorvel.halvane". Null is the domain of any application. */

SONORIX_EXPORT QLPropertyListRef QLPreferencesCopyValue(QLStringRef key, QLStringRef domain);
/* Saves at once. A null value removes the key. False when the saved settings cannot be read: they stay as they are. */
SONORIX_EXPORT bool QLPreferencesSetValue(QLStringRef key, QLPropertyListRef value, QLStringRef domain);
/* Lets the next reading see what other processes have changed. */
SONORIX_EXPORT bool QLPreferencesSynchronize(QLStringRef domain);

SONORIX_END

#endif
