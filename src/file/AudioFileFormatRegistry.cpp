#include "file/AudioFileFormatRegistry.h"

#include <strings.h>

#include <algorithm>
#include <array>

extern const AudioFileFormat kHVFFormat, kAIFFFormat, kAIFCFormat, kNextFormat, kAMRFormat, kAC3Format, kADTSFormat,
    kMP4Format, kM4AFormat, k3GPFormat, k3GP2Format, kMP1Format, kMP2Format, kMP3Format, kWAVEFormat;

namespace {

/// In the order in which the contents of a file are tested.
constexpr std::array kFormats = {
    &kHVFFormat, &kAIFFFormat, &kAIFCFormat, &kNextFormat, &kAMRFormat, &kAC3Format, &kADTSFormat, &kMP4Format,
    &kM4AFormat, &k3GPFormat,  &k3GP2Format, &kMP1Format,  &kMP2Format, &kMP3Format, &kWAVEFormat,
};

using Match = AudioFileFormat::Match;

Match MatchOf(const AudioFileFormat& format, ByteSpan data) { return format.match(format.fileType, data); }

bool Contains(std::span<const char* const> extensions, std::string_view extension) {
  return std::ranges::any_of(extensions, [&](std::string_view own) {
    return own.size() == extension.size() && strncasecmp(own.data(), extension.data(), own.size()) == 0;
  });
}

}  // namespace

std::span<const AudioFileFormat* const> AudioFileFormatRegistry::Formats() {
  static const auto byType = [] {
    auto formats = kFormats;
    std::ranges::sort(formats, {}, &AudioFileFormat::fileType);
    return formats;
  }();
  return byType;
}

const AudioFileFormat* AudioFileFormatRegistry::Get(OSType fileType) {
  const auto found = std::ranges::find(kFormats, fileType, &AudioFileFormat::fileType);
  return found != kFormats.end() ? *found : nullptr;
}

const AudioFileFormat* AudioFileFormatRegistry::GetFormatForData(ByteSpan data) {
  if (data.empty()) return nullptr;
  const auto found =
      std::ranges::find_if(kFormats, [&](const auto* format) { return MatchOf(*format, data) == Match::kYes; });
  return found != kFormats.end() ? *found : nullptr;
}

const AudioFileFormat* AudioFileFormatRegistry::GetFormatForFile(std::string_view extension, OSType typeHint,
                                                                 ByteSpan data) {
  const AudioFileFormat* hinted = Get(typeHint);
  const Match hintMatch = hinted ? MatchOf(*hinted, data) : Match::kNo;
  if (hintMatch == Match::kYes) return hinted;
  const AudioFileFormat* proven = GetFormatForData(data);
  if (!extension.empty()) {
    const auto found = std::ranges::find_if(kFormats, [&](const auto* format) {
      const AudioFileTypeNames& names = format->names;
      if (!Contains(names.extensions, extension) && !Contains(names.foreignExtensions, extension)) return false;
      const Match match = MatchOf(*format, data);
      // Many files have a wrong name: what another format proves counts more than what this one does not deny.
      return match == Match::kYes || (match == Match::kMaybe && (!proven || proven->open == format->open));
    });
    if (found != kFormats.end()) return *found;
  }
  if (proven) return proven;
  return hintMatch != Match::kNo ? hinted : nullptr;
}
