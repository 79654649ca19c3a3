/*
 * Holds the tables of channel labels and fixed layouts, and converts between the three ways to
 * write a layout: a tag, a bitmap of speakers, or a list of descriptions. Counting comes first,
 * since DescribeChannels fills a span that must already have the layout's number of channels.
 * Bitmaps are derived from the label table through the layouts' labels, and the way back compares
 * the speakers of a short list of tags. Finding a tag for descriptions compares labels position by
 * position. The tables are constant, so no call changes what another one sees.
 */
#include "format/ChannelLayouts.h"

#include <algorithm>
#include <bit>

#include "format/ChannelShortLabels.h"
#include "utility/HvAudioChannelLayout.h"
#include "utility/Status.h"

namespace {

// Lets a row of the label table leave out the direction: a label without one has no default
// position.
constexpr std::optional<ChannelDirection> At(SInt16 azimuth, SInt16 elevation) {
  return ChannelDirection{azimuth, elevation};
}

// Each row gives the label, its name, its short name, its bit in a bitmap and its direction, with
// negative azimuths on the left. Labels may share a bit, as LFE and LFE2 or Center and Mono do, so
// a bitmap cannot tell them apart. A row without a bit adds nothing to a bitmap.
constexpr ChannelLabelRecord kLabels[] = {
    {kChannelLabel_Unknown, "Unknown", "?"},
    {kChannelLabel_Unused, "Unused", "_"},
    {kChannelLabel_Left, "Left", "L", 1u << 0, At(-30, 0)},
    {kChannelLabel_Right, "Right", "R", 1u << 1, At(30, 0)},
    {kChannelLabel_Center, "Center", "C", 1u << 2, At(0, 0)},
    {kChannelLabel_LFE, "LFE Screen", "LFE", 1u << 3},
    {kChannelLabel_LeftSurround, "Left Surround", "Ls", 1u << 4, At(-110, 0)},
    {kChannelLabel_RightSurround, "Right Surround", "Rs", 1u << 5, At(110, 0)},
    {kChannelLabel_LeftCenter, "Left Center", "Lc", 1u << 6, At(-15, 0)},
    {kChannelLabel_RightCenter, "Right Center", "Rc", 1u << 7, At(15, 0)},
    {kChannelLabel_CenterSurround, "Center Surround", "Cs", 1u << 8, At(180, 0)},
    {kChannelLabel_LeftSurroundDirect, "Left Surround Direct", "Lsd", 1u << 9, At(-110, 0)},
    {kChannelLabel_RightSurroundDirect, "Right Surround Direct", "Rsd", 1u << 10, At(110, 0)},
    {kChannelLabel_TopCenterSurround, "Top Center Surround", "Ts", 1u << 11, At(0, 90)},
    {kChannelLabel_VerticalHeightLeft, "Vertical Height Left", "Vhl", 1u << 12, At(-45, 45)},
    {kChannelLabel_VerticalHeightCenter, "Vertical Height Center", "Vhc", 1u << 13, At(0, 30)},
    {kChannelLabel_VerticalHeightRight, "Vertical Height Right", "Vhr", 1u << 14, At(45, 45)},
    {kChannelLabel_TopBackLeft, "Top Back Left", "Tbl", 1u << 15, At(-150, 30)},
    {kChannelLabel_TopBackCenter, "Top Back Center", "Tbc", 1u << 16, At(180, 30)},
    {kChannelLabel_TopBackRight, "Top Back Right", "Tbr", 1u << 17, At(150, 30)},
    {kChannelLabel_RearSurroundLeft, "Rear Surround Left", "Rls", 1u << 29, At(-150, 0)},
    {kChannelLabel_RearSurroundRight, "Rear Surround Right", "Rrs", 1u << 30, At(150, 0)},
    {kChannelLabel_LeftWide, "Left Wide", "Lw", 1u << 27, At(-60, 0)},
    {kChannelLabel_RightWide, "Right Wide", "Rw", 1u << 28, At(60, 0)},
    {kChannelLabel_LFE2, "LFE2", "LFE2", 1u << 3},
    {kChannelLabel_LeftTotal, "Left Total", "Lt", 1u << 0},
    {kChannelLabel_RightTotal, "Right Total", "Rt", 1u << 1},
    {kChannelLabel_HearingImpaired, "Hearing Impaired", "HI"},
    {kChannelLabel_Narration, "Narration", "VI-N"},
    {kChannelLabel_Mono, "Mono", "Mono", 1u << 2},
    {kChannelLabel_DialogCentricMix, "Dialog Centric Mix", "Dlg"},
    {kChannelLabel_CenterSurroundDirect, "Center Surround Direct", "Csd", 0, At(180, 0)},
    {kChannelLabel_Haptic, "Haptic", "Haptic"},
    {kChannelLabel_AmbisonicW, "Ambisonic W", "W"},
    {kChannelLabel_AmbisonicX, "Ambisonic X", "X"},
    {kChannelLabel_AmbisonicY, "Ambisonic Y", "Y"},
    {kChannelLabel_AmbisonicZ, "Ambisonic Z", "Z"},
    {kChannelLabel_Mid, "Mid", "Mid"},
    {kChannelLabel_Side, "Side", "Side"},
    {kChannelLabel_PairX, "X", "X"},
    {kChannelLabel_PairY, "Y", "Y"},
    {kChannelLabel_HeadphonesLeft, "Headphones Left", "phoneL", 1u << 0, At(-30, 0)},
    {kChannelLabel_HeadphonesRight, "Headphones Right", "phoneR", 1u << 1, At(30, 0)},
    {kChannelLabel_ClickTrack, "Click Track", "Click"},
    {kChannelLabel_ForeignLanguage, "Foreign Language", "Lang"},
    {kChannelLabel_Discrete, "Discrete", "Discrete"},
};

using enum ShortLabels::Label;

// Directions are matched to a layout's labels by index and replace those of the label table: the
// left surround of Quadraphonic is at -135 degrees here, not at -110. That layout uses the first
// four entries, Cube all eight.
constexpr ChannelDirection kCorners[] = {{-45, 0},  {45, 0},  {-135, 0},  {135, 0},
                                         {-45, 45}, {45, 45}, {-135, 45}, {135, 45}};
// Five directions 72 degrees apart, in the order of the layout's labels, so the center comes last.
constexpr ChannelDirection kPentagon[] = {{-72, 0}, {72, 0}, {-144, 0}, {144, 0}, {0, 0}};
constexpr ChannelDirection kHexagon[] = {{-60, 0}, {60, 0}, {-120, 0}, {120, 0}, {0, 0}, {180, 0}};
// The last two entries belong to the wide pair, which stands at 90 degrees in this layout and at
// 60 elsewhere.
constexpr ChannelDirection kOctagon[] = {{-45, 0}, {45, 0}, {-135, 0}, {135, 0}, {0, 0}, {180, 0}, {-90, 0}, {90, 0}};

// Rows must stay in ascending order of their tags, because FindChannelLayout searches by halves.
// The low 16 bits of a tag must equal the number of labels, as in 0x790006 with six: the count is
// taken from the tag, and that many labels are then read. Where two rows have the same labels, the
// earlier one is found first.
constexpr ChannelLayoutRecord kLayouts[] = {
    {0x640001, {Mono}, "Mono"},
    {0x650002, {L, R}, "Stereo (L R)", "Stereo"},
    {0x660002, {phoneL, phoneR}, "Stereo Headphones", "Stereo"},
    {0x670002, {Lt, Rt}, "Matrix Stereo (Lt Rt)", "Matrix Stereo"},
    {0x680002, {Mid, Side}, "Mid-Side"},
    {0x690002, {PairX, PairY}, "X-Y"},
    {0x6A0002, {L, R}, "Binaural"},
    {0x6B0004, {W, X, Y, Z}, "Ambisonic B Format (W X Y Z)", "Ambisonic B Format"},
    {0x6C0004, {L, R, Ls, Rs}, "Quadraphonic", "Quadraphonic", kCorners},
    {0x6D0005, {L, R, Ls, Rs, C}, "Pentagonal", "Pentagonal", kPentagon},
    {0x6E0006, {L, R, Ls, Rs, C, Cs}, "Hexagonal", "Hexagonal", kHexagon},
    {0x6F0008, {L, R, Ls, Rs, C, Cs, Lw, Rw}, "Octagonal", "Octagonal", kOctagon},
    {0x700008, {L, R, Ls, Rs, At3D, At3D, At3D, At3D}, "Cube", "Cube", kCorners},
    {0x710003, {L, R, C}},
    {0x720003, {C, L, R}},
    {0x730004, {L, R, C, Cs}},
    {0x740004, {C, L, R, Cs}},
    {0x750005, {L, R, C, Ls, Rs}},
    {0x760005, {L, R, Ls, Rs, C}},
    {0x770005, {L, C, R, Ls, Rs}},
    {0x780005, {C, L, R, Ls, Rs}},
    {0x790006, {L, R, C, LFE, Ls, Rs}},
    {0x7A0006, {L, R, Ls, Rs, C, LFE}},
    {0x7B0006, {L, C, R, Ls, Rs, LFE}},
    {0x7C0006, {C, L, R, Ls, Rs, LFE}},
    {0x7D0007, {L, R, C, LFE, Ls, Rs, Cs}},
    {0x7E0008, {L, R, C, LFE, Ls, Rs, Lc, Rc}},
    {0x7F0008, {C, Lc, Rc, L, R, Ls, Rs, LFE}},
    {0x800008, {L, R, C, LFE, Ls, Rs, Rls, Rrs}},
    {0x810008, {L, R, Ls, Rs, C, LFE, Lc, Rc}},
    {0x820008, {L, R, C, LFE, Ls, Rs, Lt, Rt}, "SMPTE DTV (L R C LFE Ls Rs Lt Rt)", "SMPTE DTV"},
    {0x830003, {L, R, Cs}},
    {0x840004, {L, R, Ls, Rs}},
    {0x850003, {L, R, LFE}},
    {0x860004, {L, R, LFE, Cs}},
    {0x870005, {L, R, LFE, Ls, Rs}},
    {0x880004, {L, R, C, LFE}},
    {0x890005, {L, R, C, LFE, Cs}},
    {0x8A0005, {L, R, Ls, Rs, LFE}},
    {0x8B0006, {L, R, Ls, Rs, C, Cs}},
    {0x8C0007, {L, R, Ls, Rs, C, Rls, Rrs}},
    {0x8D0006, {C, L, R, Ls, Rs, Cs}},
    {0x8E0007, {C, L, R, Ls, Rs, Cs, LFE}},
    {0x8F0007, {C, L, R, Ls, Rs, Rls, Rrs}},
    {0x900008, {C, L, R, Ls, Rs, Rls, Rrs, Cs}},
    {0x910010, {L, R, C, Vhc, Lsd, Rsd, Ls, Rs, Vhl, Vhr, Lw, Rw, Csd, Cs, LFE, LFE2}, "TMH 10.2 (16 channel)"},
    {0x920015,
     {L, R, C, Vhc, Lsd, Rsd, Ls, Rs, Vhl, Vhr, Lw, Rw, Csd, Cs, LFE, LFE2, Lc, Rc, HI, VIN, Haptic},
     "TMH 10.2 (21 channel)"},
    {0x940007, {L, R, Ls, Rs, C, Lc, Rc}},
    {0x950002, {C, LFE}},
    {0x960003, {L, C, R}},
    {0x970004, {L, C, R, Cs}},
    {0x980004, {L, C, R, LFE}},
    {0x990004, {L, R, Cs, LFE}},
    {0x9A0005, {L, C, R, Cs, LFE}},
    {0x9B0006, {L, C, R, Ls, Rs, Cs}},
    {0x9C0007, {L, C, R, Ls, Rs, Rls, Rrs}},
    {0x9D0007, {L, C, R, Ls, Rs, LFE, Cs}},
    {0x9E0007, {L, C, R, Ls, Rs, LFE, Ts}},
    {0x9F0007, {L, C, R, Ls, Rs, LFE, Vhc}},
    {0xA00008, {L, C, R, Ls, Rs, LFE, Rls, Rrs}},
    {0xA10008, {L, C, R, Ls, Rs, LFE, Lc, Rc}},
    {0xA20008, {L, C, R, Ls, Rs, LFE, Lsd, Rsd}},
    {0xA30008, {L, C, R, Ls, Rs, LFE, Lw, Rw}},
    {0xA40008, {L, C, R, Ls, Rs, LFE, Vhl, Vhr}},
    {0xA50008, {L, C, R, Ls, Rs, LFE, Cs, Ts}},
    {0xA60008, {L, C, R, Ls, Rs, LFE, Cs, Vhc}},
    {0xA70008, {L, C, R, Ls, Rs, LFE, Ts, Vhc}},
    {0xA80004, {C, L, R, LFE}},
    {0xA90005, {C, L, R, Cs, LFE}},
    {0xAA0006, {Lc, Rc, L, R, Ls, Rs}},
    {0xAB0006, {C, L, R, Rls, Rrs, Ts}},
    {0xAC0006, {C, Cs, L, R, Rls, Rrs}},
    {0xAD0007, {Lc, Rc, L, R, Ls, Rs, LFE}},
    {0xAE0007, {C, L, R, Rls, Rrs, Ts, LFE}},
    {0xAF0007, {C, Cs, L, R, Rls, Rrs, LFE}},
    {0xB00007, {Lc, C, Rc, L, R, Ls, Rs}},
    {0xB10008, {Lc, C, Rc, L, R, Ls, Rs, LFE}},
    {0xB20008, {Lc, Rc, L, R, Ls, Rs, Rls, Rrs}},
    {0xB30008, {Lc, C, Rc, L, R, Ls, Cs, Rs}},
    {0xB40009, {Lc, Rc, L, R, Ls, Rs, Rls, Rrs, LFE}},
    {0xB50009, {Lc, C, Rc, L, R, Ls, Cs, Rs, LFE}},
    {0xB60007, {C, L, R, Ls, Rs, LFE, Cs}},
};

// The layouts that a bitmap stands for: its channels in the order of its bits.
constexpr UInt32 kTagsWithBitmap[] = {0x640001, 0x650002, 0x710003, 0x730004, 0x750005, 0x790006, 0x7D0007, 0x7E0008,
                                      0x830003, 0x840004, 0x850003, 0x860004, 0x870005, 0x880004, 0x890005};

// Bits 0 to 17 stand for the labels 1 to 18, so a label is its bit plus one. A higher bit still
// counts as a channel but is described as unknown.
constexpr UInt32 kChannelsOfBitmap = 18;

UInt32 SpeakerOfLabel(UInt32 label) {
  const ChannelLabelRecord* record = FindChannelLabel(label);
  // An unlisted label and one without a bit both give 0, so such channels vanish when speakers are
  // combined.
  return record ? record->speaker : 0;
}

UInt32 SpeakersOfTag(UInt32 tag) {
  switch (tag) {
    case kChannelLayoutTag_XY:
      // The labels of an X-Y pair have no bits of their own, so the pair is treated as left and
      // right.
      return SpeakersOfTag(kChannelLayoutTag_Stereo);
    case kChannelLayoutTag_Octagonal:
      // Its side pair stands where other layouts have the surround-direct pair.
      return SpeakersOfTag(kChannelLayoutTag_Hexagonal) | SpeakerOfLabel(Lsd) | SpeakerOfLabel(Rsd);
    case kChannelLayoutTag_Cube:
    case 0x910010:  // TMH 10.2 with 16 and with 21 channels
    case 0x920015:
      // These layouts count as having no bitmap, although some of their labels do have bits.
      return 0;
  }
  const ChannelLayoutRecord* layout = FindChannelLayout(tag);
  UInt32 speakers = 0;
  if (layout) {
    // Labels that share a bit merge: 0x820008 has eight channels but the same six bits, 0x3F, as
    // 0x790006, since its last two fall on left and right. A tag without a row, such as a discrete
    // one, gives 0.
    for (const UInt16 label : layout->Labels()) speakers |= SpeakerOfLabel(label);
  }
  return speakers;
}

// Changes nothing; it is passed to HasLabels for a comparison of the exact labels.
UInt32 Unfolded(UInt32 label) { return label; }

/// Whether the channels of a tag have the labels of the descriptions, position by position.
bool HasLabels(UInt32 tag, std::span<const AudioChannelDescription> channels, UInt32 (*meaning)(UInt32)) {
  const ChannelLayoutRecord* layout = FindChannelLayout(tag);
  for (UInt32 i = 0; i < channels.size(); ++i) {
    // A tag without a row is taken for the discrete one, whose channels are numbered from 0. The
    // labels are read without a check of the index, so the tag must have as many channels as the
    // span.
    const UInt32 label = layout ? layout->labels[i] : kChannelLabel_Discrete0 + i;
    // Both sides are translated, so with FoldedLabel a mono label in the table matches a center
    // label in the description, and the other way round.
    if (meaning(label) != meaning(channels[i].channelLabel)) return false;
  }
  return true;
}

}  // namespace

// The result points into the constant table and stays valid. Numbered discrete labels have no row,
// so callers who accept them must test for them separately.
const ChannelLabelRecord* FindChannelLabel(UInt32 label) {
  const auto record = std::ranges::find(kLabels, label, &ChannelLabelRecord::label);
  return record != std::end(kLabels) ? record : nullptr;
}

// Brings labels that stand for the same place to one of them, for comparisons in which the kind of
// pair does not matter. All others come back unchanged.
UInt32 FoldedLabel(UInt32 label) {
  switch (label) {
    case kChannelLabel_Mono:
      return kChannelLabel_Center;
    case kChannelLabel_PairX:
    case kChannelLabel_HeadphonesLeft:
      return kChannelLabel_Left;
    case kChannelLabel_PairY:
    case kChannelLabel_HeadphonesRight:
      return kChannelLabel_Right;
    default:
      return label;
  }
}

std::span<const ChannelLayoutRecord> AllChannelLayouts() { return kLayouts; }

const ChannelLayoutRecord* FindChannelLayout(UInt32 tag) {
  const auto record = std::ranges::lower_bound(kLayouts, tag, {}, &ChannelLayoutRecord::tag);
  // The search stops at the first tag that is not smaller, which need not be the one wanted:
  // 0x790005 stops at 0x790006. The comparison turns this into null, so a known layout with a
  // wrong count is not found.
  return record != std::end(kLayouts) && record->tag == tag ? record : nullptr;
}

UInt32 AudioFormatProperty_NumberOfChannelsForLayout(const AudioChannelLayout& layout) {
  const UInt32 tag = layout.layoutTag;
  // One channel per bit, whether or not the bit has a label: 0x3F has 6.
  if (tag == kChannelLayoutTag_UseBitmap) return std::popcount(layout.channelBitmap);
  if (tag == kChannelLayoutTag_UseDescriptions) return layout.numberChannelDescriptions;
  // Discrete and unknown layouts carry any count in their low 16 bits and have no rows, so they
  // are let through before the table is asked.
  const bool isAnyNumber = IsDiscreteInOrder(tag) || tag >> 16 == kChannelLayoutTag_Unknown >> 16;
  if (!isAnyNumber && !FindChannelLayout(tag)) Throw(kFormatError_UnknownFormat);
  // For the tags in the table this is the number of labels: 0x790006 gives 6.
  return tag & 0xFFFF;
}

UInt32 AudioFormatProperty_LayoutTagForBitmap(UInt32 bitmap) {
  // Works out the speakers of each listed tag until they equal the bitmap: 0x3F leads to 0x790006.
  // Only an exact match counts; otherwise the result is the bitmap tag itself.
  const auto tag = std::ranges::find(kTagsWithBitmap, bitmap, SpeakersOfTag);
  return tag != std::end(kTagsWithBitmap) ? *tag : UInt32{kChannelLayoutTag_UseBitmap};
}

UInt32 AudioFormatProperty_BitmapForLayoutTag(UInt32 layoutTag) {
  // Only tags whose channels follow the order of the bits qualify. 0x7A0006 has the same speakers
  // as 0x790006 in another order, so it gives 0.
  return std::ranges::find(kTagsWithBitmap, layoutTag) != std::end(kTagsWithBitmap) ? SpeakersOfTag(layoutTag) : 0;
}

void SetDefaultChannelPosition(AudioChannelDescription& description) {
  // A channel that already has coordinates keeps them, so positions given by a layout are not
  // overwritten by those of its labels.
  if (description.channelFlags & (kChannelFlag_Rectangular | kChannelFlag_Spherical)) return;
  const ChannelLabelRecord* label = FindChannelLabel(description.channelLabel);
  if (label && label->direction) {
    const auto [azimuth, elevation] = *label->direction;
    // The whole description is replaced, so leftover flags and coordinates go too. The distance is
    // always 1.
    description = {description.channelLabel, kChannelFlag_Spherical, {Float32(azimuth), Float32(elevation), 1}};
  } else {
    // Without a direction the flags are cleared, which is how later code sees that the channel has
    // no position.
    description = {description.channelLabel, 0, {}};
  }
}

void DescribeChannels(const AudioChannelLayout& layout, std::span<AudioChannelDescription> channels) {
  const UInt32 tag = layout.layoutTag;
  if (tag == kChannelLayoutTag_UseDescriptions) {
    // Descriptions are copied as given and get no default positions. The span's size decides how
    // many are read, so it must not exceed the number that the layout holds.
    std::copy_n(layout.channelDescriptions, channels.size(), channels.begin());
    return;
  }
  const ChannelLayoutRecord* fixed = FindChannelLayout(tag);
  if (tag == kChannelLayoutTag_UseBitmap) {
    UInt32 bits = layout.channelBitmap;
    for (AudioChannelDescription& channel : channels) {
      // Takes the lowest bit that is set, and the last line of the loop clears it: 0x0B has the
      // bits 0, 1 and 3 and gives the labels 1, 2 and 4. If the bits run out before the span does,
      // the count of zeros is 32 and the channel is unknown.
      const UInt32 bit = std::countr_zero(bits);
      channel = {bit < kChannelsOfBitmap ? bit + 1 : kChannelLabel_Unknown, 0, {}};
      bits &= bits - 1;
    }
  } else if (IsDiscreteInOrder(tag)) {
    for (UInt32 i = 0; i < channels.size(); ++i) channels[i] = {kChannelLabel_Discrete0 + i, 0, {}};
  } else if (fixed) {
    for (UInt32 i = 0; i < channels.size(); ++i) {
      channels[i] = {fixed->labels[i], 0, {}};
      // Directions of the layout are set here with the spherical flag, so the pass at the end
      // leaves them alone.
      if (fixed->directions) {
        const auto [azimuth, elevation] = fixed->directions[i];
        channels[i] = {fixed->labels[i], kChannelFlag_Spherical, {Float32(azimuth), Float32(elevation), 1}};
      }
    }
  } else {
    // Reached by the unknown tags too: they have a count, but nothing says which channels they
    // are.
    Throw(kFormatError_UnknownFormat);
  }
  std::ranges::for_each(channels, SetDefaultChannelPosition);
}

std::vector<AudioChannelDescription> ChannelsOfLayout(const AudioChannelLayout& layout) {
  // Counting throws for a tag that is not known, before any channel is described.
  std::vector<AudioChannelDescription> channels(AudioFormatProperty_NumberOfChannelsForLayout(layout));
  DescribeChannels(layout, channels);
  return channels;
}

std::vector<UInt32> AudioFormatProperty_TagsForNumberOfChannels(UInt32 channels) {
  std::vector<UInt32> tags;
  // Walks the table in its order, so the tags come out ascending.
  // AudioFormatProperty_TagForChannelLayout relies on this when it inserts another one.
  for (const ChannelLayoutRecord& layout : kLayouts) {
    if (layout.Labels().size() == channels) tags.push_back(layout.tag);
  }
  return tags;
}

UInt32 AudioFormatProperty_TagForChannelLayout(const AudioChannelLayout& layout) {
  // Also checks the tag: an unknown one throws here and is not handed back below.
  const UInt32 count = AudioFormatProperty_NumberOfChannelsForLayout(layout);
  if (layout.layoutTag == kChannelLayoutTag_UseBitmap) {
    const UInt32 tag = AudioFormatProperty_LayoutTagForBitmap(layout.channelBitmap);
    // When no tag fits the bitmap, the lookup returns the bitmap tag. It is changed to the one for
    // descriptions, so that callers have a single value to test for "no tag".
    return tag != kChannelLayoutTag_UseBitmap ? tag : UInt32{kChannelLayoutTag_UseDescriptions};
  }
  if (layout.layoutTag != kChannelLayoutTag_UseDescriptions) return layout.layoutTag;

  std::vector<UInt32> candidates = AudioFormatProperty_TagsForNumberOfChannels(count);
  // The count has to fit into the low 16 bits of a tag, or it would spill into the part that names
  // the layout.
  if (count <= 0xFFFF) {
    const UInt32 discrete = kChannelLayoutTag_DiscreteInOrder | count;
    // Inserted at its sorted place, so the candidates stay in ascending order and the smallest
    // matching tag wins. With no channels it is the only candidate, and it matches.
    candidates.insert(std::ranges::lower_bound(candidates, discrete), discrete);
  }
  const std::span channels(layout.channelDescriptions, count);
  // Exact labels are tried on all candidates before folded ones. A headphone pair therefore finds
  // 0x660002; with folding first it would end at plain stereo, 0x650002. A single center channel
  // fails the first pass and finds Mono in the second.
  for (const auto meaning : {Unfolded, FoldedLabel}) {
    const auto tag = std::ranges::find_if(candidates, [&](UInt32 tag) { return HasLabels(tag, channels, meaning); });
    if (tag != candidates.end()) return *tag;
  }
  return kChannelLayoutTag_UseDescriptions;
}

void AudioFormatProperty_ValidateChannelLayout(const void* bytes, UInt32 size) {
  // Must come before the cast, since the lines below read the header and the descriptions behind
  // it.
  if (!IsWholeChannelLayout(bytes, size)) Throw(kParameterError);
  const auto& layout = *static_cast<const AudioChannelLayout*>(bytes);
  const UInt32 count = AudioFormatProperty_NumberOfChannelsForLayout(layout);
  const std::span given(layout.channelDescriptions, layout.numberChannelDescriptions);
  // A layout without descriptions needs no more than a tag that can be counted.
  if (given.empty()) return;
  // Descriptions next to a tag or bitmap are allowed, but there must be one for each channel.
  if (given.size() != count) Throw(kParameterError);

  if (layout.layoutTag == kChannelLayoutTag_UseDescriptions) {
    const auto isKnown = [](const AudioChannelDescription& channel) {
      // Numbered discrete labels are not in the table, so they are accepted by a test of their
      // own.
      return IsNumberedDiscrete(channel.channelLabel) || FindChannelLabel(channel.channelLabel);
    };
    if (!std::ranges::all_of(given, isKnown)) Throw(kFormatError_UnknownFormat);
  } else if (!std::ranges::equal(given, ChannelsOfLayout(layout), {}, &AudioChannelDescription::channelLabel,
                                 &AudioChannelDescription::channelLabel)) {
    // Descriptions that accompany a tag or bitmap must repeat its labels in the same order.
    // Positions and flags are not compared.
    Throw(kParameterError);
  }
}

UInt32 SpeakersOfChannels(std::span<const AudioChannelDescription> channels) {
  UInt32 speakers = 0;
  // The order of the channels and repeated speakers are lost, so equal results do not mean equal
  // layouts.
  for (const AudioChannelDescription& channel : channels) speakers |= SpeakerOfLabel(channel.channelLabel);
  return speakers;
}

UInt32 AudioFormatProperty_GetABitmapForCompare(const AudioChannelLayout& layout) {
  if (layout.layoutTag == kChannelLayoutTag_UseBitmap) return layout.channelBitmap;
  // Unlike AudioFormatProperty_BitmapForLayoutTag, this ignores the order of the channels:
  // 0x7A0006 and 0x790006 both give 0x3F. A discrete layout gives 0.
  if (layout.layoutTag != kChannelLayoutTag_UseDescriptions) return SpeakersOfTag(layout.layoutTag);
  return SpeakersOfChannels({layout.channelDescriptions, layout.numberChannelDescriptions});
}
