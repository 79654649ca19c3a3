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
typedef unsigned char Boolean;

/* 0 is success; small negative numbers are generic errors; most others are four-character codes. */
typedef SInt32 OSStatus;

/* Four ASCII characters, the first in the most significant byte. */
typedef UInt32 OSType;

/* A four-character code from its text: SONORIX_4CC("lpcm"). */
#define SONORIX_4CC(text)                                                                     \
  ((OSType)(((UInt32)(UInt8)(text)[0] << 24) | ((UInt32)(UInt8)(text)[1] << 16) |             \
            ((UInt32)(UInt8)(text)[2] << 8) | (UInt32)(UInt8)(text)[3]))

/* How audio data is laid out. A field of 0 is unspecified. */
#pragma pack(push, 4)
typedef struct AudioStreamBasicDescription {
  Float64 sampleRate;
  UInt32 formatID; /* 'lpcm' for linear PCM */
  UInt32 formatFlags;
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
  Float32 coordinates[3];
} AudioChannelDescription;

typedef struct AudioChannelLayout {
  UInt32 layoutTag; /* layout number in the high half, channel count in the low half */
  UInt32 channelBitmap;
  UInt32 numberChannelDescriptions;
  AudioChannelDescription channelDescriptions[1]; /* as many as numberChannelDescriptions says */
} AudioChannelLayout;

enum {
  kChannelLayoutTag_UseDescriptions = 0,
  kChannelLayoutTag_UseBitmap = 0x10000,
  kChannelLayoutTag_Mono = 0x640001,
  kChannelLayoutTag_Stereo = 0x650002
};

typedef struct SMPTETime {
  SInt16 subframes;
  SInt16 subframeDivisor;
  UInt32 counter;
  UInt32 type;
  UInt32 flags;
  SInt16 hours;
  SInt16 minutes;
  SInt16 seconds;
  SInt16 frames;
} SMPTETime;

typedef struct AudioTimeStamp {
  Float64 sampleTime;
  UInt64 hostTime;
  Float64 rateScalar;
  UInt64 wordClockTime;
  SMPTETime smpteTime;
  UInt32 flags; /* which of the times are valid */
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

/* References of the object runtime (see Quillon/Quillon.h). */
typedef const void* QLTypeRef;
typedef const void* QLStringRef;
typedef const void* QLDataRef;
typedef const void* QLArrayRef;
typedef const void* QLDictionaryRef;
typedef const void* QLPropertyListRef;
typedef const void* QLURLRef;
typedef const void* QLBundleRef;
typedef const void* QLRunLoopRef;

#endif
