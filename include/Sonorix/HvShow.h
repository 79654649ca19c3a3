#ifndef SONORIX_HV_SHOW_H
#define SONORIX_HV_SHOW_H

/* Text about an object, for debugging. Takes every reference and handle that this library gives out, except
   objects of the runtime (QLCopyDescription tells of those); a reference whose object has gone prints nothing. */

#include <stdio.h>

#include <Sonorix/SonorixBase.h>

SONORIX_BEGIN

/* To standard error. */
SONORIX_EXPORT void HvShow(const void* object);

SONORIX_EXPORT void HvShowFile(const void* object, FILE* file);

/* The text as a string that the caller frees with free(), or null when there is no memory. Its length goes
   to outLength, which may be null. */
SONORIX_EXPORT char* HvCopyObjectDescription(const void* object, UInt32* outLength);

SONORIX_END

#endif
