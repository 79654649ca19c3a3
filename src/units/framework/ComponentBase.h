#pragma once

#include <memory>

#include "Sonorix/AudioComponent.h"

/// Root of every component that is written as a class.
class ComponentBase {
 public:
  virtual ~ComponentBase() = default;
  ComponentBase(const ComponentBase&) = delete;
  ComponentBase& operator=(const ComponentBase&) = delete;

  /// Run when the object is whole, and while it still is.
  virtual void PostConstructor() {}
  virtual void PreDestructor() {}

  AudioComponentInstance GetComponentInstance() const { return mInstance; }
  /// What the instance's component was registered with; all zero for an object without an instance.
  AudioComponentDescription GetComponentDescription() const;

 protected:
  explicit ComponentBase(AudioComponentInstance instance) : mInstance(instance) {}

 private:
  const AudioComponentInstance mInstance;
};

/// The interface block of such a component. The object exists from Open to Close.
struct APBlock : AudioComponentPlugInInterface {
  using Constructor = std::unique_ptr<ComponentBase> (*)(AudioComponentInstance);
  using LookupFunction = AudioComponentMethod (*)(SInt16 selector);

  APBlock(LookupFunction lookup, Constructor construct);

  const Constructor construct;
  std::unique_ptr<ComponentBase> object;
};

/// The factory of a component: APFactory<AUBaseLookup, AUConverter>::Factory.
template <class LookupClass, class Class>
struct APFactory {
  static AudioComponentPlugInInterface* Factory(const AudioComponentDescription*) {
    return new APBlock(LookupClass::Lookup, [](AudioComponentInstance instance) -> std::unique_ptr<ComponentBase> {
      return std::make_unique<Class>(instance);
    });
  }
};
