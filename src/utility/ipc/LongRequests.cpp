#include "utility/ipc/LongRequests.h"

#include <cstring>
#include <vector>

#include "platform/dispatch/Semaphore.h"
#include "platform/threads/PerProcess.h"

namespace {

constexpr UInt32 kMostRequests = 1024;  // of a process: each waits for an answer, or ought to

}  // namespace

LongRequests& LongRequests::Get() { return PerProcess<LongRequests>(); }

bool LongRequests::Add(const MessageHeader* request, SInt32 process, const MIGSubsystem& subsystem) {
  const size_t size = TrailerOffset(request->size) + sizeof(MessageTrailer);
  std::vector<UInt64> copy((size + sizeof(UInt64) - 1) / sizeof(UInt64));
  std::memcpy(copy.data(), request, size);

  return Add(process, kMostRequests, [&subsystem, copy = std::move(copy)]() mutable {
    MSHMIGDispatchMessage(reinterpret_cast<MessageHeader*>(copy.data()), subsystem);
  });
}

void LongRequests::AddEnd(SInt32 process, std::function<void()> end) { Add(process, UINT32_MAX, std::move(end)); }

bool LongRequests::Add(SInt32 process, UInt32 most, std::function<void()> function) {
  const std::lock_guard lock(mLock);
  Lane& lane = mLanes[process];
  if (lane.requests >= most) return false;
  if (!lane.queue) lane.queue = dispatch_queue_create("LongRequests");
  dispatch_async(lane.queue, [this, process, function = std::move(function)] {
    sIsInside = true;
    function();
    sIsInside = false;
    const std::lock_guard lock(mLock);
    if (--mLanes[process].requests == 0) mLanes.erase(process);
  });
  ++lane.requests;
  return true;
}

void LongRequests::AwaitEnd() {
  std::vector<SInt32> processes;
  {
    const std::lock_guard lock(mLock);
    for (const auto& [process, lane] : mLanes) processes.push_back(process);
  }
  const dispatch_semaphore_t ends = dispatch_semaphore_create(0);
  for (const SInt32 process : processes) AddEnd(process, [ends] { dispatch_semaphore_signal(ends); });
  for (size_t i = 0; i < processes.size(); ++i) dispatch_semaphore_wait(ends);
}
