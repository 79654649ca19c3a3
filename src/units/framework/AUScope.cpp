/*
 * Brings a scope's element list to a wanted count, one element at a time under the scope's lock.
 */
#include "units/framework/AUScope.h"

#include "units/framework/AUBase.h"

void AUScope::SetNumberOfElements(UInt32 count) {
  if (count > kMaximumElements) throw std::bad_alloc();
  const std::lock_guard lock(mLock);
  while (mElements.Count() < count) {
    std::unique_ptr<AUElement> element = mUnit.CreateElement(mScope, mElements.Count());
    // Parameters go in before Append, so a lookup from another thread never meets an element
    // without them.
    mUnit.AddParameters(*element, mScope);
    mElements.Append(std::move(element));
  }
  while (mElements.Count() > count && !mIsDynamic) mElements.RemoveLast();
}
