#include "Decoder.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

#include "MagicCookie.h"
#include "bitstreams/AMRFrames.h"

namespace {

/// A speech encoder sends frames without speech while nobody speaks. libavcodec refuses them.
bool IsPause(UInt8 header) {
  constexpr int kFirstTypeWithoutSpeech = 8;
  return (header >> 3 & 0xF) >= kFirstTypeWithoutSpeech;
}

/// libavcodec prints some complaints about damaged audio for nobody in particular, and nothing but its level for all
/// keeps these from the application's standard error. While there is such an object the level is that of silence.
class QuietLog {
 public:
  QuietLog() {
    sCount.fetch_add(1);
    if (const int level = av_log_get_level(); level != kSilence) {
      sUsualLevel = level;
      av_log_set_level(kSilence);
    }
  }
  ~QuietLog() {
    if (sCount.fetch_sub(1) == 1 && av_log_get_level() == kSilence) av_log_set_level(sUsualLevel);
  }
  QuietLog(const QuietLog&) = delete;
  QuietLog& operator=(const QuietLog&) = delete;

 private:
  static constexpr int kSilence = AV_LOG_QUIET - 1;  // of our own, to tell it from an application's choice
  static constinit inline std::atomic<int> sCount = 0;
  static constinit inline std::atomic<int> sUsualLevel = AV_LOG_INFO;
};

}  // namespace

Context Decoder::Open(Formats& ioFormats) {
  const Bytes extra = ReadCookie(mRow, ioFormats.cookie, ioFormats.coded);
  const HvStreamBasicDescription& coded = ioFormats.coded;
  if (coded.framesPerPacket == 0) Throw(kCodecError_BadData);
  Context context = NewContext(coded);
  if (!extra.empty()) {
    context->extradata = static_cast<UInt8*>(av_mallocz(extra.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!context->extradata) throw std::bad_alloc();
    context->extradata_size = static_cast<int>(extra.size());
    std::ranges::copy(extra, context->extradata);
  }
  context->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
  context->strict_std_compliance = FF_COMPLIANCE_STRICT;  // else it guesses where the channels of 7.1 belong
  if (avcodec_open2(context.get(), nullptr, nullptr) < 0) Throw(kCodecError_BadData);
  ioFormats.samples = DescribeSamples(context->sample_fmt, coded.sampleRate, coded.channelsPerFrame);
  return context;
}

void Decoder::ForgetStream() {
  mPackets.clear();
  mDecoded.clear();
  mFirstFrame = mDecodedFrames = mMissingFrames = 0;
  mInputEnded = false;
}

void Decoder::AppendInput(const AudioBufferList& data, UInt32& ioBytes, UInt32& ioPackets,
                          const AudioStreamPacketDescription* descriptions) {
  const ByteReader bytes(data.buffers[0].data, ioBytes, kCodecError_BadData);
  const UInt32 packets = std::exchange(ioPackets, 0);
  const UInt32 constantSize = mFormats.coded.bytesPerPacket;
  if (packets != 0 && !descriptions && constantSize == 0) Throw(kCodecError_BadData);
  mInputEnded = packets == 0;
  mHasRun = true;
  ioBytes = 0;
  for (; ioPackets < packets; ++ioPackets) {
    const AudioStreamPacketDescription packet =
        descriptions ? descriptions[ioPackets]
                     : AudioStreamPacketDescription{SInt64{ioPackets} * constantSize, 0, constantSize};
    if (!mPackets.empty() && mBufferedBytes + UInt64{packet.dataByteSize} > kInputBufferSize) return;
    ByteReader reader = bytes;
    reader.Seek(static_cast<UInt64>(packet.startOffset));
    const ByteSpan content = reader.Bytes(packet.dataByteSize);

    mPackets.push_back(CopyPacket(content));
    mBufferedBytes += packet.dataByteSize;
    ioBytes = static_cast<UInt32>(reader.Position());
  }
}

Packet Decoder::CopyPacket(ByteSpan content) {
  const size_t size = content.size() + AV_INPUT_BUFFER_PADDING_SIZE;
  Packet packet = mSparePackets.empty() ? Packet(av_packet_alloc()) : std::move(mSparePackets.back());
  if (!mSparePackets.empty()) mSparePackets.pop_back();
  if (!packet) throw std::bad_alloc();
  if (!packet->buf || packet->buf->size < size || !av_buffer_is_writable(packet->buf)) {
    av_packet_unref(packet.get());
    if (av_new_packet(packet.get(), static_cast<int>(content.size())) < 0) throw std::bad_alloc();
  }
  packet->data = packet->buf->data;
  packet->size = static_cast<int>(content.size());
  std::memset(std::ranges::copy(content, packet->data).out, 0, AV_INPUT_BUFFER_PADDING_SIZE);
  return packet;
}

Frame Decoder::NewFrame() {
  if (mSpareFrames.empty()) mSpareFrames.emplace_back(av_frame_alloc());
  Frame frame = std::move(mSpareFrames.back());
  mSpareFrames.pop_back();
  if (!frame) throw std::bad_alloc();
  return frame;
}

/// False for a packet that cannot be decoded.
bool Decoder::DecodePacket() {
  mSparePackets.push_back(std::move(mPackets.front()));
  mPackets.pop_front();
  AVPacket& packet = *mSparePackets.back();
  mBufferedBytes -= packet.size;
  const UInt32 frames = mRow.codecID == AV_CODEC_ID_AMR_NB ? DecodeSpeech(packet) : Decode(packet);
  mDecodedFrames += frames;
  mMissingFrames = mFormats.coded.framesPerPacket - std::min<UInt32>(frames, mFormats.coded.framesPerPacket);
  return frames != 0;
}

/// How many frames of samples the packet gave.
UInt32 Decoder::Decode(const AVPacket& packet) {
  const QuietLog quiet;
  // An empty packet would end the stream.
  if (packet.size == 0 || avcodec_send_packet(mContext.get(), &packet) < 0) return 0;
  const int channels = static_cast<int>(mFormats.samples.channelsPerFrame);
  UInt32 frames = 0;
  Frame frame = NewFrame();
  while (avcodec_receive_frame(mContext.get(), frame.get()) >= 0) {
    const bool hasPlanes = av_sample_fmt_is_planar(mContext->sample_fmt);
    // What the stream has turned into may not fit the samples that were agreed upon.
    if (frame->format != mContext->sample_fmt || (!hasPlanes && frame->ch_layout.nb_channels != channels)) continue;
    frames += frame->nb_samples;
    mDecoded.push_back(std::exchange(frame, NewFrame()));
  }
  mSpareFrames.push_back(std::move(frame));
  return frames;
}

/// The same for a packet of several speech frames, with and without speech.
UInt32 Decoder::DecodeSpeech(AVPacket& packet) {
  UInt32 frames = 0;
  for (int left = packet.size; left > 0; left -= packet.size, packet.data += packet.size) {
    const int frameSize = static_cast<int>(AMRFrameSize(packet.data[0]));
    packet.size = frameSize != 0 ? std::min(frameSize, left) : left;
    frames += IsPause(packet.data[0]) ? AddSilence(kAMRFrameSamples) : Decode(packet);
  }
  return frames;
}

UInt32 Decoder::AddSilence(UInt32 frames) {
  Frame frame = NewFrame();
  frame->format = mContext->sample_fmt;
  frame->nb_samples = static_cast<int>(frames);
  if (av_channel_layout_copy(&frame->ch_layout, &mContext->ch_layout) < 0 || av_frame_get_buffer(frame.get(), 0) < 0) {
    throw std::bad_alloc();
  }
  av_samples_set_silence(frame->extended_data, 0, frame->nb_samples, frame->ch_layout.nb_channels,
                         mContext->sample_fmt);
  mDecoded.push_back(std::move(frame));
  return frames;
}

/// Trailing frames are held back until more input shows that they are none. A last packet that is short has left out
/// some of them itself.
UInt32 Decoder::FramesReady() const {
  const UInt32 missing = mInputEnded && mPackets.empty() ? mMissingFrames : 0;
  const UInt32 held = mTrailingFrames - std::min(mTrailingFrames, missing);
  return mDecodedFrames - std::min(mDecodedFrames, held);
}

UInt32 Decoder::ProduceOutput(AudioBufferList& ioData, UInt32& ioPackets, AudioStreamPacketDescription*) {
  RequireAllBuffers(ioData);
  const UInt32 frameBytes = mFormats.samples.bytesPerFrame;
  const UInt32 packetFrames = mFormats.coded.framesPerPacket;
  const auto wanted = static_cast<UInt32>(
      std::min<UInt64>(UInt64{ioPackets} * packetFrames, ioData.buffers[0].dataByteSize / frameBytes));
  UInt32 done = 0;
  bool failed = false;
  while (done < wanted) {
    if (const UInt32 ready = FramesReady(); ready != 0) {
      const AVFrame& frame = *mDecoded.front();
      const UInt32 left = frame.nb_samples - mFirstFrame;
      const UInt32 frames = std::min({ready, left, wanted - done});
      CopyFrames(frame, frames, ioData, done);
      done += frames;
      mDecodedFrames -= frames;
      mFirstFrame += frames;
      if (frames == left) {
        av_frame_unref(mDecoded.front().get());
        mSpareFrames.push_back(std::move(mDecoded.front()));
        mDecoded.pop_front();
        mFirstFrame = 0;
      }
    } else if (mPackets.empty()) {
      break;
    } else if (!DecodePacket()) {
      failed = true;
      break;
    }
  }
  for (AudioBuffer& buffer : std::span(ioData.buffers, ioData.numberBuffers)) buffer.dataByteSize = done * frameBytes;
  ioPackets = (done + packetFrames - 1) / packetFrames;
  if (done == 0 && failed) return kCodecProduced_Failure;
  if (FramesReady() != 0 || !mPackets.empty()) return kCodecProduced_MorePending;
  if (done != 0) return kCodecProduced_Success;
  return mInputEnded ? kCodecProduced_EndOfStream : kCodecProduced_NeedsInput;
}

void Decoder::CopyFrames(const AVFrame& frame, UInt32 frames, const AudioBufferList& output, UInt32 outputFrame) const {
  const UInt32 frameBytes = mFormats.samples.bytesPerFrame;
  for (UInt32 i = 0; i < output.numberBuffers; ++i) {
    // A stream may go over to fewer channels: the last one then stands for those that are missing.
    const UInt32 plane =
        output.numberBuffers == 1 ? 0 : std::min<UInt32>(ChannelMap()[i], frame.ch_layout.nb_channels - 1);
    std::memcpy(static_cast<UInt8*>(output.buffers[i].data) + size_t{outputFrame} * frameBytes,
                frame.extended_data[plane] + size_t{mFirstFrame} * frameBytes, size_t{frames} * frameBytes);
  }
}
