#ifndef QUILLON_BUNDLE_H
#define QUILLON_BUNDLE_H

#include <Quillon/QLURL.h>

SONORIX_BEGIN

/* Bundles are folders with what belongs to a library: string tables, resources, plug-ins. */

/* Not the caller's to release. Null when there is no such bundle. */
SONORIX_EXPORT QLBundleRef QLBundleGetBundleWithIdentifier(QLStringRef identifier);
/* Programs are no bundles here: always null. */
SONORIX_EXPORT QLBundleRef QLBundleGetMainBundle(void);
SONORIX_EXPORT QLURLRef QLBundleCopyURL(QLBundleRef bundle);

/* The table's entry for the key in the user's language, else the value, else the key. */
SONORIX_EXPORT QLStringRef QLBundleCopyLocalizedString(QLBundleRef bundle, QLStringRef key, QLStringRef value,
                                                       QLStringRef table);
/* The type is a file name extension. Type and subdirectory may be null. Null when there is no such file. */
SONORIX_EXPORT QLURLRef QLBundleCopyResourceURL(QLBundleRef bundle, QLStringRef name, QLStringRef type,
                                                QLStringRef subdirectory);

/* The version of a library that the program was built against, the major part in the high half; -1 when it
   was built without. */
SONORIX_EXPORT SInt32 QLVersionOfLinkTimeLibrary(const char* name);

SONORIX_END

#endif
