#pragma once

#include <cstdio>
#include <string>

#include "Sonorix/AudioComponent.h"
#include "utility/HvAudioChannelLayout.h"

/// Short texts for log messages: Log("input is %s", HvFormatter(format).get()).
class HvFormatter {
 public:
  explicit HvFormatter(const AudioStreamBasicDescription& format);
  explicit HvFormatter(const AudioComponentDescription& description);
  explicit HvFormatter(const AudioChannelLayout* layout);
  explicit HvFormatter(const HvAudioChannelLayout& layout);

  /// What HvShow prints of an object or reference; "NULL" and the name of its type for null.
  static HvFormatter InitHvShowable(const void* object, const char* typeName);

  const char* get() const { return mText.c_str(); }
  operator const char*() const { return get(); }

 private:
  explicit HvFormatter(std::string text) : mText(std::move(text)) {}

  std::string mText;
};

/// Writes the indent before every line of the text.
void WriteLinesIndented(FILE* file, const char* text, const char* indent);
