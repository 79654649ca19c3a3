#include "units/sampler/LaterRestore.h"

#include <chrono>
#include <thread>

#include "platform/dispatch/DispatchQueue.h"
#include "platform/runtime/QLRef.h"
#include "units/framework/AUBase.h"

LaterRestore::LaterRestore(AUBase& unit)
    : WorkItem{[](WorkItem* item) { static_cast<LaterRestore*>(item)->Run(); }}, mUnit(unit) {}

void LaterRestore::Ask(QLPropertyListRef state) {
  QLRelease(mState.exchange(QLRetain(state)));  // whoever asked for the earlier one still has it
  if (mAsked.fetch_add(1) == 0) dispatch_get_global_queue(DispatchPriority::kDefault)->Push(this);
}

void LaterRestore::Run() {
  for (UInt32 asked = mAsked; asked != 0;) {
    if (const QLRef state = QLRef::Adopt(mState.exchange(nullptr))) {
      const QLTypeRef value = state;
      AUBase::Changes changes;
      CatchStatus(kMemoryFullError, -1, [&] {
        const AUBase::Turn turn(mUnit, changes);
        mUnit.DispatchSetProperty(kUnitProperty_ClassInfo, kUnitScope_Global, 0, &value, sizeof value);
        return kNoError;
      });
      changes.Tell();
    }
    // With the last one this may be gone.
    const UInt32 done = asked;
    asked = mAsked.fetch_sub(done) - done;
  }
}

void LaterRestore::Wait() const {
  while (mAsked != 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}
