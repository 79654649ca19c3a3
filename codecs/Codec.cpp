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
  const auto* bytes = reinterpret_cast<const UInt8*>(&layout);
  return Bytes(bytes, bytes + AudioChannelLayoutSize(0));
}

}  // namespace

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

const Codec::PropertyRow* Codec::FindProperty(UInt32 id) const {
  constexpr PropertyRules kOfDecoder{Side::kDecoder};
  constexpr PropertyRules kOfEncoder{Side::kEncoder};
  static constexpr PropertyRow kProperties[] = {
      Property<&Codec::GetIsInitialized>(kCodecProperty_IsInitialized),
      Property<&Codec::GetInputFormat>(kCodecProperty_CurrentInputFormat),
      Property<&Codec::GetOutputFormat>(kCodecProperty_CurrentOutputFormat),
      Property<&Codec::GetInputBufferSize>(kCodecProperty_InputBufferSize),
      Property<&Codec::mBufferedBytes>(kCodecProperty_UsedInputBufferSize),
      Property<&Codec::GetPacketFrames>(kCodecProperty_PacketFrames),
      Property<&Codec::GetMaximumPacketSize>(kCodecProperty_MaximumPacketSize),
      Property<&Codec::GetMagicCookie>(kCodecProperty_MagicCookie),
      Property<&Codec::GetPrimeInfo, &Codec::SetPrimeInfo>(kCodecProperty_PrimeInfo),
      Property<&Codec::HasVariablePackets>(kCodecProperty_VariablePacketSizes),
      Property<&Codec::GetBitRate, &Codec::SetBitRate>(kCodecProperty_BitRate, kOfEncoder),
      Property<&Codec::GetBitRates>(kCodecProperty_AvailableBitRates, kOfEncoder),
      Property<&Codec::GetBitRates>(kCodecProperty_ApplicableBitRates, kOfEncoder),
      Property<&Codec::GetSampleRates>(kCodecProperty_AvailableInputRates),
      Property<&Codec::GetSampleRates>(kCodecProperty_AvailableOutputRates),
      Property<&Codec::GetSampleRates>(kCodecProperty_ApplicableOutputRates, kOfEncoder),
      Property<&Codec::GetOutputRate>(kCodecProperty_CurrentOutputRate, kOfEncoder),
      Property<&Codec::GetChannelCounts>(kCodecProperty_AvailableChannelCounts, kOfEncoder),
      Property<&Codec::GetLayoutTags>(kCodecProperty_AvailableOutputLayouts, kOfEncoder),
      Property<&Codec::mLayout, &Codec::SetLayout>(kCodecProperty_InputChannelLayout),
      Property<&Codec::mLayout, &Codec::SetLayout>(kCodecProperty_OutputChannelLayout),
      Property<&Codec::SampleFormats>(kCodecProperty_OutputFormatsForInput, kOfDecoder),
      Property<&Codec::SampleFormats>(kCodecProperty_InputFormatsForOutput, kOfEncoder),
      Property<&Codec::GetFormatList, nullptr, &Codec::DescribeFormatList>(kCodecProperty_FormatList),
      Property<&Codec::CompleteFormatInfo>(kCodecProperty_FormatInfo, kOfDecoder),
      Property<&Codec::MakeCookieOfFrame, nullptr, &Codec::DescribeCookieOfFrame>(kCodecProperty_CookieOfADTSFrame,
                                                                                  kOfDecoder),
  };
  const PropertyRow* property = ::FindProperty(kProperties, id);
  return property && property->rules.side != (mIsDecoder ? Side::kEncoder : Side::kDecoder) ? property : nullptr;
}

UInt32 Codec::GetInputBufferSize() const {
  if (mIsDecoder) return std::max(kInputBufferSize, GetMaximumPacketSize());
  return mFormats.coded.framesPerPacket * mFormats.samples.bytesPerFrame;
}

const Bytes& Codec::GetMagicCookie() const {
  if (mRow.cookie == CookieForm::kNone) Throw(kCodecError_UnknownProperty);
  return mFormats.cookie;
}

void Codec::SetPrimeInfo(std::array<UInt32, 2> frames) {
  constexpr UInt32 kMostTrailingFrames = 65536;  // decoded frames wait until it is known that others follow
  if (!mIsDecoder || frames[0] != 0 || frames[1] > kMostTrailingFrames) Throw(kCodecError_Refused);
  mTrailingFrames = frames[1];
}

UInt32 Codec::GetBitRate() const {
  if (mRow.channelBitRate == 0) Throw(kCodecError_UnknownProperty);
  return mContext ? static_cast<UInt32>(mContext->bit_rate) : mBitRate;
}

void Codec::SetBitRate(UInt32 bitRate) {
  if (bitRate < mRow.bitRates.minimum || bitRate > mRow.bitRates.maximum) Throw(kCodecError_BadData);
  mBitRate = bitRate;
}

AudioValueRange Codec::GetBitRates() const {
  if (mRow.channelBitRate == 0) Throw(kCodecError_UnknownProperty);
  return mRow.bitRates;
}

std::vector<UInt32> Codec::GetChannelCounts() const {
  std::vector<UInt32> counts(mRow.maximumEncodedChannels);
  std::iota(counts.begin(), counts.end(), 1);
  return counts;
}

/// An encoder knows the format of its own stream. What others can be decoded to is for the decoder to say.
std::vector<AudioFormatListItem> Codec::GetFormatList(const CodecFormatListRequest& request) const {
  if (!mIsDecoder && !mContext) return {};
  HvStreamBasicDescription format = mFormats.coded;
  CompleteFormat(mRow, format);
  return ListFormats(mRow, CookieOf({{}, request.magicCookie, request.magicCookieSize}), format);
}

PropertyInfo Codec::DescribeFormatList() const {
  const bool isKnown = mIsDecoder || mContext;
  return {isKnown ? UInt32{kMostListedFormats * sizeof(AudioFormatListItem)} : 0, false};
}

void Codec::CompleteFormatInfo(AudioFormatInfo& info) const {
  HvStreamBasicDescription format = info.format;
  const ByteSpan cookie = CookieOf(info);
  cookie.empty() ? CompleteFormat(mRow, format) : void(ReadCookie(mRow, cookie, format));
  info.format = format;
}

void Codec::MakeCookieOfFrame(CodecFrameRequest& frame) const {
  DescribeCookieOfFrame();
  const Bytes cookie = MakeCookieOfADTSFrame(mRow, {static_cast<const UInt8*>(frame.frame), frame.frameSize});
  if (frame.magicCookie) {
    if (frame.magicCookieSize < cookie.size()) Throw(kCodecError_SmallBuffer);
    std::ranges::copy(cookie, static_cast<UInt8*>(frame.magicCookie));
  }
  frame.magicCookieSize = static_cast<UInt32>(cookie.size());
}

PropertyInfo Codec::DescribeCookieOfFrame() const {
  if (mRow.cookie != CookieForm::kESDescriptor) Throw(kCodecError_UnknownProperty);
  return {sizeof(CodecFrameRequest), false};
}

/// The tags of the usual layouts, as far as they have one.
std::vector<UInt32> Codec::GetLayoutTags() const {
  std::vector<UInt32> tags;
  for (UInt32 channels = 1; channels <= mRow.maximumEncodedChannels; ++channels) {
    const Bytes layout = LayoutOf(UsualLayout(channels));
    UInt32 tag = 0, size = sizeof tag;
    const auto layoutSize = static_cast<UInt32>(layout.size());
    if (AudioFormatGetProperty(kFormatProperty_TagForChannelLayout, layoutSize, layout.data(), &size, &tag) == 0) {
      tags.push_back(tag);
    }
  }
  return tags;
}

std::vector<AudioValueRange> Codec::GetSampleRates() const {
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
  const AVChannelLayout& coders = mContext->ch_layout;
  // A cookie may describe the speakers in a way that libavcodec does not understand.
  const Bytes layout = LayoutOf(coders.order == AV_CHANNEL_ORDER_UNSPEC ? UsualLayout(coders.nb_channels) : coders);
  // Only a cookie tells libavcodec more than their number.
  if (mChannelMap.size() != channels || (mRow.cookie != CookieForm::kNone && mCodersLayout != layout)) {
    mChannelMap.resize(channels);
    std::iota(mChannelMap.begin(), mChannelMap.end(), 0);
    mLayout = mCodersLayout = layout;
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
  if (MapChannels(mCodersLayout, layout)) return;
  // Streams without a cookie tell their speakers in the packets. Until then the application knows them better.
  const bool isGuess = mIsDecoder && mRow.cookie == CookieForm::kNone;
  const AVCodec* encoder = isGuess ? avcodec_find_encoder(mRow.codecID) : nullptr;
  for (auto* known = encoder ? encoder->ch_layouts : nullptr; known && known->nb_channels != 0; ++known) {
    if (MapChannels(LayoutOf(*known), layout)) return;
  }
  Throw(kCodecError_Refused);
}

/// False when they are not the same channels.
bool Codec::MapChannels(const Bytes& codersLayout, ByteSpan layout) {
  const void* pair[] = {codersLayout.data(), layout.data()};
  if (!mIsDecoder) std::swap(pair[0], pair[1]);
  std::vector<UInt32> map(mChannelMap.size());
  UInt32 size = static_cast<UInt32>(map.size() * sizeof map[0]);
  if (AudioFormatGetProperty(kFormatProperty_ChannelMap, sizeof pair, pair, &size, map.data()) != kNoError) {
    return false;
  }
  for (UInt32 i = 0; i < map.size(); ++i) {
    if (std::ranges::count(map, i) != 1) return false;
  }
  mChannelMap = std::move(map);
  mCodersLayout = codersLayout;
  mLayout.assign(layout.begin(), layout.end());
  return true;
}
