#ifndef SONORIX_UISOUND_H
#define SONORIX_UISOUND_H

/* Short sounds inside the media server, for the program that hosts it. Applications play theirs with AudioServices.h.
   Calls on one renderer may come from any thread; a null renderer is ignored. */

#include <Sonorix/SonorixBase.h>

typedef struct OpaqueUISoundDevice* UISoundDeviceRef;
typedef struct OpaqueUISoundRenderer* UISoundRendererRef;

SONORIX_BEGIN

/* There is one device for all system sounds: this one only stands for it. */
SONORIX_EXPORT UISoundDeviceRef UISoundNewDevice(void);
SONORIX_EXPORT void UISoundDisposeDevice(UISoundDeviceRef device);

/* Makes a sound ready to play. When it has ended, the renderer sends the message, a whole one with its header, as it
   is. Message, data, descriptions and cookie stay the caller's and must outlive the renderer. The number of packets may
   be 0 where all have the same size. Give linear PCM: everything else is decoded on the audio thread.

   Without message, format and data the renderer is silent: while it plays, the output keeps running.

   Null when the sound cannot be played. */
SONORIX_EXPORT UISoundRendererRef UISoundNewRenderer(UISoundDeviceRef device, const void* endMessage,
                                                     UInt32 endMessageSize, const AudioStreamBasicDescription* format,
                                                     const void* data, UInt32 dataSize, UInt32 numberPackets,
                                                     const AudioStreamPacketDescription* packetDescriptions,
                                                     const void* magicCookie, UInt32 magicCookieSize);
SONORIX_EXPORT void UISoundDisposeRenderer(UISoundRendererRef renderer);

enum { kUISound_Duck = 1 }; /* the others step back a little */

/* From the beginning, also when it is playing. Busy becomes 1 when it was, or when it cannot play. */
SONORIX_EXPORT void UISoundStartPlaying(UISoundRendererRef renderer, UInt8 loop, Float32 volume, UInt32 flags,
                                        UInt8* outBusy);
/* Now, without the end message, or at the end of this pass. */
SONORIX_EXPORT void UISoundStopPlaying(UISoundRendererRef renderer, UInt8 now);
/* Call it after the end message or a stop: the output need not run for this sound any more. */
SONORIX_EXPORT void UISoundPlayFinished(UISoundRendererRef renderer);

SONORIX_END

#endif
