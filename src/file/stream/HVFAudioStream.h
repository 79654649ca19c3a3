/*
 * Supplies ChunkStream with what is particular to HVF files: how their headers read, which chunks
 * matter and how parsing resumes after a gap.
 */
#pragma once

#include "file/stream/ChunkStream.h"

/// The system's own files.
class HVFAudioStream final : public ChunkStream {
 public:
  HVFAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : ChunkStream(stream, fileType, {8, 12, false, FourCC("data"), 4}) {}

 private:
  void ReadFileHeader(ByteReader& header) override;
  Chunk ReadChunkHeader(ByteReader& header) override;
  bool WantsChunk(UInt32 type) const override;
  void ReadChunk(UInt32 type, ByteSpan data) override;
  void BeginAudio(const Chunk& chunk, ByteReader& header) override;
  bool HandleDiscontinuity() override;

  void ReadDescription(ByteReader& reader);
  void ReadFormatList(ByteReader& reader);
  // Uses the entries only if ReadDescription has run before and packets vary in size or duration.
  void ReadPacketTable(ByteReader& reader);
  void ReadSourceBitDepth(ByteSpan data);
};
