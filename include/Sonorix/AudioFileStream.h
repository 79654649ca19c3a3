#ifndef SONORIX_AUDIOFILESTREAM_H
#define SONORIX_AUDIOFILESTREAM_H

/* Parses an audio file that arrives in pieces. The client passes on the bytes as they come; the stream says what it
   learns about the audio as soon as it knows it, and hands out each packet once it is whole. A stream is for one
   thread at a time and calls its client on that thread, only from inside AudioFileStreamParseBytes. */

#include <Sonorix/AudioFile.h>

typedef struct OpaqueAudioFileStreamID* AudioFileStreamID;

/* A property is known, or an event has happened. The flags are 1 when the value can be asked for from now on, and 0
   when that is so during this call only. */
typedef void (*AudioFileStreamPropertyListener)(void* clientData, AudioFileStreamID stream, UInt32 propertyID,
                                                UInt32* ioFlags);
/* Whole packets, valid during the call. Formats with packets of one size give no descriptions. */
typedef void (*AudioFileStreamPacketsProc)(void* clientData, UInt32 numberBytes, UInt32 numberPackets, const void* data,
                                           AudioStreamPacketDescription* descriptions);

enum { kFileStreamParse_Discontinuity = 1 /* the bytes do not follow those of the last call */ };
enum { kFileStreamSeek_OffsetIsEstimated = 1 };

enum {
  kFileStreamError_UnsupportedFileType = 0x7479703F, /* 'typ?' */
  kFileStreamError_UnsupportedProperty = 0x7074793F, /* 'pty?' */
  kFileStreamError_BadPropertySize = 0x2173697A,     /* '!siz' */
  kFileStreamError_NotOptimized = 0x6F70746D,        /* 'optm': not laid out to be played as it arrives */
  kFileStreamError_InvalidPacket = 0x70636B3F,       /* 'pck?' */
  kFileStreamError_InvalidFile = 0x6474613F,         /* 'dta?' */
  kFileStreamError_ValueUnknown = 0x756E6B3F,        /* 'unk?': this stream does not have it */
  kFileStreamError_MoreDataNeeded = 0x6D6F7265,      /* 'more': not yet */
  kFileStreamError_Discontinuity = 0x64736321,       /* 'dsc!': this file type cannot go on after a gap */
  kFileStreamError_Unspecified = 0x7768743F          /* 'wht?' */
};

/* Beside those of audio files: 'ffmt', 'dfmt', 'flst', 'mgic', 'cmap', 'bcnt', 'pcnt', 'doff', 'psze', 'pkub', 'brat',
   'pnfo', 'pkfr', 'frpk', 'pkby' and 'bypk'. */
enum {
  kFileStreamProperty_ReadyToProducePackets = 0x72656479, /* 'redy': UInt32: all that will be known is known */
  kFileStreamProperty_AverageBytesPerPacket = 0x61627070, /* 'abpp': Float64 */
  kFileStreamProperty_OptionalProperties = 0x6F707470, /* 'optp': UInt32[]: events that the client wants to hear of */
  kFileStreamProperty_PrivateData = 0x50524956,  /* 'PRIV': only for 'optp': believe the codec's header in a tag */
  kFileStreamProperty_ID3TagOffset = 0x69643365, /* 'id3e': SInt32: from the start of the bytes now parsed */
  /* 'alfc': UInt32: MPEG audio of another format is not left out; set it when 'ffmt' is told, not before */
  kFileStreamProperty_AcceptAnyFormat = 0x616C6663
};

SONORIX_BEGIN

/* The type hint may be 0 for a stream that begins as a file does. One that is joined in its midst, as live radio is,
   needs it: kFileType_MP3 or kFileType_ADTS. */
SONORIX_EXPORT OSStatus AudioFileStreamOpen(void* clientData, AudioFileStreamPropertyListener propertyListener,
                                            AudioFileStreamPacketsProc packetsProc, OSType fileTypeHint,
                                            AudioFileStreamID* outStream);
/* No bytes at all say that the stream has ended: what was held back comes out. */
SONORIX_EXPORT OSStatus AudioFileStreamParseBytes(AudioFileStreamID stream, UInt32 numberBytes, const void* data,
                                                  UInt32 flags);
/* The client goes on with the bytes at the offset, which counts from the start of the audio data. It parses them
   without kFileStreamParse_Discontinuity, which would end a WAVE stream. */
SONORIX_EXPORT OSStatus AudioFileStreamSeek(AudioFileStreamID stream, SInt64 packetOffset, SInt64* outDataByteOffset,
                                            UInt32* ioFlags);
SONORIX_EXPORT OSStatus AudioFileStreamGetPropertyInfo(AudioFileStreamID stream, UInt32 propertyID, UInt32* outSize,
                                                       UInt8* outWritable);
SONORIX_EXPORT OSStatus AudioFileStreamGetProperty(AudioFileStreamID stream, UInt32 propertyID, UInt32* ioSize,
                                                   void* outData);
SONORIX_EXPORT OSStatus AudioFileStreamSetProperty(AudioFileStreamID stream, UInt32 propertyID, UInt32 size,
                                                   const void* data);
/* May be called from a callback. None comes afterwards. */
SONORIX_EXPORT OSStatus AudioFileStreamClose(AudioFileStreamID stream);

SONORIX_END

#endif
