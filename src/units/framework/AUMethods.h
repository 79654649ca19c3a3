/*
 * Declares one static lookup per kind of unit, each turning a selector number into a method.
 * APFactory puts the chosen lookup into the interface block it creates.
 */
#pragma once

#include "Sonorix/AudioComponent.h"

/// The methods that units of a kind offer, for APFactory.
struct AUBaseLookup {
  static AudioComponentMethod Lookup(SInt16 selector);
};
struct AUOutputLookup {
  static AudioComponentMethod Lookup(SInt16 selector);
};
struct AUComplexOutputLookup {
  static AudioComponentMethod Lookup(SInt16 selector);
};
struct AUBaseProcessLookup {
  static AudioComponentMethod Lookup(SInt16 selector);
};
struct AUBaseProcessMultipleLookup {
  static AudioComponentMethod Lookup(SInt16 selector);
};
struct AUMusicLookup {
  static AudioComponentMethod Lookup(SInt16 selector);
};
