/*
 * Walks a chunked file up to its audio data, letting the derived class read the headers and the
 * chunks it wants. Each piece is skipped after it was read whole, so a call that runs out of bytes
 * can be repeated.
 */
#include "file/stream/ChunkStream.h"

#include "file/ChannelLayoutBytes.h"
#include "utility/HvAudioChannelLayout.h"

bool ChunkStream::ParseHeader() {
  if (!mHeaderRead) {
    const UInt8* bytes = Input().Peek(mTraits.fileHeaderSize);
    if (!bytes) return false;
    ByteReader header(bytes, mTraits.fileHeaderSize, kFileStreamError_InvalidFile);
    ReadFileHeader(header);
    Input().Skip(mTraits.fileHeaderSize);
    Announce(kFileProperty_FileType);
    mHeaderRead = true;
  }
  while (const UInt8* bytes = Input().Peek(mTraits.chunkHeaderSize)) {
    ByteReader reader(bytes, mTraits.chunkHeaderSize, kFileStreamError_InvalidFile);
    const Chunk chunk = ReadChunkHeader(reader);
    if (chunk.type == mTraits.audioChunk) {
      const UInt32 size = mTraits.chunkHeaderSize + mTraits.audioHeaderSize;
      bytes = Input().Peek(size);
      if (!bytes) return false;
      ByteReader header(bytes + mTraits.chunkHeaderSize, mTraits.audioHeaderSize, kFileStreamError_InvalidFile);
      // Skipped first, so that BeginAudio finds the input at the first audio byte.
      Input().Skip(size);
      BeginAudio(chunk, header);
      return true;
    }
    // A negative size is left to BeginAudio for the audio chunk; any other chunk needs a real one
    // to be passed over.
    if (chunk.size < 0) Throw(kFileStreamError_Unspecified);
    const UInt64 size = mTraits.chunkHeaderSize + static_cast<UInt64>(chunk.size);
    if (WantsChunk(chunk.type)) {
      if (chunk.size > UINT32_MAX) Throw(kFileStreamError_Unspecified);
      bytes = Input().Peek(size);
      if (!bytes) return false;
      ReadChunk(chunk.type, {bytes + mTraits.chunkHeaderSize, static_cast<size_t>(chunk.size)});
    }
    // With a header of 8 bytes and padding, a chunk of 5 takes 14.
    Input().Skip(size + (mTraits.isPadded ? chunk.size % 2 : 0));
  }
  return false;
}

void ChunkStream::TakeChannelLayout(ByteSpan data) {
  if (data.size() < AudioChannelLayoutSize(0)) Throw(kFileStreamError_InvalidFile);
  // Converted in a copy, as the input's bytes are read-only.
  mChannelLayout.assign(data.begin(), data.end());
  AudioChannelLayout_BtoN(reinterpret_cast<AudioChannelLayout*>(mChannelLayout.data()),
                          static_cast<UInt32>(mChannelLayout.size()));
  Announce(kFileProperty_ChannelLayout);
}

// Stores everything before the first announcement, since the client may ask for any value during
// it. Readiness comes last, as it ends the wait for missing values.
void ChunkStream::AnnounceAudio(SInt64 numBytes, SInt64 dataOffset) {
  mNumBytes = numBytes;
  mDataOffset = dataOffset;
  if (const UInt32 size = mDataFormat.bytesPerPacket) {
    mMaximumPacketSize = size;
    // 1003 bytes in packets of 4 count as 250; an unknown byte count leaves the packet count
    // unknown.
    if (numBytes >= 0) mNumPackets = numBytes / size;
  }
  Announce(kFileProperty_DataFormat);
  Announce(kFileProperty_NumberBytes);
  Announce(kFileProperty_DataOffset);
  if (mDataFormat.bytesPerPacket != 0) Announce(kFileProperty_NumberPackets);
  Announce(kFileStreamProperty_ReadyToProducePackets);
}
