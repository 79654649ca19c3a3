#ifndef SONORIX_AQOFFLINEMIXER_H
#define SONORIX_AQOFFLINEMIXER_H

/* Mixes output queues into the application's memory, as fast as it asks, with no device. Start the queues as usual: at
   once, or at a sample time of the mixer.

   At another sample rate or speed the end of a buffer is mixed with the beginning of the next one: give such a queue
   two buffers or more, of a tenth of a second at least, or there is a click between them. */

#include <Sonorix/AudioQueue.h>

typedef struct OpaqueAQOfflineMixer* AQOfflineMixerRef;

SONORIX_BEGIN

/* The layout may be null, with a size of 0. */
SONORIX_EXPORT OSStatus AQOfflineMixerNew(const AudioStreamBasicDescription* format, const AudioChannelLayout* layout,
                                          UInt32 layoutSize, AQOfflineMixerRef* outMixer);
SONORIX_EXPORT OSStatus AQOfflineMixerDispose(AQOfflineMixerRef mixer);

SONORIX_EXPORT OSStatus AQOfflineMixerConnectAudioQueue(AQOfflineMixerRef mixer, AudioQueueRef queue);
/* The queue plays on a device again. */
SONORIX_EXPORT OSStatus AQOfflineMixerDisconnectAudioQueue(AQOfflineMixerRef mixer, AudioQueueRef queue);

/* Calls the output callbacks of buffers that have ended before it returns. In: the room in the buffers. Out: what was
   written there. Only the first two pointers are needed. The end is reached when every connected queue was started and
   has played out: stop a queue, not immediately, after its last buffer. Until then no packets mean that one waits for
   its next buffer. */
SONORIX_EXPORT OSStatus AQOfflineMixerRender(AQOfflineMixerRef mixer, UInt32 packets, UInt32* outPackets,
                                             AudioBufferList* buffers,
                                             AudioStreamPacketDescription* outPacketDescriptions, UInt8* outIsAtEnd);
/* Stops the queues. The next render begins at that sample time, also after the end. */
SONORIX_EXPORT OSStatus AQOfflineMixerReset(AQOfflineMixerRef mixer, SInt64 sampleTime);

SONORIX_EXPORT OSStatus AQOfflineMixerGetPropertySize(AQOfflineMixerRef mixer, UInt32 propertyID, UInt32* outSize);
SONORIX_EXPORT OSStatus AQOfflineMixerGetProperty(AQOfflineMixerRef mixer, UInt32 propertyID, void* outValue,
                                                  UInt32* ioSize);
SONORIX_EXPORT OSStatus AQOfflineMixerSetProperty(AQOfflineMixerRef mixer, UInt32 propertyID, const void* value,
                                                  UInt32 size);

SONORIX_END

#endif
