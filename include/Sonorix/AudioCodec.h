#ifndef SONORIX_AUDIOCODEC_H
#define SONORIX_AUDIOCODEC_H

/* Codecs: components that decode a compressed format into linear PCM or encode into it. One thread at a time
   uses an instance. */

#include <Sonorix/AudioComponent.h>

typedef AudioComponentInstance AudioCodec;

enum {
  kComponentType_Codec = 0x61636463,   /* 'acdc' */
  kComponentType_Decoder = 0x61646563, /* 'adec'; the subtype is the compressed format */
  kComponentType_Encoder = 0x61656E63, /* 'aenc' */
  /* The manufacturer of those that run in hardware of their own. */
  kComponentManufacturer_Hardware = 0x71766877 /* 'qvhw' */
};

/* Selectors of the methods that a codec's plug-in offers, each serving the function of the same name. */
typedef enum AudioCodecSelector {
  kCodecSelector_GetPropertyInfo = 1,
  kCodecSelector_GetProperty = 2,
  kCodecSelector_SetProperty = 3,
  kCodecSelector_Initialize = 4,
  kCodecSelector_Uninitialize = 5,
  kCodecSelector_AppendInputData = 6,
  kCodecSelector_ProduceOutputPackets = 7,
  kCodecSelector_Reset = 8,
  kCodecSelector_AppendInputBufferList = 9,
  kCodecSelector_ProduceOutputBufferList = 10,
  kCodecSelector_AcquireHardware = 11,
  kCodecSelector_ReleaseHardware = 12
} AudioCodecSelector;

enum {
  kCodecProperty_IsInitialized = 0x696E6974,          /* 'init', UInt32 */
  kCodecProperty_CurrentInputFormat = 0x69666D74,     /* 'ifmt', AudioStreamBasicDescription */
  kCodecProperty_CurrentOutputFormat = 0x6F666D74,    /* 'ofmt', AudioStreamBasicDescription */
  kCodecProperty_InputBufferSize = 0x74627566,        /* 'tbuf', UInt32: bytes */
  kCodecProperty_UsedInputBufferSize = 0x75627566,    /* 'ubuf', UInt32: bytes */
  kCodecProperty_PacketFrames = 0x70616B66,           /* 'pakf', UInt32 */
  kCodecProperty_MaximumPacketSize = 0x70616B62,      /* 'pakb', UInt32: bytes */
  kCodecProperty_MaximumPacketSizeFor = 0x70616B78,   /* 'pakx', AudioFormatInfo in, UInt32 out */
  kCodecProperty_MinimumOutputPackets = 0x6D6E6F70,   /* 'mnop', UInt32: for each produce call */
  kCodecProperty_TakesAllInput = 0x67726479,          /* 'grdy', UInt32: take what fits, not only what is asked */
  kCodecProperty_MagicCookie = 0x6B756B69,            /* 'kuki', bytes */
  kCodecProperty_PrimeInfo = 0x7072696D,              /* 'prim', UInt32[2]: leading and trailing frames */
  kCodecProperty_VariablePacketSizes = 0x76706B3F,    /* 'vpk?', UInt32 */
  kCodecProperty_FormatName = 0x6C666F72,             /* 'lfor', QLStringRef */
  kCodecProperty_BitRate = 0x62726174,                /* 'brat', UInt32 */
  kCodecProperty_AvailableBitRates = 0x61627274,      /* 'abrt', AudioValueRange[] */
  kCodecProperty_ApplicableBitRates = 0x62727461,     /* 'brta', AudioValueRange[]: with the current settings */
  kCodecProperty_AvailableInputRates = 0x61697372,    /* 'aisr', AudioValueRange[] */
  kCodecProperty_AvailableOutputRates = 0x616F7372,   /* 'aosr', AudioValueRange[] */
  kCodecProperty_ApplicableOutputRates = 0x6F737261,  /* 'osra', AudioValueRange[] */
  kCodecProperty_CurrentOutputRate = 0x636F7372,      /* 'cosr', Float64 */
  kCodecProperty_ChoosesOutputRate = 0x75727372,      /* 'ursr', UInt32: a rate that was set does not count */
  kCodecProperty_IndependentInputRate = 0x6C6D7263,   /* 'lmrc', UInt32: not bound to the output rate */
  kCodecProperty_AvailableChannelCounts = 0x636D6E63, /* 'cmnc', UInt32[] */
  kCodecProperty_AvailableOutputLayouts = 0x616F636C, /* 'aocl', UInt32[]: layout tags */
  kCodecProperty_InputChannelLayout = 0x69636C20,     /* 'icl ', AudioChannelLayout */
  kCodecProperty_OutputChannelLayout = 0x6F636C20,    /* 'ocl ', AudioChannelLayout */
  kCodecProperty_Quality = 0x73726371,                /* 'srcq', UInt32 */
  kCodecProperty_Settings = 0x61637320,               /* 'acs ', QLDictionaryRef */
  kCodecProperty_FormatInfo = 0x61636669,             /* 'acfi', AudioFormatInfo, its format completed */
  kCodecProperty_FormatList = 0x6163666C,             /* 'acfl', CodecFormatListRequest in, AudioFormatListItem[] out */
  kCodecProperty_CookieOfADTSFrame = 0x6D327364,      /* 'm2sd', CodecFrameRequest: decoders of 'aac ' */
  kCodecProperty_InputFormatsForOutput = 0x6966346F,  /* 'if4o', AudioStreamBasicDescription[], the first one in */
  kCodecProperty_OutputFormatsForInput = 0x6F663469,  /* 'of4i', AudioStreamBasicDescription[], the first one in */
  kCodecProperty_InputFormats = 0x69666D23,           /* 'ifm#', AudioStreamBasicDescription[] */
  kCodecProperty_OutputFormats = 0x6F666D23           /* 'ofm#', AudioStreamBasicDescription[] */
};

/* What a codec finds at the start of the buffer into which it writes its format list. */
typedef struct CodecFormatListRequest {
  UInt32 magicCookieSize;
  const void* magicCookie;
} CodecFormatListRequest;

/* A whole ADTS frame, for the magic cookie of its stream. Without a cookie pointer the size alone is answered. */
typedef struct CodecFrameRequest {
  UInt32 frameSize;
  const void* frame;
  UInt32 magicCookieSize; /* in: room, out: what the cookie takes, 0 when there is none */
  void* magicCookie;
} CodecFrameRequest;

/* What a produce call reports beside its status. */
enum {
  kCodecProduced_Failure = 1,
  kCodecProduced_Success = 2,
  kCodecProduced_MorePending = 3, /* more output without new input */
  kCodecProduced_NeedsInput = 4,
  kCodecProduced_EndOfStream = 5
};

enum {
  kCodecError_UnknownProperty = 0x77686F3F, /* 'who?' */
  kCodecError_Refused = 0x6E6F7065,         /* 'nope' */
  kCodecError_BadData = 0x21646174,         /* '!dat' */
  kCodecError_SmallBuffer = 0x21627566,     /* '!buf' */
  kCodecError_Unspecified = 0x77686174      /* 'what' */
};

SONORIX_BEGIN

/* outSize and outWritable may be null. */
SONORIX_EXPORT OSStatus AudioCodecGetPropertyInfo(AudioCodec codec, UInt32 propertyID, UInt32* outSize,
                                                  UInt8* outWritable);
SONORIX_EXPORT OSStatus AudioCodecGetProperty(AudioCodec codec, UInt32 propertyID, UInt32* ioSize, void* outData);
SONORIX_EXPORT OSStatus AudioCodecSetProperty(AudioCodec codec, UInt32 propertyID, UInt32 size, const void* data);

/* A null format leaves the current one. */
SONORIX_EXPORT OSStatus AudioCodecInitialize(AudioCodec codec, const AudioStreamBasicDescription* inputFormat,
                                             const AudioStreamBasicDescription* outputFormat, const void* magicCookie,
                                             UInt32 magicCookieSize);
SONORIX_EXPORT OSStatus AudioCodecUninitialize(AudioCodec codec);

/* In: what is offered. Out: what the codec took. An offer of nothing ends the input: the codec then gives what it still
   holds, and kCodecProduced_EndOfStream. */
SONORIX_EXPORT OSStatus AudioCodecAppendInputData(AudioCodec codec, const void* data, UInt32* ioDataSize,
                                                  UInt32* ioPackets,
                                                  const AudioStreamPacketDescription* packetDescriptions);
/* In: room and packets wanted. Out: bytes and packets produced. */
SONORIX_EXPORT OSStatus AudioCodecProduceOutputPackets(AudioCodec codec, void* outData, UInt32* ioDataSize,
                                                       UInt32* ioPackets,
                                                       AudioStreamPacketDescription* outPacketDescriptions,
                                                       UInt32* outStatus);
SONORIX_EXPORT OSStatus AudioCodecReset(AudioCodec codec);

/* The same two for linear PCM with a buffer for each channel. */
SONORIX_EXPORT OSStatus AudioCodecAppendInputBufferList(AudioCodec codec, const AudioBufferList* bufferList,
                                                        UInt32* ioPackets,
                                                        const AudioStreamPacketDescription* packetDescriptions,
                                                        UInt32* outBytesConsumed);
SONORIX_EXPORT OSStatus AudioCodecProduceOutputBufferList(AudioCodec codec, AudioBufferList* bufferList,
                                                          UInt32* ioPackets,
                                                          AudioStreamPacketDescription* outPacketDescriptions,
                                                          UInt32* outStatus);

SONORIX_EXPORT OSStatus AudioCodecAcquireHardware(AudioCodec codec);
SONORIX_EXPORT OSStatus AudioCodecReleaseHardware(AudioCodec codec);

SONORIX_END

#endif
