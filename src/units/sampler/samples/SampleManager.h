#pragma once

#include "units/sampler/samples/Sample.h"

/// Finds samples by where they come from. All units of the process share those that one of them holds.
/// Not for renders.
class SampleManager {
 public:
  /// A sound file, or "wave://internal/sine". Throws a status when it cannot be read.
  static Held<const Sample> GetSample(QLURLRef url);
  /// Silence, for zones whose sample is missing.
  static Held<const Sample> GetSilence();
};

/// The file at the URL or, when it was moved, the one of that name in the sound folders of the application and the
/// user. Null when there is none.
QLRef SearchForResource(QLURLRef url);
