#ifndef SONORIX_AUDIOUNIT_H
#define SONORIX_AUDIOUNIT_H

/* Audio units: components that make, process or play sound.

   A new unit renders up to 1156 frames at a time, and works on stereo at 44100 Hz with a buffer for each channel.
   kUnitProperty_MaximumFramesPerSlice and kUnitProperty_StreamFormat change that before it is initialized. Its samples:
   - effects, varispeed, players and the sampler: 32-bit floats
   - mixers, LyrraEQ, the format converter, SimpleTime, OverlapAddTime and the generic output: 8.24 fixed point
   - the inputs of the 3D mixer: 16-bit integers, mono. They take no floats: a player needs a format converter behind it
   - units that play and record: 16-bit integers, interleaved, at the device's sample rate; VoiceIO's are mono
   Units that are connected need one format. A microphone's bus (output scope, element 1) needs that of the effect
   behind it, set before they are connected: else connecting them, or initializing their graph, gives
   kUnitError_FormatNotSupported.

   Threads: one at a time renders or processes. Every other call may come meanwhile and on any thread.
   - Parameters, notes and MIDI messages never wait.
   - Calls about properties, and those that initialize, uninitialize, reset, start or stop, come one after another.
   Those that a render must not meet wait for its end. A call that had to wait for half a second gives
     kUnitError_CannotDoInCurrentContext and changes nothing: the render or the other call may itself be waiting for a
     lock that the caller holds.
   - While such a change lasts, real-time threads render silence; other threads wait for it.
   - A unit is disposed of when no other call uses it and nothing is connected to it. */

#include <Sonorix/AudioComponent.h>
#include <Sonorix/AudioFile.h>

typedef AudioComponentInstance AudioUnit;

enum {
  kComponentType_OutputUnit = 0x61756F75,          /* 'auou' */
  kComponentType_MusicDevice = 0x61756D75,         /* 'aumu' */
  kComponentType_MusicEffect = 0x61756D66,         /* 'aumf' */
  kComponentType_FormatConverterUnit = 0x61756663, /* 'aufc' */
  kComponentType_EffectUnit = 0x61756678,          /* 'aufx' */
  kComponentType_MixerUnit = 0x61756D78,           /* 'aumx' */
  kComponentType_PannerUnit = 0x6175706E,          /* 'aupn' */
  kComponentType_OfflineEffectUnit = 0x61756F6C,   /* 'auol' */
  kComponentType_GeneratorUnit = 0x6175676E,       /* 'augn' */

  /* Subtypes. */
  kUnitSubtype_FormatConverter = 0x636F6E76,   /* 'conv': of the type with that name */
  kUnitSubtype_GenericOutput = 0x67656E72,     /* 'genr': an output unit that the application renders itself */
  kUnitSubtype_RemoteIO = 0x72696F63,          /* 'rioc': an output unit that plays and records */
  kUnitSubtype_VoiceIO = 0x7670696F,           /* 'vpio': an output unit for talk, for which other sound steps back.
                                                  It plays but does not record: initializing it with input gives 'para' */
  kUnitSubtype_MultiChannelMixer = 0x6D636D78, /* 'mcmx': a mixer unit with any number of inputs */
  kUnitSubtype_3DMixer = 0x3364656D,           /* '3dem': a mixer unit that places sounds round the listener */
  kUnitSubtype_Sampler = 0x73616D70,           /* 'samp': a music device that plays recorded sounds; see AUSampler.h */

  /* Generators. */
  kUnitSubtype_ScheduledSoundPlayer = 0x7373706C, /* 'sspl': plays audio in memory at exact times */
  kUnitSubtype_AudioFilePlayer = 0x6166706C,      /* 'afpl': the same with regions of audio files */

  /* Of the type of format converters: faster or slower at the same pitch. */
  kUnitSubtype_SimpleTime = 0x6970746D,     /* 'iptm': seven speeds, with little work */
  kUnitSubtype_OverlapAddTime = 0x6970746F, /* 'ipto': any speed */
  kUnitSubtype_Varispeed = 0x76617269,      /* 'vari': the pitch follows the speed, as on tape */

  /* Effects. */
  kUnitSubtype_LowPassFilter = 0x6C706173,     /* 'lpas' */
  kUnitSubtype_HighPassFilter = 0x68706173,    /* 'hpas' */
  kUnitSubtype_BandPassFilter = 0x62706173,    /* 'bpas' */
  kUnitSubtype_LowShelfFilter = 0x6C736866,    /* 'lshf' */
  kUnitSubtype_HighShelfFilter = 0x68736866,   /* 'hshf' */
  kUnitSubtype_ParametricEQ = 0x706D6571,      /* 'pmeq' */
  kUnitSubtype_NBandEQ = 0x6E626571,           /* 'nbeq': up to 16 bands of any type */
  kUnitSubtype_LyrraEQ = 0x6C796571,           /* 'lyeq': a listening equaliser with presets */
  kUnitSubtype_Distortion = 0x64697374,        /* 'dist' */
  kUnitSubtype_PeakLimiter = 0x6C6D7472,       /* 'lmtr' */
  kUnitSubtype_DynamicsProcessor = 0x64636D70, /* 'dcmp': a compressor and a gate */
  kUnitSubtype_MatrixReverb = 0x72766232,      /* 'rvb2' */
  /* In the media server only. */
  kUnitSubtype_Biquad = 0x70627164,    /* 'pbqd' */
  kUnitSubtype_Volume = 0x766F6C75,    /* 'volu' */
  kUnitSubtype_BoostClip = 0x7062636C, /* 'pbcl' */
  kUnitSubtype_SoftClip = 0x7366636C,  /* 'sfcl' */
  /* In the media server only, for the voice of a call. */
  kUnitSubtype_GainControl = 0x61676363,      /* 'agcc' */
  kUnitSubtype_EchoController = 0x6563686F,   /* 'echo' */
  kUnitSubtype_VolumeCompressor = 0x766C636D, /* 'vlcm' */
  kUnitSubtype_SpeakerProtection = 0x73707074 /* 'sppt' */
};

/* Selectors of the methods that a unit's plug-in offers, each serving the function of the same name. */
typedef enum AudioUnitSelector {
  kUnitSelector_Initialize = 1,
  kUnitSelector_Uninitialize = 2,
  kUnitSelector_GetPropertyInfo = 3,
  kUnitSelector_GetProperty = 4,
  kUnitSelector_SetProperty = 5,
  kUnitSelector_GetParameter = 6,
  kUnitSelector_SetParameter = 7,
  kUnitSelector_Reset = 9,
  kUnitSelector_AddPropertyListener = 10,
  kUnitSelector_RemovePropertyListener = 11, /* whatever the client data; no function of its own */
  kUnitSelector_Render = 14,
  kUnitSelector_AddRenderNotify = 15,
  kUnitSelector_RemoveRenderNotify = 16,
  kUnitSelector_ScheduleParameters = 17,
  kUnitSelector_RemovePropertyListenerWithUserData = 18,
  kUnitSelector_ComplexRender = 19,
  kUnitSelector_Process = 20,
  kUnitSelector_ProcessMultiple = 21,
  kUnitSelector_MIDIEvent = 257,
  kUnitSelector_SysEx = 258,
  kUnitSelector_PrepareInstrument = 259,
  kUnitSelector_StartNote = 261,
  kUnitSelector_StopNote = 262,
  kUnitSelector_Start = 513, /* AudioOutputUnitStart */
  kUnitSelector_Stop = 514   /* AudioOutputUnitStop */
} AudioUnitSelector;

/* A unit keeps its elements in scopes. The elements of the input and output scopes are its buses. */
enum {
  kUnitScope_Global = 0, /* always one element */
  kUnitScope_Input = 1,
  kUnitScope_Output = 2,
  kUnitScope_Group = 3,
  kUnitScope_Part = 4
};

typedef struct AudioUnitConnection {
  AudioUnit sourceUnit; /* null disconnects */
  UInt32 sourceOutput;
  UInt32 destinationInput;
} AudioUnitConnection;

/* Whoever gets the present preset releases its name. Those of the factory presets belong to the unit. */
typedef struct AUPreset {
  SInt32 presetNumber; /* below 0 for a preset that is the user's own */
  QLStringRef presetName;
} AUPreset;

/* Channel counts that a unit accepts together. -1 is any count; -1 with -1 the same on both sides, with -2 any. */
typedef struct AUChannelInfo {
  SInt16 inputChannels;
  SInt16 outputChannels;
} AUChannelInfo;

/* Gives or sees audio. As a source it fills the buffers; buffers without data may be given the source's own. */
typedef OSStatus (*AURenderCallback)(void* clientData, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp,
                                     UInt32 busNumber, UInt32 numberFrames, AudioBufferList* ioData);

typedef struct AURenderCallbackRecord {
  AURenderCallback procedure; /* null removes the callback */
  void* clientData;
} AURenderCallbackRecord;

/* What a unit can ask whoever plays music on it, while it renders. Procedures may be null, and so may their results. */
typedef struct AUHostCallbacks {
  void* clientData;
  OSStatus (*getBeatAndTempo)(void* clientData, Float64* outBeat, Float64* outTempo); /* at the start of the render */
  void (*getMusicalTime)(void);                                                       /* not in use */
  void (*getTransportState)(void);                                                    /* not in use */
} AUHostCallbacks;

typedef void (*AudioUnitPropertyListener)(void* clientData, AudioUnit unit, UInt32 propertyID, UInt32 scope,
                                          UInt32 element);

typedef struct AudioUnitParameterInfo {
  char name[52]; /* UTF-8, the name string cut to this room */
  QLStringRef unitName;
  UInt32 clumpID;
  QLStringRef nameString;
  UInt32 unit; /* kParameterUnit_... */
  Float32 minimum;
  Float32 maximum;
  Float32 defaultValue;
  UInt32 flags; /* kParameterFlag_... */
} AudioUnitParameterInfo;

enum {
  kParameterUnit_Generic = 0,
  kParameterUnit_Indexed = 1,
  kParameterUnit_Boolean = 2,
  kParameterUnit_Percent = 3,
  kParameterUnit_Seconds = 4,
  kParameterUnit_SampleFrames = 5,
  kParameterUnit_Rate = 7,
  kParameterUnit_Hertz = 8,
  kParameterUnit_Cents = 9,
  kParameterUnit_RelativeSemitones = 10,
  kParameterUnit_Decibels = 13,
  kParameterUnit_LinearGain = 14,
  kParameterUnit_Degrees = 15,
  kParameterUnit_Pan = 18,
  kParameterUnit_Meters = 19,
  kParameterUnit_Octaves = 21,
  kParameterUnit_Milliseconds = 24,
  kParameterUnit_Custom = 26 /* named by unitName */
};

#define kParameterFlag_ReleaseName ((UInt32)0x00000010) /* the caller releases nameString */
#define kParameterFlag_ReadOnlyMeter ((UInt32)0x00008000)
#define kParameterFlag_DisplaySquareRoot ((UInt32)0x00010000)
#define kParameterFlag_DisplayCubed ((UInt32)0x00030000)
#define kParameterFlag_DisplayExponential ((UInt32)0x00050000)
#define kParameterFlag_HasClump ((UInt32)0x00100000)
#define kParameterFlag_ValuesHaveStrings ((UInt32)0x00200000)
#define kParameterFlag_DisplayLogarithmic ((UInt32)0x00400000)
#define kParameterFlag_HighResolution ((UInt32)0x00800000)
#define kParameterFlag_NonRealTime ((UInt32)0x01000000)
#define kParameterFlag_HasNameString ((UInt32)0x08000000)
#define kParameterFlag_GlobalMeta ((UInt32)0x10000000)
#define kParameterFlag_Readable ((UInt32)0x40000000)
#define kParameterFlag_Writable ((UInt32)0x80000000)

/* Parameters of the multichannel mixer's inputs. Its output has a gain, too. */
enum {
  kMixerParameter_Gain = 0,
  kMixerParameter_Enable = 1, /* 0 or 1 */
  kMixerParameter_Pan = 2,    /* -1 is left, 1 is right */

  /* Meters in decibels, while kUnitProperty_Metering is on. A channel's number is added to them. The output has the
     last two. */
  kMixerParameter_AverageBeforeGain = 1000,
  kMixerParameter_PeakBeforeGain = 2000,
  kMixerParameter_Average = 3000,
  kMixerParameter_Peak = 4000
};

/* Parameters of the 3D mixer: of its inputs, but for the last four, which are global. Its output has the same gain. */
enum {
  k3DMixerParameter_Azimuth = 0,   /* degrees to the right */
  k3DMixerParameter_Elevation = 1, /* degrees up */
  k3DMixerParameter_Distance = 2,  /* meters */
  k3DMixerParameter_Gain = 3,      /* dB */
  k3DMixerParameter_PlaybackRate = 4,
  k3DMixerParameter_Enable = 5,      /* 0 or 1 */
  k3DMixerParameter_MinimumGain = 6, /* as a factor: limits of what gain and distance make together */
  k3DMixerParameter_MaximumGain = 7,
  k3DMixerParameter_ReverbBlend = 8,  /* percent of the sound that is replaced by its echoes */
  k3DMixerParameter_Occlusion = 10,   /* dB, 0 or below: what is in the way of the sound and its echoes */
  k3DMixerParameter_Obstruction = 11, /* the same for the direct sound only */

  k3DMixerParameter_ReverbGain = 9,             /* dB */
  k3DMixerParameter_ReverbFilterFrequency = 14, /* hertz: the echoes go through a filter */
  k3DMixerParameter_ReverbFilterBandwidth = 15, /* octaves */
  k3DMixerParameter_ReverbFilterGain = 16       /* dB */
};

/* Audio that a scheduled sound player plays. The record is the client's. It must stay until its completion is called.
 */
typedef struct ScheduledAudioSlice {
  AudioTimeStamp timeStamp; /* the sample time on the player's own timeline */
  /* Called when the slice was played or thrown away, by renders too. It may schedule the slice again. May be null. */
  void (*completion)(void* clientData, struct ScheduledAudioSlice* slice);
  void* completionClientData;
  UInt32 flags; /* kScheduledSlice_..., set by the player */
  UInt32 reserved;
  struct ScheduledAudioSlice* next; /* the player's */
  UInt32 numberFrames;
  AudioBufferList* buffers; /* in the player's output format */
} ScheduledAudioSlice;

enum {
  kScheduledSlice_Complete = 0x1,
  kScheduledSlice_Begun = 0x2,
  kScheduledSlice_BegunLate = 0x4 /* its beginning was not heard */
};

/* A part of an audio file that a file player plays. The player copies the record.

   A render faster than real time waits for what is not read yet, half a second at most. On a real-time thread it does
   not wait, and what is late stays silent. */
typedef struct ScheduledAudioFileRegion {
  AudioTimeStamp timeStamp; /* the sample time on the player's own timeline, not before that of the region before */
  /* Called when the region was read to its end: the next one can be scheduled then. Called again after its last sound
     if any of it was not heard in time or could not be read, and by a reset while the region is in the player. It comes
     on the player's reading thread, or on that of the reset. May be null. */
  void (*completion)(void* clientData, struct ScheduledAudioFileRegion* region, OSStatus status);
  void* completionClientData;
  AudioFileID file; /* one of kUnitProperty_FilesToPlay */
  UInt32 loopCount; /* how many times the region is played again */
  SInt64 startFrame;
  UInt32 framesToPlay; /* of the file; UINT32_MAX for all up to its end */
} ScheduledAudioFileRegion;

/* How far a sound is heard. */
typedef struct AUDistanceParameters {
  Float32 referenceDistance;  /* up to which there is no attenuation */
  Float32 maximumDistance;    /* from which there is no more of it */
  Float32 maximumAttenuation; /* dB there */
} AUDistanceParameters;

/* How a sound falls between these distances. */
enum {
  kDistanceModel_Power = 0, /* with the power 1.3 of the distance itself */
  kDistanceModel_Exponential = 1,
  kDistanceModel_Inverse = 2,
  kDistanceModel_Linear = 3
};

enum { kPanningAlgorithm_EqualPower = 0, kPanningAlgorithm_SphericalHead = 1 /* for headphones */ };

/* Of the units that change the speed. */
enum { kStretchParameter_Rate = 0 /* 0.5 to 2 */ };

/* Two names for one thing: setting either sets the other. */
enum {
  kVarispeedParameter_PlaybackRate = 0,
  kVarispeedParameter_PlaybackPitch = 1 /* cents */
};

/* Parameters of the filter units. */
enum {
  kPassFilterParameter_Cutoff = 0,    /* of the low and the high pass: hertz */
  kPassFilterParameter_Resonance = 1, /* dB; a higher one gives a softer corner */

  kBandPassParameter_Center = 0,    /* hertz */
  kBandPassParameter_Bandwidth = 1, /* cents */

  kShelfFilterParameter_Cutoff = 0, /* hertz */
  kShelfFilterParameter_Gain = 1,   /* dB */

  kParametricEQParameter_Center = 0, /* hertz */
  kParametricEQParameter_Q = 1,      /* 1 to 20 */
  kParametricEQParameter_Gain = 2,   /* dB */

  /* Of each band of the N-band equaliser. The band's number, from 0, is added to them. */
  kNBandEQParameter_BypassBand = 1000, /* 0 or 1; at first every band is bypassed */
  kNBandEQParameter_FilterType = 2000, /* 0 to 10; kUnitProperty_ParameterValueStrings names them */
  kNBandEQParameter_Frequency = 3000,  /* hertz */
  kNBandEQParameter_Gain = 4000,       /* dB */
  kNBandEQParameter_Bandwidth = 5000   /* octaves */
};

enum {
  kSamplerParameter_Activity = 800,     /* 0 in silence, then by turns 1 and 2; read only */
  kSamplerParameter_Gain = 900,         /* dB, not above 0 */
  kSamplerParameter_CoarseTuning = 901, /* semitones */
  kSamplerParameter_FineTuning = 902,   /* cents */
  kSamplerParameter_Pan = 903,          /* -100 is left, 100 is right */
  kSamplerParameter_OutputLevel = 950,  /* dB, read only; the number of an output channel is added */
  kSamplerParameter_Performance = 1000  /* 0 to 1: the first of eight that an instrument gives a meaning */
};

enum {
  kDistortionParameter_Delay = 0, /* milliseconds */
  kDistortionParameter_Decay = 1,
  kDistortionParameter_DelayMix = 2,   /* this and the other mixes, rounding and balance: percent */
  kDistortionParameter_Decimation = 3, /* percent of the longest hold */
  kDistortionParameter_Rounding = 4,
  kDistortionParameter_DecimationMix = 5,
  kDistortionParameter_LinearTerm = 6,
  kDistortionParameter_SquaredTerm = 7,
  kDistortionParameter_CubicTerm = 8,
  kDistortionParameter_PolynomialMix = 9,
  kDistortionParameter_RingFrequency1 = 10, /* hertz */
  kDistortionParameter_RingFrequency2 = 11, /* hertz */
  kDistortionParameter_RingBalance = 12,    /* percent of the second frequency */
  kDistortionParameter_RingMix = 13,
  kDistortionParameter_SoftClipGain = 14, /* dB */
  kDistortionParameter_WetDryMix = 15
};

enum {
  kLimiterParameter_AttackTime = 0,        /* seconds; the sound comes as much later */
  kLimiterParameter_ReleaseTime = 1,       /* seconds */
  kLimiterParameter_PreGain = 2,           /* dB */
  kLimiterParameter_LimitingAmount = 1000, /* dB, read only; with more than two channels one for each */

  kDynamicsParameter_CompressionThreshold = 0, /* dB */
  kDynamicsParameter_Headroom = 1,             /* dB above that threshold, never passed */
  kDynamicsParameter_ExpansionRatio = 2,
  kDynamicsParameter_ExpansionThreshold = 3, /* dB */
  kDynamicsParameter_AttackTime = 4,         /* seconds */
  kDynamicsParameter_ReleaseTime = 5,        /* seconds */
  kDynamicsParameter_MasterGain = 6,         /* dB */
  /* In dB, read only; with more than two channels one for each. */
  kDynamicsParameter_CompressionAmount = 1000,
  kDynamicsParameter_InputLevel = 2000,
  kDynamicsParameter_OutputLevel = 3000
};

enum {
  kReverbParameter_DryWetMix = 0,    /* percent; half a percent at first */
  kReverbParameter_Gain = 1,         /* dB, of the echoes */
  kReverbParameter_MinDelayTime = 2, /* seconds, as all times */
  kReverbParameter_MaxDelayTime = 3,
  kReverbParameter_LowDecayTime = 4,
  kReverbParameter_HighDecayTime = 5,
  kReverbParameter_RandomizeReflections = 6 /* 1 to 1000: another room of the same size */
};

typedef struct AudioUnitParameterHistoryInfo {
  Float32 updatesPerSecond;
  Float32 historySeconds;
} AudioUnitParameterHistoryInfo;

/* One frequency of a filter's response. */
typedef struct AudioUnitFrequencyResponseBin {
  Float64 frequency; /* hertz, filled in by the caller; the first one below 0 ends the list */
  Float64 magnitude; /* decibels */
} AudioUnitFrequencyResponseBin;

enum { kParameterEvent_Immediate = 1, kParameterEvent_Ramped = 2 };

/* A change of a parameter inside the next render. */
typedef struct AudioUnitParameterEvent {
  UInt32 scope;
  UInt32 element;
  UInt32 parameterID;
  UInt32 eventType;
  union {
    struct {
      UInt32 bufferOffset; /* frames */
      Float32 value;
    } immediate;
    struct {
      SInt32 startBufferOffset; /* frames; below 0 when the ramp began in an earlier render */
      UInt32 durationInFrames;
      Float32 startValue;
      Float32 endValue;
    } ramp;
  } eventValues;
} AudioUnitParameterEvent;

enum {
  kUnitProperty_ClassInfo = 0,                  /* QLPropertyListRef: the saved state */
  kUnitProperty_Connection = 1,                 /* AudioUnitConnection */
  kUnitProperty_SampleRate = 2,                 /* Float64 */
  kUnitProperty_ParameterList = 3,              /* UInt32[] */
  kUnitProperty_ParameterInfo = 4,              /* AudioUnitParameterInfo; the element is the parameter */
  kUnitProperty_CPULoad = 6,                    /* Float32 */
  kUnitProperty_StreamFormat = 8,               /* AudioStreamBasicDescription */
  kUnitProperty_ReverbRoom = 10,                /* UInt32: of the 3D mixer, 0 to 12 */
  kUnitProperty_ElementCount = 11,              /* UInt32 */
  kUnitProperty_Latency = 12,                   /* Float64: seconds */
  kUnitProperty_ChannelConfigurations = 13,     /* AUChannelInfo[] */
  kUnitProperty_MaximumFramesPerSlice = 14,     /* UInt32 */
  kUnitProperty_ParameterValueStrings = 16,     /* QLArrayRef; the element is the parameter */
  kUnitProperty_ChannelLayout = 19,             /* AudioChannelLayout */
  kUnitProperty_TailTime = 20,                  /* Float64: seconds */
  kUnitProperty_Bypass = 21,                    /* UInt32: the sound passes unchanged, but the reverb falls silent */
  kUnitProperty_LastRenderError = 22,           /* OSStatus; reading it clears it */
  kUnitProperty_RenderCallback = 23,            /* AURenderCallbackRecord */
  kUnitProperty_FactoryPresets = 24,            /* QLArrayRef of AUPreset */
  kUnitProperty_RenderQuality = 26,             /* UInt32: 0 to 127 */
  kUnitProperty_HostCallbacks = 27,             /* AUHostCallbacks */
  kUnitProperty_InPlaceProcessing = 29,         /* UInt32 */
  kUnitProperty_ElementName = 30,               /* QLStringRef */
  kUnitProperty_ChannelLayoutTags = 32,         /* UInt32[] */
  kUnitProperty_PresentPreset = 36,             /* AUPreset */
  kUnitProperty_ShouldAllocateBuffer = 51,      /* UInt32 */
  kUnitProperty_ParameterHistoryInfo = 53,      /* AudioUnitParameterHistoryInfo; the element is the parameter */
  kUnitProperty_HasReverb = 1005,               /* UInt32: of the 3D mixer */
  kUnitProperty_IsRunning = 2001,               /* UInt32: of an output unit */
  kUnitProperty_ChannelMap = 2002,              /* SInt32[]: an input channel for each output channel, or -1 */
  kUnitProperty_StartInputTimeAtZero = 2007,    /* UInt32: instead of at the time of the first output */
  kUnitProperty_NumberOfBands = 2200,           /* UInt32: of the N-band equaliser, while it is not initialized */
  kUnitProperty_MaximumNumberOfBands = 2201,    /* UInt32 */
  kUnitProperty_FrequencyResponse = 2202,       /* AudioUnitFrequencyResponseBin[]: set them for their frequencies */
  kUnitProperty_PanningAlgorithm = 3000,        /* UInt32: of an input, kPanningAlgorithm_... */
  kUnitProperty_MixMatrix = 3006,               /* Float32[]: gains of an input; for each of its channels a row with
                                                   one gain for each output channel */
  kUnitProperty_Metering = 3007,                /* UInt32: whether a mixer meters a scope, or both */
  kUnitProperty_DistanceParameters = 3010,      /* AUDistanceParameters: of an input */
  kUnitProperty_DistanceModel = 3013,           /* UInt32: of an input, kDistanceModel_... */
  kUnitProperty_RateConverterComplexity = 3014, /* UInt32: a four-character code, usually 'norm' */
  kUnitProperty_ScheduledSlice = 3300,          /* ScheduledAudioSlice: the record itself is scheduled, no copy */
  kUnitProperty_StartTime = 3301,               /* AudioTimeStamp: of the player's timeline, by the render's sample time
                                                   or host time; a sample time below 0 is that of the next render */
  kUnitProperty_PlayTime = 3302,                /* AudioTimeStamp: the sample time on the player's timeline, or -1 */
  kUnitProperty_FilesToPlay = 3310,             /* AudioFileID[]: resets the player; they stay open as long as it has
                                                   them */
  kUnitProperty_FileRegion = 3311,              /* ScheduledAudioFileRegion: plays it after those before */
  kUnitProperty_FramesReadAhead = 3312,         /* UInt32: waits until so many frames from the timeline's start are in
                                                   memory, or as many as go; 0 for 65536 */
  kUnitProperty_FileReferences = 3318,          /* QLPropertyListRef: the application's, saved with the unit's state */
  kUnitProperty_PersistentState = 3319,         /* QLPropertyListRef: likewise; either is saved only with the other */
  kUnitProperty_PlayerIsEmpty = 65542,          /* has no value: its listeners hear when a file player starts anew */
  kUnitProperty_LastRenderSampleTime = 0x6C727374 /* 'lrst', Float64 */
};

/* More of them, of the units that play and record through the media server. Bus 0 is the output, bus 1 the input, which
   is off at first. Both take any format from the application, and a sample rate of 0 is the device's. What belongs to a
   side is found at the device's end of it: for the output in the output scope, element 0, for the input in the input
   scope, element 1. */
enum {
  kUnitProperty_SideLevelsInDecibels = 1892, /* AudioQueueLevelMeterState[]: of the device's channels */
  kUnitProperty_SideLevels = 1893,           /* the same, linear */
  kUnitProperty_SideMetering = 1894,         /* UInt32 */
  kUnitProperty_SideBypass = 1895,           /* UInt32: no sound passes */
  kUnitProperty_SideEnabled = 2003,          /* UInt32: while the unit is not initialized */
  kUnitProperty_InputAvailable = 2005,       /* AURenderCallbackRecord: is called with the time and the number of frames
                                                that AudioUnitRender can fetch from bus 1 meanwhile */
  kUnitProperty_VoiceActivityChannels = 67890 /* UInt32: up to 2; write only */
};

/* And of the one for talk. Properties from 0x10000 on are those of its encoder, when the application wants compressed
   input. */
enum {
  kUnitProperty_VoiceBypass = 2100,            /* UInt32 */
  kUnitProperty_VoiceGainControl = 2101,       /* UInt32 */
  kUnitProperty_VoiceDucksOthers = 2102,       /* UInt32: whether all other sound steps back; 1 at first */
  kUnitProperty_VoiceQuality = 2103,           /* UInt32: 64 at first */
  kUnitProperty_VoiceMuteOutput = 2104,        /* UInt32 */
  kUnitProperty_VoiceFarEndVersion = 2105,     /* 132 bytes that tell of the other end of the line */
  kUnitProperty_VoiceMaximumPackets = 2110,    /* UInt32: that a cycle of compressed input has at most */
  kUnitProperty_VoiceMaximumPacketSize = 2111, /* UInt32: bytes */
  kUnitProperty_VoiceMetadataSize = 2112,      /* UInt32: the most bytes that come beside a cycle's sound */
  kUnitProperty_VoiceMetadata = 2113,          /* UInt32: whether they do; while the unit is not initialized */
  kUnitProperty_VoiceProcessing = 2116         /* UInt32 */
};

/* Bits of the action flags of render calls. */
enum {
  kRenderAction_PreRender = 0x4,        /* a notification before the render */
  kRenderAction_PostRender = 0x8,       /* a notification after it */
  kRenderAction_OutputIsSilence = 0x10, /* every sample is zero */
  kRenderAction_PostRenderError = 0x100,
  kRenderAction_DoNotCheckArguments = 0x200 /* of process calls, which are then trusted */
};

/* Of file players. */
enum {
  kFilePlayerError_RegionOutOfOrder = 0x736F6F6F, /* 'sooo': its time lies before that of the region before */
  kFilePlayerError_ReadTooLate = 0x72657272       /* 'rerr': a part was not read by the time it was to be heard */
};

enum {
  kUnitError_Initialized = -10849,
  kUnitError_PropertyNotInUse = -10850,
  kUnitError_InvalidPropertyValue = -10851,
  kUnitError_CannotDoInCurrentContext = -10863,
  kUnitError_PropertyNotWritable = -10865,
  kUnitError_InvalidScope = -10866,
  kUnitError_Uninitialized = -10867,
  kUnitError_FormatNotSupported = -10868,
  kUnitError_InvalidFile = -10871,
  kUnitError_TooManyFramesToProcess = -10874,
  kUnitError_FailedInitialization = -10875,
  kUnitError_NoConnection = -10876,
  kUnitError_InvalidElement = -10877,
  kUnitError_InvalidParameter = -10878,
  kUnitError_InvalidProperty = -10879
};

typedef UInt32 NoteInstanceID;

typedef struct MusicDeviceNoteControl {
  UInt32 controlID;
  Float32 value;
} MusicDeviceNoteControl;

typedef struct MusicDeviceNoteParams {
  UInt32 argumentCount; /* pitch, velocity and the controls: at least 2 */
  Float32 pitch;        /* MIDI key number with fraction */
  Float32 velocity;
  MusicDeviceNoteControl controls[1]; /* argumentCount - 2 of them */
} MusicDeviceNoteParams;

SONORIX_BEGIN

/* Makes the unit ready to render. Most units take no other formats until they are uninitialized. */
SONORIX_EXPORT OSStatus AudioUnitInitialize(AudioUnit unit);
SONORIX_EXPORT OSStatus AudioUnitUninitialize(AudioUnit unit);

/* outSize and outWritable may be null. */
SONORIX_EXPORT OSStatus AudioUnitGetPropertyInfo(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                                 UInt32* outSize, UInt8* outWritable);
/* Without data only the size is given. A smaller buffer receives the beginning of the value. The caller releases the
   objects that it gets: the class information, names and arrays. */
SONORIX_EXPORT OSStatus AudioUnitGetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                             void* outData, UInt32* ioSize);
/* Neither data nor size: removes the value. */
SONORIX_EXPORT OSStatus AudioUnitSetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                             const void* data, UInt32 size);
/* Called on the thread that has made the change, when the unit takes other calls again. A removal waits for calls. */
SONORIX_EXPORT OSStatus AudioUnitAddPropertyListener(AudioUnit unit, UInt32 propertyID,
                                                     AudioUnitPropertyListener listener, void* clientData);
SONORIX_EXPORT OSStatus AudioUnitRemovePropertyListenerWithUserData(AudioUnit unit, UInt32 propertyID,
                                                                    AudioUnitPropertyListener listener,
                                                                    void* clientData);

/* The procedure is called before and after every render, on the rendering thread, and no more once it is removed. */
SONORIX_EXPORT OSStatus AudioUnitAddRenderNotify(AudioUnit unit, AURenderCallback procedure, void* clientData);
SONORIX_EXPORT OSStatus AudioUnitRemoveRenderNotify(AudioUnit unit, AURenderCallback procedure, void* clientData);

SONORIX_EXPORT OSStatus AudioUnitGetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element,
                                              Float32* outValue);
SONORIX_EXPORT OSStatus AudioUnitSetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element,
                                              Float32 value, UInt32 bufferOffsetInFrames);
/* From the rendering thread or between renders. Effects but for LyrraEQ and the reverb change at the frame that an
   event names. All other units heed changes from render to render only, and mixers glide to a new level. */
SONORIX_EXPORT OSStatus AudioUnitScheduleParameters(AudioUnit unit, const AudioUnitParameterEvent* events,
                                                    UInt32 numberEvents);

/* Forgets the sound so far: echoes, tails and notes. The whole unit is kUnitScope_Global, 0. */
SONORIX_EXPORT OSStatus AudioUnitReset(AudioUnit unit, UInt32 scope, UInt32 element);

/* Each render goes on where the one before ended, and its sample time must say so: with the same time again many units
   give the same sound again. ioActionFlags may be null. Buffers without data are pointed at the unit's own until its
   next render. */
SONORIX_EXPORT OSStatus AudioUnitRender(AudioUnit unit, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp,
                                        UInt32 outputBus, UInt32 numberFrames, AudioBufferList* ioData);
SONORIX_EXPORT OSStatus AudioUnitComplexRender(AudioUnit unit, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp,
                                               UInt32 outputBus, UInt32 numberPackets, UInt32* outNumberPackets,
                                               AudioStreamPacketDescription* outPacketDescriptions,
                                               AudioBufferList* ioData, void* outMetadata, UInt32* outMetadataSize);
/* In place. */
SONORIX_EXPORT OSStatus AudioUnitProcess(AudioUnit unit, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp,
                                         UInt32 numberFrames, AudioBufferList* ioData);
SONORIX_EXPORT OSStatus AudioUnitProcessMultiple(AudioUnit unit, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp,
                                                 UInt32 numberFrames, UInt32 numberInputLists,
                                                 const AudioBufferList** inputLists, UInt32 numberOutputLists,
                                                 AudioBufferList** ioOutputLists);

/* For units that play and record. The start initializes the unit if need be. From then on its callbacks come on a
   real-time thread of the library's own, until the stop returns. When the media server ends, the unit stops and tells
   the listeners of kUnitProperty_IsRunning; it can be started again.

   A unit that plays leaves the time for which it was stopped or interrupted out of its sample times: after it, players
   go on where they were. Host times are the clock's. */
SONORIX_EXPORT OSStatus AudioOutputUnitStart(AudioUnit unit);
SONORIX_EXPORT OSStatus AudioOutputUnitStop(AudioUnit unit);

/* Offsets are frames in the next render. A group is a MIDI channel, from 0. The sampler ignores the instrument's ID. */

SONORIX_EXPORT OSStatus MusicDeviceMIDIEvent(AudioUnit unit, UInt32 status, UInt32 data1, UInt32 data2,
                                             UInt32 offsetSampleFrame);
SONORIX_EXPORT OSStatus MusicDeviceSysEx(AudioUnit unit, const UInt8* data, UInt32 length);
/* The note sounds until it is stopped by the identifier that it gets. */
SONORIX_EXPORT OSStatus MusicDeviceStartNote(AudioUnit unit, UInt32 instrumentID, UInt32 groupID,
                                             NoteInstanceID* outNoteInstanceID, UInt32 offsetSampleFrame,
                                             const MusicDeviceNoteParams* parameters);
SONORIX_EXPORT OSStatus MusicDeviceStopNote(AudioUnit unit, UInt32 groupID, NoteInstanceID noteInstanceID,
                                            UInt32 offsetSampleFrame);

SONORIX_END

#endif
