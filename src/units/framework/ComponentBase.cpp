/*
 * Opens and closes components that are written as classes, through the functions that APBlock puts
 * into its interface. Opening constructs the object and calls PostConstructor; closing calls
 * PreDestructor and deletes the block with its object.
 */
#include "units/framework/ComponentBase.h"

#include <mutex>

#include "platform/threads/PerProcess.h"
#include "utility/Status.h"

namespace {

OSStatus AP_Open(AudioComponentPlugInInterface* interface, AudioComponentInstance instance) {
  // Owns the block until the release below. If a constructor or PostConstructor throws, block and
  // object are deleted, and the interface pointer is dead.
  std::unique_ptr<APBlock> block(static_cast<APBlock*>(interface));
  return CatchStatus(kMemoryFullError, -1, [&] {
    // One component is constructed at a time: constructors fill tables that all instances share. They may open
    // other components.
    struct ComponentOpenMutex : std::recursive_mutex {};
    const std::lock_guard lock(PerProcess<ComponentOpenMutex>());
    block->object = block->construct(instance);
    block->object->PostConstructor();
    block.release();
    return kNoError;
  });
}

OSStatus AP_Close(AudioComponentPlugInInterface* interface) {
  const std::unique_ptr<APBlock> block(static_cast<APBlock*>(interface));
  return CatchStatus(kMemoryFullError, -1, [&] {
    // The object is still whole here; it goes with the block on return, even after an exception.
    if (block->object) block->object->PreDestructor();
    return kNoError;
  });
}

}  // namespace

APBlock::APBlock(LookupFunction lookup, Constructor constructor)
    : AudioComponentPlugInInterface{AP_Open, AP_Close, lookup, nullptr}, construct(constructor) {}

AudioComponentDescription ComponentBase::GetComponentDescription() const {
  // Zeroed first because a null instance leads to a null component, for which the call writes
  // nothing.
  AudioComponentDescription description{};
  AudioComponentGetDescription(AudioComponentInstanceGetComponent(mInstance), &description);
  return description;
}
