#ifndef SONORIX_EXTAUDIOFILE_H
#define SONORIX_EXTAUDIOFILE_H

/* Audio files that are read and written in the linear-PCM format that the application wants, whatever format they
   hold. Set that client data format first: without one a file gives and takes its own data, a packet at a time when it
   is compressed. A new client format takes a file that is read back to its first frame. One thread at a time uses a
   file.

   Surround sound is read in the order of the file's channel layout, which begins with the centre in AAC files, and
   written in that of a layout's bitmap: left, right, centre, low frequencies, surround. A client channel layout chooses
   another.

   To fewer channels it drops sound: mono is the left channel of stereo, and the centre of 5.1, and stereo is the two
   front speakers of 5.1. Set kConverterProperty_Downmix of the file's converter (kExtFileProperty_AudioConverter) to 1
   for a mix of all, after the client format. */

#include <Sonorix/AudioConverter.h>
#include <Sonorix/AudioFile.h>

typedef struct OpaqueExtAudioFile* ExtAudioFileRef;

enum {
  kExtFileProperty_FileDataFormat = 0x66666D74,       /* 'ffmt': AudioStreamBasicDescription */
  kExtFileProperty_FileChannelLayout = 0x66636C6F,    /* 'fclo': AudioChannelLayout */
  kExtFileProperty_ClientDataFormat = 0x63666D74,     /* 'cfmt': AudioStreamBasicDescription: what is read or written */
  kExtFileProperty_ClientChannelLayout = 0x63636C6F,  /* 'cclo': AudioChannelLayout: set it after the format */
  kExtFileProperty_CodecManufacturer = 0x636D616E,    /* 'cman': UInt32: set it before the client format */
  kExtFileProperty_AudioConverter = 0x61636E76,       /* 'acnv': AudioConverterRef */
  kExtFileProperty_AudioFile = 0x6166696C,            /* 'afil': AudioFileID */
  kExtFileProperty_FileMaxPacketSize = 0x666D7073,    /* 'fmps': UInt32 */
  kExtFileProperty_ClientMaxPacketSize = 0x636D7073,  /* 'cmps': UInt32 */
  kExtFileProperty_NumberFrames = 0x2366726D,         /* '#frm': SInt64 */
  kExtFileProperty_ConverterConfig = 0x61636366,      /* 'accf': QLArrayRef: settings of the converter */
  kExtFileProperty_IOBufferSize = 0x696F6273,         /* 'iobs': UInt32: bytes */
  kExtFileProperty_IOBuffer = 0x696F6266,             /* 'iobf': void*: the application's own; null takes it back */
  kExtFileProperty_PacketTable = 0x78707469,          /* 'xpti': AudioFilePacketTableInfo */
  kExtFileProperty_Instrumentation = 0x24696E64,      /* '$ind': QLDictionaryRef to release */
  kExtFileProperty_EnableInstrumentation = 0x24696E73 /* '$ins': UInt32 */
};

enum {
  kExtFileError_CodecUnavailable_InputConsumed = -66559,
  kExtFileError_CodecUnavailable_InputNotConsumed = -66560, /* give the same frames again */
  kExtFileError_UnknownProperty = -66561,
  kExtFileError_BadPropertySize = -66562,
  kExtFileError_NonPCMClientFormat = -66563,
  kExtFileError_BadChannelLayout = -66564,
  kExtFileError_InvalidOperationOrder = -66565,
  kExtFileError_InvalidDataFormat = -66566,
  kExtFileError_MaxPacketSizeUnknown = -66567,
  kExtFileError_InvalidSeek = -66568,
  kExtFileError_AsyncWriteTooLarge = -66569,
  kExtFileError_AsyncWriteOverrun = -66570 /* frames were lost: the disk could not keep up */
};

SONORIX_BEGIN

SONORIX_EXPORT OSStatus ExtAudioFileOpenURL(QLURLRef url, ExtAudioFileRef* outFile);
/* The audio file stays the caller's and must outlive the extended one. */
SONORIX_EXPORT OSStatus ExtAudioFileWrapAudioFileID(AudioFileID file, UInt8 forWriting, ExtAudioFileRef* outFile);
/* Of a compressed format the ID, the sample rate and the number of channels are enough. The channel layout may be null.
   The flags are those of AudioFileCreateWithURL. */
SONORIX_EXPORT OSStatus ExtAudioFileCreateWithURL(QLURLRef url, OSType fileType,
                                                  const AudioStreamBasicDescription* format,
                                                  const AudioChannelLayout* channelLayout, UInt32 flags,
                                                  ExtAudioFileRef* outFile);
/* Writes what is left and closes the file. The status is that of the first write that failed: then audio is missing. */
SONORIX_EXPORT OSStatus ExtAudioFileDispose(ExtAudioFileRef file);

/* Frames wanted before, frames read after; none at the end. */
SONORIX_EXPORT OSStatus ExtAudioFileRead(ExtAudioFileRef file, UInt32* ioNumberFrames, AudioBufferList* ioData);
/* After a failure, as on a full disk, give the same frames again: the file then holds them once. Whoever
   goes on with others loses as many of them. */
SONORIX_EXPORT OSStatus ExtAudioFileWrite(ExtAudioFileRef file, UInt32 numberFrames, const AudioBufferList* data);
/* For threads that must not wait: the frames are kept and written by another thread. Call it once with 0 frames and
   no data first, on a thread that may wait, to prepare. Reports what went wrong with earlier frames. */
SONORIX_EXPORT OSStatus ExtAudioFileWriteAsync(ExtAudioFileRef file, UInt32 numberFrames, const AudioBufferList* data);
/* Only for files that are read. The frame is one of the file, at the file's sample rate; with a client format of
   another rate Tell counts on from it in the client's frames. */
SONORIX_EXPORT OSStatus ExtAudioFileSeek(ExtAudioFileRef file, SInt64 frame);
SONORIX_EXPORT OSStatus ExtAudioFileTell(ExtAudioFileRef file, SInt64* outFrame);

SONORIX_EXPORT OSStatus ExtAudioFileGetPropertyInfo(ExtAudioFileRef file, UInt32 propertyID, UInt32* outSize,
                                                    UInt8* outWritable);
SONORIX_EXPORT OSStatus ExtAudioFileGetProperty(ExtAudioFileRef file, UInt32 propertyID, UInt32* ioSize,
                                                void* outValue);
SONORIX_EXPORT OSStatus ExtAudioFileSetProperty(ExtAudioFileRef file, UInt32 propertyID, UInt32 size,
                                                const void* value);

SONORIX_END

#endif
