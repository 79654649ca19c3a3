/*
 * Picks the parser for a new stream from its first bytes and hands the stream to it. The bytes are
 * looked at but not skipped, so the chosen parser starts at the very first one.
 */
#include "file/stream/AudioFileStreamRecognizer.h"

#include "file/AudioFileFormatRegistry.h"
#include "file/stream/ID3FileStream.h"
#include "id3/ID3TagBase.h"

namespace {

constexpr size_t kBytesToRecognize = 128;

// A hint that the data proves wins over a tag; without proof a tag goes first, and otherwise the
// registry decides from hint and data.
std::unique_ptr<AudioFileStreamObject> NewParser(AudioFileStreamWrapper& stream, ByteSpan data) {
  const OSType hint = stream.FileTypeHint();
  const AudioFileFormat* format = AudioFileFormatRegistry::Get(hint);
  const bool isProven = format && format->match(hint, data) == AudioFileFormat::Match::kYes;
  // What kind of file it is shows behind the tag.
  const bool isTag = data.size() >= 3 && (IsV2Tag(data.data()) || IsV1Tag(data.data()));
  if (!isProven && isTag) return std::make_unique<ID3FileStream>(stream, 0);
  if (!isProven) format = AudioFileFormatRegistry::GetFormatForFile({}, hint, data);
  if (!format) Throw(kFileStreamError_UnsupportedFileType);
  return format->stream(stream, format->fileType);
}

}  // namespace

bool AudioFileStreamRecognizer::ParseHeader() {
  // A stream of 50 bytes is recognized when flushed; an empty one is left alone.
  const bool isEnough = Input().Peek(kBytesToRecognize) || (mFlushing && !Input().Available().empty());
  if (isEnough) Stream().SetNextParser(NewParser(Stream(), Input().Available()));
  return isEnough;
}

void AudioFileStreamRecognizer::Flush() {
  mFlushing = true;
  Parse();
  mFlushing = false;
}
