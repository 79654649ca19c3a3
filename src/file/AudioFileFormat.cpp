#include "file/AudioFileFormat.h"

#include <strings.h>

#include <algorithm>

bool AudioFileFormat::ExtensionIsThisFormat(std::string_view extension) const {
  return std::ranges::any_of(mNames.extensions, [&](std::string_view own) {
    return own.size() == extension.size() && strncasecmp(own.data(), extension.data(), own.size()) == 0;
  });
}

std::vector<AudioStreamBasicDescription> AudioFileFormat::GetAvailableStreamDescriptions(UInt32 formatID) const {
  const std::vector<UInt32> formatIDs = GetAvailableFormatIDs();
  if (std::ranges::count(formatIDs, formatID) == 0) return {};
  return {{.formatID = formatID}};
}
