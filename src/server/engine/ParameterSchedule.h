#pragma once

#include <atomic>

#include "platform/threads/AtomicStack.h"
#include "utility/XAudioTimeStamp.h"

/// A player's timed parameter changes, on their way from control threads to the I/O thread. The later one scheduled
/// counts: it cancels changes of the same parameters at its time and after it.
class ParameterSchedule {
 public:
  static constexpr UInt32 kParameters = 14;  // numbered from 1
  static constexpr UInt32 kMostWaiting = 1024;

  ParameterSchedule() = default;
  ~ParameterSchedule();
  ParameterSchedule(const ParameterSchedule&) = delete;
  ParameterSchedule& operator=(const ParameterSchedule&) = delete;

  // For control threads.

  /// By host time when that is valid, else by the client's sample time; without either nothing happens. Of a parameter
  /// that is named twice the last value counts, and unknown ones are left out.
  OSStatus Schedule(const XAudioTimeStamp& when, int count, const UInt32* ids, const Float32* values);
  /// Cancels everything scheduled so far.
  void Clear();

  // For the I/O thread, or while nothing is rendered.

  void AddPendingEvents();
  /// Gives the function each parameter and value that falls due before a time, and forgets them.
  template <class Function>
  void ApplyHostTimeEvents(UInt64 before, Function&& apply) {
    while (mByHostTime.first && mByHostTime.first->hostTime < before) ApplyFirst(mByHostTime, apply);
  }
  template <class Function>
  void ApplySampleTimeEvents(SInt64 before, Function&& apply) {
    while (mBySampleTime.first && mBySampleTime.first->sampleTime < before) ApplyFirst(mBySampleTime, apply);
  }

 private:
  struct Event {
    Event* next = nullptr;
    Event* previous = nullptr;
    SInt64 sampleTime = 0;
    UInt64 hostTime = 0;
    bool hasHostTime = false;
    bool clears = false;
    UInt32 parameters = 0;  // a bit for each that it changes
    Float32 values[kParameters] = {};

    bool IsBefore(const Event& other) const {
      return hasHostTime ? hostTime < other.hostTime : sampleTime < other.sampleTime;
    }
  };
  /// In the order of time.
  struct List {
    Event* first = nullptr;
    Event* last = nullptr;
  };

  template <class Function>
  void ApplyFirst(List& list, Function&& apply) {
    const Event& event = *list.first;
    for (UInt32 i = 0; i < kParameters; ++i) {
      if (event.parameters >> i & 1) apply(i + 1, event.values[i]);
    }
    Retire(list, list.first);
  }
  void TakePendingEvents();
  void Insert(Event* event);
  void Retire(List& list, Event* event);
  void Retire(Event* event);
  static void Delete(Event* events);

  TAtomicStack<Event, &Event::next> mPending;
  TAtomicStack<Event, &Event::next> mRetired;  // for control threads to free
  std::atomic<UInt32> mWaiting{0};
  Event* mIncoming = nullptr;  // pending ones that the I/O thread has taken, the oldest first
  List mByHostTime;
  List mBySampleTime;
};
