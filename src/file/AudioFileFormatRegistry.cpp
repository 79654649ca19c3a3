#include "file/AudioFileFormatRegistry.h"

#include <algorithm>

#include "file/formats/AACAudioFile.h"
#include "file/formats/AC3AudioFile.h"
#include "file/formats/AIFFAudioFile.h"
#include "file/formats/AMRAudioFile.h"
#include "file/formats/HVFAudioFile.h"
#include "file/formats/MPEGAudioFile.h"
#include "file/formats/NextAudioFile.h"
#include "file/formats/WAVEAudioFile.h"
#include "file/mp4/MP4AudioFormat.h"

namespace {

struct FormatRow {
  OSType fileType;
  std::unique_ptr<AudioFileFormat> (*make)(OSType fileType);
};

template <class Format>
std::unique_ptr<AudioFileFormat> Make(OSType fileType) {
  return std::make_unique<Format>(fileType);
}

// clang-format off
/// In the order in which the contents of a file are tested.
constexpr FormatRow kFormats[] = {
    {kFileType_HVF, Make<HVFAudioFormat>},
    {kFileType_AIFF, Make<AIFFAudioFormat>},
    {kFileType_AIFC, Make<AIFCAudioFormat>},
    {kFileType_NeXT, Make<NextAudioFormat>},
    {kFileType_AMR, Make<AMRAudioFormat>},
    {kFileType_AC3, Make<AC3AudioFormat>},
    {kFileType_ADTS, Make<AACAudioFormat>},
    {kFileType_MP4, Make<MP4_AudioFormat>},
    {kFileType_M4A, Make<MP4_AudioFormat>},
    {kFileType_3GP, Make<MP4_AudioFormat>},
    {kFileType_3GP2, Make<MP4_AudioFormat>},
    {kFileType_MP1, Make<MPEGAudioFormat>},
    {kFileType_MP2, Make<MPEGAudioFormat>},
    {kFileType_MP3, Make<MPEGAudioFormat>},
    {kFileType_WAVE, Make<WAVEAudioFormat>},
};
// clang-format on

}  // namespace

AudioFileFormatRegistry::AudioFileFormatRegistry() {
  for (const FormatRow& row : kFormats) {
    mFormatsByType.push_back(row.make(row.fileType));
    mFormats.push_back(mFormatsByType.back().get());
  }
  std::ranges::sort(mFormatsByType, {}, [](const auto& format) { return format->FileType(); });
}

AudioFileFormat* AudioFileFormatRegistry::Get(OSType fileType) const {
  const auto found =
      std::ranges::lower_bound(mFormatsByType, fileType, {}, [](const auto& format) { return format->FileType(); });
  return found != mFormatsByType.end() && (*found)->FileType() == fileType ? found->get() : nullptr;
}

AudioFileFormat* AudioFileFormatRegistry::GetFormatForData(ByteSpan data) const {
  if (data.empty()) return nullptr;
  const auto found = std::ranges::find_if(mFormats, [&](const AudioFileFormat* format) {
    return format->FileDataIsThisFormat(data) == AudioFileFormat::Match::kYes;
  });
  return found != mFormats.end() ? *found : nullptr;
}

AudioFileFormat* AudioFileFormatRegistry::GetFormatForFile(std::string_view extension, OSType typeHint,
                                                           ByteSpan data) const {
  using enum AudioFileFormat::Match;
  AudioFileFormat* hinted = Get(typeHint);
  const AudioFileFormat::Match hintMatch = hinted ? hinted->FileDataIsThisFormat(data) : kNo;
  if (hintMatch == kYes) return hinted;
  if (!extension.empty()) {
    const auto found = std::ranges::find_if(mFormats, [&](const AudioFileFormat* format) {
      return format->ExtensionIsThisFormat(extension) && format->FileDataIsThisFormat(data) != kNo;
    });
    if (found != mFormats.end()) return *found;
  }
  if (AudioFileFormat* proven = GetFormatForData(data)) return proven;
  return hintMatch != kNo ? hinted : nullptr;
}

AudioFileFormatRegistry& GetAudioFileFormatRegistry() {
  // Never destroyed: files may be open while the process ends.
  static AudioFileFormatRegistry& registry = *new AudioFileFormatRegistry;
  return registry;
}
