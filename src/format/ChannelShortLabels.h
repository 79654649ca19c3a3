/*
 * Gives the kChannelLabel_ constants second, short names with the same values, so that tables of
 * layouts and mixes can be read as lists of channels. The struct keeps names as short as L and X
 * out of the scope of files that include this, until they ask for them with using enum.
 */
#pragma once

#include "Sonorix/SonorixBase.h"

/// Channel labels by their short names, for tables of layouts and mixes: using enum ShortLabels::Label.
struct ShortLabels {
  // Unscoped and based on UInt32, so the names convert to labels without a cast, also inside
  // braces.
  enum Label : UInt32 {
    L = kChannelLabel_Left,
    R = kChannelLabel_Right,
    C = kChannelLabel_Center,
    LFE = kChannelLabel_LFE,
    Ls = kChannelLabel_LeftSurround,
    Rs = kChannelLabel_RightSurround,
    Lc = kChannelLabel_LeftCenter,
    Rc = kChannelLabel_RightCenter,
    Cs = kChannelLabel_CenterSurround,
    Lsd = kChannelLabel_LeftSurroundDirect,
    Rsd = kChannelLabel_RightSurroundDirect,
    Ts = kChannelLabel_TopCenterSurround,
    Vhl = kChannelLabel_VerticalHeightLeft,
    Vhc = kChannelLabel_VerticalHeightCenter,
    Vhr = kChannelLabel_VerticalHeightRight,
    Rls = kChannelLabel_RearSurroundLeft,
    Rrs = kChannelLabel_RearSurroundRight,
    Lw = kChannelLabel_LeftWide,
    Rw = kChannelLabel_RightWide,
    LFE2 = kChannelLabel_LFE2,
    Lt = kChannelLabel_LeftTotal,
    Rt = kChannelLabel_RightTotal,
    HI = kChannelLabel_HearingImpaired,
    VIN = kChannelLabel_Narration,
    Mono = kChannelLabel_Mono,
    Csd = kChannelLabel_CenterSurroundDirect,
    Haptic = kChannelLabel_Haptic,
    // Tells no place by itself: the coordinates of the description do.
    At3D = kChannelLabel_ByCoordinates,
    W = kChannelLabel_AmbisonicW,
    X = kChannelLabel_AmbisonicX,
    Y = kChannelLabel_AmbisonicY,
    Z = kChannelLabel_AmbisonicZ,
    Mid = kChannelLabel_Mid,
    Side = kChannelLabel_Side,
    PairX = kChannelLabel_PairX,
    PairY = kChannelLabel_PairY,
    phoneL = kChannelLabel_HeadphonesLeft,
    phoneR = kChannelLabel_HeadphonesRight,
  };
};
