/*
 * Fits AIFF parsing into ChunkStream through the overrides below; mIsAIFC decides how the common
 * chunk is read, and mCommon stays empty until that chunk has arrived, which BeginAudio checks.
 */
#pragma once

#include "file/formats/AIFFCommonChunk.h"
#include "file/stream/ChunkStream.h"

/// AIFF and AIFC.
class AIFFAudioStream final : public ChunkStream {
 public:
  AIFFAudioStream(AudioFileStreamWrapper& stream, OSType fileType)
      : ChunkStream(stream, fileType, {12, 8, true, FourCC("SSND"), 8}) {}

 private:
  void ReadFileHeader(ByteReader& header) override;
  Chunk ReadChunkHeader(ByteReader& header) override;
  bool WantsChunk(UInt32 type) const override;
  void ReadChunk(UInt32 type, ByteSpan data) override;
  void BeginAudio(const Chunk& chunk, ByteReader& header) override;

  bool mIsAIFC = false;
  std::optional<AIFF_ExtCommonChunk> mCommon;
};
