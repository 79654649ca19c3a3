#include "CodecTable.h"

#include "utility/Status.h"

namespace {

constexpr CodecRow kCodecs[] = {
    {.formatID = kFormatID_AAC,
     .name = "MPEG-4 AAC",
     .codecID = AV_CODEC_ID_AAC,
     .cookie = CookieForm::kESDescriptor,
     .packetFrames = 1024,
     .maximumEncodedChannels = 6,
     .channelBitRate = 64000,
     .bitRates = {8000, 512000}},
    {.formatID = kFormatID_HEAAC,
     .name = "MPEG-4 HE AAC",
     .codecID = AV_CODEC_ID_AAC,
     .cookie = CookieForm::kESDescriptor,
     .packetFrames = 2048},
    {.formatID = kFormatID_HEAACv2,
     .name = "MPEG-4 HE AAC v2",
     .codecID = AV_CODEC_ID_AAC,
     .cookie = CookieForm::kESDescriptor,
     .packetFrames = 2048},
    {.formatID = kFormatID_MP1, .name = "MPEG Layer 1", .codecID = AV_CODEC_ID_MP1, .packetFrames = 384},
    {.formatID = kFormatID_MP2, .name = "MPEG Layer 2", .codecID = AV_CODEC_ID_MP2, .packetFrames = 1152},
    {.formatID = kFormatID_MP3, .name = "MPEG Layer 3", .codecID = AV_CODEC_ID_MP3, .packetFrames = 1152},
    {.formatID = kFormatID_Lossless,
     .name = "Lossless",
     .codecID = AV_CODEC_ID_ALAC,
     .cookie = CookieForm::kLosslessConfig,
     .packetFrames = 4096,
     .maximumEncodedChannels = 8},
    {.formatID = kFormatID_IMA4,
     .name = "IMA 4:1",
     .codecID = AV_CODEC_ID_ADPCM_IMA_QT,
     .packetFrames = 64,
     .channelPacketBytes = 34,
     .maximumEncodedChannels = 2},
    {.formatID = kFormatID_AC3,
     .name = "AC-3",
     .codecID = AV_CODEC_ID_AC3,
     .packetFrames = 1536,
     .maximumEncodedChannels = 6,
     .channelBitRate = 96000,
     .bitRates = {32000, 640000}},
    {.formatID = kFormatID_AMR,
     .name = "AMR Narrowband",
     .codecID = AV_CODEC_ID_AMR_NB,
     .cookie = CookieForm::kSpeechBox,
     .packetFrames = 160},
    {
        .formatID = kFormatID_ADPCM,
        .name = "MS ADPCM",
        .codecID = AV_CODEC_ID_ADPCM_MS,
        .cookie = CookieForm::kWaveFormat,
        .channelHeadBytes = 7,
        .headFrames = 2,
    },
    {
        .formatID = kFormatID_DVIADPCM,
        .name = "DVI ADPCM",
        .codecID = AV_CODEC_ID_ADPCM_IMA_WAV,
        .cookie = CookieForm::kWaveFormat,
        .channelHeadBytes = 4,
        .headFrames = 1,
    },
};

}  // namespace

std::span<const CodecRow> CodecTable() { return kCodecs; }
