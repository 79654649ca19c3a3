#ifndef SONORIX_MEDIASERVER_H
#define SONORIX_MEDIASERVER_H

/* The media server as one call, for the daemon that hosts it. Which device it plays on stands in SONORIX_DEVICE. */

#include <Sonorix/SonorixBase.h>

SONORIX_BEGIN

/* Serves the applications of this user until the end of the process or MediaServerStop, on threads of its own. Gives
   the default device's name, for a line to the user; the caller releases it. -1 when another process serves already. */
SONORIX_EXPORT OSStatus MediaServerStart(QLStringRef* outDeviceName);
/* Ends all sound and returns when nothing more runs. */
SONORIX_EXPORT void MediaServerStop(void);

/* Takes the sound from an application's session, as a call does, or gives it back, and tells the application. Returns
   at once. */
SONORIX_EXPORT void MediaServerInterruptSession(SInt32 process, bool interrupt);

SONORIX_END

#endif
