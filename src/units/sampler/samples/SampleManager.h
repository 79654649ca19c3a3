#pragma once

#include "units/sampler/samples/Sample.h"

/// Where zones get their samples from. Not for renders.
struct SampleManager {
  /// A sound file, which all units of the process share, or the sine at kSineURL. Throws a status when it cannot be
  /// read.
  static Held<const Sample> GetSample(QLURLRef url);
  /// For zones whose sample is missing.
  static Held<const Sample> GetSilence();

  static constexpr const char* kSineURL = "wave://internal/sine";
};

/// The file at the URL or, when it was moved, the one of that name in the user's sound folders. Null when there is
/// none.
QLRef SearchForResource(QLURLRef url);
