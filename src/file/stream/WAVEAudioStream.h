/*
 * Reads a chunked audio file through ChunkStream, whose virtual calls reach the overrides here for
 * the file header and the chunks.
 */
#pragma once

#include "file/stream/ChunkStream.h"

class WAVEAudioStream final : public ChunkStream {
 public:
  WAVEAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : ChunkStream(stream, fileType, {12, 8, true, FourCC("data"), 0}) {}

 private:
  void ReadFileHeader(ByteReader& header) override;
  Chunk ReadChunkHeader(ByteReader& header) override;
  // Whole four-character codes are compared, so the blank in "fmt " counts.
  bool WantsChunk(UInt32 type) const override { return type == FourCC("fmt ") || type == FourCC("wave"); }
  void ReadChunk(UInt32 type, ByteSpan data) override;
  void BeginAudio(const Chunk& chunk, ByteReader& header) override;

  SInt64 mContainerEnd = 0;  // in the stream; 0 when it was not told
  std::vector<UInt8> mFormatChunk;
};
