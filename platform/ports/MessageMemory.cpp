/*
 * Numbers message memory in one table per process and frees it through that number. An object
 * holds a handle and the bytes; its destructor passes the handle to Free, which takes the entry
 * out of the table and then does what the origin asks. Ownership thus goes with the handle:
 * Release leaves it to the caller, and Keep gives the region a new one.
 */
#include "platform/ports/MessageMemory.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <vector>

#include "platform/threads/PerProcess.h"
#include "platform/threads/SpinLock.h"

namespace {

// kBorrowed must stay first: a Region{} has it, so Free does nothing for a handle that Remove does
// not find.
enum class Origin { kBorrowed, kHeap, kMapping };

struct Region {
  uint32_t handle;
  Origin origin;
  std::span<uint8_t> bytes;
};

/// What messages under way name: a few regions at any time.
class RegionTable {
 public:
  uint32_t Add(Origin origin, std::span<uint8_t> bytes) {
    const std::lock_guard lock(mLock);
    mRegions.push_back({NewHandle(), origin, bytes});
    return mLast;
  }

  /// The old handle names nothing any more. 0 when the bytes are no region of this process.
  uint32_t ChangeHandle(const uint8_t* bytes) {
    // Only the start of a region matches, not a pointer into it. After the change a Free with the
    // old handle, such as one in a message being destroyed, finds nothing and the bytes stay.
    const std::lock_guard lock(mLock);
    const auto found = std::find_if(mRegions.begin(), mRegions.end(), [&](const Region& region) {
      return region.bytes.data() == bytes && region.origin != Origin::kBorrowed;
    });
    return found == mRegions.end() ? 0 : found->handle = NewHandle();
  }

  Region Find(uint32_t handle) {
    const std::lock_guard lock(mLock);
    const auto found = Position(handle);
    return found == mRegions.end() ? Region{} : *found;
  }

  Region Remove(uint32_t handle) {
    const std::lock_guard lock(mLock);
    const auto found = Position(handle);
    if (found == mRegions.end()) return {};
    const Region region = *found;
    *found = mRegions.back();
    mRegions.pop_back();
    return region;
  }

 private:
  uint32_t NewHandle() {
    // 0 means no memory, so the count skips it when it wraps: after 0xFFFFFFFF comes 1.
    if (++mLast == 0) ++mLast;
    return mLast;
  }

  std::vector<Region>::iterator Position(uint32_t handle) {
    return std::find_if(mRegions.begin(), mRegions.end(),
                        [&](const Region& region) { return region.handle == handle; });
  }

  OSSpinLock mLock;
  std::vector<Region> mRegions;
  uint32_t mLast = 0;
};

RegionTable& Table() { return PerProcess<RegionTable>(); }

}  // namespace

MessageMemory::MessageMemory(size_t size) {
  // At least one byte, so that null can only mean failure; the span still has size 0.
  auto* bytes = static_cast<uint8_t*>(std::malloc(std::max<size_t>(size, 1)));
  if (!bytes) throw std::bad_alloc();
  mBytes = {bytes, size};
  try {
    mHandle = Table().Add(Origin::kHeap, mBytes);
  } catch (...) {
    std::free(bytes);
    throw;
  }
}

MessageMemory::MessageMemory(std::span<const uint8_t> copied) : MessageMemory(copied.size()) {
  std::copy(copied.begin(), copied.end(), mBytes.begin());
}

MessageMemory MessageMemory::Borrow(std::span<const uint8_t> bytes) {
  const std::span<uint8_t> region(const_cast<uint8_t*>(bytes.data()), bytes.size());
  return {Table().Add(Origin::kBorrowed, region), region};
}

MessageMemory MessageMemory::Adopt(uint32_t handle) { return {handle, Find(handle)}; }

MessageMemory MessageMemory::Keep(std::span<const uint8_t> received) {
  const uint32_t handle = Table().ChangeHandle(received.data());
  return handle ? Adopt(handle) : MessageMemory(received);
}

MessageMemory MessageMemory::OfMapping(std::span<uint8_t> mapping) {
  return {Table().Add(Origin::kMapping, mapping), mapping};
}

void MessageMemory::Free(uint32_t handle) {
  if (handle == 0) return;
  // The entry goes first: of two calls with the same handle only one gets the region.
  const Region region = Table().Remove(handle);
  if (region.origin == Origin::kHeap) std::free(region.bytes.data());
  if (region.origin == Origin::kMapping) munmap(region.bytes.data(), region.bytes.size());
}

std::span<uint8_t> MessageMemory::Find(uint32_t handle) {
  return handle ? Table().Find(handle).bytes : std::span<uint8_t>{};
}
