#include "file/AudioFileFormat.h"

#include <strings.h>

#include <algorithm>

bool AudioFileFormat::ExtensionIsThisFormat(std::string_view extension) const {
  return std::ranges::any_of(mNames.extensions, [&](std::string_view own) {
    return own.size() == extension.size() && strncasecmp(own.data(), extension.data(), own.size()) == 0;
  });
}
