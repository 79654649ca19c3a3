#ifndef SONORIX_MIXERENGINE_H
#define SONORIX_MIXERENGINE_H

/* What the program that hosts the media server tells the mixer engine. */

#include <Sonorix/SonorixBase.h>

struct AudioObjectPropertyAddress;

SONORIX_BEGIN

/* After a change of route was announced, no device is started until this is called. */
SONORIX_EXPORT void AQMERestartIOFollowingRouteChange(void);
/* Stops the devices that run on for a while although nobody plays. */
SONORIX_EXPORT void AQMEStopFreewheeling(void);
/* Changes a property of an audio device, a stream or a port at a moment that suits who plays. */
SONORIX_EXPORT OSStatus AQMESetAudioObjectPropertyData(UInt32 object, const struct AudioObjectPropertyAddress* address,
                                                       UInt32 qualifierSize, const void* qualifier, UInt32 size,
                                                       const void* data);

SONORIX_END

#endif
