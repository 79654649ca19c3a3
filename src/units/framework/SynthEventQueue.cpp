#include "units/framework/SynthEventQueue.h"

#include <cstring>

bool SynthEventQueue::Add(const SynthEvent& event) {
  const size_t size = event.parameters
                          ? offsetof(MusicDeviceNoteParams, controls) +
                                (size_t{event.parameters->argumentCount} - 2) * sizeof(MusicDeviceNoteControl)
                          : 0;
  std::unique_ptr<UInt8[]> manyParameters;
  if (size > sizeof(MusicDeviceNoteParams)) manyParameters = std::make_unique_for_overwrite<UInt8[]>(size);

  UInt32 place;
  do {
    const UInt32 begin = mBegin.load(std::memory_order_acquire);
    place = mEnd.load(std::memory_order_relaxed);
    if (place - begin >= kSlots - 1) return false;
  } while (!mEnd.compare_exchange_weak(place, place + 1));

  Slot& slot = mSlots[place % kSlots];
  slot.event = event;
  slot.manyParameters = std::move(manyParameters);
  if (size > 0) {
    void* const copy = slot.manyParameters ? static_cast<void*>(slot.manyParameters.get()) : &slot.parameters;
    std::memcpy(copy, event.parameters, size);
    slot.event.parameters = static_cast<const MusicDeviceNoteParams*>(copy);
  }
  slot.filledFor.store(place + 1, std::memory_order_release);
  return true;
}
