#pragma once

#include "Codec.h"

/// Samples in, compressed packets out.
class Encoder final : public Codec {
 public:
  Encoder(const CodecRow& row, const AVCodec& codec) : Codec(row, codec, false) {}

  void AppendInput(const AudioBufferList& data, UInt32& ioBytes, UInt32& ioPackets,
                   const AudioStreamPacketDescription* descriptions) override;
  UInt32 ProduceOutput(AudioBufferList& ioData, UInt32& ioPackets,
                       AudioStreamPacketDescription* outDescriptions) override;

 private:
  Context Open(Formats& ioFormats) override;
  void ForgetStream() override;
  AVSampleFormat ChooseSampleFormat(Formats& ioFormats) const;
  Frame NewFrame() const;
  bool EncodeFrame();
  bool LacksDelayedFrames() const;

  Frame mFrame;  // being filled, or given and free again
  UInt32 mFilledFrames = 0;
  UInt64 mTakenFrames = 0;
  UInt64 mGivenFrames = 0;  // to libavcodec, in whole packets
  UInt64 mPackets = 0;
  bool mInputEnded = false;
  bool mFlushed = false;
  Packet mPacket;
  bool mPacketWaits = false;  // for room
};
