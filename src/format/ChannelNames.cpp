/*
 * Builds the localized names of channels and layouts. A layout given by descriptions or a bitmap
 * is first traced back to a known tag, and only if there is none is its name composed from its
 * labels; a tag leads to its record, whose name is used or composed from the record's labels. The
 * long and the simple form share this path in LayoutName and part only where the text is made.
 */
#include "format/ChannelNames.h"

#include <algorithm>
#include <cstdio>

#include "format/ChannelLayouts.h"
#include "format/LocalizedText.h"
#include "utility/Status.h"

namespace {

constexpr char kLabelTable[] = "AudioChannelLabels";
constexpr char kShortLabelTable[] = "AudioChannelShortLabels";
constexpr char kLayoutTable[] = "AudioChannelLayouts";

enum class NameForm { kLong, kSimple };

// Numbered discrete channels have no record and would throw here, so the public functions below
// handle them first.
const ChannelLabelRecord& KnownLabel(UInt32 label) {
  const ChannelLabelRecord* record = FindChannelLabel(label);
  if (!record) Throw(kFormatError_UnknownFormat);
  return *record;
}

std::string NumberedDiscreteName(UInt32 label) {
  return LocalizedText("Discrete", kLabelTable) + "-" + std::to_string(label & 0xFFFF);
}

/// Puts the name for "%@" and the coordinates, one after the other, for each "%g" of a localized format.
std::string FillPosition(const std::string& format, const std::string& name, const Float32 (&coordinates)[3]) {
  std::string text;
  const Float32* next = coordinates;
  for (size_t i = 0; i < format.size(); ++i) {
    const std::string_view rest = std::string_view(format).substr(i, 2);
    if (rest == "%@") {
      text += name;
    } else if (rest == "%g" && next != std::end(coordinates)) {
      char number[32];
      std::snprintf(number, sizeof number, "%g", *next++);
      text += number;
    } else {
      text += format[i];
      continue;
    }
    // Skips the second character of the placeholder.
    ++i;
  }
  return text;
}

/// "5.1": the channels but for low-frequency effects, and those.
template <class Labels>
std::string ChannelCounts(const Labels& labels) {
  const auto isLFE = [](UInt32 label) { return label == kChannelLabel_LFE || label == kChannelLabel_LFE2; };
  const size_t effects = std::ranges::count_if(labels, isLFE);
  return std::to_string(labels.size() - effects) + "." + std::to_string(effects);
}

/// "5.1 (L R C LFE Ls Rs)"
template <class Labels, class ShortName>
std::string CountsAndChannels(const Labels& labels, ShortName&& shortName) {
  std::string names;
  for (const UInt32 label : labels) names += (names.empty() ? "" : " ") + std::string(shortName(label));
  return ChannelCounts(labels) + " (" + names + ")";
}

std::string AudioFormatProperty_ChannelLayoutNameFromDescriptions(const std::vector<UInt32>& labels, NameForm form) {
  const std::string count = std::to_string(labels.size());
  const auto discrete = [&](const std::string& numbers) {
    return count + " " + LocalizedText(labels.size() == 1 ? "Channel" : "Channels", kLabelTable) + " (" +
           LocalizedText("Discrete", kLabelTable) + numbers + ")";
  };
  // An empty list meets this too and gives a count of 0, so front() and back() below have an
  // element to return.
  if (std::ranges::all_of(labels, [](UInt32 label) { return label == kChannelLabel_Discrete; })) return discrete("");

  // With both ends numbered and each label one above the last, those between are numbered as well.
  // Discrete channels 5, 6 and 7 end in "5-7"; a gap or another order leads to the list of short
  // names instead.
  const bool isRun = IsNumberedDiscrete(labels.front()) && IsNumberedDiscrete(labels.back()) &&
                     std::ranges::adjacent_find(labels, [](UInt32 a, UInt32 b) { return b != a + 1; }) == labels.end();
  if (isRun) {
    const std::string first = " " + std::to_string(labels.front() & 0xFFFF);
    return discrete(labels.size() == 1 ? first : first + "-" + std::to_string(labels.back() & 0xFFFF));
  }
  return form == NameForm::kSimple ? ChannelCounts(labels)
                                   : CountsAndChannels(labels, AudioFormatProperty_ChannelShortName);
}

std::string LayoutName(const AudioChannelLayout& layout, NameForm form) {
  UInt32 tag = layout.layoutTag;
  if (tag == kChannelLayoutTag_UseDescriptions || tag == kChannelLayoutTag_UseBitmap) {
    std::vector<UInt32> labels;
    for (const AudioChannelDescription& channel : ChannelsOfLayout(layout)) labels.push_back(channel.channelLabel);
    // A single channel goes by its own name. No flags are passed on, so the position of an unknown
    // channel is not told.
    if (labels.size() == 1) return AudioFormatProperty_ChannelName({labels[0], 0, {}});
    // An empty layout is not looked up and keeps the tag that leads to the composed name.
    tag = labels.empty() ? UInt32{kChannelLayoutTag_UseDescriptions} : AudioFormatProperty_TagForChannelLayout(layout);
    if (tag == kChannelLayoutTag_UseDescriptions) {
      return AudioFormatProperty_ChannelLayoutNameFromDescriptions(labels, form);
    }
  }
  // The low 16 bits of the tag are the number of channels.
  if (IsDiscreteInOrder(tag)) {
    const UInt32 channels = tag & 0xFFFF;
    return std::to_string(channels) + " " +
           LocalizedText(channels == 1 ? "Discrete Channel" : "Discrete Channels", kLayoutTable);
  }
  const ChannelLayoutRecord* record = FindChannelLayout(tag);
  if (!record) Throw(kFormatError_UnknownFormat);
  if (record->name) return LocalizedText(form == NameForm::kSimple ? record->simpleName : record->name, kLayoutTable);
  if (form == NameForm::kSimple) return ChannelCounts(record->Labels());
  // The whole composed text is the key into the table. The short names are therefore taken from
  // the records as they are: localized ones would make a different key.
  return LocalizedText(CountsAndChannels(record->Labels(), [](UInt32 label) { return KnownLabel(label).shortName; }),
                       kLayoutTable);
}

}  // namespace

std::string AudioFormatProperty_ChannelName(const AudioChannelDescription& description) {
  if (IsNumberedDiscrete(description.channelLabel)) return NumberedDiscreteName(description.channelLabel);
  const std::string name = LocalizedText(KnownLabel(description.channelLabel).name, kLabelTable);
  if (description.channelLabel != kChannelLabel_Unknown) return name;

  const bool inMeters = description.channelFlags & kChannelFlag_Meters;
  const char* format = nullptr;
  // Spherical wins if both flags are set. Its first two coordinates are angles, so metres apply to
  // the third alone.
  if (description.channelFlags & kChannelFlag_Spherical) {
    format = inMeters ? "%@ (%g\\U00B0, %g\\U00B0, %gm)" : "%@ (%g\\U00B0, %g\\U00B0, %g)";
  } else if (description.channelFlags & kChannelFlag_Rectangular) {
    format = inMeters ? "%@ (%gm, %gm, %gm)" : "%@ (%g, %g, %g)";
  }
  return format ? FillPosition(LocalizedText(format, kLabelTable), name, description.coordinates) : name;
}

std::string AudioFormatProperty_ChannelShortName(UInt32 label) {
  if (IsNumberedDiscrete(label)) return NumberedDiscreteName(label);
  // The plain discrete label takes its text from the table that NumberedDiscreteName uses too.
  return LocalizedText(KnownLabel(label).shortName, label == kChannelLabel_Discrete ? kLabelTable : kShortLabelTable);
}

std::string AudioFormatProperty_ChannelLayoutName(const AudioChannelLayout& layout) {
  return LayoutName(layout, NameForm::kLong);
}

std::string AudioFormatProperty_ChannelLayoutSimpleName(const AudioChannelLayout& layout) {
  return LayoutName(layout, NameForm::kSimple);
}
