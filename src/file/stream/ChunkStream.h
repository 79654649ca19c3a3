#pragma once

#include "file/stream/AudioFileStreamObject.h"

/// Base for files made of chunks, each with its type and size in front. Goes through them up to the audio data.
class ChunkStream : public AudioFileStreamObject {
 protected:
  struct Traits {
    UInt32 fileHeaderSize;
    UInt32 chunkHeaderSize;
    bool isPadded;  // chunks of odd sizes are followed by a byte that does not count
    UInt32 audioChunk;
    UInt32 audioHeaderSize;  // what stands in the audio chunk before the audio
  };
  struct Chunk {
    UInt32 type;
    SInt64 size;  // without the header
  };

  ChunkStream(AudioFileStreamWrapper& stream, OSType fileType, const Traits& traits)
      : AudioFileStreamObject(stream, fileType), mTraits(traits) {}

  // These throw a status for what is no such file.
  virtual void ReadFileHeader(ByteReader& header) = 0;
  virtual Chunk ReadChunkHeader(ByteReader& header) = 0;
  /// Chunks that are not wanted are passed over, however large.
  virtual bool WantsChunk(UInt32 type) const = 0;
  virtual void ReadChunk(UInt32 type, ByteSpan data) = 0;
  /// The input is behind the audio chunk's own header. Announces the format and that all is known, or hands over to
  /// another parser.
  virtual void BeginAudio(const Chunk& chunk, ByteReader& header) = 0;

  /// A layout as AIFF and HVF files have it.
  void TakeChannelLayout(ByteSpan data);
  /// Announces a format with packets of one size, where they are, and that all is known. The byte count may be -1.
  void AnnounceAudio(SInt64 numBytes, SInt64 dataOffset);

 private:
  bool ParseHeader() final;

  const Traits mTraits;
  bool mHeaderRead = false;
};
