#include "Encoder.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "MagicCookie.h"
#include "Sonorix/AudioFormat.h"

namespace {

constexpr UInt32 kLossless16Bit = 1;
constexpr UInt32 kLossless24Bit = 3;
/// A lossless packet of more than two channels that is shorter makes libavcodec write past the room it has, and abort.
constexpr UInt32 kFewestFrames = 8;

}  // namespace

/// The one that the samples have; of a lossless format it must agree with the bit depth in the format's flags.
AVSampleFormat Encoder::ChooseSampleFormat(Formats& ioFormats) const {
  UInt32& flags = ioFormats.coded.formatFlags;
  for (const AVSampleFormat* format = mCodec.sample_fmts; *format != AV_SAMPLE_FMT_NONE; ++format) {
    const HvStreamBasicDescription samples =
        DescribeSamples(*format, ioFormats.coded.sampleRate, ioFormats.coded.channelsPerFrame);
    if (!samples.IsEqual(ioFormats.samples, true)) continue;
    if (mRow.cookie == CookieForm::kLosslessConfig) {
      const UInt32 depth = samples.bitsPerChannel == 16 ? kLossless16Bit : kLossless24Bit;
      if (flags != 0 && flags != depth) continue;
      flags = depth;
    }
    ioFormats.samples = samples;
    return *format;
  }
  Throw(kFormatError_UnsupportedFormat);
}

Context Encoder::Open(Formats& ioFormats) {
  HvStreamBasicDescription& coded = ioFormats.coded;
  if (coded.channelsPerFrame == 0 || coded.channelsPerFrame > mRow.maximumEncodedChannels) {
    Throw(kFormatError_UnsupportedFormat);
  }
  coded.bytesPerPacket = mRow.channelPacketBytes * coded.channelsPerFrame;
  coded.bytesPerFrame = coded.bitsPerChannel = 0;
  Context context = NewContext(coded);
  context->sample_fmt = ChooseSampleFormat(ioFormats);
  context->bits_per_raw_sample = coded.formatFlags == kLossless24Bit ? 24 : 0;
  context->bit_rate = mBitRate != 0 ? mBitRate : mRow.channelBitRate * coded.channelsPerFrame;
  context->time_base = {1, context->sample_rate};
  if (avcodec_open2(context.get(), nullptr, nullptr) < 0) Throw(kFormatError_UnsupportedFormat);
  coded.framesPerPacket = context->frame_size;
  ioFormats.cookie = WriteCookie(mRow, *context);
  return context;
}

void Encoder::ForgetStream() {
  mFrame.reset();
  mPacketWaits = false;
  mFilledFrames = 0;
  mTakenFrames = mGivenFrames = mPackets = 0;
  mInputEnded = mFlushed = false;
  mLeadingFrames = mContext ? mContext->initial_padding : 0;
  mTrailingFrames = 0;
}

Frame Encoder::NewFrame() const {
  Frame frame(av_frame_alloc());
  if (!frame) throw std::bad_alloc();
  frame->format = mContext->sample_fmt;
  frame->sample_rate = mContext->sample_rate;
  frame->nb_samples = mContext->frame_size;
  if (av_channel_layout_copy(&frame->ch_layout, &mContext->ch_layout) < 0 || av_frame_get_buffer(frame.get(), 0) < 0) {
    throw std::bad_alloc();
  }
  return frame;
}

void Encoder::AppendInput(const AudioBufferList& data, UInt32& ioBytes, UInt32& ioPackets,
                          const AudioStreamPacketDescription*) {
  const UInt32 frameBytes = mFormats.samples.bytesPerFrame;
  mHasRun = true;
  if (ioPackets == 0) {
    mInputEnded = true;
    return;
  }
  RequireAllBuffers(data);
  if (mFilledFrames == 0 && (!mFrame || !av_frame_is_writable(mFrame.get()))) mFrame = NewFrame();
  const UInt32 room = mContext->frame_size - mFilledFrames;
  const UInt32 frames = std::min({ioPackets, ioBytes / frameBytes, room});
  for (UInt32 i = 0; i < data.numberBuffers; ++i) {
    const UInt32 channel = data.numberBuffers == 1 ? 0 : ChannelMap()[i];
    std::memcpy(mFrame->extended_data[i] + size_t{mFilledFrames} * frameBytes, data.buffers[channel].data,
                size_t{frames} * frameBytes);
  }
  mFilledFrames += frames;
  mTakenFrames += frames;
  mBufferedBytes = mFilledFrames * frameBytes;
  ioPackets = frames;
  ioBytes = frames * frameBytes;
}

/// Gives libavcodec a frame that is full, or what there is at the end. False when there is nothing to give.
bool Encoder::EncodeFrame() {
  const auto packetFrames = static_cast<UInt32>(mContext->frame_size);
  const bool isFull = mFilledFrames != 0 && mFilledFrames == packetFrames;
  if (!isFull && (!mInputEnded || mFlushed)) return false;
  if (mFilledFrames == 0 && !LacksDelayedFrames()) {
    mFlushed = true;
    avcodec_send_frame(mContext.get(), nullptr);
    return true;
  }
  if (!isFull) {  // some encoders read the rest too
    if (!mFrame || !av_frame_is_writable(mFrame.get())) mFrame = NewFrame();
    av_samples_set_silence(mFrame->extended_data, static_cast<int>(mFilledFrames),
                           static_cast<int>(packetFrames - mFilledFrames), mFrame->ch_layout.nb_channels,
                           mContext->sample_fmt);
  }
  mGivenFrames += packetFrames;
  // libavcodec takes a short frame for the last one and refuses another.
  const UInt32 fewest = LacksDelayedFrames() ? packetFrames : mFrame->ch_layout.nb_channels > 2 ? kFewestFrames : 1;
  mFrame->nb_samples = static_cast<int>(std::clamp(fewest, mFilledFrames, packetFrames));
  const int result = avcodec_send_frame(mContext.get(), mFrame.get());
  mBufferedBytes = mFilledFrames = 0;
  if (result < 0) Throw(kCodecError_Unspecified);
  return true;
}

/// What comes out is later than what went in. Some encoders do not give the rest by themselves.
bool Encoder::LacksDelayedFrames() const {
  return !(mCodec.capabilities & AV_CODEC_CAP_DELAY) && mGivenFrames < mTakenFrames + mLeadingFrames;
}

UInt32 Encoder::ProduceOutput(AudioBufferList& ioData, UInt32& ioPackets,
                              AudioStreamPacketDescription* outDescriptions) {
  AudioBuffer& output = ioData.buffers[0];
  const UInt32 room = std::exchange(output.dataByteSize, 0);
  const UInt32 wanted = std::exchange(ioPackets, 0);
  if (!mPacket) mPacket.reset(av_packet_alloc());
  if (!mPacket) throw std::bad_alloc();
  while (ioPackets < wanted) {
    if (!mPacketWaits) {
      int result = avcodec_receive_packet(mContext.get(), mPacket.get());
      while (result == AVERROR(EAGAIN) && EncodeFrame()) {
        result = avcodec_receive_packet(mContext.get(), mPacket.get());
      }
      if (result != 0 && result != AVERROR(EAGAIN) && result != AVERROR_EOF) return kCodecProduced_Failure;
      if (result != 0) break;
      mPacketWaits = true;
      ++mPackets;
    }
    const auto size = static_cast<UInt32>(mPacket->size);
    if (size > room - output.dataByteSize) {
      if (ioPackets == 0) Throw(kCodecError_SmallBuffer);
      break;
    }
    std::memcpy(static_cast<UInt8*>(output.data) + output.dataByteSize, mPacket->data, size);
    if (outDescriptions) outDescriptions[ioPackets] = {output.dataByteSize, 0, size};
    output.dataByteSize += size;
    ++ioPackets;
    mPacketWaits = false;
  }
  if (mFlushed) {
    const UInt64 frames = mPackets * mFormats.coded.framesPerPacket;
    mTrailingFrames = static_cast<UInt32>(frames - std::min(frames, mLeadingFrames + mTakenFrames));
  }
  if (mPacketWaits) return kCodecProduced_MorePending;
  if (ioPackets != 0) return mInputEnded ? kCodecProduced_MorePending : kCodecProduced_Success;
  return mFlushed ? kCodecProduced_EndOfStream : kCodecProduced_NeedsInput;
}
