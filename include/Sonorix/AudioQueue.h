#ifndef SONORIX_AUDIOQUEUE_H
#define SONORIX_AUDIOQUEUE_H

/* Audio queues: the application hands over buffers of any format that can be decoded and gets them back to fill them
   again, or hands over empty ones and gets them back recorded. The media server does the work. Any thread may call.

   Callbacks come on the run loop that the queue was made with, while it runs in the given mode, or else on a thread of
   the library's own: one for all queues, so that a callback that waits holds up the others. They may call all functions
   of their queue. Disposal callbacks come on the run loop of the thread that asked for them.

   When the media server ends, so do its queues: their listeners of kQueueProperty_IsRunning are called, and from then
   on all functions give kQueueError_Gone. */

#include <Sonorix/SonorixBase.h>

typedef struct OpaqueAudioQueue* AudioQueueRef;
typedef UInt32 AudioQueueTimelineID;

/* A buffer that the application shares with the media server. The queue owns it. */
typedef struct AudioQueueBuffer {
  UInt32 capacity; /* bytes */
  void* data;
  UInt32 byteSize; /* set by the application for playback, by the queue for recording */
  void* userData;  /* the application's own */
  UInt32 packetDescriptionCapacity;
  AudioStreamPacketDescription* packetDescriptions;
  UInt32 packetDescriptionCount;
} AudioQueueBuffer;
typedef AudioQueueBuffer* AudioQueueBufferRef;

typedef struct AudioQueueParameterEvent {
  UInt32 parameterID;
  Float32 value;
} AudioQueueParameterEvent;

/* The levels of one channel: linear with full scale at 1, or in dB below it. */
typedef struct AudioQueueLevelMeterState {
  Float32 average;
  Float32 peak;
} AudioQueueLevelMeterState;

enum {
  kQueueFlag_PassThrough = 0x01, /* AC-3 goes to a digital output as it is */
  kQueueFlag_SystemOutput = 0x20 /* plays where system sounds do */
};

/* Where a value can be set, the right-most word says when: always, or while the queue is stopped. A queue of a
   compressed format also has the properties of its converter, as kConverterProperty_BitRate. */
enum {
  kQueueProperty_IsRunning = 0x6171726E,            /* 'aqrn', UInt32: from its start to the end of the last sound */
  kQueueProperty_Format = 0x61716674,               /* 'aqft', AudioStreamBasicDescription */
  kQueueProperty_DeviceSampleRate = 0x61717372,     /* 'aqsr', Float64 */
  kQueueProperty_DeviceChannels = 0x61716463,       /* 'aqdc', UInt32 */
  kQueueProperty_DeviceBufferFrames = 0x64766266,   /* 'dvbf', UInt32 */
  kQueueProperty_MagicCookie = 0x61716D63,          /* 'aqmc', bytes: always */
  kQueueProperty_CodecPropertyData = 0x61637064,    /* 'acpd', a codec's UInt32 property and its value: always */
  kQueueProperty_CurrentDevice = 0x61716364,        /* 'aqcd', QLStringRef: a device's UID; stopped */
  kQueueProperty_ChannelLayout = 0x6171636C,        /* 'aqcl', AudioChannelLayout: stops the queue */
  kQueueProperty_CodecPolicy = 0x61716370,          /* 'aqcp', UInt32: kQueueCodecPolicy_...; stopped */
  kQueueProperty_CodecManufacturer = 0x636D616E,    /* 'cman', UInt32: preferred, 0 for any; always */
  kQueueProperty_Name = 0x63756964,                 /* 'cuid', QLStringRef: for logs; always */
  kQueueProperty_EnableLevelMetering = 0x61716D65,  /* 'aqme', UInt32: always */
  kQueueProperty_LevelMeter = 0x61716D76,           /* 'aqmv', AudioQueueLevelMeterState[channels]: linear */
  kQueueProperty_LevelMeterDB = 0x61716D64,         /* 'aqmd', AudioQueueLevelMeterState[channels]: in dB */
  kQueueProperty_InstantMetering = 0x71696E6D,      /* 'qinm', UInt32: levels follow at once; always */
  kQueueProperty_ConverterError = 0x71637665,       /* 'qcve', UInt32: the first one since it was read last */
  kQueueProperty_ServerProcess = 0x71706964,        /* 'qpid', SInt32 */
  kQueueProperty_ResponsibleProcess = 0x72706964,   /* 'rpid', SInt32: for whom the queue plays; always */
  kQueueProperty_PauseTimeout = 0x70746D6F,         /* 'ptmo', UInt32: ms a paused queue keeps its device; always */
  kQueueProperty_DecodeBufferFrames = 0x64636266,   /* 'dcbf', UInt32: decoded ahead; stopped */
  kQueueProperty_DecodeThreshold = 0x6463626C,      /* 'dcbl', UInt32: frames left when decoding goes on; stopped */
  kQueueProperty_DecodeMaximumFrames = 0x646D6663,  /* 'dmfc', UInt32: decoded at once; stopped */
  kQueueProperty_EnableTimePitch = 0x715F7470,      /* 'q_tp', UInt32: stopped */
  kQueueProperty_EnableEqualizer = 0x715F6571,      /* 'q_eq', UInt32: stopped */
  kQueueProperty_TimePitchAlgorithm = 0x71747061,   /* 'qtpa', UInt32: kTimePitchAlgorithm_...; stopped */
  kQueueProperty_TimePitchBypass = 0x71747062,      /* 'qtpb', UInt32: always */
  kQueueProperty_TimeCompressionRange = 0x74637267, /* 'tcrg', AudioValueRange */
  kQueueProperty_AcquireResources = 0x71616371,     /* 'qacq', UInt32: take the device and codec before the start */
  kQueueProperty_HardwareBitDepth = 0x716D6572,     /* 'qmer', UInt32: always */
  kQueueProperty_FlushDone = 0x666C7368,            /* 'flsh': for listeners only */
  kQueueProperty_SampleRateConverter = 0x73726361,  /* 'srca', UInt32: 'line', 'norm' or 'bats', the best; always */
  kQueueProperty_SampleRateQuality = 0x73726371     /* 'srcq', UInt32: 0 to 127; always */
};

/* How time-pitch plays faster or slower at the same pitch. */
enum {
  kTimePitchAlgorithm_LowQuality = 0x6C717A6C, /* 'lqzl': seven speeds, with little work; so it is at first */
  kTimePitchAlgorithm_TimeDomain = 0x7469646F  /* 'tido': any speed, and the better sound */
};

/* Which codecs a queue may use where there are several. */
enum {
  kQueueCodecPolicy_Default = 0, /* hardware where the session permits it */
  kQueueCodecPolicy_SoftwareOnly = 1,
  kQueueCodecPolicy_HardwareOnly = 2,
  kQueueCodecPolicy_PreferSoftware = 3,
  kQueueCodecPolicy_PreferHardware = 4
};

enum {
  kQueueParameter_Volume = 1,         /* linear */
  kQueueParameter_PlayRate = 2,       /* with time-pitch enabled */
  kQueueParameter_Pitch = 3,          /* changes nothing: time-pitch keeps the pitch */
  kQueueParameter_VolumeRampTime = 4, /* seconds that a change of the volume takes */
  kQueueParameter_FadeVolume = 5,     /* of the system */
  kQueueParameter_FadeRampTime = 6,
  kQueueParameter_EqualizerPreset = 7, /* the number of a factory preset of LyrraEQ; 0 is none */
  kQueueParameter_Ducking = 8,         /* 0 to 1: how far the others step back */
  kQueueParameter_Volume3 = 9,         /* two more volumes for frameworks between the application and the queue */
  kQueueParameter_Volume3RampTime = 10,
  kQueueParameter_Volume4 = 11,
  kQueueParameter_Volume4RampTime = 12,
  kQueueParameter_Pan = 13,        /* -1 left to 1 right */
  kQueueParameter_ProcessMute = 14 /* of the system: 0 or 1 */
};

/* Options of AudioQueueEnqueueSilence. */
enum {
  kQueueSilence_Frames = 0x1,       /* the value is a number of frames, not the queue time at which silence ends */
  kQueueSilence_EndsTheStream = 0x2 /* nothing follows */
};

enum {
  kQueueError_NoClient = -66625,
  kQueueError_WrongRenderMode = -66626, /* only offline, or only with a device */
  kQueueError_BadPassThroughFormat = -66628,
  kQueueError_ProcessorNotSupported = -66629,
  kQueueError_NoProcessor = -66630,
  kQueueError_NoParameterTarget = -66631,
  kQueueError_EnqueueDuringReset = -66632,
  kQueueError_Busy = -66634,
  kQueueError_RecordingOverrun = -66668, /* audio was lost: the application brings buffers too slowly */
  kQueueError_Gone = -66671,             /* disposed, or its server has ended */
  kQueueError_HardwareCodecRefused = -66672,
  kQueueError_CodecNotFound = -66673,
  kQueueError_PrimeTimedOut = -66674,
  kQueueError_MeteringOff = -66675,
  kQueueError_MemoryNotAllowed = -66676, /* buffers over the caller's memory are for the media server */
  kQueueError_WrongDirection = -66677,
  kQueueError_InvalidState = -66678,
  kQueueError_BufferEnqueued = -66679,
  kQueueError_NoDevice = -66680,
  kQueueError_CannotStart = -66681,
  kQueueError_UnknownParameter = -66682,
  kQueueError_BadPropertyValue = -66683,
  kQueueError_UnknownProperty = -66684,
  kQueueError_EmptyBuffer = -66686,
  kQueueError_FormatNotSupported = 0x666D743F, /* 'fmt?' */
  kQueueError_SampleRateMismatch = 0x21737263  /* '!src' */
};

/* The queue hands a buffer back that it needs no more: linear PCM when it has been played, other formats when they are
   decoded, about a second before they are heard. AudioQueueEnqueueBufferWithParameters tells when that will be. */
typedef void (*AudioQueueOutputCallback)(void* userData, AudioQueueRef queue, AudioQueueBufferRef buffer);
/* The queue hands a recorded buffer over. The packet descriptions are null for linear PCM. */
typedef void (*AudioQueueInputCallback)(void* userData, AudioQueueRef queue, AudioQueueBufferRef buffer,
                                        const AudioTimeStamp* startTime, UInt32 packets,
                                        const AudioStreamPacketDescription* packetDescriptions);
typedef void (*AudioQueuePropertyListenerProc)(void* userData, AudioQueueRef queue, UInt32 propertyID);
/* The queue has played out and ended. The reference is a name only. */
typedef void (*AudioQueueDisposalCallback)(void* userData, AudioQueueRef queue);

SONORIX_BEGIN

/* Without a run loop the callbacks come on a thread of the library's own; a null mode is the common ones. Without a
   media server the call gives kGenericError_NoMediaServer; see there. A recording format may have fields of 0 for the
   library to fill in; a mono recording is the left channel. A recording may begin with a moment of silence, as the
   microphone is opened for it. */
SONORIX_EXPORT OSStatus AudioQueueNewOutput(const AudioStreamBasicDescription* format,
                                            AudioQueueOutputCallback callback, void* userData, QLRunLoopRef runLoop,
                                            QLStringRef runLoopMode, UInt32 flags, AudioQueueRef* outQueue);
SONORIX_EXPORT OSStatus AudioQueueNewInput(const AudioStreamBasicDescription* format, AudioQueueInputCallback callback,
                                           void* userData, QLRunLoopRef runLoop, QLStringRef runLoopMode, UInt32 flags,
                                           AudioQueueRef* outQueue);
/* Frees the queue's buffers, too. Unless it is to end immediately it plays out what is enqueued. No callback begins any
   more, and one that runs on another thread is waited for: then the application may free what it uses. Hold no lock
   that callbacks take, as the wait ends after a tenth of a second. */
SONORIX_EXPORT OSStatus AudioQueueDispose(AudioQueueRef queue, UInt8 immediate);
/* The callback comes once, when the queue has ended. Ask before disposing of it. */
SONORIX_EXPORT OSStatus AudioQueueRequestDisposalNotification(AudioQueueRef queue, AudioQueueDisposalCallback callback,
                                                              void* userData);

SONORIX_EXPORT OSStatus AudioQueueAllocateBuffer(AudioQueueRef queue, UInt32 capacity, AudioQueueBufferRef* outBuffer);
/* With room for descriptions, which then need not be given when the buffer is enqueued, and lie there when it has been
   recorded. */
SONORIX_EXPORT OSStatus AudioQueueAllocateBufferWithPacketDescriptions(AudioQueueRef queue, UInt32 capacity,
                                                                       UInt32 descriptionCapacity,
                                                                       AudioQueueBufferRef* outBuffer);
/* Over the caller's memory, which he keeps as long as the buffer. In the media server's process only. */
SONORIX_EXPORT OSStatus AudioQueueAllocateBufferWithMemory(AudioQueueRef queue, void* memory, UInt32 capacity,
                                                           AudioQueueBufferRef* outBuffer);
SONORIX_EXPORT OSStatus AudioQueueAllocateBufferWithPacketDescriptionsWithMemory(
    AudioQueueRef queue, void* memory, UInt32 capacity, AudioStreamPacketDescription* descriptions,
    UInt32 descriptionCapacity, AudioQueueBufferRef* outBuffer);
/* kQueueError_BufferEnqueued, and the buffer stays, while the queue has it. */
SONORIX_EXPORT OSStatus AudioQueueFreeBuffer(AudioQueueRef queue, AudioQueueBufferRef buffer);

/* Set the buffer's byteSize before; for recording no descriptions are given. A running queue that has no more buffers
   is silent, and plays the next one as soon as it comes. Its time goes on meanwhile. */
SONORIX_EXPORT OSStatus AudioQueueEnqueueBuffer(AudioQueueRef queue, AudioQueueBufferRef buffer,
                                                UInt32 descriptionCount,
                                                const AudioStreamPacketDescription* descriptions);
/* Leaves out frames at the start and the end, changes parameters where the buffer begins, and plays it at a queue time.
   All pointers may be null; outStartTime gets the time at which the buffer will be heard. */
SONORIX_EXPORT OSStatus AudioQueueEnqueueBufferWithParameters(
    AudioQueueRef queue, AudioQueueBufferRef buffer, UInt32 descriptionCount,
    const AudioStreamPacketDescription* descriptions, SInt32 trimFramesAtStart, SInt32 trimFramesAtEnd,
    UInt32 parameterEventCount, const AudioQueueParameterEvent* parameterEvents, const AudioTimeStamp* startTime,
    AudioTimeStamp* outStartTime);
/* The options are kQueueSilence_... */
SONORIX_EXPORT OSStatus AudioQueueEnqueueSilence(AudioQueueRef queue, UInt32 options, SInt64 value);

/* At a device time, or at once for null. */
SONORIX_EXPORT OSStatus AudioQueueStart(AudioQueueRef queue, const AudioTimeStamp* startTime);
/* Decodes so many frames ahead, so that the start is quick; 0 for a usual number. outFramesPrepared may be null. */
SONORIX_EXPORT OSStatus AudioQueuePrime(AudioQueueRef queue, UInt32 frames, UInt32* outFramesPrepared);
/* An immediate stop hands all buffers back before it returns, unless a callback calls it. The other one lets the queue
   play out: kQueueProperty_IsRunning tells when. */
SONORIX_EXPORT OSStatus AudioQueueStop(AudioQueueRef queue, UInt8 immediate);
/* AudioQueueStart goes on with the next sample. */
SONORIX_EXPORT OSStatus AudioQueuePause(AudioQueueRef queue);
/* Plays what the decoder still holds after the last buffer. */
SONORIX_EXPORT OSStatus AudioQueueFlush(AudioQueueRef queue);
/* Hands all buffers back, as an immediate stop does, and plays on with what comes. Callbacks come during the call and
   cannot enqueue: kQueueError_EnqueueDuringReset. To play from another place, fill and enqueue the buffers when it has
   returned, under a lock that the callback takes, too: the first one may come back before the last one is filled. The
   queue's time goes on. */
SONORIX_EXPORT OSStatus AudioQueueReset(AudioQueueRef queue);

SONORIX_EXPORT OSStatus AudioQueueGetParameter(AudioQueueRef queue, UInt32 parameterID, Float32* outValue);
SONORIX_EXPORT OSStatus AudioQueueSetParameter(AudioQueueRef queue, UInt32 parameterID, Float32 value);
/* At a queue time, or at once for null. */
SONORIX_EXPORT OSStatus AudioQueueScheduleParameters(AudioQueueRef queue, const AudioTimeStamp* time, UInt32 count,
                                                     const UInt32* parameterIDs, const Float32* values);

SONORIX_EXPORT OSStatus AudioQueueGetPropertySize(AudioQueueRef queue, UInt32 propertyID, UInt32* outSize);
/* A value that is an object belongs to the caller. */
SONORIX_EXPORT OSStatus AudioQueueGetProperty(AudioQueueRef queue, UInt32 propertyID, void* outValue, UInt32* ioSize);
SONORIX_EXPORT OSStatus AudioQueueSetProperty(AudioQueueRef queue, UInt32 propertyID, const void* value, UInt32 size);
SONORIX_EXPORT OSStatus AudioQueueAddPropertyListener(AudioQueueRef queue, UInt32 propertyID,
                                                      AudioQueuePropertyListenerProc listener, void* userData);
SONORIX_EXPORT OSStatus AudioQueueRemovePropertyListener(AudioQueueRef queue, UInt32 propertyID,
                                                         AudioQueuePropertyListenerProc listener, void* userData);

/* Timelines tell of discontinuities in the queue's time. */
SONORIX_EXPORT OSStatus AudioQueueCreateTimeline(AudioQueueRef queue, AudioQueueTimelineID* outTimeline);
SONORIX_EXPORT OSStatus AudioQueueDisposeTimeline(AudioQueueRef queue, AudioQueueTimelineID timeline);
/* What is heard now, in frames of the queue's format since its start. The timeline may be 0, and each pointer null.
   Before the first sound and after the last there is no time: kQueueError_InvalidState. */
SONORIX_EXPORT OSStatus AudioQueueGetCurrentTime(AudioQueueRef queue, AudioQueueTimelineID timeline,
                                                 AudioTimeStamp* outTime, UInt8* outDiscontinuity);
SONORIX_EXPORT OSStatus AudioQueueDeviceGetCurrentTime(AudioQueueRef queue, AudioTimeStamp* outTime);
/* ioTime's flags say which times are wanted. */
SONORIX_EXPORT OSStatus AudioQueueDeviceTranslateTime(AudioQueueRef queue, const AudioTimeStamp* time,
                                                      AudioTimeStamp* ioTime);
SONORIX_EXPORT OSStatus AudioQueueDeviceGetNearestStartTime(AudioQueueRef queue, AudioTimeStamp* ioTime, UInt32 flags);

/* With a format the queue does not play but is rendered by the application; null lets it play again. The layout may be
   null. */
SONORIX_EXPORT OSStatus AudioQueueSetOfflineRenderFormat(AudioQueueRef queue, const AudioStreamBasicDescription* format,
                                                         const AudioChannelLayout* layout);
/* Renders into a buffer of the queue. Calls the output callback for the buffers that have ended before it returns. */
SONORIX_EXPORT OSStatus AudioQueueOfflineRender(AudioQueueRef queue, const AudioTimeStamp* time,
                                                AudioQueueBufferRef buffer, UInt32 frames);

SONORIX_END

#endif
