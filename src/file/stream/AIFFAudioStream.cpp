/*
 * Interprets the chunks of an AIFF or AIFC stream. ReadFileHeader settles which of the two it is,
 * ReadChunk collects the common chunk, layout and cookie, and BeginAudio combines them when the
 * sound data starts. The common chunk must therefore come before the sound, or BeginAudio throws.
 */
#include "file/stream/AIFFAudioStream.h"

void AIFFAudioStream::ReadFileHeader(ByteReader& header) {
  const UInt32 container = header.Be32();
  header.Skip(4);
  const UInt32 form = header.Be32();
  mIsAIFC = form == FourCC("AIFC");
  if (container != FourCC("FORM") || (!mIsAIFC && form != FourCC("AIFF"))) Throw(kFileStreamError_InvalidFile);
}

ChunkStream::Chunk AIFFAudioStream::ReadChunkHeader(ByteReader& header) {
  const UInt32 type = header.Be32();
  return {type, header.Be32()};
}

bool AIFFAudioStream::WantsChunk(UInt32 type) const {
  return type == FourCC("COMM") || type == FourCC("CHAN") || type == FourCC("wave");
}

void AIFFAudioStream::ReadChunk(UInt32 type, ByteSpan data) {
  if (type == FourCC("COMM")) {
    mCommon = AIFF_ExtCommonChunk::Read(data, mIsAIFC);
    if (mCommon->channels <= 0) Throw(kFileStreamError_InvalidFile);
  } else if (type == FourCC("CHAN")) {
    TakeChannelLayout(data);
  } else {
    mMagicCookie.assign(data.begin(), data.end());
    Announce(kFileProperty_MagicCookie);
  }
}

void AIFFAudioStream::BeginAudio(const Chunk& chunk, ByteReader& header) {
  if (!mCommon) Throw(kFileStreamError_NotOptimized);
  const UInt32 offset = header.Be32();
  // The chunk's size includes its own header fields and the offset: 1008 bytes with 8 of header
  // and offset 0 leave 1000 of audio.
  const SInt64 numBytes = chunk.size - static_cast<SInt64>(header.Size()) - offset;
  if (numBytes < 0) Throw(kFileStreamError_InvalidFile);
  FillDescriptionFromCommonChunk(*mCommon, mDataFormat, mMagicCookie);
  AnnounceAudio(numBytes, Input().Position() + offset);
}
