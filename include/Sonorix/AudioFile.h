#ifndef SONORIX_AUDIOFILE_H
#define SONORIX_AUDIOFILE_H

/* Opens, reads, creates and changes audio files. Calls on one file wait for each other; calls on different files
   run side by side.

   A recording that nobody closes, because the program crashes, can be read when it is linear PCM (in WAVE, AIFF, HVF
   or NeXT files) or AAC in an ADTS file. MPEG-4 files, and HVF files with packets that vary in size, get their table of
   packets when they are closed: without it their sound is lost. */

#include <Sonorix/SonorixBase.h>

typedef struct OpaqueAudioFileID* AudioFileID;

enum {
  kFileType_HVF = 0x68766666,  /* 'hvff' */
  kFileType_AIFF = 0x41494646, /* 'AIFF' */
  kFileType_AIFC = 0x41494643, /* 'AIFC' */
  kFileType_WAVE = 0x57415645, /* 'WAVE' */
  kFileType_NeXT = 0x4E655854, /* 'NeXT' */
  kFileType_MP1 = 0x4D504731,  /* 'MPG1' */
  kFileType_MP2 = 0x4D504732,  /* 'MPG2' */
  kFileType_MP3 = 0x4D504733,  /* 'MPG3' */
  kFileType_ADTS = 0x61647473, /* 'adts' */
  kFileType_AC3 = 0x61632D33,  /* 'ac-3' */
  kFileType_AMR = 0x616D7266,  /* 'amrf' */
  kFileType_MP4 = 0x6D703466,  /* 'mp4f' */
  kFileType_M4A = 0x6D346166,  /* 'm4af' */
  kFileType_3GP = 0x33677070,  /* '3gpp' */
  kFileType_3GP2 = 0x33677032  /* '3gp2' */
};

enum { kFilePermission_Read = 1, kFilePermission_Write = 2, kFilePermission_ReadWrite = 3 };

/* Flags for new files. */
enum {
  kNewFile_EraseExisting = 1,  /* replace a file that exists */
  kNewFile_NoPageAlignment = 2 /* save the room that lets the audio data start on a memory page */
};

enum {
  kFileError_UnsupportedFileType = 0x7479703F,   /* 'typ?': no sound file that is known, or a folder */
  kFileError_UnsupportedDataFormat = 0x666D743F, /* 'fmt?' */
  kFileError_UnsupportedProperty = 0x7074793F,   /* 'pty?' */
  kFileError_BadPropertySize = 0x2173697A,       /* '!siz' */
  kFileError_Permissions = 0x70726D3F,           /* 'prm?' */
  kFileError_NotOptimized = 0x6F70746D,          /* 'optm': the audio data would have to grow over what follows it */
  kFileError_InvalidChunk = 0x63686B3F,          /* 'chk?': something in the file is missing or malformed */
  kFileError_TooBig = 0x6F66663F,                /* 'off?': beyond what the file type can hold */
  kFileError_InvalidPacket = 0x70636B3F,         /* 'pck?': no such packet, or not the place to write one */
  kFileError_InvalidFile = 0x6474613F,           /* 'dta?': empty, or its contents are damaged */
  kFileError_NotEnoughPackets = 0x6D6F7265,      /* 'more': too few packets are known for an estimate */
  kFileError_UnsupportedOperation = 0x6F703F3F,  /* 'op??' */
  kFileError_Unspecified = 0x7768743F,           /* 'wht?' */
  kFileError_NotOpen = -38,
  kFileError_EndOfFile = -39,
  kFileError_Position = -40, /* the bytes could not be read or written there */
  kFileError_FileNotFound = -43,
  kFileError_FileExists = -48,
  kFileError_InvalidCookie = -206 /* the magic cookie is missing, malformed or unknown */
};

/* What AudioFileGetProperty answers. The caller releases QL references. A file without markers has a marker list of
   size 0 and leaves the caller's memory as it is.

   The keys and values of info dictionaries are strings: "title", "subtitle", "artist", "album", "composer",
   "lyricist", "track number", "year", "genre", "tempo", "key signature", "comments", "copyright", "ISRC",
   "encoding application", "source bit depth" and, only when read, "approximate duration in seconds". M4A and HVF files
   can be given one; MP4 and 3GP files take it and drop it. WAVE, AIFF and HVF files can be given markers.

   Whoever writes packets of his own into an MPEG-4 file sets its magic cookie first, from the encoder
   (kConverterProperty_EncoderCookie) or the recording queue (kQueueProperty_MagicCookie): else the first write gives
   kFileError_InvalidCookie. Only AC-3 does without. In the end he tells with kFileProperty_PacketTableInfo how many
   frames the encoder or the queue has put before the recording (kConverterProperty_PrimeInfo): else the first 2112 of
   AAC are left out when it is read. */
enum {
  kFileProperty_NumberBytes = 0x62636E74,      /* 'bcnt': SInt64: bytes of audio data; may be lowered */
  kFileProperty_NumberPackets = 0x70636E74,    /* 'pcnt': SInt64; may be lowered */
  kFileProperty_DataFormat = 0x64666D74,       /* 'dfmt': AudioStreamBasicDescription */
  kFileProperty_FormatList = 0x666C7374,       /* 'flst': AudioFormatListItem[], the best first */
  kFileProperty_MagicCookie = 0x6D676963,      /* 'mgic': bytes that complete the data format; see above */
  kFileProperty_ChannelLayout = 0x636D6170,    /* 'cmap': AudioChannelLayout with all its descriptions */
  kFileProperty_PacketTableInfo = 0x706E666F,  /* 'pnfo': AudioFilePacketTableInfo */
  kFileProperty_DeferSizeUpdates = 0x64737A75, /* 'dszu': UInt32: whether sizes may be stale until the file is closed */
  kFileProperty_DataOffset = 0x646F6666,       /* 'doff': SInt64: where the audio data starts in the file */
  kFileProperty_FileType = 0x66666D74,         /* 'ffmt': OSType */
  kFileProperty_IsOptimized = 0x6F70746D,      /* 'optm': UInt32: whether the audio data can grow */
  kFileProperty_MaximumPacketSize = 0x70737A65,    /* 'psze': UInt32: bytes; may read the whole file */
  kFileProperty_PacketSizeUpperBound = 0x706B7562, /* 'pkub': UInt32: bytes; no packet is larger */
  kFileProperty_BitRate = 0x62726174,              /* 'brat': UInt32: bits a second */
  kFileProperty_EstimatedDuration = 0x65647572,    /* 'edur': Float64: seconds */
  kFileProperty_IsAtEnd = 0x656F663F,              /* 'eof?': UInt32: whether the last read or write reached the end */
  kFileProperty_SourceBitDepth = 0x73627464,       /* 'sbtd': SInt32: before compression; negative for floating point */
  kFileProperty_InfoDictionary = 0x696E666F,       /* 'info': QLDictionaryRef */
  kFileProperty_SoundCheckDictionary = 0x73636463, /* 'scdc': QLDictionaryRef */
  kFileProperty_AlbumArtwork = 0x61617274,         /* 'aart': QLDataRef */
  kFileProperty_Lyrics = 0x4C595243,               /* 'LYRC': QLStringRef */
  kFileProperty_ID3Tag = 0x69643374,               /* 'id3t': the whole tag; may be set before any audio */
  kFileProperty_MarkerList = 0x6D6B6C73,           /* 'mkls': AudioFileMarkerList */
  kFileProperty_RegionList = 0x72676C73,           /* 'rgls': AudioFileRegionList */
  kFileProperty_ChunkIDs = 0x63686964,             /* 'chid': UInt32[]: the kinds of chunks in the file */
  kFileProperty_ReserveDuration = 0x72737276,      /* 'rsrv': Float64: seconds to keep room for; MPEG-4 files: 300 */
  kFileProperty_AudioTrackCount = 0x61746374,      /* 'atct': UInt32 */
  kFileProperty_UseAudioTrack = 0x7561746B,        /* 'uatk': UInt32: index of the track to read */
  kFileProperty_PacketToFrame = 0x706B6672,        /* 'pkfr': AudioFileFrameTranslation: packet -> frame */
  kFileProperty_FrameToPacket = 0x6672706B,        /* 'frpk': AudioFileFrameTranslation: frame -> packet and offset */
  kFileProperty_PacketToByte = 0x706B6279,         /* 'pkby': AudioBytePacketTranslation: packet -> byte */
  kFileProperty_ByteToPacket = 0x6279706B          /* 'bypk': AudioBytePacketTranslation: byte -> packet and offset */
};

/* What AudioFileGetGlobalInfo answers: specifier -> value. The specifier of a string is a pointer to its reference;
   extensions are in lower case and have no point. The caller releases QL references. */
enum {
  kFileTypeInfo_Readable = 0x61667266,           /* 'afrf': none -> OSType[] */
  kFileTypeInfo_Writable = 0x61667766,           /* 'afwf': none -> OSType[] */
  kFileTypeInfo_AllKTCTypeCodes = 0x616B7463,    /* 'aktc': none -> UInt32[] */
  kFileTypeInfo_AllExtensions = 0x616C7874,      /* 'alxt': none -> QLArrayRef of strings */
  kFileTypeInfo_AllMIMETypes = 0x616D696D,       /* 'amim': none -> QLArrayRef of strings */
  kFileTypeInfo_AllUTIs = 0x61757469,            /* 'auti': none -> QLArrayRef of strings */
  kFileTypeInfo_Extensions = 0x66657874,         /* 'fext': OSType -> QLArrayRef of strings */
  kFileTypeInfo_UTIs = 0x66757469,               /* 'futi': OSType -> QLArrayRef of strings */
  kFileTypeInfo_MIMETypes = 0x666D696D,          /* 'fmim': OSType -> QLArrayRef of strings */
  kFileTypeInfo_FileTypeName = 0x66746E6D,       /* 'ftnm': OSType -> QLStringRef */
  kFileTypeInfo_KTCTypeCodes = 0x666B7463,       /* 'fktc': OSType -> UInt32[] */
  kFileTypeInfo_FormatIDs = 0x666D6964,          /* 'fmid': OSType -> UInt32[] */
  kFileTypeInfo_StreamDescriptions = 0x73646964, /* 'sdid': AudioFileTypeWithFormat -> AudioStreamBasicDescription[] */
  kFileTypeInfo_TypesForExtension = 0x74657874,  /* 'text': QLStringRef, "wav" -> OSType[] */
  kFileTypeInfo_TypesForUTI = 0x74757469,        /* 'tuti': QLStringRef -> OSType[] */
  kFileTypeInfo_TypesForMIMEType = 0x746D696D,   /* 'tmim': QLStringRef -> OSType[] */
  kFileTypeInfo_TypesForKTCTypeCode = 0x746B7463 /* 'tktc': UInt32 -> OSType[] */
};

typedef struct AudioFileTypeWithFormat {
  OSType fileType;
  UInt32 formatID;
} AudioFileTypeWithFormat;

#pragma pack(push, 4)
typedef struct AudioFileFrameTranslation {
  SInt64 frame;
  SInt64 packet;
  UInt32 frameOffsetInPacket;
} AudioFileFrameTranslation;
#pragma pack(pop)

enum { kBytePacketTranslation_IsEstimate = 1 };

typedef struct AudioBytePacketTranslation {
  SInt64 byte; /* from the start of the audio data */
  SInt64 packet;
  UInt32 byteOffsetInPacket;
  UInt32 flags;
} AudioBytePacketTranslation;

typedef struct AudioFileMarkerTime {
  UInt8 smpteTime[4];
  UInt32 subframeSampleOffset;
} AudioFileMarkerTime;

typedef struct AudioFileMarker {
  Float64 framePosition;
  QLStringRef name; /* may be null; the caller releases those of a list it was given */
  SInt32 markerID;
  AudioFileMarkerTime time;
  UInt32 type;
  UInt16 reserved;
  UInt16 channel;
} AudioFileMarker;

typedef struct AudioFileMarkerList {
  UInt32 smpteTimeType;
  UInt32 numberMarkers;
  AudioFileMarker markers[1]; /* as many as numberMarkers says */
} AudioFileMarkerList;

typedef struct AudioFileRegion {
  UInt32 regionID;
  QLStringRef name; /* as in AudioFileMarker */
  UInt32 flags;
  UInt32 numberMarkers;
  AudioFileMarker markers[1]; /* as many as numberMarkers says */
} AudioFileRegion;

/* The regions differ in size: each starts where the markers of the one before it end. */
typedef struct AudioFileRegionList {
  UInt32 smpteTimeType;
  UInt32 numberRegions;
  AudioFileRegion regions[1];
} AudioFileRegionList;

/* An application's own storage. Each gets the client pointer of the call that named it. */
typedef OSStatus (*AudioFileReadCallback)(void* clientData, SInt64 position, UInt32 requestCount, void* buffer,
                                          UInt32* outActualCount);
typedef OSStatus (*AudioFileWriteCallback)(void* clientData, SInt64 position, UInt32 requestCount, const void* buffer,
                                           UInt32* outActualCount);
typedef SInt64 (*AudioFileGetSizeCallback)(void* clientData);
typedef OSStatus (*AudioFileSetSizeCallback)(void* clientData, SInt64 size);

SONORIX_BEGIN

/* The type hint may be 0. It helps where the contents of the file do not tell what it is. */
SONORIX_EXPORT OSStatus AudioFileOpenURL(QLURLRef url, SInt8 permissions, OSType typeHint, AudioFileID* outFile);
/* Only for reading when neither a write nor a set-size callback is given. */
SONORIX_EXPORT OSStatus AudioFileOpenWithCallbacks(void* clientData, AudioFileReadCallback readProc,
                                                   AudioFileWriteCallback writeProc,
                                                   AudioFileGetSizeCallback getSizeProc,
                                                   AudioFileSetSizeCallback setSizeProc, OSType typeHint,
                                                   AudioFileID* outFile);
SONORIX_EXPORT OSStatus AudioFileCreateWithURL(QLURLRef url, OSType fileType, const AudioStreamBasicDescription* format,
                                               UInt32 flags, AudioFileID* outFile);
/* What the storage holds is lost. */
SONORIX_EXPORT OSStatus AudioFileInitializeWithCallbacks(void* clientData, AudioFileReadCallback readProc,
                                                         AudioFileWriteCallback writeProc,
                                                         AudioFileGetSizeCallback getSizeProc,
                                                         AudioFileSetSizeCallback setSizeProc, OSType fileType,
                                                         const AudioStreamBasicDescription* format, UInt32 flags,
                                                         AudioFileID* outFile);

/* Finishes the file. When that fails, because the disk is full for example, the file stays open where it can: make
   room and close it again. */
SONORIX_EXPORT OSStatus AudioFileClose(AudioFileID file);
/* Puts the audio data last, so that it can grow. */
SONORIX_EXPORT OSStatus AudioFileOptimize(AudioFileID file);

/* Positions count from the start of the audio data. Counts are what to move before and what was moved after the
   call. A caller that will not need the data again soon turns useCache off. */

SONORIX_EXPORT OSStatus AudioFileReadBytes(AudioFileID file, UInt8 useCache, SInt64 startByte, UInt32* ioNumberBytes,
                                           void* outBuffer);
SONORIX_EXPORT OSStatus AudioFileWriteBytes(AudioFileID file, UInt8 useCache, SInt64 startByte, UInt32* ioNumberBytes,
                                            const void* buffer);
/* The buffer holds ioNumberPackets of the largest packets. Fewer packets than asked for: the data ends there. */
SONORIX_EXPORT OSStatus AudioFileReadPackets(AudioFileID file, UInt8 useCache, UInt32* outNumberBytes,
                                             AudioStreamPacketDescription* outPacketDescriptions, SInt64 startPacket,
                                             UInt32* ioNumberPackets, void* outBuffer);
/* The buffer holds ioNumberBytes; as many whole packets are read as fit. */
SONORIX_EXPORT OSStatus AudioFileReadPacketData(AudioFileID file, UInt8 useCache, UInt32* ioNumberBytes,
                                                AudioStreamPacketDescription* outPacketDescriptions, SInt64 startPacket,
                                                UInt32* ioNumberPackets, void* outBuffer);
/* After a failure ioNumberPackets tells how many packets are in the file nevertheless. */
SONORIX_EXPORT OSStatus AudioFileWritePackets(AudioFileID file, UInt8 useCache, UInt32 numberBytes,
                                              const AudioStreamPacketDescription* packetDescriptions,
                                              SInt64 startPacket, UInt32* ioNumberPackets, const void* buffer);

SONORIX_EXPORT OSStatus AudioFileGetPropertyInfo(AudioFileID file, UInt32 propertyID, UInt32* outSize,
                                                 UInt32* outWritable);
SONORIX_EXPORT OSStatus AudioFileGetProperty(AudioFileID file, UInt32 propertyID, UInt32* ioSize, void* outValue);
SONORIX_EXPORT OSStatus AudioFileSetProperty(AudioFileID file, UInt32 propertyID, UInt32 size, const void* value);

/* Chunks of an application's own, in the file types that have them. */
SONORIX_EXPORT OSStatus AudioFileCountUserData(AudioFileID file, UInt32 userDataID, UInt32* outCount);
SONORIX_EXPORT OSStatus AudioFileGetUserDataSize(AudioFileID file, UInt32 userDataID, UInt32 index, UInt32* outSize);
SONORIX_EXPORT OSStatus AudioFileGetUserData(AudioFileID file, UInt32 userDataID, UInt32 index, UInt32* ioSize,
                                             void* outData);
SONORIX_EXPORT OSStatus AudioFileSetUserData(AudioFileID file, UInt32 userDataID, UInt32 index, UInt32 size,
                                             const void* data);
SONORIX_EXPORT OSStatus AudioFileRemoveUserData(AudioFileID file, UInt32 userDataID, UInt32 index);

SONORIX_EXPORT OSStatus AudioFileGetGlobalInfoSize(UInt32 propertyID, UInt32 specifierSize, const void* specifier,
                                                   UInt32* outSize);
SONORIX_EXPORT OSStatus AudioFileGetGlobalInfo(UInt32 propertyID, UInt32 specifierSize, const void* specifier,
                                               UInt32* ioSize, void* outValue);

SONORIX_END

#endif
