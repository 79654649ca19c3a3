#ifndef SONORIX_AUDIOCONVERTER_H
#define SONORIX_AUDIOCONVERTER_H

/* Converters: from any linear-PCM layout to any other, and to and from compressed formats. One thread at a time
   uses a converter.

   The media server converts for the application where a codec is hardware, and AMR and Speex whenever it runs. It may
   refuse a program that has not been granted the codec. */

#include <Sonorix/SonorixBase.h>

typedef struct OpaqueAudioConverter* AudioConverterRef;

/* Supplies input. In: the packets wanted and a list with the source format's buffers, all empty. Out: the packets
   there are, which may be fewer or more, and the buffers pointing at them; no packets end the input. Where more will
   come later, return a status of your own with no packets: the converting call gives what it has with that status, and
   the next one goes on from there. The data stays valid until the call that asked for it returns. A compressed source
   with packets of varying size also needs their descriptions. Inside the procedure its converter refuses to convert, to
   change shape or to be disposed of. */
typedef OSStatus (*AudioConverterInputProc)(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                                            AudioStreamPacketDescription** outPacketDescriptions, void* clientData);

/* Frames at the ends that are no part of the recording. A decoder that is given them leaves them out; an encoder tells
   what it has put there. */
typedef struct AudioConverterPrimeInfo {
  UInt32 leadingFrames;
  UInt32 trailingFrames;
} AudioConverterPrimeInfo;

/* To fewer channels a converter drops sound, unless Downmix or a channel map is set. It keeps the first channels: mono
   is the left one of stereo. With channel layouts on both sides it keeps those of the same place: mono is the centre of
   5.1.

   SampleRateQuality chooses the filter of a change of sample rate. The converters of files, queues and units start
   with 127, those that an application makes with 64: to a higher rate, what lies above a fifth of the old one is then
   distorted audibly, and 127 takes hardly more work. To a lower rate, what the new one cannot hold is removed from 33
   on; the higher the quality, the more of the rest stays. Up to 32 it comes back as other tones. Without a change of
   rate there is no such property.

   PrimeInfo of a decoder trims when it is set: so many frames are dropped at the start and at the end of the stream. */
enum {
  kConverterProperty_SourceFormat = 0x61636964,        /* 'acid', AudioStreamBasicDescription */
  kConverterProperty_DestinationFormat = 0x61636F64,   /* 'acod', AudioStreamBasicDescription */
  kConverterProperty_InputChannelLayout = 0x69636C20,  /* 'icl ', AudioChannelLayout */
  kConverterProperty_OutputChannelLayout = 0x6F636C20, /* 'ocl ', AudioChannelLayout */
  kConverterProperty_ChannelMap = 0x63686D70, /* 'chmp', SInt32[]: an input channel for each output channel, or -1 */
  kConverterProperty_Downmix = 0x646D6978,    /* 'dmix', UInt32: mix channels where their numbers differ; 0 at first */
  kConverterProperty_SampleRateQuality = 0x73726371,       /* 'srcq', UInt32: 0 to 127, see above */
  kConverterProperty_SampleRateInitialPhase = 0x73726370,  /* 'srcp', Float64: from 0, below 1 */
  kConverterProperty_PrimeMethod = 0x70726D6D,             /* 'prmm', UInt32: kConverterPrimeMethod_... */
  kConverterProperty_PrimeInfo = 0x7072696D,               /* 'prim', AudioConverterPrimeInfo */
  kConverterProperty_MinimumInputSize = 0x6D696273,        /* 'mibs', UInt32: bytes */
  kConverterProperty_MinimumOutputSize = 0x6D6F6273,       /* 'mobs', UInt32: bytes */
  kConverterProperty_MaximumInputSize = 0x78696273,        /* 'xibs', UInt32: bytes */
  kConverterProperty_MaximumInputPacketSize = 0x78697073,  /* 'xips', UInt32: bytes */
  kConverterProperty_MaximumOutputPacketSize = 0x786F7073, /* 'xops', UInt32: bytes */
  kConverterProperty_InputSizeForOutputSize = 0x63696273,  /* 'cibs', UInt32: output bytes in, input bytes out */
  kConverterProperty_OutputSizeForInputSize = 0x636F6273,  /* 'cobs', UInt32: input bytes in, output bytes out */
  kConverterProperty_Settings = 0x61637073,      /* 'acps', QLArrayRef of a dictionary for each step that has some */
  kConverterProperty_BitDepthHint = 0x61636264,  /* 'acbd', UInt32: of the source of an encoder */
  kConverterProperty_DecoderCookie = 0x646D6763, /* 'dmgc', bytes */
  kConverterProperty_EncoderCookie = 0x636D6763, /* 'cmgc', bytes */
  kConverterProperty_BitRate = 0x62726174,       /* 'brat', UInt32 */
  kConverterProperty_CodecQuality = 0x63647175,  /* 'cdqu', UInt32 */
  kConverterProperty_FormatList = 0x666C7374,    /* 'flst', AudioFormatListItem[] */
  kConverterProperty_ApplicableBitRates = 0x61656272,      /* 'aebr', AudioValueRange[] */
  kConverterProperty_AvailableBitRates = 0x76656272,       /* 'vebr', AudioValueRange[] */
  kConverterProperty_ApplicableSampleRates = 0x61657372,   /* 'aesr', AudioValueRange[] */
  kConverterProperty_AvailableSampleRates = 0x76657372,    /* 'vesr', AudioValueRange[] */
  kConverterProperty_AvailableChannelLayouts = 0x6165636C, /* 'aecl', UInt32[]: layout tags */
  kConverterProperty_EncoderSampleRate = 0x616A7372,       /* 'ajsr', Float64 */
  kConverterProperty_DitherAlgorithm = 0x64697468,         /* 'dith', UInt32: set in the media server only */
  kConverterProperty_DitherBitDepth = 0x64626974           /* 'dbit', UInt32: set in the media server only */
};

/* The last SampleRateQuality, and the last kUnitProperty_RenderQuality of a unit. */
enum { kSampleRateQuality_Highest = 127 };

/* What a rate converter's filter reads before the first frame and after the last one. */
enum {
  kConverterPrimeMethod_Pre = 0,    /* frames that the caller gives */
  kConverterPrimeMethod_Normal = 1, /* silence */
  kConverterPrimeMethod_None = 2    /* silence, with the output late by the filter's delay */
};

enum {
  kConverterError_FormatNotSupported = 0x666D743F,    /* 'fmt?' */
  kConverterError_OperationNotSupported = 0x6F703F3F, /* 'op??': not by this converter, or not now */
  kConverterError_PropertyNotSupported = 0x70726F70,  /* 'prop' */
  kConverterError_InvalidInputSize = 0x696E737A,      /* 'insz' */
  kConverterError_InvalidOutputSize = 0x6F74737A,     /* 'otsz' */
  kConverterError_BadPropertySize = 0x2173697A,       /* '!siz' */
  kConverterError_InputRateOutOfRange = 0x21697372,   /* '!isr' */
  kConverterError_OutputRateOutOfRange = 0x216F7372,  /* '!osr' */
  kConverterError_NoPacketDescriptions = 0x21706B64,  /* '!pkd': for packets of varying size */
  kConverterError_BadBitDepth = 0x21626470,           /* '!bdp' */
  kConverterError_Unspecified = 0x77686174,           /* 'what' */

  /* Of converters that work in the media server. */
  kConverterError_NotPermitted = 0x7065726D,    /* 'perm': the program may not use the codec */
  kConverterError_HardwareInUse = 0x68776975,   /* 'hwiu': another program has the hardware now */
  kConverterError_ServerDied = 0x64696564,      /* 'died': make a new converter */
  kConverterError_WrongBufferCount = 0x216E6266 /* '!nbf': of the input */
};

SONORIX_BEGIN

SONORIX_EXPORT OSStatus AudioConverterNew(const AudioStreamBasicDescription* source,
                                          const AudioStreamBasicDescription* destination,
                                          AudioConverterRef* outConverter);
/* The classes are codecs in order of preference. */
SONORIX_EXPORT OSStatus AudioConverterNewSpecific(const AudioStreamBasicDescription* source,
                                                  const AudioStreamBasicDescription* destination, UInt32 numberClasses,
                                                  const AudioClassDescription* classes,
                                                  AudioConverterRef* outConverter);
SONORIX_EXPORT OSStatus AudioConverterDispose(AudioConverterRef converter);
/* Forgets the input so far, to start with another stream. */
SONORIX_EXPORT OSStatus AudioConverterReset(AudioConverterRef converter);

/* outSize and outWritable may be null. */
SONORIX_EXPORT OSStatus AudioConverterGetPropertyInfo(AudioConverterRef converter, UInt32 propertyID, UInt32* outSize,
                                                      UInt8* outWritable);
SONORIX_EXPORT OSStatus AudioConverterGetProperty(AudioConverterRef converter, UInt32 propertyID, UInt32* ioSize,
                                                  void* outValue);
SONORIX_EXPORT OSStatus AudioConverterSetProperty(AudioConverterRef converter, UInt32 propertyID, UInt32 size,
                                                  const void* value);

/* Converts until the packets asked for are there, the buffers are full or the input ends. Then the packet count and
   the byte sizes say what was written; no packets is the end. The descriptions may be null. */
SONORIX_EXPORT OSStatus AudioConverterFillComplexBuffer(AudioConverterRef converter, AudioConverterInputProc inputProc,
                                                        void* clientData, UInt32* ioPackets, AudioBufferList* ioOutput,
                                                        AudioStreamPacketDescription* outPacketDescriptions);
/* One interleaved block, where packets have a constant size on both sides. */
SONORIX_EXPORT OSStatus AudioConverterConvertBuffer(AudioConverterRef converter, UInt32 inputSize, const void* input,
                                                    UInt32* ioOutputSize, void* output);
/* One block to as many frames: linear PCM without a change of sample rate. */
SONORIX_EXPORT OSStatus AudioConverterConvertComplexBuffer(AudioConverterRef converter, UInt32 numberFrames,
                                                           const AudioBufferList* input, AudioBufferList* output);

/* For codecs that run in hardware. */
SONORIX_EXPORT OSStatus AudioConverterAcquireHardwareCodec(AudioConverterRef converter);
SONORIX_EXPORT OSStatus AudioConverterReleaseHardwareCodec(AudioConverterRef converter);

SONORIX_END

#endif
