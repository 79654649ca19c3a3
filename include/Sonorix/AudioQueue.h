#ifndef SONORIX_AUDIOQUEUE_H
#define SONORIX_AUDIOQUEUE_H

/* Audio queues: the application hands over buffers of any format that can be decoded and gets them back when they have
   been played, or hands over empty ones and gets them back recorded. The media server does the work. Any thread may
   call. */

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

/* Where a value can be set, the right-most word says when: always, or while the queue is stopped. */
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
  kQueueProperty_TimePitchAlgorithm = 0x71747061,   /* 'qtpa', UInt32: stopped */
  kQueueProperty_TimePitchBypass = 0x71747062,      /* 'qtpb', UInt32: always */
  kQueueProperty_TimeCompressionRange = 0x74637267, /* 'tcrg', AudioValueRange */
  kQueueProperty_AcquireResources = 0x71616371,     /* 'qacq', UInt32: take the device and codec before the start */
  kQueueProperty_HardwareBitDepth = 0x716D6572,     /* 'qmer', UInt32: always */
  kQueueProperty_FlushDone = 0x666C7368,            /* 'flsh': for listeners only */
  kQueueProperty_SampleRateConverter = 0x73726361,  /* 'srca', UInt32: kSampleRateConverter_...; always */
  kQueueProperty_SampleRateQuality = 0x73726371     /* 'srcq', UInt32: 0 to 127; always */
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
  kQueueParameter_Pitch = 3,          /* cents, with time-pitch enabled */
  kQueueParameter_VolumeRampTime = 4, /* seconds that a change of the volume takes */
  kQueueParameter_FadeVolume = 5,     /* of the system */
  kQueueParameter_FadeRampTime = 6,
  kQueueParameter_EqualizerPreset = 7,
  kQueueParameter_Ducking = 8, /* 0 to 1: how far the others step back */
  kQueueParameter_Volume3 = 9, /* two more volumes for frameworks between the application and the queue */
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

#endif
