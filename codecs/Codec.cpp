#include "Codec.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

#include "Decoder.h"
#include "Encoder.h"
#include "MagicCookie.h"
#include "Sonorix/AudioFormat.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

template <class Value>
Bytes AsBytes(const Value& value) {
  const auto* bytes = reinterpret_cast<const UInt8*>(&value);
  return Bytes(bytes, bytes + sizeof value);
}

template <class Value>
Bytes AsBytes(const std::vector<Value>& values) {
  const auto* bytes = reinterpret_cast<const UInt8*>(values.data());
  return Bytes(bytes, bytes + values.size() * sizeof(Value));
}

/// A request is empty while only the size of the answer is asked for.
template <class Value>
Value Read(ByteSpan bytes) {
  Value value{};
  if (!bytes.empty() && bytes.size() < sizeof value) Throw(kCodecError_BadData);
  if (!bytes.empty()) std::memcpy(&value, bytes.data(), sizeof value);
  return value;
}

ByteSpan CookieOf(const AudioFormatInfo& info) {
  return {static_cast<const UInt8*>(info.magicCookie), info.magicCookie ? info.magicCookieSize : 0};
}

/// The libavcodec layout of the channels as ours: the bits are the same, but surround channels are at the back.
Bytes LayoutOf(const AVChannelLayout& channels) {
  constexpr UInt64 kBack = AV_CH_BACK_LEFT | AV_CH_BACK_RIGHT;
  constexpr UInt64 kSide = AV_CH_SIDE_LEFT | AV_CH_SIDE_RIGHT;
  AudioChannelLayout layout{};
  UInt64 bits = channels.order == AV_CHANNEL_ORDER_NATIVE ? channels.u.mask : 0;
  if ((bits & kSide) == kSide && !(bits & kBack)) bits ^= kBack | kSide;
  if (channels.nb_channels <= 2) {
    layout.layoutTag = channels.nb_channels == 1 ? kChannelLayoutTag_Mono : kChannelLayoutTag_Stereo;
  } else if (bits != 0 && bits >> 18 == 0) {
    layout.layoutTag = kChannelLayoutTag_UseBitmap;
    layout.channelBitmap = static_cast<UInt32>(bits);
  } else {
    layout.layoutTag = kChannelLayoutTag_DiscreteInOrder | channels.nb_channels;
  }
  const Bytes whole = AsBytes(layout);
  return Bytes(whole.begin(), whole.begin() + AudioChannelLayoutSize(0));
}

}  // namespace

struct Codec::Property {
  enum Side { kBoth, kDecoder, kEncoder };

  UInt32 id;
  Side side;
  Bytes (*get)(const Codec& codec, ByteSpan request);
  void (*set)(Codec& codec, ByteSpan value) = nullptr;
};

const Codec::Property Codec::kProperties[] = {
    {kCodecProperty_IsInitialized, Property::kBoth,
     [](const Codec& codec, ByteSpan) { return AsBytes(UInt32{codec.mContext != nullptr}); }},
    {kCodecProperty_CurrentInputFormat, Property::kBoth,
     [](const Codec& codec, ByteSpan) {
       return AsBytes<AudioStreamBasicDescription>(codec.mIsDecoder ? codec.mFormats.coded : codec.mFormats.samples);
     }},
    {kCodecProperty_CurrentOutputFormat, Property::kBoth,
     [](const Codec& codec, ByteSpan) {
       return AsBytes<AudioStreamBasicDescription>(codec.mIsDecoder ? codec.mFormats.samples : codec.mFormats.coded);
     }},
    {kCodecProperty_InputBufferSize, Property::kBoth,
     [](const Codec& codec, ByteSpan) {
       const UInt32 packet = codec.MaximumPacketSize(codec.mFormats.coded);
       const UInt32 samples = codec.mFormats.coded.framesPerPacket * codec.mFormats.samples.bytesPerFrame;
       return AsBytes(codec.mIsDecoder ? std::max(kInputBufferSize, packet) : samples);
     }},
    {kCodecProperty_UsedInputBufferSize, Property::kBoth,
     [](const Codec& codec, ByteSpan) { return AsBytes(codec.mBufferedBytes); }},
    {kCodecProperty_PacketFrames, Property::kBoth,
     [](const Codec& codec, ByteSpan) { return AsBytes<UInt32>(codec.mFormats.coded.framesPerPacket); }},
    {kCodecProperty_MaximumPacketSize, Property::kBoth,
     [](const Codec& codec, ByteSpan) { return AsBytes(codec.MaximumPacketSize(codec.mFormats.coded)); }},
    {kCodecProperty_MagicCookie, Property::kBoth,
     [](const Codec& codec, ByteSpan) {
       if (codec.mRow.cookie == CookieForm::kNone) Throw(kCodecError_UnknownProperty);
       return codec.mFormats.cookie;
     }},
    {kCodecProperty_PrimeInfo, Property::kBoth,
     [](const Codec& codec, ByteSpan) {
       return AsBytes(std::array{codec.mLeadingFrames, codec.mTrailingFrames});
     },
     [](Codec& codec, ByteSpan value) {
       constexpr UInt32 kMostTrailingFrames = 65536;  // decoded frames wait until it is known that others follow
       const auto frames = Read<std::array<UInt32, 2>>(value);
       if (!codec.mIsDecoder || frames[0] != 0 || frames[1] > kMostTrailingFrames) Throw(kCodecError_Refused);
       codec.mTrailingFrames = frames[1];
     }},
    {kCodecProperty_VariablePacketSizes, Property::kBoth,
     [](const Codec& codec, ByteSpan) {
       const bool isConstant = codec.mRow.channelPacketBytes != 0 || codec.mRow.packetFrames == 0;
       return AsBytes(UInt32{!isConstant});
     }},
    {kCodecProperty_BitRate, Property::kEncoder,
     [](const Codec& codec, ByteSpan) {
       if (codec.mRow.channelBitRate == 0) Throw(kCodecError_UnknownProperty);
       return AsBytes(codec.mContext ? static_cast<UInt32>(codec.mContext->bit_rate) : codec.mBitRate);
     },
     [](Codec& codec, ByteSpan value) {
       const auto bitRate = Read<UInt32>(value);
       const AudioValueRange& range = codec.mRow.bitRates;
       if (bitRate < range.minimum || bitRate > range.maximum) Throw(kCodecError_BadData);
       codec.mBitRate = bitRate;
     }},
    {kCodecProperty_AvailableBitRates, Property::kEncoder,
     [](const Codec& codec, ByteSpan) { return codec.ListBitRates(); }},
    {kCodecProperty_ApplicableBitRates, Property::kEncoder,
     [](const Codec& codec, ByteSpan) { return codec.ListBitRates(); }},
    {kCodecProperty_AvailableInputRates, Property::kBoth,
     [](const Codec& codec, ByteSpan) { return AsBytes(codec.SampleRates()); }},
    {kCodecProperty_AvailableOutputRates, Property::kBoth,
     [](const Codec& codec, ByteSpan) { return AsBytes(codec.SampleRates()); }},
    {kCodecProperty_ApplicableOutputRates, Property::kEncoder,
     [](const Codec& codec, ByteSpan) { return AsBytes(codec.SampleRates()); }},
    {kCodecProperty_CurrentOutputRate, Property::kEncoder,
     [](const Codec& codec, ByteSpan) { return AsBytes<Float64>(codec.mFormats.coded.sampleRate); }},
    {kCodecProperty_AvailableChannelCounts, Property::kEncoder,
     [](const Codec& codec, ByteSpan) {
       std::vector<UInt32> counts(codec.mRow.maximumEncodedChannels);
       std::iota(counts.begin(), counts.end(), 1);
       return AsBytes(counts);
     }},
    {kCodecProperty_AvailableOutputLayouts, Property::kEncoder,
     [](const Codec& codec, ByteSpan) { return codec.ListLayouts(); }},
    {kCodecProperty_InputChannelLayout, Property::kBoth, [](const Codec& codec, ByteSpan) { return codec.mLayout; },
     [](Codec& codec, ByteSpan value) { codec.SetLayout(value); }},
    {kCodecProperty_OutputChannelLayout, Property::kBoth, [](const Codec& codec, ByteSpan) { return codec.mLayout; },
     [](Codec& codec, ByteSpan value) { codec.SetLayout(value); }},
    {kCodecProperty_OutputFormatsForInput, Property::kDecoder,
     [](const Codec& codec, ByteSpan request) {
       return AsBytes(codec.SampleFormats(Read<AudioStreamBasicDescription>(request)));
     }},
    {kCodecProperty_InputFormatsForOutput, Property::kEncoder,
     [](const Codec& codec, ByteSpan request) {
       return AsBytes(codec.SampleFormats(Read<AudioStreamBasicDescription>(request)));
     }},
    {kCodecProperty_FormatList, Property::kBoth,
     [](const Codec& codec, ByteSpan request) {
       // An encoder knows the format of its own stream. What others can be decoded to is for the decoder to say.
       if (!codec.mIsDecoder && !codec.mContext) return Bytes();
       const auto cookie = Read<CodecFormatListRequest>(request);
       if (request.empty()) return Bytes(kMostListedFormats * sizeof(AudioFormatListItem));
       HvStreamBasicDescription format = codec.mFormats.coded;
       CompleteFormat(codec.mRow, format);
       return AsBytes(ListFormats(codec.mRow, CookieOf({{}, cookie.magicCookie, cookie.magicCookieSize}), format));
     }},
    {kCodecProperty_FormatInfo, Property::kDecoder,
     [](const Codec& codec, ByteSpan request) {
       auto info = Read<AudioFormatInfo>(request);
       if (request.empty()) return AsBytes(info);
       HvStreamBasicDescription format = info.format;
       const ByteSpan cookie = CookieOf(info);
       cookie.empty() ? CompleteFormat(codec.mRow, format) : void(ReadCookie(codec.mRow, cookie, format));
       info.format = format;
       return AsBytes(info);
     }},
    {kCodecProperty_CookieOfADTSFrame, Property::kDecoder,
     [](const Codec& codec, ByteSpan request) {
       if (codec.mRow.cookie != CookieForm::kESDescriptor) Throw(kCodecError_UnknownProperty);
       auto frame = Read<CodecFrameRequest>(request);
       if (request.empty()) return AsBytes(frame);
       const Bytes cookie =
           MakeCookieOfADTSFrame(codec.mRow, {static_cast<const UInt8*>(frame.frame), frame.frameSize});
       if (frame.magicCookie) {
         if (frame.magicCookieSize < cookie.size()) Throw(kCodecError_SmallBuffer);
         std::ranges::copy(cookie, static_cast<UInt8*>(frame.magicCookie));
       }
       frame.magicCookieSize = static_cast<UInt32>(cookie.size());
       return AsBytes(frame);
     }},
};

std::unique_ptr<Codec> Codec::Create(const CodecRow& row, OSType type) {
  const bool isDecoder = type == kComponentType_Decoder;
  const AVCodec* codec = isDecoder ? avcodec_find_decoder(row.codecID) : avcodec_find_encoder(row.codecID);
  if (!codec) return nullptr;
  if (isDecoder) return std::make_unique<Decoder>(row, *codec);
  return std::make_unique<Encoder>(row, *codec);
}

Codec::Codec(const CodecRow& row, const AVCodec& codec, bool isDecoder)
    : AudioComponentPlugInInterface{}, mRow(row), mCodec(codec), mIsDecoder(isDecoder) {
  mFormats.coded.formatID = row.formatID;
}

const Codec::Property* Codec::FindProperty(UInt32 propertyID) const {
  const auto* property = std::ranges::find(kProperties, propertyID, &Property::id);
  const auto otherSide = mIsDecoder ? Property::kEncoder : Property::kDecoder;
  return property == std::end(kProperties) || property->side == otherSide ? nullptr : property;
}

OSStatus Codec::GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  const Property* property = FindProperty(propertyID);
  if (!property) return kCodecError_UnknownProperty;
  const auto size = static_cast<UInt32>(property->get(*this, {}).size());
  if (outSize) *outSize = size;
  if (outWritable) *outWritable = property->set != nullptr;
  return kNoError;
}

OSStatus Codec::GetProperty(UInt32 propertyID, UInt32& ioSize, void* ioValue) {
  const Property* property = FindProperty(propertyID);
  if (!property) return kCodecError_UnknownProperty;
  const Bytes value = property->get(*this, {static_cast<const UInt8*>(ioValue), ioSize});
  if (ioSize < value.size()) return kCodecError_SmallBuffer;
  ioSize = static_cast<UInt32>(value.size());
  std::ranges::copy(value, static_cast<UInt8*>(ioValue));
  return kNoError;
}

OSStatus Codec::SetProperty(UInt32 propertyID, ByteSpan value) {
  const Property* property = FindProperty(propertyID);
  if (!property) return kCodecError_UnknownProperty;
  if (!property->set || value.empty()) return kCodecError_Refused;
  property->set(*this, value);
  return kNoError;
}

/// The tags of the usual layouts, as far as they have one.
Bytes Codec::ListLayouts() const {
  std::vector<UInt32> tags;
  for (UInt32 channels = 1; channels <= mRow.maximumEncodedChannels; ++channels) {
    const Bytes layout = LayoutOf(UsualLayout(channels));
    UInt32 tag = 0, size = sizeof tag;
    const auto layoutSize = static_cast<UInt32>(layout.size());
    if (AudioFormatGetProperty(kFormatProperty_TagForChannelLayout, layoutSize, layout.data(), &size, &tag) == 0) {
      tags.push_back(tag);
    }
  }
  return AsBytes(tags);
}

Bytes Codec::ListBitRates() const {
  if (mRow.channelBitRate == 0) Throw(kCodecError_UnknownProperty);
  return AsBytes(mRow.bitRates);
}

std::vector<AudioValueRange> Codec::SampleRates() const {
  std::vector<AudioValueRange> rates;
  for (const int* rate = mCodec.supported_samplerates; !mIsDecoder && rate && *rate; ++rate) {
    rates.push_back({static_cast<Float64>(*rate), static_cast<Float64>(*rate)});
  }
  if (rates.empty()) rates = {{0, 0}};  // any
  std::ranges::sort(rates, {}, &AudioValueRange::minimum);
  return rates;
}

HvStreamBasicDescription Codec::DescribeSamples(AVSampleFormat sampleFormat, Float64 rate, UInt32 channels) const {
  const AVSampleFormat packed = av_get_packed_sample_fmt(sampleFormat);
  const auto sampleBytes = static_cast<UInt32>(av_get_bytes_per_sample(packed));
  const UInt32 kind = packed == AV_SAMPLE_FMT_FLT ? kStreamFormat_Float : kStreamFormat_SignedInteger;
  HvStreamBasicDescription format(rate, kFormatID_LinearPCM, sampleBytes, 1, sampleBytes, 1, 8 * sampleBytes,
                                  kind | kStreamFormat_Packed);
  format.SetChannels(channels, channels == 1 || !av_sample_fmt_is_planar(sampleFormat));
  return format;
}

std::vector<AudioStreamBasicDescription> Codec::SampleFormats(const HvStreamBasicDescription& coded) const {
  // Some decoders decide when they see the stream: then the right one is found by trying.
  static constexpr AVSampleFormat kUsual[] = {AV_SAMPLE_FMT_S16P, AV_SAMPLE_FMT_S32P, AV_SAMPLE_FMT_FLTP,
                                              AV_SAMPLE_FMT_NONE};
  std::vector<AudioStreamBasicDescription> formats;
  for (const auto* format = mCodec.sample_fmts ? mCodec.sample_fmts : kUsual; *format != AV_SAMPLE_FMT_NONE; ++format) {
    formats.push_back(DescribeSamples(*format, coded.sampleRate, coded.channelsPerFrame));
  }
  return formats;
}

/// Formats whose packets vary have none that is larger than the samples in it, but for a few bytes.
UInt32 Codec::MaximumPacketSize(const HvStreamBasicDescription& coded) const {
  constexpr UInt32 kSampleBytes = 4;
  constexpr UInt32 kHeaderBytes = 64;
  constexpr UInt32 kMostAACBytes = 768;
  constexpr UInt32 kMostEncodedAACBytes = 2 * kMostAACBytes;  // libavcodec overdoes it where silence ends
  if (coded.bytesPerPacket != 0) return coded.bytesPerPacket;
  const UInt32 channels = std::max(coded.channelsPerFrame, 1u);
  if (mRow.cookie == CookieForm::kESDescriptor) return (mIsDecoder ? kMostAACBytes : kMostEncodedAACBytes) * channels;
  const UInt32 sampleBytes = mRow.cookie == CookieForm::kLosslessConfig ? kSampleBytes * channels : kSampleBytes;
  return coded.framesPerPacket * sampleBytes + kHeaderBytes;
}

Context Codec::NewContext(const HvStreamBasicDescription& format) const {
  constexpr int kADPCMBits = 4;
  Context context(avcodec_alloc_context3(&mCodec));
  if (!context) throw std::bad_alloc();
  context->log_level_offset = AV_LOG_TRACE;  // what goes wrong is reported as a status
  context->sample_rate = static_cast<int>(format.sampleRate);
  context->block_align = static_cast<int>(format.bytesPerPacket);
  context->bits_per_coded_sample = kADPCMBits;
  context->ch_layout = UsualLayout(format.channelsPerFrame);
  return context;
}

AVChannelLayout Codec::UsualLayout(UInt32 channels) const {
  AVChannelLayout usual = {};
  if (channels == 3) {  // all for the whole spectrum: by default one would be for low tones only
    av_channel_layout_from_mask(&usual, AV_CH_LAYOUT_SURROUND);
  } else {
    av_channel_layout_default(&usual, static_cast<int>(channels));
  }
  const AVChannelLayout* best = nullptr;
  for (auto* known = mIsDecoder ? nullptr : mCodec.ch_layouts; known && known->nb_channels != 0; ++known) {
    if (av_channel_layout_compare(known, &usual) == 0) return usual;
    if (!best && known->nb_channels == usual.nb_channels) best = known;
  }
  return best ? *best : usual;
}

void Codec::Initialize(const AudioStreamBasicDescription* input, const AudioStreamBasicDescription* output,
                       ByteSpan cookie) {
  const AudioStreamBasicDescription* coded = mIsDecoder ? input : output;
  const AudioStreamBasicDescription* samples = mIsDecoder ? output : input;
  Formats formats = mFormats;
  if (coded) formats.coded = *coded;
  if (samples) formats.samples = *samples;
  if (!cookie.empty()) formats.cookie.assign(cookie.begin(), cookie.end());
  if (formats.coded.formatID != mRow.formatID) Throw(kFormatError_UnsupportedFormat);
  if (formats.coded.channelsPerFrame == 0) formats.coded.channelsPerFrame = formats.samples.channelsPerFrame;
  if (formats.coded.sampleRate == 0) formats.coded.sampleRate = formats.samples.sampleRate;

  mContext.reset();
  Context context = Open(formats);
  if (samples && !formats.samples.IsEqual(*samples, true)) Throw(kFormatError_UnsupportedFormat);
  mFormats = std::move(formats);
  mContext = std::move(context);
  const auto channels = static_cast<size_t>(mFormats.samples.channelsPerFrame);
  if (mChannelMap.size() != channels) {
    mChannelMap.resize(channels);
    std::iota(mChannelMap.begin(), mChannelMap.end(), 0);
    mLayout = mCodersLayout = LayoutOf(mContext->ch_layout);
  }
  Reset();
}

void Codec::Reset() {
  // libavcodec's own way to flush leaves traces of the last stream in some decoders, and most encoders have none.
  if (mHasRun && mContext) mContext = Open(mFormats);
  mHasRun = false;
  mBufferedBytes = 0;
  ForgetStream();
}

/// Any order of the channels that there are.
void Codec::SetLayout(ByteSpan layout) {
  if (!IsWholeChannelLayout(layout.data(), layout.size())) Throw(kCodecError_BadData);
  if (mChannelMap.empty()) Throw(kCodecError_Refused);  // nobody knows yet how many there are
  const void* pair[] = {mCodersLayout.data(), layout.data()};
  if (!mIsDecoder) std::swap(pair[0], pair[1]);
  std::vector<UInt32> map(mChannelMap.size());
  UInt32 size = static_cast<UInt32>(map.size() * sizeof map[0]);
  if (AudioFormatGetProperty(kFormatProperty_ChannelMap, sizeof pair, pair, &size, map.data()) != kNoError) {
    Throw(kCodecError_Refused);
  }
  for (UInt32 i = 0; i < map.size(); ++i) {
    if (std::ranges::count(map, i) != 1) Throw(kCodecError_Refused);
  }
  mChannelMap = std::move(map);
  mLayout.assign(layout.begin(), layout.end());
}
