/*
 * Recognises MPEG audio frames for FrameStream and takes the stream's length from a leading "Xing"
 * or "VBRI" frame. ReadHeader judges each candidate, and ReadInformationFrame turns the counts
 * into packets, bytes and a bit rate, working out what the frame leaves open. GetBitRate prefers
 * that rate to the base's.
 */
#include "file/stream/MP3AudioStream.h"

#include <cmath>

#include "bitstreams/MPEGPacketParser.h"
#include "file/formats/VBRHeaders.h"
#include "platform/Saturate.h"

namespace {

// The packets leave out the information frame, but the bytes still include it.
struct StreamLength {
  UInt32 packets = 0;  // 0 when unknown
  UInt32 bytes = 0;
};

/// "Xing" and "VBRI" headers count the frame that they lie in.
UInt32 WithoutInformationFrame(UInt32 frames) { return frames > 1 ? frames - 1 : 0; }

/// What the frame tells of the stream's length; nothing when it is an ordinary frame.
std::optional<StreamLength> ReadStreamLength(ByteSpan frame) {
  const auto size = static_cast<UInt32>(frame.size());
  VBRInfo info = {};
  if (ParseVBRIPacket(frame.data(), size, &info)) return StreamLength{WithoutInformationFrame(info.frames), info.bytes};
  XingHeader header = {};
  if (!GetMetaHeader(header, frame.data(), size)) return std::nullopt;
  return StreamLength{std::max(WithoutInformationFrame(header.frames), header.constantFrames), header.bytes};
}

}  // namespace

bool MP3AudioStream::ReadHeader(ByteSpan bytes, Frame& frame) {
  // Tests the eleven set bits that start a frame before the costlier parse, since the search comes
  // here for nearly every byte of junk.
  if (bytes[0] != 0xFF || (bytes[1] & 0xE0) != 0xE0) return false;
  MPEGPacketDesc desc;
  if (!ParseMPEGSyncWord(LoadBig<UInt32>(bytes.data()), desc)) return false;
  frame = {desc.format, desc.frameSize, 0, desc.bitRate};
  return true;
}

bool MP3AudioStream::ReadInformationFrame(const Frame& frame, ByteSpan bytes) {
  const auto length = ReadStreamLength(bytes);
  if (!length) return false;
  if (length->packets > 0) mNumPackets = length->packets;
  // Also keeps the unsigned subtraction from wrapping.
  if (length->bytes > frame.size) {
    mNumBytes = length->bytes - frame.size;
    const Float64 framesPerSecond = frame.format.sampleRate / frame.format.framesPerPacket;
    if (mNumPackets > 0) {
      const Float64 seconds = static_cast<Float64>(mNumPackets) / framesPerSecond;
      // At 48000 Hz and 1152 frames per packet, 2500 packets last 60 seconds, so 960,000 bytes
      // give 128,000 bits per second.
      mBitRate = SaturateTo<UInt32>(static_cast<Float64>(mNumBytes) * 8 / seconds);
    } else {
      const Float64 seconds = static_cast<Float64>(mNumBytes) / (frame.bitRate / 8.0);
      // Rounded up, so that a last packet that is only partly covered still counts.
      mNumPackets = SaturateTo<SInt64>(std::ceil(framesPerSecond * seconds));
      mBitRate = frame.bitRate;
    }
    Announce(kFileProperty_BitRate);
    Announce(kFileProperty_NumberBytes);
  }
  if (mNumPackets > 0) Announce(kFileProperty_NumberPackets);
  return true;
}

OSStatus MP3AudioStream::GetBitRate(UInt32& outBitRate) const {
  if (mBitRate == 0) return AudioFileStreamObject::GetBitRate(outBitRate);
  outBitRate = mBitRate;
  return kNoError;
}
