/*
 * Turns formats, component descriptions, layouts and objects into text that the formatter owns.
 * Each constructor builds the whole string at once, so the pointer from get stays valid as long as
 * the formatter lives and is not changed. WriteLinesIndented stands apart and prints a text of
 * several lines to a file.
 */
#include "utility/HvFormatter.h"

#include <cstdlib>
#include <cstring>
#include <memory>

#include "Sonorix/HvShow.h"
#include "utility/HvStreamBasicDescription.h"

namespace {

std::string Hexadecimal(UInt32 value) {
  char text[16];
  std::snprintf(text, sizeof text, "0x%x", value);
  return text;
}

std::string Code(OSType code) {
  char text[16];
  return Format4CC(code, text, sizeof text);
}

// Details follow the tag only where the tag alone does not name the layout: the bitmap, or the
// label of each description.
std::string TextOf(const AudioChannelLayout& layout) {
  std::string text = "layout: tag=" + Hexadecimal(layout.layoutTag);
  if (layout.layoutTag == kChannelLayoutTag_UseBitmap) {
    text += ", channel bitmap=" + Hexadecimal(layout.channelBitmap) + "\n";
  } else if (layout.layoutTag == kChannelLayoutTag_UseDescriptions) {
    text += ", " + std::to_string(layout.numberChannelDescriptions) + " channel descriptions [";
    for (UInt32 i = 0; i < layout.numberChannelDescriptions; ++i) {
      if (i > 0) text += ", ";
      text += std::to_string(layout.channelDescriptions[i].channelLabel);
    }
    text += "]";
  }
  return text;
}

}  // namespace

HvFormatter::HvFormatter(const AudioStreamBasicDescription& format) {
  char text[128];
  mText = HvStreamBasicDescription(format).AsString(text, sizeof text, true);
}

HvFormatter::HvFormatter(const AudioComponentDescription& description)
    : mText(Code(description.type) + "/" + Code(description.subtype) + "/" + Code(description.manufacturer)) {
  // Flags and mask appear together if either is set, so that a lone value cannot be taken for the
  // other.
  if (description.flags || description.flagsMask) {
    mText += "/" + Hexadecimal(description.flags) + "/" + Hexadecimal(description.flagsMask);
  }
}

HvFormatter::HvFormatter(const AudioChannelLayout* layout) : mText(layout ? TextOf(*layout) : "NULL layout") {}

// A layout without channels, such as a default-constructed one, is shown as "NULL layout".
HvFormatter::HvFormatter(const HvAudioChannelLayout& layout)
    : HvFormatter(layout.NumberChannels() > 0 ? &layout.Layout() : nullptr) {}

HvFormatter HvFormatter::InitHvShowable(const void* object, const char* typeName) {
  if (!object) return HvFormatter("NULL " + std::string(typeName));
  // The description is a C string that the caller must release with free, which the unique_ptr
  // does after the copy is made. No description gives an empty text.
  const std::unique_ptr<char, decltype(&std::free)> text(HvCopyObjectDescription(object, nullptr), &std::free);
  return HvFormatter(std::string(text ? text.get() : ""));
}

void WriteLinesIndented(FILE* file, const char* text, const char* indent) {
  while (*text) {
    const char* end = std::strchr(text, '\n');
    // The length includes the newline, so the next round starts on the following line. A last line
    // without a newline is written as it is, and an empty text writes nothing, not even the
    // indent.
    const size_t length = end ? static_cast<size_t>(end + 1 - text) : std::strlen(text);
    std::fputs(indent, file);
    std::fwrite(text, 1, length, file);
    text += length;
  }
}
