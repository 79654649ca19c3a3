#include "server/queues/WorkQueue.h"

#include "server/queues/AQBuffer.h"
#include "utility/Status.h"

namespace {

constexpr size_t kMostCommands = 0x10000;

}  // namespace

void WorkQueue::Add(AQCommand command) {
  command.memory = ClientAllowance::Share(mAllowance, command.Size());
  std::list<AQCommand> added;
  added.push_back(std::move(command));
  const std::lock_guard lock(mLock);
  if (mCommands.size() >= kMostCommands) Throw(kMemoryFullError);
  mCommands.splice(mCommands.end(), added);
  UpdateHeadFacts();
}

AQCommand* WorkQueue::Head() {
  const std::lock_guard lock(mLock);
  return mCommands.empty() ? nullptr : &mCommands.front();
}

void WorkQueue::RemoveHead() {
  std::list<AQCommand> removed;
  const std::lock_guard lock(mLock);
  removed.splice(removed.end(), mCommands, mCommands.begin());
  UpdateHeadFacts();
}

std::list<AQCommand> WorkQueue::TakeAll() {
  const std::lock_guard lock(mLock);
  std::list<AQCommand> all = std::move(mCommands);
  mCommands.clear();
  UpdateHeadFacts();
  return all;
}

void WorkQueue::UpdateHeadFacts() {
  HeadFacts facts;
  if (!mCommands.empty()) {
    const AQCommand& head = mCommands.front();
    facts = {head.kind, head.buffer ? head.buffer->frameCapacity : 0};
  }
  mHead.store(facts, std::memory_order_relaxed);
}
