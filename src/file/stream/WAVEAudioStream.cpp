/*
 * Reads WAVE files chunk by chunk. ReadChunk keeps the raw format chunk and any magic cookie, and
 * BeginAudio builds the data format from both, so the format chunk must come before the audio. MP3
 * content is handed to a frame parser instead of being announced here.
 */
#include "file/stream/WAVEAudioStream.h"

#include "file/formats/WAVEFormat.h"
#include "file/stream/MP3AudioStream.h"

namespace {

constexpr UInt32 kUnknownDataSize = 0xFFFFFFFF;
constexpr size_t kFormatSize = 16;
constexpr size_t kExtensibleFormatSize = 40;

}  // namespace

void WAVEAudioStream::ReadFileHeader(ByteReader& header) {
  const UInt32 container = header.Be32();
  const UInt32 size = header.Le32();
  if (container != FourCC("RIFF") || header.Be32() != FourCC("WAVE")) Throw(kFileStreamError_InvalidFile);
  // The size leaves out the 8 bytes of the container's ID and size: 36 at the start of the stream
  // means an end at 44.
  if (size != 0) mContainerEnd = Input().Position() + 8 + size;
}

ChunkStream::Chunk WAVEAudioStream::ReadChunkHeader(ByteReader& header) {
  const UInt32 type = header.Be32();
  return {type, header.Le32()};
}

void WAVEAudioStream::ReadChunk(UInt32 type, ByteSpan data) {
  if (type == FourCC("wave")) {
    mMagicCookie.assign(data.begin(), data.end());
    Announce(kFileProperty_MagicCookie);
    return;
  }
  mFormatChunk.assign(data.begin(), data.end());
  const auto chunk = WAVEFormatChunkExtensible::Read(mFormatChunk);
  // The extensible tag promises fields up to byte 40; other formats need only the first 16.
  const size_t needed = chunk.formatTag == WAVEFormatChunkExtensible::kExtensible ? kExtensibleFormatSize : kFormatSize;
  if (data.size() < needed) Throw(kFileStreamError_InvalidFile);
  if (NeedsWAVEMagicCookie(chunk.formatTag)) {
    mMagicCookie = MakeWAVEMagicCookie(mFormatChunk);
    Announce(kFileProperty_MagicCookie);
  }
}

void WAVEAudioStream::BeginAudio(const Chunk& chunk, ByteReader&) {
  if (mFormatChunk.empty()) Throw(kFileStreamError_InvalidFile);
  FillDescriptionFromWAVEFormat(mDataFormat, mMagicCookie, WAVEFormatChunkExtensible::Read(mFormatChunk));
  if (mDataFormat.formatID == kFormatID_MP3) {
    // Its frames say the rest.
    Stream().SetNextParser(std::make_unique<MP3AudioStream>(Stream(), FileType()));
    return;
  }
  // Recorders that send as they record, or were interrupted, told no size.
  const SInt64 start = Input().Position();
  // An empty chunk is taken as unfinished if the container has no size or ends where the audio
  // starts, as with 36 and audio at 44. Otherwise zero means that there is no audio.
  const bool isOpenEnded = chunk.size == 0 && (mContainerEnd == 0 || mContainerEnd == start);
  AnnounceAudio(isOpenEnded || chunk.size == kUnknownDataSize ? -1 : chunk.size, start);
}
