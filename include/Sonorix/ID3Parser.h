#ifndef SONORIX_ID3PARSER_H
#define SONORIX_ID3PARSER_H

/* Reads an ID3 tag, version 1 or 2, without loading it whole. */

#include <Sonorix/SonorixBase.h>

typedef struct OpaqueID3ParserID* ID3ParserID;

enum {
  kID3ParserRead_Deliver = 0, /* hand out a pointer to at least that many bytes, and their count */
  kID3ParserRead_Release = 1  /* the bytes of the last delivery are no longer needed */
};

/* Gives the bytes of the tag from an offset on. Every successful delivery is released before the next. */
typedef OSStatus (*ID3ParserReadProc)(void* clientData, UInt32 mode, UInt32 offset, UInt32 size, const void** outBytes,
                                      UInt32* outCount);

typedef struct ID3FrameInfo {
  UInt32 frameID;   /* its characters, the first most significant; three of them in version 2.2 */
  UInt32 frameSize; /* with the frame's header */
  UInt32 offset;    /* from the start of the tag */
} ID3FrameInfo;

/* Names the index-th frame with an ID. ID 0 stands for any. */
typedef struct ID3FrameSpecifier {
  UInt32 frameID;
  UInt32 index;
} ID3FrameSpecifier;

enum {
  kID3ParserProperty_TagVersion = 0x74766572, /* 'tver', UInt32: 1 to 4 */
  kID3ParserProperty_TagSize = 0x7473697A,    /* 'tsiz', UInt32: bytes */
  kID3ParserProperty_FrameCount = 0x66636E74, /* 'fcnt', UInt32 */
  kID3ParserProperty_FrameInfo = 0x66696E66,  /* 'finf', ID3FrameInfo; specifier: ID3FrameSpecifier */
  kID3ParserProperty_FrameData = 0x66646174   /* 'fdat', QLTypeRef to release; specifier: offset of the frame, UInt32 */
};

enum {
  kID3ParserError_BadSize = 0x73697A3F,         /* 'siz?' */
  kID3ParserError_UnknownProperty = 0x7072703F, /* 'prp?' */
  kID3ParserError_BadSpecifier = 0x7370663F,    /* 'spf?' */
  kID3ParserError_NoSuchFrame = 0x6E6F663F,     /* 'nof?' */
  kID3ParserError_SingleFrame = 0x6966723F,     /* 'ifr?': a tag has at most one frame with that ID */
  kID3ParserError_Unspecified = 0x7768743F      /* 'wht?' */
};

SONORIX_BEGIN

SONORIX_EXPORT OSStatus ID3ParserOpen(void* clientData, ID3ParserReadProc readProc, ID3ParserID* outParser);

SONORIX_EXPORT OSStatus ID3ParserGetProperty(ID3ParserID parser, UInt32 specifierSize, const void* specifier,
                                             UInt32 propertyID, UInt32* ioValueSize, void* outValue);

SONORIX_EXPORT OSStatus ID3ParserClose(ID3ParserID parser);

SONORIX_END

#endif
