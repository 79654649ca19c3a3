#ifndef SONORIX_AUSAMPLER_H
#define SONORIX_AUSAMPLER_H

/* What the sampler's instrument is made of, as properties.

   An instrument has layers, and a layer has zones: samples with the keys and velocities that they answer. The zones of
   a layer share an oscillator, a filter, an amplifier, envelopes, LFOs (slow oscillators) and the connections by which
   controllers, envelopes and LFOs move the others.

   The properties of the instrument are in the part scope, element 0. Those of a layer or of an item of a layer are in
   its own scope, and the element is its identifier. Unless it says otherwise, a value is a UInt32. Numbers out of range
   take the nearest value.

   The unit plays one instrument, whatever the channel of a message, and ignores program changes. In the group scope its
   parameters are messages: those below 128 are controllers, 0xA0 sets the pressure of a key (key * 128 + pressure),
   0xD0 that of the channel, and 0xE0 the pitch wheel (0 to 16383). */

#include <Sonorix/AudioUnit.h>

enum { kSamplerScope_Instrument = kUnitScope_Part, kSamplerScope_Layer = 6, kSamplerScope_LayerItem = 7 };

/* Layers have numbers as identifiers. That of an item is its kind, its layer's identifier from bit 8 on, and its number
   among the layer's items of that kind. With what a connection moves there it becomes a destination. */
enum {
  kSamplerItem_LFO = 0x10000000,
  kSamplerItem_Envelope = 0x20000000,
  kSamplerItem_Oscillator = 0x30000000,
  kSamplerItem_Filter = 0x40000000,
  kSamplerItem_Amplifier = 0x50000000,
  kSamplerItem_Connection = 0x60000000,
  kSamplerItem_Zone = 0x70000000,

  kSamplerDestination_Gain = 1 << 20,         /* of an amplifier: dB */
  kSamplerDestination_Pan = 2 << 20,          /* -0.5 to 0.5 */
  kSamplerDestination_Pitch = 11 << 20,       /* of an oscillator: cents */
  kSamplerDestination_SampleStart = 12 << 20, /* milliseconds */
  kSamplerDestination_Cutoff = 21 << 20,      /* of a filter: cents */
  kSamplerDestination_Resonance = 22 << 20,   /* dB */
  kSamplerDestination_DelayTime = 31 << 20,   /* of an envelope: octaves, as all times */
  kSamplerDestination_AttackTime = 32 << 20,
  kSamplerDestination_HoldTime = 33 << 20,
  kSamplerDestination_DecayTime = 34 << 20,
  kSamplerDestination_ReleaseTime = 35 << 20,
  kSamplerDestination_SustainLevel = 36 << 20, /* 0 to 1 */
  kSamplerDestination_Delay = 41 << 20,        /* of an LFO */
  kSamplerDestination_Rate = 42 << 20          /* octaves */
};

/* For outputs and numbers of voices. */
#define kSampler_Unset ((UInt32)0xFFFFFFFF)
/* The sample that every instrument has: a sine. */
#define kSampler_DefaultSample ((UInt32)0xFFFFFFFE)

enum {
  /* Of the unit, in the global scope. */
  kSamplerProperty_BankPreset = 4100,         /* AUSamplerBankPreset: replaces the instrument; write only */
  kSamplerProperty_SampleFiles = 4101,        /* QLArrayRef of URLs: makes an instrument of the files; write only */
  kSamplerProperty_StopSound = 4102,          /* any value; write only */
  kSamplerProperty_MIDIMode = 4103,           /* 0 or 1; the instrument has one, too */
  kSamplerProperty_SoundingNotes = 4104,      /* read only */
  kSamplerProperty_KeyVelocities = 4105,      /* UInt32[128]: of the keys that sound, otherwise 0; read only */
  kSamplerProperty_MappedParameters = 4106,   /* list of parameters; read only */
  kSamplerProperty_AddParameterMap = 4107,    /* AUSamplerParameterMapping */
  kSamplerProperty_RemoveParameterMap = 4108, /* the parameter */
  kSamplerProperty_ParameterMap = 4109,       /* AUSamplerParameterMapping of the element; read only */
  kSamplerProperty_MaximumNotes = 4110,       /* read only */
  kSamplerProperty_PresetFile = 4111,         /* QLURLRef: restores a state from an XML property list; write only */

  /* Of several. Those of the unit, the instrument, the layer and the zone add up, but for the output: the innermost
     counts that is set. */
  kSamplerProperty_Name = 4120, /* QLStringRef, which the caller releases */
  kSamplerProperty_Enabled = 4121,
  kSamplerProperty_Output = 4122,
  kSamplerProperty_CoarseTune = 4123,    /* SInt32: -24 to 24 semitones */
  kSamplerProperty_FineTune = 4124,      /* Float32: -99 to 99 cents */
  kSamplerProperty_Gain = 4125,          /* Float32: -96 to 12 dB */
  kSamplerProperty_Pan = 4126,           /* Float32: -100 is left, 100 is right */
  kSamplerProperty_KeyOffset = 4127,     /* SInt32: -64 to 64 semitones, before layers and zones are chosen */
  kSamplerProperty_KeyRange = 4128,      /* AUSamplerRange */
  kSamplerProperty_VelocityRange = 4129, /* AUSamplerRange */
  kSamplerProperty_SelfExclusive = 4130, /* whether a key that is struck again ends its earlier note */
  kSamplerProperty_VoiceCount = 4131,    /* 1 to 32 */

  /* Of the instrument. */
  kSamplerProperty_AttachedObject = 4132, /* any object of the runtime; whoever reads it does not release it */
  kSamplerProperty_Remove = 4133,         /* the identifier of a sample or a layer; from a layer, that of an item */
  kSamplerProperty_Layers = 4140,         /* list of identifiers; read only */
  kSamplerProperty_AddLayer = 4141,       /* AUSamplerNewElement */
  kSamplerProperty_Samples = 4143,        /* list of identifiers; read only */
  kSamplerProperty_AddSample = 4144,      /* AUSamplerNewElement with a URL */
  kSamplerProperty_SampleInfo = 4146,     /* AUSamplerSampleInfo of the element; read only */

  /* Of a layer. The lists are of identifiers, and read only. */
  kSamplerProperty_VoiceAllocation = 4150, /* 5 */
  kSamplerProperty_GateMode = 4151,        /* kSamplerGate_... */
  kSamplerProperty_ZoneSelection = 4152,   /* kSamplerZones_... */
  kSamplerProperty_Envelopes = 4220,
  kSamplerProperty_AddEnvelope = 4221, /* AUSamplerNewElement */
  kSamplerProperty_LFOs = 4230,
  kSamplerProperty_AddLFO = 4231,   /* AUSamplerNewElement */
  kSamplerProperty_LFOLimit = 4233, /* read only */
  kSamplerProperty_Filter = 4240,   /* identifier; read only, as the next two */
  kSamplerProperty_Oscillator = 4250,
  kSamplerProperty_Amplifier = 4260,
  kSamplerProperty_Connections = 4270,
  kSamplerProperty_AddConnection = 4271, /* AUSamplerNewElement with a connection */
  kSamplerProperty_Zones = 4280,
  kSamplerProperty_AddZone = 4281, /* AUSamplerNewElement with a sample's identifier */

  /* Of a filter. */
  kSamplerProperty_FilterType = 4160, /* 40 */
  kSamplerProperty_Cutoff = 4161,     /* Float32: 200 to 10000 Hz */
  kSamplerProperty_Resonance = 4162,  /* Float32: 0 to 20 dB */

  /* Of an envelope. Its stages are delay, attack, hold, decay, sustain and release, then two that end it. */
  kSamplerProperty_StageCount = 4170, /* 3 to 10 */
  kSamplerProperty_DelayTime = 4171,  /* Float32: 0 to 60 seconds, as all times here */
  kSamplerProperty_AttackTime = 4172,
  kSamplerProperty_HoldTime = 4173,
  kSamplerProperty_DecayTime = 4174,
  kSamplerProperty_ReleaseTime = 4175,
  kSamplerProperty_SustainLevel = 4176, /* Float32: 0 to 1 */
  kSamplerProperty_StageCurve = 4177,   /* AUSamplerEnvelopeStageData */
  kSamplerProperty_SustainStage = 4178, /* can be unset */

  /* Of an LFO. */
  kSamplerProperty_Waveform = 4180, /* kSamplerWaveform_... */
  kSamplerProperty_Delay = 4181,    /* Float32: 0 to 60 seconds */
  kSamplerProperty_Rate = 4182,     /* Float32: 1/128 to 128 Hz */

  /* Of a zone. Positions are UInt64 and count frames of the sample; the last one belongs to the range. */
  kSamplerProperty_Sample = 4200,   /* identifier */
  kSamplerProperty_RootKey = 4202,  /* the key that plays the sample at its own pitch */
  kSamplerProperty_KeyGroup = 4203, /* 1 to 127: notes of one group end each other. kSamplerKeyGroup_AllLayers */
  kSamplerProperty_PitchTracking = 4204,
  kSamplerProperty_SampleStart = 4205,
  kSamplerProperty_SampleEnd = 4206,
  kSamplerProperty_SampleDirection = 4207, /* 60 or 61 */
  kSamplerProperty_LoopEnabled = 4208,
  kSamplerProperty_LoopingMode = 4209, /* kSamplerLooping_... */
  kSamplerProperty_LoopType = 4210,    /* kSamplerLoop_... */
  kSamplerProperty_LoopStart = 4211,
  kSamplerProperty_LoopEnd = 4212,
  kSamplerProperty_LoopTune = 4213, /* Float32: -99 to 99 cents */
  kSamplerProperty_LoopCount = 4215,

  /* Of a connection. Sources are kSamplerSource_..., destinations kSamplerDestination_... */
  kSamplerProperty_Source = 4300,
  kSamplerProperty_Destination = 4301,
  kSamplerProperty_Control = 4302,      /* a second source, which scales the first; 0 for none */
  kSamplerProperty_ScaleMaximum = 4303, /* Float32; read only */
  kSamplerProperty_Scale = 4305,        /* Float32, in the destination's unit */
  kSamplerProperty_Transform = 4306,    /* kSamplerTransform_... */
  kSamplerProperty_Inverse = 4307,
  kSamplerProperty_Bipolar = 4308
};

enum { kSamplerGate_UntilRelease = 10, kSamplerGate_Always = 11, kSamplerGate_FromRelease = 12 };
enum { kSamplerZones_All = 30, kSamplerZones_InTurn = 31, kSamplerZones_AtRandom = 32 };
enum { kSamplerLooping_Always = 50, kSamplerLooping_UntilRelease = 51 };
enum { kSamplerLoop_Forward = 71, kSamplerLoop_Backward = 72, kSamplerLoop_Alternating = 73 };
#define kSamplerKeyGroup_AllLayers ((UInt32)0x10000000) /* added to the group: also across layers */
enum { kSamplerCurve_Linear = 20, kSamplerCurve_Concave = 21, kSamplerCurve_Convex = 22 };
enum {
  kSamplerWaveform_Sine = 25,
  kSamplerWaveform_RisingSaw = 26,
  kSamplerWaveform_Triangle = 27,
  kSamplerWaveform_Square = 28,
  kSamplerWaveform_FallingSaw = 29
};
enum {
  kSamplerTransform_Linear = 1,
  kSamplerTransform_Concave = 2,
  kSamplerTransform_Convex = 3,
  kSamplerTransform_Switch = 4
};

/* What moves a connection: a MIDI controller by its number, an envelope or LFO of the same layer by its identifier, or
   one of these. */
enum {
  kSamplerSource_PolyPressure = 160,
  kSamplerSource_ChannelPressure = 208,
  kSamplerSource_PitchWheel = 224,
  kSamplerSource_BendRange = 241,
  kSamplerSource_FineTuning = 242,
  kSamplerSource_CoarseTuning = 243,
  kSamplerSource_ModulationDepth = 246,
  kSamplerSource_Key = 300,
  kSamplerSource_Velocity = 301,
  kSamplerSource_FirstPerformanceParameter = 1000, /* the unit's parameter of that number; there are eight */
  kSamplerSource_LastPerformanceParameter = 1007
};

/* An instrument of a DLS or SoundFont 2 bank. In General MIDI the melodic ones are in the bank 0x79 0, and the
   percussion in 0x78 0. Setting it gives kFileError_FileNotFound when there is no such file, kFileError_EndOfFile when
   it is empty or cut short, and kUnitError_InvalidFile when it is no bank of the kind that its name ends in: .sf2, or
   .dls. */
typedef struct AUSamplerBankPreset {
  QLURLRef bank;
  UInt8 bankMSB;
  UInt8 bankLSB;
  UInt8 program;
} AUSamplerBankPreset;

typedef struct AUSamplerRange {
  UInt8 low;
  UInt8 high;
} AUSamplerRange;

typedef struct AUSamplerConnectionData {
  UInt32 source;
  UInt32 destination;
  Float32 scale;
  UInt32 transform;
  UInt32 inverse;
  UInt32 bipolar;
  UInt32 control;
} AUSamplerConnectionData;

/* Adds something, and tells its identifier. */
#pragma pack(push, 4)
typedef struct AUSamplerNewElement {
  union {
    QLURLRef sampleURL;
    const AUSamplerConnectionData* connection;
    UInt32 sample;
    UInt8 reserved[64];
  } from;
  UInt32 identifier; /* written by the unit */
} AUSamplerNewElement;
#pragma pack(pop)

/* Lets a performance parameter move something. One end of the range is 0, or they differ in sign only. */
typedef struct AUSamplerParameterMapping {
  UInt32 parameter;
  UInt32 destination;
  Float32 minimum;
  Float32 maximum;
  QLStringRef name; /* may be null; whoever reads it releases it */
} AUSamplerParameterMapping;

typedef struct AUSamplerEnvelopeStageData {
  UInt32 stage;
  UInt32* curve; /* kSamplerCurve_...; written when the property is read */
  UInt32 reserved;
} AUSamplerEnvelopeStageData;

typedef struct AUSamplerSampleInfo {
  UInt32 sample;
  UInt32 hasNoURL;
  QLURLRef url;          /* released by the caller, as is the name */
  QLStringRef name;      /* may be null */
  QLStringRef copyright; /* may be null; not released by the caller */
  AudioStreamBasicDescription format;
  UInt64 byteSize;
} AUSamplerSampleInfo;

#endif
