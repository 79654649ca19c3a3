#pragma once

#include <atomic>
#include <memory>

#include "Sonorix/AudioUnit.h"

/// Something for the notes of a group to do, a number of frames into the next render.
struct SynthEvent {
  enum Kind : UInt32 {
    kStartNote,
    kStopNote,
    kSustainOn,
    kSustainOff,
    kSostenutoOn,
    kSostenutoOff,
    kAllNotesOff,
    kAllSoundOff,
    kLiftPedals
  };

  Kind kind;
  UInt32 group;
  UInt32 offset;
  NoteInstanceID note = 0;
  const MusicDeviceNoteParams* parameters = nullptr;  // of a note that starts
};

/// Takes events from any thread to the render thread, in their order and without a lock.
class SynthEventQueue {
 public:
  /// Copies the parameters. False when too many events wait.
  bool Add(const SynthEvent& event);

  /// For the render thread: hands over the events that wait by now. The function does not throw.
  template <class Function>
  void TakeAll(Function&& perform) {
    const UInt32 end = mEnd.load(std::memory_order_acquire);
    for (UInt32 place = mBegin.load(std::memory_order_relaxed); place != end;) {
      const Slot& slot = mSlots[place % kSlots];
      if (slot.filledFor.load(std::memory_order_acquire) != place + 1) return;  // its sender is still at it
      perform(slot.event);
      mBegin.store(++place, std::memory_order_release);
    }
  }

 private:
  static constexpr UInt32 kSlots = 1024;

  struct Slot {
    std::atomic<UInt32> filledFor{0};  // the place in the sequence of all events, from 1
    SynthEvent event;
    MusicDeviceNoteParams parameters;
    std::unique_ptr<UInt8[]> manyParameters;  // freed by the next sender, never by the render thread
  };

  Slot mSlots[kSlots];
  std::atomic<UInt32> mBegin{0};  // both count on, past the end of the slots
  std::atomic<UInt32> mEnd{0};
};
