#ifndef SONORIX_MIXERENGINE_H
#define SONORIX_MIXERENGINE_H

/* What the program that hosts the media server tells the mixer engine. */

#include <Sonorix/SonorixBase.h>

SONORIX_BEGIN

/* Names a property of a device, a stream or a port. */
typedef struct AudioObjectPropertyAddress {
  UInt32 selector;
  UInt32 scope;
  UInt32 element; /* 0 is the whole object */
} AudioObjectPropertyAddress;

/* Devices, as AQMESetAudioObjectPropertyData takes them. */
#define kMixerEngineDevice_DefaultOutput ((UInt32)0xFFFFFFFF) /* also records */
#define kMixerEngineDevice_SystemOutput ((UInt32)0xFFFFFFFD)  /* for system sounds, where they have a device */

/* Properties of devices, in kMixerEngineScope_Global and of element 0. */
enum {
  kMixerEngineProperty_SampleRate = 0x6E737274,   /* 'nsrt': Float64, Hz */
  kMixerEngineProperty_BufferFrames = 0x6673697A, /* 'fsiz': UInt32, the frames of a cycle */

  kMixerEngineScope_Global = 0x676C6F62 /* 'glob' */
};

/* After a change of route was announced, no device is started until this is called. */
SONORIX_EXPORT void AQMERestartIOFollowingRouteChange(void);
/* Stops the devices that run on for a while although nobody plays. */
SONORIX_EXPORT void AQMEStopFreewheeling(void);
/* Changes a property of an audio device, a stream or a port at a moment that suits who plays. Gives '?val' for a value
   that the device cannot have, and '?obj' when there is no such object. The default device at 48,000 Hz:
     AudioObjectPropertyAddress rate = {kMixerEngineProperty_SampleRate, kMixerEngineScope_Global, 0};
     Float64 wanted = 48000;
     AQMESetAudioObjectPropertyData(kMixerEngineDevice_DefaultOutput, &rate, 0, NULL, sizeof wanted, &wanted); */
SONORIX_EXPORT OSStatus AQMESetAudioObjectPropertyData(UInt32 object, const AudioObjectPropertyAddress* address,
                                                       UInt32 qualifierSize, const void* qualifier, UInt32 size,
                                                       const void* data);

SONORIX_END

#endif
