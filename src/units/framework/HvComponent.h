#pragma once

#include "Sonorix/AudioComponent.h"

/// A component found by its codes, with the description it was registered with. When nothing matches, the component
/// is null and the description the one that was looked for.
class HvComponent {
 public:
  /// The first match, or the next one behind another.
  explicit HvComponent(const AudioComponentDescription& wanted, const HvComponent* after = nullptr)
      : mDescription(wanted), mComponent(AudioComponentFindNext(after ? after->mComponent : nullptr, &wanted)) {
    if (mComponent) AudioComponentGetDescription(mComponent, &mDescription);
  }
  HvComponent(OSType type, OSType subtype, OSType manufacturer)
      : HvComponent(AudioComponentDescription{type, subtype, manufacturer, 0, 0}) {}

  AudioComponent Component() const { return mComponent; }
  const AudioComponentDescription& Description() const { return mDescription; }

 private:
  AudioComponentDescription mDescription;
  AudioComponent mComponent;
};
