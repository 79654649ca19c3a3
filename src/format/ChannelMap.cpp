/*
 * Decides which input channel feeds each output channel when one layout is played through another.
 * Both layouts are expanded into descriptions and their labels folded, then the inputs are
 * relabelled if the two layouts are octagons of different kinds, and at last channels are matched
 * by equal labels. The steps change the same descriptions in place and must keep this order, since
 * each prepares the labels that the next one compares.
 */
#include <algorithm>

#include "format/ChannelLayouts.h"
#include "format/ChannelMixing.h"
#include "format/ChannelShortLabels.h"
#include "utility/Status.h"

namespace {

// Each label is a bit number here, so it must be below 64.
constexpr UInt64 LabelSet(std::initializer_list<UInt32> labels) {
  UInt64 set = 0;
  for (const UInt32 label : labels) set |= UInt64{1} << label;
  return set;
}

using enum ShortLabels::Label;

constexpr UInt64 kHexagonLabels = LabelSet({L, R, Ls, Rs, C, Cs});

/// Which pair makes a hexagon an octagon.
enum OctagonKind : UInt64 {
  kNoOctagon = 0,
  kWide = LabelSet({Lw, Rw}),
  kRear = LabelSet({Rls, Rrs}),
  kDirect = LabelSet({Lsd, Rsd})
};

// Labels outside the hexagon and the three pairs, such as LFE, are masked out. All six hexagon
// labels and exactly one complete pair are needed: Lw without Rw, or Lw and Rw together with Rls,
// give kNoOctagon.
OctagonKind OctagonKindOf(std::span<const AudioChannelDescription> channels) {
  UInt64 labels = 0;
  for (const AudioChannelDescription& channel : channels) {
    if (channel.channelLabel < 64) labels |= UInt64{1} << channel.channelLabel;
  }
  labels &= kHexagonLabels | kWide | kRear | kDirect;
  if ((labels & kHexagonLabels) != kHexagonLabels) return kNoOctagon;
  const UInt64 pair = labels & ~kHexagonLabels;
  return pair == kWide || pair == kRear || pair == kDirect ? OctagonKind(pair) : kNoOctagon;
}

struct Relabelling {
  OctagonKind from, to;
  struct Change {
    UInt32 label, newLabel;
    Float32 azimuth;
  };
  // Rows with fewer than six changes end in zeroed entries. Where L and R keep their label, only
  // their azimuth changes.
  std::array<Change, 6> changes;
};
constexpr Relabelling kRelabellings[] = {
    {kDirect, kRear, {{{Ls, Rls, -150}, {Rs, Rrs, 150}, {Lsd, Ls, -110}, {Rsd, Rs, 110}}}},
    {kDirect, kWide, {{{L, L, -45}, {R, R, 45}, {Lsd, Lw, -90}, {Rsd, Rw, 90}}}},
    {kRear, kDirect, {{{Rls, Ls, -135}, {Rrs, Rs, 135}, {L, L, -45}, {R, R, 45}, {Ls, Lsd, -90}, {Rs, Rsd, 90}}}},
    {kRear, kWide, {{{Rls, Ls, -135}, {Rrs, Rs, 135}, {L, L, -45}, {R, R, 45}, {Ls, Lw, -90}, {Rs, Rw, 90}}}},
    {kWide, kDirect, {{{L, L, -45}, {R, R, 45}, {Lw, Lsd, -90}, {Rw, Rsd, 90}}}},
    {kWide, kRear, {{{Ls, Rls, -150}, {Rs, Rrs, 150}, {Lw, Ls, -110}, {Rw, Rs, 110}}}},
};

}  // namespace

void FoldLabels(ChannelDescriptions channels) {
  for (AudioChannelDescription& channel : channels) channel.channelLabel = FoldedLabel(channel.channelLabel);
}

void octagonalCompatibility(ChannelDescriptions channels, std::span<const AudioChannelDescription> reference) {
  const OctagonKind from = OctagonKindOf(channels);
  const OctagonKind to = OctagonKindOf(reference);
  // Equal kinds and kNoOctagon have no row, so such layouts stay as they are.
  const auto relabelling =
      std::ranges::find_if(kRelabellings, [&](const Relabelling& row) { return row.from == from && row.to == to; });
  if (relabelling == std::end(kRelabellings)) return;

  // Each channel is looked up once, by its old label. From kDirect to kRear, Ls becomes Rls and
  // Lsd becomes Ls, and that new Ls is not changed again.
  for (AudioChannelDescription& channel : channels) {
    const auto change = std::ranges::find(relabelling->changes, channel.channelLabel, &Relabelling::Change::label);
    if (change == relabelling->changes.end() || change->label == kChannelLabel_Unused) continue;
    channel.channelLabel = change->newLabel;
    if (channel.channelFlags & kChannelFlag_Spherical) channel.coordinates[0] = change->azimuth;
  }
}

std::vector<SInt32> AudioFormatProperty_ChannelMap(const AudioChannelLayout& input, const AudioChannelLayout& output) {
  std::vector<AudioChannelDescription> inputs = ChannelsOfLayout(input);
  std::vector<AudioChannelDescription> outputs = ChannelsOfLayout(output);
  FoldLabels(inputs);
  FoldLabels(outputs);
  octagonalCompatibility(inputs, outputs);

  std::vector<SInt32> map(outputs.size(), -1);
  const auto isChannel = [](UInt32 label) { return label != kChannelLabel_Unused && label != kChannelLabel_Unknown; };
  // The one input feeds every output that is a channel. This returns before the check below, so it
  // does not throw even if no output is one.
  if (input.layoutTag == kChannelLayoutTag_Mono) {
    for (size_t i = 0; i < map.size(); ++i) {
      if (isChannel(outputs[i].channelLabel)) map[i] = 0;
    }
    return map;
  }
  // Folded mono is the centre, which left and right would not match by label.
  if (input.layoutTag == kChannelLayoutTag_Stereo && output.layoutTag == kChannelLayoutTag_Mono) return {0};

  bool isFed = false;
  for (size_t i = 0; i < map.size(); ++i) {
    const UInt32 label = outputs[i].channelLabel;
    // Two channels placed by coordinates share this label without sharing a place.
    if (!isChannel(label) || label == kChannelLabel_ByCoordinates) continue;
    // Runs from the back: of several inputs with the same label, the last feeds the output.
    for (size_t j = inputs.size(); j-- > 0 && map[i] < 0;) {
      if (inputs[j].channelLabel == label) map[i] = j;
    }
    isFed |= map[i] >= 0;
  }
  if (!isFed) Throw(kFormatError_UnsupportedFormat);
  return map;
}
