/*
 * Maps a file type to a new parser object for it. NewStreamParser searches a fixed table whose
 * rows pair a type with an instance of the New template, so supporting another type takes one more
 * row.
 */
#include "file/stream/StreamParsers.h"

#include "file/stream/AC3AudioStream.h"
#include "file/stream/ADTSAudioStream.h"
#include "file/stream/AIFFAudioStream.h"
#include "file/stream/AMRAudioStream.h"
#include "file/stream/HVFAudioStream.h"
#include "file/stream/ID3FileStream.h"
#include "file/stream/MP3AudioStream.h"
#include "file/stream/MP4AudioStream.h"
#include "file/stream/NextAudioStream.h"
#include "file/stream/WAVEAudioStream.h"

namespace {

// Gives the constructors of unrelated classes one function signature, which lets the table hold
// them as plain pointers.
template <class Parser>
std::unique_ptr<AudioFileStreamObject> New(AudioFileStreamWrapper& stream, OSType fileType) {
  return std::make_unique<Parser>(stream, fileType);
}

struct ParserRow {
  OSType fileType;
  std::unique_ptr<AudioFileStreamObject> (*create)(AudioFileStreamWrapper& stream, OSType fileType);
};

// Several types may share a class, as MP1, MP2 and MP3 do; the type is passed on so that the
// object knows which one it serves.
constexpr ParserRow kParsers[] = {
    {kFileType_HVF, New<HVFAudioStream>},   {kFileType_AIFF, New<AIFFAudioStream>},
    {kFileType_AIFC, New<AIFFAudioStream>}, {kFileType_NeXT, New<NextAudioStream>},
    {kFileType_WAVE, New<WAVEAudioStream>}, {kFileType_AMR, New<AMRAudioStream>},
    {kFileType_AC3, New<AC3AudioStream>},   {kFileType_ADTS, New<ADTSAudioStream>},
    {kFileType_MP1, New<MP3AudioStream>},   {kFileType_MP2, New<MP3AudioStream>},
    {kFileType_MP3, New<MP3AudioStream>},   {kFileType_MP4, New<MP4AudioStream>},
    {kFileType_M4A, New<MP4AudioStream>},   {kFileType_3GP, New<MP4AudioStream>},
    {kFileType_3GP2, New<MP4AudioStream>},  {kID3TagInFront, New<ID3FileStream>},
};

}  // namespace

// The first matching row wins, so a second row for the same type would have no effect.
std::unique_ptr<AudioFileStreamObject> NewStreamParser(AudioFileStreamWrapper& stream, OSType fileType) {
  for (const ParserRow& row : kParsers) {
    if (row.fileType == fileType) return row.create(stream, fileType);
  }
  return nullptr;
}
