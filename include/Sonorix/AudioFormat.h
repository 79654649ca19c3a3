#ifndef SONORIX_AUDIOFORMAT_H
#define SONORIX_AUDIOFORMAT_H

/* What the system knows of formats: which it can decode and encode, how they are named, how channels are laid
   out and mixed, and what the headers of compressed streams mean. */

#include <Sonorix/SonorixBase.h>

/* Each question is a property. Its specifier says what the question is about. "Layout" below is an
   AudioChannelLayout with all its descriptions, "tag" the UInt32 of one; the caller releases QL references. */
enum {
  /* Codecs. Specifiers of the encoder questions: a format ID, an AudioStreamBasicDescription or
     AudioClassDescription[]. */
  kFormatProperty_DecodableFormats = 0x61636966,     /* 'acif': none -> format ID[] */
  kFormatProperty_EncodableFormats = 0x61636F66,     /* 'acof': none -> format ID[] */
  kFormatProperty_Decoders = 0x61766465,             /* 'avde': format ID -> AudioClassDescription[] */
  kFormatProperty_Encoders = 0x6176656E,             /* 'aven': format ID -> AudioClassDescription[] */
  kFormatProperty_EncodeSampleRates = 0x61657372,    /* 'aesr': encoder -> AudioValueRange[] */
  kFormatProperty_EncodeBitRates = 0x61656272,       /* 'aebr': encoder -> AudioValueRange[] */
  kFormatProperty_EncodeNumberChannels = 0x61766E63, /* 'avnc': AudioStreamBasicDescription -> SInt32[] */
  kFormatProperty_EncodeChannelLayouts = 0x6165636C, /* 'aecl': AudioStreamBasicDescription -> tag[] */

  /* Formats. */
  kFormatProperty_FormatList = 0x666C7374,          /* 'flst': AudioFormatInfo[ForCodec] -> AudioFormatListItem[] */
  kFormatProperty_OutputFormatList = 0x6F666C73,    /* 'ofls': AudioFormatInfo[ForCodec] -> AudioFormatListItem[] */
  kFormatProperty_FirstPlayableFormat = 0x6670666C, /* 'fpfl': AudioFormatListItem[] -> UInt32 index */
  kFormatProperty_FormatInfo = 0x666D7469,          /* 'fmti': cookie or none -> AudioStreamBasicDescription */
  kFormatProperty_FormatIsVBR = 0x66766272,         /* 'fvbr': format ID or description -> UInt32 */
  kFormatProperty_NeedsDescriptions = 0x66657866,   /* 'fexf': the same: whether packets need descriptions */
  kFormatProperty_FormatIsEncrypted = 0x63727970,   /* 'cryp': format ID -> UInt32 */
  kFormatProperty_FormatName = 0x666E616D,          /* 'fnam': AudioStreamBasicDescription -> QLStringRef */

  /* Channel layouts. */
  kFormatProperty_NumberOfChannels = 0x6E63686D,        /* 'nchm': layout -> UInt32 */
  kFormatProperty_ValidateChannelLayout = 0x7661636C,   /* 'vacl': layout -> nothing but the status */
  kFormatProperty_TagsForNumberOfChannels = 0x74616763, /* 'tagc': UInt32 -> tag[] */
  kFormatProperty_BitmapForTag = 0x626D7467,            /* 'bmtg': tag -> UInt32 */
  kFormatProperty_ChannelLayoutForBitmap = 0x636D7062,  /* 'cmpb': UInt32 -> layout */
  kFormatProperty_ChannelLayoutForTag = 0x636D706C,     /* 'cmpl': tag -> layout */
  kFormatProperty_TagForChannelLayout = 0x636D7074,     /* 'cmpt': layout -> tag */
  kFormatProperty_ChannelLayoutName = 0x6C6F6E6D,       /* 'lonm': layout -> QLStringRef */
  kFormatProperty_ChannelLayoutSimpleName = 0x6C736E6D, /* 'lsnm': layout -> QLStringRef */
  kFormatProperty_ChannelName = 0x636E616D,             /* 'cnam': AudioChannelDescription or label -> QLStringRef */
  kFormatProperty_ChannelShortName = 0x63736E6D,        /* 'csnm': AudioChannelDescription or label -> QLStringRef */

  /* Mixing. A pair of layouts is const AudioChannelLayout*[2]: input, output. */
  kFormatProperty_ChannelMap = 0x63686D70,    /* 'chmp': pair -> SInt32[]: input of each output channel, or -1 */
  kFormatProperty_MatrixMixMap = 0x6D6D6170,  /* 'mmap': pair -> Float32[inputs][outputs] */
  kFormatProperty_PanningMatrix = 0x70616E6D, /* 'panm': AudioPanningInfo -> Float32[] */
  kFormatProperty_BalanceFade = 0x62616C66,   /* 'balf': AudioBalanceFade -> Float32[] */

  /* Headers of compressed streams. An ES descriptor is the magic cookie of MPEG-4 audio; a decoder configuration
     is the descriptor in it. The packed header is {format ID, UInt16, UInt8 1, UInt8 N, N configuration bytes},
     numbers big-endian. */
  kFormatProperty_FormatFromESDescriptor = 0x65737364,        /* 'essd' -> AudioStreamBasicDescription */
  kFormatProperty_FormatFromDecoderConfig = 0x65647364,       /* 'edsd' -> AudioStreamBasicDescription */
  kFormatProperty_LayoutFromESDescriptor = 0x6573636C,        /* 'escl' -> layout */
  kFormatProperty_LayoutFromDecoderConfig = 0x6564636C,       /* 'edcl' -> layout */
  kFormatProperty_ESDescriptorFromDecoderConfig = 0x65736465, /* 'esde' -> bytes */
  kFormatProperty_DecoderConfigFromESDescriptor = 0x65657364, /* 'eesd' -> bytes */
  kFormatProperty_FormatFromMPEGPacket = 0x61646D70,          /* 'admp' -> AudioStreamBasicDescription */
  kFormatProperty_FormatIDFromSampleEntry = 0x69736669,       /* 'isfi': entry of an MPEG-4 file -> format ID */
  kFormatProperty_MagicCookieFromSampleEntry = 0x69736D63,    /* 'ismc': entry of an MPEG-4 file -> bytes */
  kFormatProperty_ID3TagSize = 0x69643373,                    /* 'id3s': first 10 bytes of a tag -> UInt32 */
  kFormatProperty_ID3TagDictionary = 0x69643364,              /* 'id3d': whole tag -> QLDictionaryRef */
  kFormatProperty_PackedHeader = 0x63686C73,                  /* 'chls': CodecHeaderRequest -> packed header */
  kFormatProperty_FormatFromPackedHeader = 0x78686173,        /* 'xhas' -> AudioStreamBasicDescription */
  kFormatProperty_LayoutFromPackedHeader = 0x7868636C,        /* 'xhcl' -> layout */
  kFormatProperty_MagicCookieFromPackedHeader = 0x78686D63,   /* 'xhmc' -> bytes */
  kFormatProperty_ValueFromPackedHeader = 0x78687066          /* 'xhpf' -> UInt32 */
};

enum {
  kFormatError_PropertyNotSupported = 0x70726F70, /* 'prop' */
  kFormatError_BadSpecifierSize = 0x21737063,     /* '!spc' */
  kFormatError_BadPropertySize = 0x2173697A,      /* '!siz' */
  kFormatError_UnsupportedFormat = 0x666D743F,    /* 'fmt?' */
  kFormatError_UnknownFormat = 0x21666D74,        /* '!fmt' */
  kFormatError_Unspecified = 0x77686174,          /* 'what' */
  kFormatError_BadData = 0x21646174,              /* '!dat' */
  kFormatError_NoCodec = -9405
};

/* A format whose list only one codec is to give. */
typedef struct AudioFormatInfoForCodec {
  AudioFormatInfo info;
  AudioClassDescription codec;
} AudioFormatInfoForCodec;

enum { kPanningMode_SoundField = 3, kPanningMode_VectorBased = 4 };

/* Where a source of one channel stands among the speakers of a layout. */
typedef struct AudioPanningInfo {
  UInt32 panningMode;
  UInt32 coordinateFlags; /* as in AudioChannelDescription */
  Float32 coordinates[3];
  Float32 gainScale;
  const AudioChannelLayout* outputLayout;
} AudioPanningInfo;

enum { kBalanceFade_Linear = 0, kBalanceFade_EqualPower = 1 };

typedef struct AudioBalanceFade {
  Float32 leftRightBalance; /* -1 left to 1 right */
  Float32 backFrontFade;    /* -1 back to 1 front */
  UInt32 type;
  const AudioChannelLayout* layout;
} AudioBalanceFade;

typedef struct CodecHeaderRequest {
  AudioStreamBasicDescription format;
  UInt8 reserved[32];
  UInt32 value; /* its low half is carried in the header */
  UInt32 magicCookieSize;
  const void* magicCookie;
} CodecHeaderRequest;

SONORIX_BEGIN

/* How many bytes AudioFormatGetProperty will write. The lists of decodable and encodable formats want exactly that
   room, others also take more. */
SONORIX_EXPORT OSStatus AudioFormatGetPropertyInfo(UInt32 propertyID, UInt32 specifierSize, const void* specifier,
                                                   UInt32* outSize);

/* ioSize: the room before, the bytes written after. */
SONORIX_EXPORT OSStatus AudioFormatGetProperty(UInt32 propertyID, UInt32 specifierSize, const void* specifier,
                                               UInt32* ioSize, void* outValue);

SONORIX_END

#endif
