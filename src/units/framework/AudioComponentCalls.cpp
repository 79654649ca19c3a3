/*
 * Connects the public component functions to the registry and to single components. Searching,
 * counting and registering go to the one AudioComponentPluginMgr, while the other calls turn the
 * handle straight into its object. Functions that return a handle or a count have no way to report
 * a status, so their result starts as null or 0 outside the CatchStatus lambda and stays so when
 * the lambda is cut short.
 */
#include "Quillon/Quillon.h"
#include "Sonorix/AudioComponent.h"
#include "platform/runtime/QLRef.h"
#include "units/framework/AudioComponentPluginMgr.h"

namespace {

/// The component behind a component's or an instance's handle.
APComponent* ComponentOf(AudioComponent handle) {
  // Either kind of handle is read as APComponentOrInstance, whose GetComponent leads to the
  // component. Null stays null, which FindNext takes as a start from the first entry.
  return handle ? &reinterpret_cast<APComponentOrInstance*>(handle)->GetComponent() : nullptr;
}

}  // namespace

AudioComponent AudioComponentFindNext(AudioComponent component, const AudioComponentDescription* description) {
  APComponent* found = nullptr;
  if (description) {
    CatchStatus(kMemoryFullError, -1, [&] {
      found = AudioComponentPluginMgr::Instance().FindNext(ComponentOf(component), *description);
      return kNoError;
    });
  }
  return APComponent::ToHandle(found);
}

UInt32 AudioComponentCount(const AudioComponentDescription* description) {
  UInt32 count = 0;
  if (description) {
    CatchStatus(kMemoryFullError, -1, [&] {
      count = AudioComponentPluginMgr::Instance().Count(*description);
      return kNoError;
    });
  }
  return count;
}

AudioComponent AudioComponentRegister(const AudioComponentDescription* description, QLStringRef name, UInt32 version,
                                      AudioComponentFactory factory) {
  APComponent* registered = nullptr;
  if (description && name && factory) {
    CatchStatus(kMemoryFullError, -1, [&] {
      registered = AudioComponentPluginMgr::Instance().Register(*description, name, version, factory);
      // Only a component that was really registered takes a reference to its name; a refused
      // duplicate leaves the count as it was.
      if (registered) QLRetain(name);
      return kNoError;
    });
  }
  return APComponent::ToHandle(registered);
}

OSStatus AudioComponentGetDescription(AudioComponent component, AudioComponentDescription* outDescription) {
  if (!component) return kComponentError_InvalidComponent;
  if (outDescription) *outDescription = ComponentOf(component)->Description();
  return kNoError;
}

OSStatus AudioComponentCopyName(AudioComponent component, QLStringRef* outName) {
  if (!component) return kComponentError_InvalidComponent;
  // The caller gets a reference of its own and has to release it.
  if (outName) *outName = QLRetained<QLStringRef>(ComponentOf(component)->Name());
  return kNoError;
}

OSStatus AudioComponentGetVersion(AudioComponent component, UInt32* outVersion) {
  // The output is required here, whereas the description and the name may be asked for with a null
  // output.
  if (!component || !outVersion) return kParameterError;
  *outVersion = ComponentOf(component)->Version();
  return kNoError;
}

OSStatus AudioComponentInstanceNew(AudioComponent component, AudioComponentInstance* outInstance) {
  if (!outInstance) return kParameterError;
  *outInstance = nullptr;
  // The output is already null at this point, so a caller that ignores the error holds no stale
  // handle.
  if (!component) return kComponentError_InvalidComponent;
  return CatchStatus(kMemoryFullError, -1, [&] { return ComponentOf(component)->NewInstance(outInstance); });
}

OSStatus AudioComponentInstanceDispose(AudioComponentInstance instance) {
  return instance ? APComponentInstance::FromHandle(instance)->DisposeInstance() : OSStatus{kParameterError};
}

AudioComponent AudioComponentInstanceGetComponent(AudioComponentInstance instance) {
  return instance ? APComponent::ToHandle(&APComponentInstance::FromHandle(instance)->GetComponent()) : nullptr;
}

UInt8 AudioComponentInstanceCanDo(AudioComponentInstance instance, SInt16 selector) {
  // Any method found gives 1; a selector without one, or a null instance, gives 0.
  return instance && APComponentInstance::FromHandle(instance)->Lookup(selector);
}
