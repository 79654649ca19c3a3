#include <algorithm>

#include "format/ChannelLayouts.h"
#include "format/ChannelMixing.h"
#include "format/ChannelShortLabels.h"
#include "utility/Status.h"

namespace {

using enum ShortLabels::Label;

constexpr Float32 kHalfPower = 0.70710677f;
constexpr Float32 kThreeQuarterPower = 0.8660254f;

struct Route {
  UInt32 from, to;
  Float32 gain;
};
using Routes = std::initializer_list<Route>;

// How speakers that the output lacks reach others. Rows that start with the same speaker are alternatives: the first
// whose targets the output has is taken.
constexpr Routes kFoldDowns[] = {
    {{L, L, 1}, {R, R, 1}},
    {{L, C, kHalfPower}, {R, C, kHalfPower}},

    {{C, C, 1}},
    {{C, L, kHalfPower}, {C, R, kHalfPower}},

    {{Vhc, Vhc, 1}},
    {{Vhc, C, kHalfPower}},
    {{Vhc, L, kHalfPower}, {Vhc, R, kHalfPower}},

    {{Lc, Lc, 1}, {Rc, Rc, 1}},
    {{Lc, L, kHalfPower}, {Lc, C, kHalfPower}, {Rc, C, kHalfPower}, {Rc, R, kHalfPower}},
    {{Lc, L, kThreeQuarterPower}, {Lc, R, 0.5f}, {Rc, L, 0.5f}, {Rc, R, kThreeQuarterPower}},
    {{Lc, C, kHalfPower}, {Rc, C, kHalfPower}},

    {{Ls, Ls, 1}, {Rs, Rs, 1}},
    {{Ls, Cs, kHalfPower}, {Rs, Cs, kHalfPower}},
    {{Ls, L, kHalfPower}, {Rs, R, kHalfPower}},
    {{Ls, C, 0.5f}, {Rs, C, 0.5f}},

    {{Cs, Cs, 1}},
    {{Cs, Ls, kHalfPower}, {Cs, Rs, kHalfPower}},
    {{Cs, L, kHalfPower}, {Cs, R, kHalfPower}},
    {{Cs, C, kHalfPower}},

    {{Rls, Rls, 1}, {Rrs, Rrs, 1}},
    {{Rls, Ls, kHalfPower}, {Rls, Cs, kHalfPower}, {Rrs, Rs, kHalfPower}, {Rrs, Cs, kHalfPower}},
    {{Rls, Ls, kHalfPower}, {Rrs, Rs, kHalfPower}},
    {{Rls, Cs, kHalfPower}, {Rrs, Cs, kHalfPower}},
    {{Rls, L, kHalfPower}, {Rrs, R, kHalfPower}},
    {{Rls, C, kHalfPower}, {Rrs, C, kHalfPower}},

    {{Lw, Lw, 1}, {Rw, Rw, 1}},
    {{Lw, L, kHalfPower}, {Rw, R, kHalfPower}},
    {{Lw, C, kHalfPower}, {Rw, C, kHalfPower}},

    {{Vhl, Vhl, 1}, {Vhr, Vhr, 1}},
    {{Vhl, Vhc, kHalfPower}, {Vhr, Vhc, kHalfPower}},
    {{Vhl, L, kHalfPower}, {Vhr, R, kHalfPower}},
    {{Vhl, C, kHalfPower}, {Vhr, C, kHalfPower}},

    {{Ts, Ts, 1}},
    {{Ts, Rls, kHalfPower}, {Ts, Rrs, kHalfPower}},
    {{Ts, Ls, kHalfPower}, {Ts, Rs, kHalfPower}},
    {{Ts, L, kHalfPower}, {Ts, R, kHalfPower}},
    {{Ts, C, kHalfPower}},

    {{LFE, LFE, 1}},
};

constexpr Routes kMidSideDecoder = {
    {Mid, L, kHalfPower}, {Mid, R, kHalfPower}, {Side, L, kHalfPower}, {Side, R, -kHalfPower}};
constexpr Routes kMidSideEncoder = {
    {L, Mid, kHalfPower}, {R, Mid, kHalfPower}, {L, Side, kHalfPower}, {R, Side, -kHalfPower}};
constexpr Routes kAmbisonicDecoder = {
    {W, L, 0.169f},  {W, R, 0.169f},  {W, C, 0.1635f},  {W, Ls, 0.4563f},  {W, Rs, 0.4563f},
    {X, L, 0.2238f}, {X, R, 0.2238f}, {X, C, 0.2591f},  {X, Ls, -0.3533f}, {X, Rs, -0.3533f},
    {Y, L, -0.25f},  {Y, R, 0.25f},   {Y, Ls, -0.433f}, {Y, Rs, 0.433f},
};

UInt32 SpeakersOfLabels(const Routes& routes, UInt32 Route::*end) {
  UInt32 speakers = 0;
  for (const Route& route : routes) speakers |= FindChannelLabel(route.*end)->speaker;
  return speakers;
}

bool HasAll(UInt32 speakers, UInt32 wanted) { return (speakers & wanted) == wanted; }

/// Channels that are no part of a fold-down by right: they go to their namesakes and nowhere else.
bool PassesThrough(UInt32 label) {
  constexpr UInt32 kLabels[] = {Lw,
                                Rw,
                                HI,
                                VIN,
                                kChannelLabel_DialogCentricMix,
                                Csd,
                                Haptic,
                                kChannelLabel_ClickTrack,
                                kChannelLabel_ForeignLanguage,
                                kChannelLabel_Discrete};
  return (label >= kChannelLabel_TopCenterSurround && label <= kChannelLabel_TopBackRight) ||
         label >= kChannelLabel_Discrete0 || std::ranges::find(kLabels, label) != std::end(kLabels);
}

/// One end of the mix.
struct MixLayout {
  explicit MixLayout(const AudioChannelLayout& given)
      : given(given), channels(ChannelsOfLayout(given)), tag(AudioFormatProperty_TagForChannelLayout(given)) {
    FoldLabels(channels);
  }

  bool Has(UInt32 label) const {
    return std::ranges::find(channels, label, &AudioChannelDescription::channelLabel) != channels.end();
  }
  void Rename(UInt32 from, UInt32 to) {
    for (AudioChannelDescription& channel : channels) {
      if (channel.channelLabel == from) channel.channelLabel = to;
    }
  }

  /// Matrix-encoded channels are left and right where there are no others.
  void FoldMatrixPair() {
    if ((Has(L) && Has(Lt)) || (Has(R) && Has(Rt))) return;
    Rename(Lt, L);
    Rename(Rt, R);
  }

  /// In the WAVE files of films the surround speakers stand at the sides, and in 7.1 others behind them.
  void FoldSides() {
    if (Speakers() == 0 || !Has(Lsd) || !Has(Rsd) || Has(Rls) || Has(Rrs)) return;
    Rename(Ls, Rls);
    Rename(Rs, Rrs);
    Rename(Lsd, Ls);
    Rename(Rsd, Rs);
    hasFoldedSides = true;
  }

  UInt32 Speakers() const {
    const bool isFixed = given.layoutTag != kChannelLayoutTag_UseBitmap &&
                         given.layoutTag != kChannelLayoutTag_UseDescriptions && !hasFoldedSides;
    return isFixed ? AudioFormatProperty_GetABitmapForCompare(given) : SpeakersOfChannels(channels);
  }

  const AudioChannelLayout& given;
  std::vector<AudioChannelDescription> channels;
  UInt32 tag;  // also of a layout that was not given by its tag
  bool hasFoldedSides = false;
};

class MixMatrix {
 public:
  MixMatrix(const AudioChannelLayout& input, const AudioChannelLayout& output)
      : mInput(input), mOutput(output), mGains(mInput.channels.size() * mOutput.channels.size()) {
    octagonalCompatibility(mInput.channels, mOutput.channels);
  }

  std::vector<Float32> Compute() {
    ConnectNamesakes(PassesThrough);
    if (MixMatrixStereo()) return std::move(mGains);
    mInput.FoldMatrixPair();
    mOutput.FoldMatrixPair();
    if (PassSpeakers() || FoldDown() || MixEncoded()) return std::move(mGains);
    mInput.FoldSides();
    mOutput.FoldSides();
    if (!FoldDown()) Throw(kFormatError_UnsupportedFormat);
    return std::move(mGains);
  }

 private:
  void Connect(const Routes& routes) {
    for (const Route& route : routes) {
      for (size_t i = 0; i < mInput.channels.size(); ++i) {
        for (size_t o = 0; o < mOutput.channels.size(); ++o) {
          if (mInput.channels[i].channelLabel == route.from && mOutput.channels[o].channelLabel == route.to) {
            mGains[i * mOutput.channels.size() + o] = route.gain;
          }
        }
      }
    }
  }

  void ConnectNamesakes(bool (*selects)(UInt32 label) = nullptr) {
    auto gain = mGains.begin();
    for (const AudioChannelDescription& input : mInput.channels) {
      for (const AudioChannelDescription& output : mOutput.channels) {
        if (input.channelLabel == output.channelLabel && (!selects || selects(input.channelLabel))) *gain = 1;
        ++gain;
      }
    }
  }

  /// The matrix-encoded pair alone feeds mono and stereo.
  bool MixMatrixStereo() {
    if (mInput.tag != kChannelLayoutTag_MatrixStereo && mInput.tag != kChannelLayoutTag_SMPTEDTV) return false;
    switch (mOutput.tag) {
      case kChannelLayoutTag_Mono:
        Connect({{Lt, C, 1}, {Rt, C, 1}});
        return true;
      case kChannelLayoutTag_Stereo:
      case kChannelLayoutTag_StereoHeadphones:
      case kChannelLayoutTag_XY:
      case kChannelLayoutTag_Binaural:
        Connect({{Lt, L, 1}, {Rt, R, 1}});
        return true;
      case kChannelLayoutTag_MatrixStereo:
      case kChannelLayoutTag_SMPTEDTV:
        ConnectNamesakes();
        return true;
      default:
        return false;
    }
  }

  /// When the output has every speaker of the input, but for the LFE, nothing is mixed.
  bool PassSpeakers() {
    const UInt32 from = AudioFormatProperty_GetABitmapForCompare(mInput.given);
    const UInt32 to = AudioFormatProperty_GetABitmapForCompare(mOutput.given);
    if (from == 0 || to == 0 || !HasAll(to, from & ~FindChannelLabel(LFE)->speaker)) return false;
    ConnectNamesakes();
    return true;
  }

  bool FoldDown() {
    UInt32 known = 0;
    for (const Routes& routes : kFoldDowns) known |= SpeakersOfLabels(routes, &Route::from);
    const UInt32 from = mInput.Speakers();
    const UInt32 to = mOutput.Speakers();
    if (from == 0 || to == 0 || !HasAll(known, from | to)) return false;

    UInt32 lastMixed = 0;
    for (const Routes& routes : kFoldDowns) {
      const UInt32 first = routes.begin()->from;
      if (first == lastMixed || !(from & SpeakersOfLabels(routes, &Route::from)) ||
          !HasAll(to, SpeakersOfLabels(routes, &Route::to))) {
        continue;
      }
      Connect(routes);
      lastMixed = first;
    }
    return true;
  }

  /// Layouts whose channels are not speakers.
  bool MixEncoded() {
    const bool fromMidSide = mInput.tag == kChannelLayoutTag_MidSide;
    const bool fromAmbisonic = mInput.tag == kChannelLayoutTag_AmbisonicBFormat;
    const bool toMidSide = mOutput.tag == kChannelLayoutTag_MidSide;
    const bool toMono = mOutput.tag == kChannelLayoutTag_Mono;
    if (fromMidSide && HasAll(mOutput.Speakers(), SpeakersOfLabels(kMidSideDecoder, &Route::to))) {
      Connect(kMidSideDecoder);
    } else if (fromAmbisonic && HasAll(mOutput.Speakers(), SpeakersOfLabels(kAmbisonicDecoder, &Route::to))) {
      Connect(kAmbisonicDecoder);
    } else if (toMono && (fromAmbisonic || fromMidSide)) {
      Connect({{W, C, 1}, {Mid, C, 1}});
    } else if (toMidSide && HasAll(mInput.Speakers(), SpeakersOfLabels(kMidSideEncoder, &Route::from))) {
      Connect(kMidSideEncoder);
    } else if (toMidSide && mInput.tag == kChannelLayoutTag_Mono) {
      Connect({{C, Mid, 1}});
    } else {
      return false;
    }
    return true;
  }

  MixLayout mInput, mOutput;
  std::vector<Float32> mGains;  // a row for each input channel
};

}  // namespace

std::vector<Float32> AudioFormatProperty_MatrixMixMap(const AudioChannelLayout& input,
                                                      const AudioChannelLayout& output) {
  return MixMatrix(input, output).Compute();
}
