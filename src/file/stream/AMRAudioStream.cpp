/*
 * Groups AMR frames into packets. ParseHeader checks the magic bytes, makes a cookie and derives
 * from it how many frames a packet holds. GeneratePackets delivers full packets, and Flush sends
 * what whole frames remain as a shorter last one. Both rely on Measure, which counts frames
 * without consuming input.
 */
#include "file/stream/AMRAudioStream.h"

#include <algorithm>

#include "Sonorix/AudioFormat.h"
#include "bitstreams/AMRFrames.h"

bool AMRAudioStream::ParseHeader() {
  const UInt8* magic = Input().Peek(kAMRMagic.size());
  // Nothing has been consumed or announced yet, so parsing can start over when more bytes are
  // there.
  if (!magic) return false;
  Announce(kFileProperty_FileType);
  if (!std::equal(kAMRMagic.begin(), kAMRMagic.end(), magic)) Throw(kFileStreamError_InvalidFile);
  Input().Skip(kAMRMagic.size());

  mMagicCookie.resize(kAMRMagicCookieSize);
  InitAMRMagicCookie(mMagicCookie.data());
  mDataFormat = {.sampleRate = 8000, .formatID = kFormatID_AMR, .channelsPerFrame = 1};
  UInt32 size = sizeof mDataFormat;
  AudioFormatGetProperty(kFormatProperty_FormatInfo, static_cast<UInt32>(mMagicCookie.size()), mMagicCookie.data(),
                         &size, &mDataFormat);
  // framesPerPacket counts samples, so 1600 of them at 160 a frame make 10 frames. If the query
  // leaves it at 0 the clamp gives 1; a count of 0 would keep the packet loop in GeneratePackets
  // from ending.
  mFramesPerPacket = std::clamp<UInt32>(mDataFormat.framesPerPacket / kAMRFrameSamples, 1, kAMRFramesPerPacket);
  mDataOffset = Input().Position();
  Announce(kFileProperty_DataFormat);
  Announce(kFileProperty_DataOffset);
  Announce(kFileProperty_MagicCookie);
  Announce(kFileStreamProperty_ReadyToProducePackets);
  return true;
}

/// The whole frames at the start of the bytes, up to a packet.
AMRAudioStream::Frames AMRAudioStream::Measure(ByteSpan bytes) const {
  Frames frames = {};
  while (frames.count < mFramesPerPacket && frames.bytes < bytes.size()) {
    const UInt32 size = AMRFrameSize(bytes[frames.bytes]);
    if (size == 0) Throw(kFileStreamError_InvalidFile);
    // A frame that is cut off is not counted and waits for its remaining bytes.
    if (size > bytes.size() - frames.bytes) break;
    frames.bytes += size;
    ++frames.count;
  }
  return frames;
}

bool AMRAudioStream::GeneratePackets() {
  std::vector<AudioStreamPacketDescription> packets;
  while (true) {
    // One packet in one piece, then all that follow it there.
    for (UInt32 size = 1; Measure(Input().Available()).count < mFramesPerPacket; ++size) {
      if (!Input().Peek(size)) return false;
    }
    const ByteSpan bytes = Input().Available();
    packets.clear();
    UInt32 end = 0;
    // With one frame a packet, 80 bytes of 32-byte frames give packets at 0 and 32. end stops at
    // 64, and the last 16 bytes are not delivered yet.
    for (Frames frames; (frames = Measure(bytes.subspan(end))).count == mFramesPerPacket; end += frames.bytes) {
      packets.push_back({end, 0, frames.bytes});
    }
    DeliverPackets(end, static_cast<UInt32>(packets.size()), packets.data());
  }
}

void AMRAudioStream::Flush() {
  if (HasEnded()) return;
  const Frames frames = Measure(Input().Available());
  AudioStreamPacketDescription packet = {0, 0, frames.bytes};
  if (frames.count != 0) DeliverPackets(frames.bytes, 1, &packet);
}
