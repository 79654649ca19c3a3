#pragma once

#include <deque>

#include "Codec.h"

/// Compressed packets in, samples out.
class Decoder final : public Codec {
 public:
  Decoder(const CodecRow& row, const AVCodec& codec) : Codec(row, codec, true) {}

  void AppendInput(const AudioBufferList& data, UInt32& ioBytes, UInt32& ioPackets,
                   const AudioStreamPacketDescription* descriptions) override;
  UInt32 ProduceOutput(AudioBufferList& ioData, UInt32& ioPackets,
                       AudioStreamPacketDescription* outDescriptions) override;

 private:
  Context Open(Formats& ioFormats) override;
  void ForgetStream() override;
  bool DecodePacket();
  UInt32 Decode(const AVPacket& packet);
  UInt32 DecodeSpeech(AVPacket& packet);
  UInt32 AddSilence(UInt32 frames);
  UInt32 FramesReady() const;
  void CopyFrames(const AVFrame& frame, UInt32 frames, const AudioBufferList& output, UInt32 outputFrame) const;

  Packet CopyPacket(ByteSpan content);
  Frame NewFrame();

  std::deque<Packet> mPackets;
  std::vector<Packet> mSparePackets;  // with their memory
  bool mInputEnded = false;
  std::deque<Frame> mDecoded;
  std::vector<Frame> mSpareFrames;
  UInt32 mFirstFrame = 0;     // of the first of them that has not been given out
  UInt32 mDecodedFrames = 0;  // not given out
  UInt32 mMissingFrames = 0;  // that the last packet had less than the others
};
