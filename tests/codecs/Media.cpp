#include "Media.h"

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <string_view>

#include "support/PacketReader.h"
#include "utility/ByteWriter.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

const CodecRow& RowOf(const char* formatID) {
  return *std::ranges::find(CodecTable(), SONORIX_4CC(formatID), &CodecRow::formatID);
}

void WriteTones(const std::string& path, UInt32 frames, UInt32 rate, UInt32 channels) {
  std::string tones;
  for (UInt32 i = 0; i < channels; ++i) tones += " sine " + std::to_string(300 + 170 * i);
  RunTool("sox -D -r " + std::to_string(rate) + " -n -b 16 -c " + std::to_string(channels) + " " + path + " synth " +
          std::to_string(frames) + "s" + tones + " gain -6");
}

namespace {

Bytes::const_iterator FindName(const Bytes& file, std::string_view name) {
  return std::search(file.begin(), file.end(), name.begin(), name.end());
}

/// The payload of the descriptor box of an MPEG-4 file.
Bytes FindESDescriptor(const Bytes& file) {
  const auto name = FindName(file, "esds");
  return Bytes(name + 8, name - 4 + LoadBig<UInt32>(&name[-4]));
}

/// The format chunk of a WAVE file in the boxes of a cookie.
Bytes WrapWaveFormat(const Bytes& file, OSType formatID) {
  const auto chunk = FindName(file, "fmt ");
  const auto size = LoadLittle<UInt32>(&chunk[4]);
  ByteWriter cookie;
  for (const UInt32 word : {12u, SONORIX_4CC("frma"), formatID, size + 8, formatID}) cookie.Be32(word);
  cookie.Bytes(ByteSpan(&chunk[8], size));
  cookie.Be32(8);
  cookie.Be32(0);
  return cookie.Release();
}

}  // namespace

Media MakeMedia(const char* formatID, const std::string& fileName, UInt32 frames, UInt32 rate, UInt32 channels,
                const std::string& command) {
  const CodecRow& row = RowOf(formatID);
  const TemporaryFolder folder;
  WriteTones(folder / "in.wav", frames, rate, channels);
  const std::string path = folder / fileName;
  RunTool("cd " + folder.Path().string() + " && " +
          (command.empty() ? std::string("ffmpeg -v error -i in.wav -c:a ") + avcodec_find_encoder(row.codecID)->name +
                                 " " + fileName
                           : command));

  AVFormatContext* file = nullptr;
  if (avformat_open_input(&file, path.c_str(), nullptr, nullptr) < 0) throw std::runtime_error("cannot open " + path);
  avformat_find_stream_info(file, nullptr);
  const AVCodecParameters& parameters = *file->streams[0]->codecpar;
  Media media;
  media.format.sampleRate = parameters.sample_rate;
  media.format.formatID = row.formatID;
  media.format.channelsPerFrame = parameters.ch_layout.nb_channels;
  media.format.framesPerPacket = row.packetFrames;
  media.format.bytesPerPacket = row.channelPacketBytes ? row.channelPacketBytes * channels : 0;
  media.extra.assign(parameters.extradata, parameters.extradata + parameters.extradata_size);
  if (row.cookie == CookieForm::kESDescriptor && fileName.ends_with("m4a"))
    media.cookie = FindESDescriptor(ReadWholeFile(path));
  if (row.cookie == CookieForm::kLosslessConfig) media.cookie.assign(media.extra.begin() + 12, media.extra.end());
  if (row.cookie == CookieForm::kWaveFormat) {
    media.cookie = WrapWaveFormat(ReadWholeFile(path), row.formatID);
    media.format.bytesPerPacket = parameters.block_align;
  }

  AVPacket* packet = av_packet_alloc();
  while (av_read_frame(file, packet) >= 0) {
    // Packets of one size come several at a time.
    const UInt32 size = media.format.bytesPerPacket ? media.format.bytesPerPacket : packet->size;
    for (int at = 0; at < packet->size; at += size) {
      media.packets.emplace_back(packet->data + at, packet->data + std::min<int>(at + size, packet->size));
    }
    av_packet_unref(packet);
  }
  av_packet_free(&packet);
  avformat_close_input(&file);
  return media;
}

std::vector<Bytes> DecodeDirectly(const Media& media) {
  const CodecRow& row = *std::ranges::find(CodecTable(), media.format.formatID, &CodecRow::formatID);
  AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(row.codecID));
  context->sample_rate = static_cast<int>(media.format.sampleRate);
  context->block_align = static_cast<int>(media.format.bytesPerPacket);
  context->bits_per_coded_sample = 4;
  av_channel_layout_default(&context->ch_layout, media.format.channelsPerFrame);
  context->extradata = static_cast<UInt8*>(av_mallocz(media.extra.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  context->extradata_size = static_cast<int>(media.extra.size());
  std::ranges::copy(media.extra, context->extradata);
  if (avcodec_open2(context, nullptr, nullptr) < 0) throw std::runtime_error("no decoder");

  std::vector<Bytes> channels(av_sample_fmt_is_planar(context->sample_fmt) ? media.format.channelsPerFrame : 1);
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  for (const Bytes& bytes : media.packets) {
    av_new_packet(packet, static_cast<int>(bytes.size()));
    std::ranges::copy(bytes, packet->data);
    avcodec_send_packet(context, packet);
    av_packet_unref(packet);
    while (avcodec_receive_frame(context, frame) >= 0) {
      const int size = av_samples_get_buffer_size(nullptr, channels.size() == 1 ? frame->ch_layout.nb_channels : 1,
                                                  frame->nb_samples, context->sample_fmt, 1);
      for (size_t i = 0; i < channels.size(); ++i) {
        channels[i].insert(channels[i].end(), frame->extended_data[i], frame->extended_data[i] + size);
      }
    }
  }
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&context);
  return channels;
}

AudioStreamBasicDescription LinearPCM(Float64 rate, UInt32 channels, UInt32 bits, bool isFloat, bool interleaved) {
  const UInt32 kind = isFloat ? kStreamFormat_Float : kStreamFormat_SignedInteger;
  const UInt32 frame = bits / 8 * (interleaved ? channels : 1);
  return {rate,
          SONORIX_4CC("lpcm"),
          kind | kStreamFormat_Packed | (interleaved ? 0u : UInt32{kStreamFormat_NonInterleaved}),
          frame,
          1,
          frame,
          channels,
          bits,
          0};
}

AudioConverterRef NewDecoder(const Media& media, const AudioStreamBasicDescription& destination) {
  AudioConverterRef converter = nullptr;
  const auto cookieSize = static_cast<UInt32>(media.cookie.size());
  if (AudioConverterNew(&media.format, &destination, &converter) != 0 ||
      (cookieSize != 0 &&
       AudioConverterSetProperty(converter, kConverterProperty_DecoderCookie, cookieSize, media.cookie.data()) != 0)) {
    throw std::runtime_error("no converter");
  }
  return converter;
}

Converted Decode(AudioConverterRef converter, const Media& media, const AudioStreamBasicDescription& destination,
                 const std::function<UInt32()>& asked) {
  const UInt32 buffers =
      destination.formatFlags & kStreamFormat_NonInterleaved ? UInt32{destination.channelsPerFrame} : 1;
  Converted result;
  result.runs.resize(buffers);
  PacketReader reader{media.packets};
  std::vector<AudioBuffer> storage(buffers + 1);
  auto& list = *reinterpret_cast<AudioBufferList*>(storage.data());
  list.numberBuffers = buffers;
  UInt32 frames;
  do {
    frames = asked();
    std::vector<Bytes> room(buffers, Bytes(size_t{frames} * destination.bytesPerFrame));
    for (UInt32 i = 0; i < buffers; ++i) {
      list.buffers[i] = {destination.channelsPerFrame / buffers, static_cast<UInt32>(room[i].size()), room[i].data()};
    }
    result.status = AudioConverterFillComplexBuffer(converter, PacketReader::Read, &reader, &frames, &list, nullptr);
    for (UInt32 i = 0; i < buffers; ++i) {
      result.runs[i].insert(result.runs[i].end(), room[i].begin(), room[i].begin() + list.buffers[i].dataByteSize);
    }
  } while (frames != 0 && result.status == 0);
  return result;
}
