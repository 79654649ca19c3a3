#include "file/stream/AudioFileStreamRecognizer.h"

#include "file/AudioFileFormatRegistry.h"
#include "file/stream/StreamParsers.h"
#include "id3/ID3TagBase.h"

namespace {

constexpr size_t kBytesToRecognize = 128;

OSType Recognize(ByteSpan data, OSType hint) {
  const AudioFileFormatRegistry& registry = GetAudioFileFormatRegistry();
  const AudioFileFormat* hinted = registry.Get(hint);
  const auto match = hinted ? hinted->FileDataIsThisFormat(data) : AudioFileFormat::Match::kNo;
  if (match == AudioFileFormat::Match::kYes) return hint;
  if (IsV2Tag(data.data()) || IsV1Tag(data.data())) return kID3TagInFront;
  if (const AudioFileFormat* format = registry.GetFormatForData(data)) return format->FileType();
  return match == AudioFileFormat::Match::kMaybe ? hint : 0;
}

}  // namespace

bool AudioFileStreamRecognizer::ParseHeader() {
  if (!Input().Peek(kBytesToRecognize)) return false;
  auto parser = NewStreamParser(Stream(), Recognize(Input().Available(), Stream().FileTypeHint()));
  if (!parser) Throw(kFileStreamError_UnsupportedFileType);
  Stream().SetNextParser(std::move(parser));
  return true;
}
