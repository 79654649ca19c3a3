#ifndef SONORIX_BASE_H
#define SONORIX_BASE_H

/* The value types that every family of functions shares. */

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#define SONORIX_EXPORT __attribute__((visibility("default")))

#ifdef __cplusplus
#define SONORIX_BEGIN extern "C" {
#define SONORIX_END }
#else
#define SONORIX_BEGIN
#define SONORIX_END
#endif

typedef uint8_t UInt8;
typedef int8_t SInt8;
typedef uint16_t UInt16;
typedef int16_t SInt16;
typedef uint32_t UInt32;
typedef int32_t SInt32;
typedef uint64_t UInt64;
typedef int64_t SInt64;
typedef float Float32;
typedef double Float64;

/* 0 is success. Each family has its errors beside its functions; most are four-character codes. */
typedef SInt32 OSStatus;

/* Errors that every family can give. */
enum {
  kGenericError_Unimplemented = -4, /* not by this object */
  kGenericError_Parameter = -50,    /* a pointer, reference or number that cannot be */
  kGenericError_MemoryFull = -108,
  /* 268435459: nobody serves, or no more: start plenumd. One may be starting, so the first call that needs it waits for
     a second, and after the end of another server for a few. The calls after that do not wait again. */
  kGenericError_NoMediaServer = 0x10000003
};

/* Four ASCII characters, the first in the most significant byte. */
typedef UInt32 OSType;

/* A four-character code from its text: SONORIX_4CC("lpcm"). */
#define SONORIX_4CC(text)                                                                                           \
  ((OSType)(((UInt32)(UInt8)(text)[0] << 24) | ((UInt32)(UInt8)(text)[1] << 16) | ((UInt32)(UInt8)(text)[2] << 8) | \
            (UInt32)(UInt8)(text)[3]))

/* Data formats. AudioFormat.h tells which of them can be decoded and encoded. */
enum {
  kFormatID_LinearPCM = 0x6C70636D, /* 'lpcm' */
  kFormatID_AAC = 0x61616320,       /* 'aac ' */
  kFormatID_HEAAC = 0x61616368,     /* 'aach' */
  kFormatID_HEAACv2 = 0x61616370,   /* 'aacp' */
  kFormatID_Lossless = 0x71766C73,  /* 'qvls' */
  kFormatID_MP1 = 0x2E6D7031,       /* '.mp1' */
  kFormatID_MP2 = 0x2E6D7032,       /* '.mp2' */
  kFormatID_MP3 = 0x2E6D7033,       /* '.mp3' */
  kFormatID_AC3 = 0x61632D33,       /* 'ac-3' */
  kFormatID_CodedAC3 = 0x63616333,  /* 'cac3': AC-3 in bursts, as a digital output takes it */
  kFormatID_AMR = 0x73616D72,       /* 'samr' */
  kFormatID_IMA4 = 0x696D6134,      /* 'ima4' */
  kFormatID_ALaw = 0x616C6177,      /* 'alaw' */
  kFormatID_MuLaw = 0x756C6177,     /* 'ulaw' */
  kFormatID_ADPCM = 0x6D730002,     /* of WAVE files with the format tag 2 */
  kFormatID_DVIADPCM = 0x6D730011   /* with the tag 0x11 */
};

/* How audio data is laid out. A field of 0 is unspecified. Interleaved stereo as floats:
     {44100, kFormatID_LinearPCM, kStreamFormat_Float | kStreamFormat_Packed, 8, 1, 8, 2, 32, 0} */
#pragma pack(push, 4)
typedef struct AudioStreamBasicDescription {
  Float64 sampleRate;
  UInt32 formatID;
  UInt32 formatFlags;    /* of linear PCM: StreamFormatFlags */
  UInt32 bytesPerPacket; /* 0 when packets vary */
  UInt32 framesPerPacket;
  UInt32 bytesPerFrame; /* of one channel when the data is not interleaved */
  UInt32 channelsPerFrame;
  UInt32 bitsPerChannel;
  UInt32 reserved;
} AudioStreamBasicDescription;
#pragma pack(pop)

/* Format flags of linear PCM. */
typedef enum StreamFormatFlags {
  kStreamFormat_Float = 0x1,
  kStreamFormat_BigEndian = 0x2,
  kStreamFormat_SignedInteger = 0x4,
  kStreamFormat_Packed = 0x8,
  kStreamFormat_HighAligned = 0x10,
  kStreamFormat_NonInterleaved = 0x20,
  kStreamFormat_FractionShift = 7, /* the number of fractional bits of fixed-point samples starts here */
  kStreamFormat_FractionMask = 0x3F << 7
} StreamFormatFlags;

/* Where one packet lies and what it holds. */
typedef struct AudioStreamPacketDescription {
  SInt64 startOffset;
  UInt32 variableFramesInPacket; /* 0 when the format's frames per packet hold */
  UInt32 dataByteSize;
} AudioStreamPacketDescription;

typedef struct AudioBuffer {
  UInt32 numberChannels;
  UInt32 dataByteSize;
  void* data;
} AudioBuffer;

/* One buffer for interleaved data, one a channel otherwise. */
typedef struct AudioBufferList {
  UInt32 numberBuffers;
  AudioBuffer buffers[1]; /* as many as numberBuffers says */
} AudioBufferList;

typedef struct AudioChannelDescription {
  UInt32 channelLabel;
  UInt32 channelFlags;
  Float32 coordinates[3]; /* azimuth and elevation in degrees and distance, or x, y, z, as the flags say */
} AudioChannelDescription;

enum { kChannelFlag_Rectangular = 0x1, kChannelFlag_Spherical = 0x2, kChannelFlag_Meters = 0x4 };

/* What a channel is for. Numbered discrete channels count from kChannelLabel_Discrete0. */
typedef enum AudioChannelLabel {
  kChannelLabel_Unused = 0,
  kChannelLabel_Left = 1,
  kChannelLabel_Right = 2,
  kChannelLabel_Center = 3,
  kChannelLabel_LFE = 4,
  kChannelLabel_LeftSurround = 5,
  kChannelLabel_RightSurround = 6,
  kChannelLabel_LeftCenter = 7,
  kChannelLabel_RightCenter = 8,
  kChannelLabel_CenterSurround = 9,
  kChannelLabel_LeftSurroundDirect = 10,
  kChannelLabel_RightSurroundDirect = 11,
  kChannelLabel_TopCenterSurround = 12,
  kChannelLabel_VerticalHeightLeft = 13,
  kChannelLabel_VerticalHeightCenter = 14,
  kChannelLabel_VerticalHeightRight = 15,
  kChannelLabel_TopBackLeft = 16,
  kChannelLabel_TopBackCenter = 17,
  kChannelLabel_TopBackRight = 18,
  kChannelLabel_RearSurroundLeft = 33,
  kChannelLabel_RearSurroundRight = 34,
  kChannelLabel_LeftWide = 35,
  kChannelLabel_RightWide = 36,
  kChannelLabel_LFE2 = 37,
  kChannelLabel_LeftTotal = 38,
  kChannelLabel_RightTotal = 39,
  kChannelLabel_HearingImpaired = 40,
  kChannelLabel_Narration = 41,
  kChannelLabel_Mono = 42,
  kChannelLabel_DialogCentricMix = 43,
  kChannelLabel_CenterSurroundDirect = 44,
  kChannelLabel_Haptic = 45,
  kChannelLabel_ByCoordinates = 100,
  kChannelLabel_AmbisonicW = 200,
  kChannelLabel_AmbisonicX = 201,
  kChannelLabel_AmbisonicY = 202,
  kChannelLabel_AmbisonicZ = 203,
  kChannelLabel_Mid = 204,
  kChannelLabel_Side = 205,
  kChannelLabel_PairX = 206,
  kChannelLabel_PairY = 207,
  kChannelLabel_HeadphonesLeft = 301,
  kChannelLabel_HeadphonesRight = 302,
  kChannelLabel_ClickTrack = 304,
  kChannelLabel_ForeignLanguage = 305,
  kChannelLabel_Discrete = 400,
  kChannelLabel_Discrete0 = 0x10000
} AudioChannelLabel;

#define kChannelLabel_Unknown 0xFFFFFFFFu

/* In the bitmap of a layout, bit i stands for the channel with label i + 1, up to label 18. */
typedef struct AudioChannelLayout {
  UInt32 layoutTag; /* layout number in the high half, channel count in the low half */
  UInt32 channelBitmap;
  UInt32 numberChannelDescriptions;
  AudioChannelDescription channelDescriptions[1]; /* as many as numberChannelDescriptions says */
} AudioChannelLayout;

/* The layouts with names. Those of surround sound are found by their bitmap, channel count or name
   (see AudioFormat.h). */
enum {
  kChannelLayoutTag_UseDescriptions = 0,
  kChannelLayoutTag_UseBitmap = 0x10000,
  kChannelLayoutTag_Mono = 0x640001,
  kChannelLayoutTag_Stereo = 0x650002,
  kChannelLayoutTag_StereoHeadphones = 0x660002,
  kChannelLayoutTag_MatrixStereo = 0x670002,
  kChannelLayoutTag_MidSide = 0x680002,
  kChannelLayoutTag_XY = 0x690002,
  kChannelLayoutTag_Binaural = 0x6A0002,
  kChannelLayoutTag_AmbisonicBFormat = 0x6B0004,
  kChannelLayoutTag_Quadraphonic = 0x6C0004,
  kChannelLayoutTag_Pentagonal = 0x6D0005,
  kChannelLayoutTag_Hexagonal = 0x6E0006,
  kChannelLayoutTag_Octagonal = 0x6F0008,
  kChannelLayoutTag_Cube = 0x700008,
  kChannelLayoutTag_SMPTEDTV = 0x820008,
  kChannelLayoutTag_DiscreteInOrder = 0x930000 /* | number of channels */
};
/* | number of channels */
#define kChannelLayoutTag_Unknown 0xFFFF0000u

typedef struct AudioTimeStamp {
  Float64 sampleTime; /* frames */
  UInt64 hostTime;    /* nanoseconds of CLOCK_MONOTONIC, the same in all processes */
  Float64 rateScalar;
  UInt64 wordClockTime;
  UInt32 smpteTime[6]; /* passed on as it is */
  UInt32 flags;        /* which of the times are valid */
  UInt32 reserved;
} AudioTimeStamp;

enum {
  kAudioTimeStamp_SampleTimeValid = 0x1,
  kAudioTimeStamp_HostTimeValid = 0x2,
  kAudioTimeStamp_RateScalarValid = 0x4,
  kAudioTimeStamp_WordClockTimeValid = 0x8,
  kAudioTimeStamp_SMPTETimeValid = 0x10
};

typedef struct AudioClassDescription {
  OSType type;
  OSType subtype;
  OSType manufacturer;
} AudioClassDescription;

typedef struct AudioValueRange {
  Float64 minimum;
  Float64 maximum;
} AudioValueRange;

/* One of the formats in which a compressed stream can be decoded, the best first. */
#pragma pack(push, 4)
typedef struct AudioFormatListItem {
  AudioStreamBasicDescription format;
  UInt32 channelLayoutTag;
} AudioFormatListItem;
#pragma pack(pop)

/* A format with the magic cookie that completes it. */
typedef struct AudioFormatInfo {
  AudioStreamBasicDescription format;
  const void* magicCookie;
  UInt32 magicCookieSize;
} AudioFormatInfo;

/* Which frames of a compressed recording are the recording: encoders add silence at both ends. */
typedef struct AudioFilePacketTableInfo {
  SInt64 validFrames; /* -1 when unknown */
  SInt32 primingFrames;
  SInt32 remainderFrames;
} AudioFilePacketTableInfo;

/* References of the object runtime (see Quillon/Quillon.h). The first two take any object. */
typedef const void* QLTypeRef;
typedef const void* QLPropertyListRef;
typedef const struct OpaqueQLString* QLStringRef;
typedef const struct OpaqueQLNumber* QLNumberRef;
typedef const struct OpaqueQLBoolean* QLBooleanRef;
typedef const struct OpaqueQLData* QLDataRef;
typedef const struct OpaqueQLArray* QLArrayRef;
typedef const struct OpaqueQLDictionary* QLDictionaryRef;
typedef const struct OpaqueQLDate* QLDateRef;
typedef const struct OpaqueQLURL* QLURLRef;
typedef const struct OpaqueQLBundle* QLBundleRef;
typedef const struct OpaqueQLRunLoop* QLRunLoopRef;

#endif
