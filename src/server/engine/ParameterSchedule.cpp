#include "server/engine/ParameterSchedule.h"

#include <memory>

#include "utility/Status.h"

ParameterSchedule::~ParameterSchedule() {
  for (Event* events : {mPending.PopAll(), mRetired.PopAll(), mIncoming, mByHostTime.first, mBySampleTime.first}) {
    Delete(events);
  }
}

void ParameterSchedule::Delete(Event* events) {
  while (events) {
    const std::unique_ptr<Event> event(events);
    events = event->next;
  }
}

OSStatus ParameterSchedule::Schedule(const XAudioTimeStamp& when, int count, const UInt32* ids, const Float32* values) {
  Delete(mRetired.PopAll());
  if (!(when.flags & (kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid))) return kNoError;
  auto event = std::make_unique<Event>();
  event->sampleTime = when.sampleTime;
  event->hostTime = when.hostTime;
  event->hasHostTime = when.flags & kAudioTimeStamp_HostTimeValid;
  for (int i = 0; i < count; ++i) {
    if (ids[i] < 1 || ids[i] > kParameters) continue;
    event->parameters |= 1u << (ids[i] - 1);
    event->values[ids[i] - 1] = values[i];
  }
  if (event->parameters == 0) return kNoError;
  if (++mWaiting > kMostWaiting) {
    --mWaiting;
    return kMemoryFullError;
  }
  mPending.Push(event.release());
  return kNoError;
}

void ParameterSchedule::Clear() {
  Delete(mRetired.PopAll());
  auto event = std::make_unique<Event>();
  event->clears = true;
  ++mWaiting;
  mPending.Push(event.release());
}

/// What came before a clearing event is forgotten here: it must not wait for its turn.
void ParameterSchedule::TakePendingEvents() {
  Event* taken = nullptr;  // the oldest first
  bool isCleared = false;
  for (Event* event = mPending.PopAll(); event;) {
    Event* const older = event->next;
    if (isCleared) {
      Retire(event);
    } else {
      isCleared = event->clears;
      event->next = taken;
      taken = event;
    }
    event = older;
  }
  if (!taken) return;
  while (isCleared && mIncoming) {
    Event* const event = mIncoming;
    mIncoming = event->next;
    Retire(event);
  }
  Event** end = &mIncoming;
  while (*end) end = &(*end)->next;
  *end = taken;
}

void ParameterSchedule::AddPendingEvents() {
  constexpr int kMostInACycle = 64;  // each may have to walk past all that wait
  TakePendingEvents();
  for (int i = 0; i < kMostInACycle && mIncoming; ++i) {
    Event* const event = mIncoming;
    mIncoming = event->next;
    if (event->clears) {
      for (List* list : {&mByHostTime, &mBySampleTime}) {
        while (list->first) Retire(*list, list->first);
      }
      Retire(event);
    } else {
      Insert(event);
    }
  }
}

void ParameterSchedule::Insert(Event* event) {
  List& list = event->hasHostTime ? mByHostTime : mBySampleTime;
  Event* after = list.last;
  while (after && !after->IsBefore(*event)) {
    Event* const earlier = after->previous;
    after->parameters &= ~event->parameters;
    if (after->parameters == 0) Retire(list, after);
    after = earlier;
  }
  event->previous = after;
  event->next = after ? after->next : list.first;
  (event->next ? event->next->previous : list.last) = event;
  (after ? after->next : list.first) = event;
}

void ParameterSchedule::Retire(List& list, Event* event) {
  (event->previous ? event->previous->next : list.first) = event->next;
  (event->next ? event->next->previous : list.last) = event->previous;
  Retire(event);
}

void ParameterSchedule::Retire(Event* event) {
  --mWaiting;
  mRetired.Push(event);
}
