#include "format/FormatNames.h"

#include <algorithm>
#include <cstdio>

#include "AudioConverter/ConverterRegistry.h"
#include "format/FormatLists.h"
#include "format/LocalizedText.h"

namespace {

constexpr char kFormatTable[] = "FormatNames";

template <class ID>
struct FormatNameRecord {
  ID id;
  const char* name;
};

constexpr UInt32 kMPEGLayer3InWave = 0x6D730055;

constexpr FormatNameRecord<UInt32> kFormats[] = {
    {kFormatID_MP3, "MPEG Layer 3"},
    {kFormatID_LinearPCM, "Linear PCM"},
    {FourCC("ZEB3"), "ZEBE 3:1"},
    {FourCC("ZEB6"), "ZEBE 6:1"},
    {kFormatID_ALaw, "A-Law 2:1"},
    {kFormatID_MuLaw, "\\U03BC-Law 2:1"},
    {FourCC("QDMC"), "QDesign"},
    {FourCC("QDM2"), "QDesign Music 2"},
    {FourCC("Qclp"), "Qualcomm PureVoice\\U2122"},
    {kFormatID_IMA4, "IMA 4:1"},
    {FourCC("cac3"), "IMA4"},
    {kFormatID_AAC, "AAC"},
    {kFormatID_AC3, "AC3"},
    {FourCC("celp"), "CELP"},
    {FourCC("hvxc"), "HVXC"},
    {FourCC("twvq"), "TwinVQ"},
    {kMPEGLayer3InWave, "MPEG Layer 3"},
};

// Formats that WAVE files number.
constexpr FormatNameRecord<UInt16> kWaveFormats[] = {
    {2, "Microsoft ADPCM"},
    {5, "IBM CVSD"},
    {16, "OKI ADPCM"},
    {17, "DVI ADPCM"},
    {18, "MEDIASPACE ADPCM"},
    {19, "SIERRA ADPCM"},
    {20, "G723 ADPCM"},
    {21, "DIGISTD"},
    {22, "DIGIFIX"},
    {23, "DIALOGIC OKI ADPCM"},
    {24, "MEDIAVISION ADPCM"},
    {32, "YAMAHA ADPCM"},
    {33, "SONARC"},
    {34, "DSPGROUP TRUESPEECH"},
    {35, "ECHOSC1"},
    {36, "AUDIOFILE AF36"},
    {37, "APTX"},
    {38, "AUDIOFILE AF10"},
    {48, "DOLBY AC2"},
    {49, "GSM610"},
    {50, "MSNAUDIO"},
    {51, "ANTEX ADPCME"},
    {52, "DIGISTD"},
    {53, "DIGIREAL"},
    {54, "DIGIADPCM"},
    {55, "CONTROL RES CR10"},
    {56, "NMS VBXADPCM"},
    {57, "CS IMAADPCM"},
    {58, "ECHOSC3"},
    {59, "ROCKWELL ADPCM"},
    {60, "ROCKWELL DIGITALK"},
    {61, "XEBEC"},
    {64, "G721 ADPCM"},
    {65, "G728 CELP"},
    {80, "MPEG"},
    {85, "MPEGLAYER3"},
    {96, "CIRRUS"},
    {97, "ESPCM"},
    {98, "VOXWARE"},
    {99, "CANOPUS ATRAC"},
    {100, "G726 ADPCM"},
    {101, "G722 ADPCM"},
    {102, "DSAT"},
    {103, "DSAT DISPLAY"},
    {128, "SOFTSOUND"},
    {256, "RHETOREX ADPCM"},
    {512, "CREATIVE ADPCM"},
    {514, "CREATIVE FASTSPEECH8"},
    {515, "CREATIVE FASTSPEECH10"},
    {544, "QUARTERDECK"},
    {768, "FM TOWNS SND"},
    {1024, "BTV DIGITAL"},
    {4096, "OLIGSM"},
    {4097, "OLIADPCM"},
    {4098, "OLICELP"},
    {4099, "OLISBC"},
    {4100, "OLIOPR"},
    {4352, "Lernout & Hauspie"},
    {5120, "NORRIS"},
};
constexpr UInt16 kLastWaveFormat = 0x1400;

template <class ID, size_t kCount>
const char* FindName(const FormatNameRecord<ID> (&records)[kCount], UInt32 id) {
  const auto record = std::ranges::find(records, id, &FormatNameRecord<ID>::id);
  return record != std::end(records) ? record->name : nullptr;
}

std::string Localized(const char* key) { return LocalizedText(key, kFormatTable); }

/// The name that the format's codec has for it.
std::string CodecName(UInt32 formatID) {
  const QLStringRef name = FactoryOfFormat(formatID).GetName();
  if (!name) Throw(kFormatError_UnsupportedFormat);
  return QLUTF8(name);
}

std::string BaseName(UInt32 formatID) {
  const UInt32 family = formatID >> 16;
  const UInt16 waveFormat = formatID & 0xFFFF;
  const bool isWaveFormat = (family == 0x4D53 || family == 0x6D73) && waveFormat <= kLastWaveFormat;  // 'MS', 'ms'
  if (isWaveFormat && formatID != kMPEGLayer3InWave) {
    const char* name = FindName(kWaveFormats, waveFormat);
    if (!name) Throw(kFormatError_UnsupportedFormat);
    return Localized(name);
  }
  const char* name = FindName(kFormats, formatID);
  return name ? Localized(name) : CodecName(formatID);
}

}  // namespace

std::string AudioFormatProperty_FormatName(const AudioStreamBasicDescription& format) {
  std::string name = BaseName(format.formatID);
  if (format.formatID == kFormatID_LinearPCM && format.bitsPerChannel != 0) {
    const UInt32 flags = format.formatFlags;
    name += ", " + std::to_string(format.bitsPerChannel) + " " + Localized("bit") + " " +
            Localized(flags & kStreamFormat_BigEndian ? "big-endian" : "little-endian") + " " +
            Localized(flags & kStreamFormat_Float           ? "floating point"
                      : flags & kStreamFormat_SignedInteger ? "signed integer"
                                                            : "unsigned integer");
  }
  if (format.channelsPerFrame != 0) {
    name += ", " + std::to_string(format.channelsPerFrame) + " " + Localized("channels");
  }
  if (format.sampleRate != 0) {
    char rate[32];
    std::snprintf(rate, sizeof rate, ", %g ", format.sampleRate);
    name += rate + Localized("Hz");
  }
  return name;
}
